#pragma once

// How much blocks differ: sums of absolute differences, of squared differences, and of absolute coefficients.

#include "pixel/forward_transform.h"
#include "pixel/kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// A block of W columns. The sixteen lanes take 16 / W of its rows at a time, `step` apart.
template <int W, typename Pixel>
struct Block {
  const Pixel* samples;
  ptrdiff_t stride;

  template <int kRows = 16 / W>
  Narrow<Pixel> rows(int y, int step) const {
    return load<W, kRows>(samples + y * stride, step * stride);
  }
};

// The rounded average of two blocks.
template <int W, typename Pixel>
struct AverageBlock {
  Block<W, Pixel> a, b;

  template <int kRows = 16 / W>
  Narrow<Pixel> rows(int y, int step) const {
    return average(a.template rows<kRows>(y, step), b.template rows<kRows>(y, step));
  }
};

struct Sad {
  template <int W, typename Pixel, typename Other>
  static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    DifferenceSum<Pixel> sum;
    constexpr int kStep = 16 / W;
    for (int y = 0; y < height; y += 4) {
#pragma GCC unroll 4
      for (int i = 0; i < 4; i += kStep) sum.add_differences(a.rows(y + i, 1), b.rows(y + i, 1));
    }
    return sum.total();
  }
};

struct Ssd {
  template <int W, typename Pixel, typename Other>
  static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    LaneSum sum;
    for (int y = 0; y < height; y += 16 / W) sum.add_squares(to_i16(a.rows(y, 1)) - to_i16(b.rows(y, 1)));
    return sum.total();
  }
};

struct Satd {
  template <int W, typename Pixel, typename Other>
  H264OUT_INLINE static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    constexpr int kTiles = 16 / W;  // 4x4 tiles above one another, which fill the lanes
    LaneSum sum;
    int y = 0;
    for (; y + 4 * kTiles <= height; y += 4 * kTiles) add_tiles<kTiles>(sum, a, b, y);
    if constexpr (kTiles > 2) {
      for (; y + 8 <= height; y += 8) add_tiles<2>(sum, a, b, y);
    }
    if constexpr (kTiles > 1) {
      if (y < height) add_tiles<1>(sum, a, b, y);
    }
    return sum.total();
  }

 private:
  template <int kTiles, int W, typename Pixel, typename Other>
  H264OUT_INLINE static void add_tiles(LaneSum& sum, const Block<W, Pixel>& a, const Other& b, int y) {
    I16 rows[4];
    for (int i = 0; i < 4; ++i)
      rows[i] = to_i16(a.template rows<kTiles>(y + i, 4)) - to_i16(b.template rows<kTiles>(y + i, 4));
    forward_1d(rows);
    transpose4(rows);
    // The second pass; |a + b| + |a - b| is twice the larger magnitude.
    const I16 s03 = rows[0] + rows[3], s12 = rows[1] + rows[2], d03 = rows[0] - rows[3],
              d12 = rows[1] - rows[2];
    const I16 even = max(abs(s03), abs(s12)) << 1;
    if constexpr (sizeof(Pixel) == 1) {
      sum.add(even + abs(d03 + d03 + d12) + abs(d03 - d12 - d12));
    } else {  // odd coefficients of 10-bit samples don't fit into 16 bits, but are sums of two numbers that
              // do
      sum.add(even);
      add_magnitudes(sum, d03, d03 + d12);
      add_magnitudes(sum, d12, d12 - d03);
    }
  }

  // |a + b|
  H264OUT_INLINE static void add_magnitudes(LaneSum& sum, const I16& a, const I16& b) {
    const I16 sign = (add_saturated(a, b) >> 15) | splat<int16_t>(1);
    sum.add_products(a, sign);
    sum.add_products(b, sign);
  }
};

template <typename Metric, int W, typename Pixel>
uint32_t measure_packed(const Pixel* a, const Pixel* b) {
  return Metric::measure(Block<W, Pixel>{a, W}, Block<W, Pixel>{b, W}, W);
}

template <typename Metric, int W, typename Pixel>
uint32_t measure_strided(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b, int height) {
  return Metric::measure(Block<W, Pixel>{a, stride_a}, Block<W, Pixel>{b, stride_b}, height);
}

template <typename Metric, int W, typename Pixel>
uint32_t measure_averaged(const Pixel* a, const Pixel* b0, const Pixel* b1, ptrdiff_t stride_a,
                          ptrdiff_t stride_b, int height) {
  return Metric::measure(Block<W, Pixel>{a, stride_a}, AverageBlock<W, Pixel>{{b0, stride_b}, {b1, stride_b}},
                         height);
}

template <int W, typename Pixel>
void sad_of_four(uint32_t results[4], const Pixel* a, const Pixel* const b[4], ptrdiff_t stride_b,
                 int height) {
  DifferenceSum<Pixel> sums[4];
  const Pixel* const blocks[4] = {b[0], b[1], b[2], b[3]};
#pragma GCC unroll 2
  for (int y = 0; y < height; y += 16 / W) {
    const Narrow<Pixel> rows = load<W>(a + 16 * y, 16);
    for (int i = 0; i < 4; ++i) sums[i].add_differences(load<W>(blocks[i] + y * stride_b, stride_b), rows);
  }
  for (int i = 0; i < 4; ++i) results[i] = sums[i].total();
}

template <typename Metric, typename Pixel>
constexpr BlockMetric<Pixel> kBlockMetric = {
    {measure_packed<Metric, 4, Pixel>, measure_packed<Metric, 8, Pixel>, measure_packed<Metric, 16, Pixel>},
    {measure_strided<Metric, 4, Pixel>, measure_strided<Metric, 8, Pixel>,
     measure_strided<Metric, 16, Pixel>},
    {measure_averaged<Metric, 4, Pixel>, measure_averaged<Metric, 8, Pixel>,
     measure_averaged<Metric, 16, Pixel>},
};

// Lowers the minima of the parts to the sums of the upper and the lower half of a block.
template <typename Sum>
uint32_t lower_part_minima(uint16_t minima[8], const Sum& above, const Sum& below) {
  const uint32_t quadrants[4] = {above.left(), above.right(), below.left(), below.right()};
  const uint32_t left = quadrants[0] + quadrants[2], right = quadrants[1] + quadrants[3];
  const uint32_t upper = quadrants[0] + quadrants[1], lower = quadrants[2] + quadrants[3];
  const uint32_t parts[8] = {quadrants[0], quadrants[1], quadrants[2], quadrants[3],
                             left,         right,        upper,        lower};
  for (int i = 0; i < 8; ++i) {
    if (parts[i] < minima[i]) minima[i] = parts[i];
  }
  return upper + lower;
}

#ifndef H264OUT_LEVEL_plain
// Of 8-bit samples, even half a block stays below 1 << 15.
inline uint32_t lower_part_minima(uint16_t minima[8], const ByteDifferenceSum& above,
                                  const ByteDifferenceSum& below) {
  const __m128i quadrants = _mm_packs_epi32(above.halves(), below.halves());  // in 32-bit lanes
  const __m128i halves = _mm_add_epi32(_mm_shuffle_epi32(quadrants, _MM_SHUFFLE(2, 0, 1, 0)),
                                       _mm_shuffle_epi32(quadrants, _MM_SHUFFLE(3, 1, 3, 2)));
  const __m128i parts = _mm_packs_epi32(quadrants, halves);
  const __m128i old = load_runs<16>(minima, 0);
  store_runs<16>(minima, 0, _mm_sub_epi16(old, _mm_subs_epu16(old, parts)));
  return _mm_extract_epi16(parts, 6) + _mm_extract_epi16(parts, 7);
}
#endif

template <typename Pixel>
uint32_t sad_with_part_minima(const Pixel* block, const Pixel* ref, ptrdiff_t ref_stride,
                              uint16_t minima[8]) {
  DifferenceSum<Pixel> halves[2];
#pragma GCC unroll 16
  for (int y = 0; y < 16; ++y) {
    halves[y / 8].add_differences(load<16>(block + 16 * y, 0), load<16>(ref, 0));
    ref += ref_stride;
  }
  return lower_part_minima(minima, halves[0], halves[1]);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

#pragma once

// These kernels measure how much blocks differ: by the sum of absolute differences (SAD), of squared
// differences (SSD), or of absolute transform coefficients of the differences (SATD).

#include "pixel/forward_transform.h"
#include "pixel/kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// A block of W columns. The lanes take kLanes / W of its rows at a time, which are `step` rows apart.
template <int W, typename Pixel>
struct Block {
  const Pixel* samples;
  ptrdiff_t stride;

  template <int kRows = kLanes / W>
  Narrow<Pixel> rows(int y, int step) const {
    return load<W, kRows>(samples + y * stride, step * stride);
  }
  void remove_rows(int count) { samples += count * stride; }
};

// The rounded average of two blocks, which is read like a block.
template <int W, typename Pixel>
struct AverageBlock {
  Block<W, Pixel> a, b;

  template <int kRows = kLanes / W>
  Narrow<Pixel> rows(int y, int step) const {
    return average(a.template rows<kRows>(y, step), b.template rows<kRows>(y, step));
  }
  void remove_rows(int count) {
    a.remove_rows(count);
    b.remove_rows(count);
  }
};

struct Sad {
  template <int W, typename Pixel, typename Other>
  static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    DifferenceSum<Pixel> sum;
    constexpr int kStep = kLanes / W;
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
    for (int y = 0; y < height; y += kLanes / W) sum.add_squares(to_i16(a.rows(y, 1)) - to_i16(b.rows(y, 1)));
    return sum.total();
  }
};

struct Satd {
  template <int W, typename Pixel, typename Other>
  H264OUT_INLINE static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    constexpr int kTiles = kLanes / W;  // 4x4 tiles above one another, which fill the lanes
    LaneSum sum;
    Block<W, Pixel> rest_a = a;
    Other rest_b = b;
    for (; height >= 4 * kTiles; height -= 4 * kTiles) add_tiles<kTiles>(sum, rest_a, rest_b);
    if constexpr (kTiles > 2) {
      for (; height >= 8; height -= 8) add_tiles<2>(sum, rest_a, rest_b);
    }
    if constexpr (kTiles > 1) {
      if (height > 0) add_tiles<1>(sum, rest_a, rest_b);
    }
    return sum.total();
  }

  // Measures Cb and Cr together: they lie side by side in the lanes.
  template <int W, typename Pixel>
  static uint32_t measure_both(const Pixel* a, const Pixel* b, ptrdiff_t stride, int height) {
    LaneSum sum;
    for (int y = 0; y < height; y += 4) {
      I16 differences[4];
      for (int i = 0; i < 4; ++i) {
        const ptrdiff_t at = (y + i) * stride;
        differences[i] = to_i16(load<W, 2>(a + at, kCbToCr)) - to_i16(load<W, 2>(b + at, kCbToCr));
      }
      add_coefficients<Pixel>(sum, differences);
    }
    return sum.total();
  }

  // Adds the magnitudes of the coefficients of four 4x4 tiles, which lie side by side in the lanes of their
  // differences.
  template <typename Pixel>
  H264OUT_INLINE static void add_coefficients(LaneSum& sum, I16 (&differences)[4]) {
    forward_1d(differences);
    transpose4(differences);
    const auto& x = differences;
    const I16 s03 = x[0] + x[3], s12 = x[1] + x[2], d03 = x[0] - x[3], d12 = x[1] - x[2];
    // Coefficients 0 and 2 are s03 + s12 and s03 - s12: |a + b| + |a - b| is twice the larger magnitude.
    const I16 even = max(abs(s03), abs(s12)) << 1;
    // Coefficients 1 and 3 are 2 * d03 + d12 and d03 - 2 * d12.
    if constexpr (sizeof(Pixel) == 1) {
      sum.add(even + abs(d03 + d03 + d12) + abs(d03 - d12 - d12));
    } else {
      // With 10-bit samples, these two need 17 bits with their sign, but each is the distance between two
      // numbers of 16 bits. All four magnitudes together are at most 60 * 1023, which takes 16 bits.
      const I16 d30 = x[3] - x[0];
      sum.add_unsigned(even + distance(d03 + d12, d30) + distance(d03 - d12, d12));
    }
  }

 private:
  // Adds the first kTiles tiles, which lie above one another, and takes them off the blocks.
  template <int kTiles, int W, typename Pixel, typename Other>
  H264OUT_INLINE static void add_tiles(LaneSum& sum, Block<W, Pixel>& a, Other& b) {
    I16 differences[4];
    for (int y = 0; y < 4; ++y)
      differences[y] = to_i16(a.template rows<kTiles>(y, 4)) - to_i16(b.template rows<kTiles>(y, 4));
    add_coefficients<Pixel>(sum, differences);
    a.remove_rows(4 * kTiles);
    b.remove_rows(4 * kTiles);
  }

  // Returns |a - b| as numbers without a sign.
  H264OUT_INLINE static I16 distance(const I16& a, const I16& b) { return max(a, b) - min(a, b); }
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

template <typename Metric, int W, typename Pixel>
uint32_t measure_cb_and_cr(const Pixel* a, const Pixel* b, ptrdiff_t stride, int height) {
  if constexpr (std::is_same_v<Metric, Satd> && W < 16) {
    return Satd::measure_both<W>(a, b, stride, height);
  } else {
    // Two rows without a gap are read as one.
    if (W == 8 && stride == 8 && height % 8 == 0) return measure_cb_and_cr<Metric, 16>(a, b, 16, height / 2);
    return measure_strided<Metric, W>(a, b, stride, stride, height) +
           measure_strided<Metric, W>(a + kCbToCr, b + kCbToCr, stride, stride, height);
  }
}

// Measures the SADs of a block against four others. `other(i, y)` returns row y of the i-th of them, and the
// rows that fill the lanes with it.
template <int W, typename Pixel, typename Other>
H264OUT_INLINE void measure_four(uint32_t results[4], const Pixel* a, int height, Other other) {
  DifferenceSum<Pixel> sums[4];
  int y = 0;
  do {
#pragma GCC unroll 4
    for (int end = y + 4; y < end; y += kLanes / W) {
      const Narrow<Pixel> rows = load<W>(a + 16 * y, 16);
      for (int i = 0; i < 4; ++i) sums[i].add_differences(rows, other(i, y));
    }
  } while (y < height);
  for (int i = 0; i < 4; ++i) results[i] = sums[i].total();
}

template <int W, typename Pixel>
void sad_of_four(uint32_t results[4], const Pixel* a, const Pixel* const b[4], ptrdiff_t stride_b,
                 int height) {
  const Pixel* const blocks[4] = {b[0], b[1], b[2], b[3]};
  measure_four<W>(results, a, height,
                  [&](int i, int y) { return load<W>(blocks[i] + y * stride_b, stride_b); });
}

template <int W, typename Pixel>
void sad_of_four_averages(uint32_t results[4], const Pixel* a, const Pixel* const b[4][2], ptrdiff_t stride_b,
                          int height) {
  measure_four<W>(results, a, height, [&](int i, int y) {
    const ptrdiff_t at = y * stride_b;
    return average(load<W>(b[i][0] + at, stride_b), load<W>(b[i][1] + at, stride_b));
  });
}

template <typename Metric, typename Pixel>
constexpr BlockMetric<Pixel> kBlockMetric = {
    {measure_packed<Metric, 4, Pixel>, measure_packed<Metric, 8, Pixel>, measure_packed<Metric, 16, Pixel>},
    {measure_strided<Metric, 4, Pixel>, measure_strided<Metric, 8, Pixel>,
     measure_strided<Metric, 16, Pixel>},
    {measure_averaged<Metric, 4, Pixel>, measure_averaged<Metric, 8, Pixel>,
     measure_averaged<Metric, 16, Pixel>},
    {measure_cb_and_cr<Metric, 4, Pixel>, measure_cb_and_cr<Metric, 8, Pixel>,
     measure_cb_and_cr<Metric, 16, Pixel>},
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
// The same for 8-bit samples in vectors, with one part in each lane. Even the sum of half a block stays below
// 1 << 15 there.
inline __m128i sums_of_parts(const ByteDifferenceSum& above, const ByteDifferenceSum& below) {
  const __m128i quadrants = _mm_packs_epi32(above.halves(), below.halves());  // in 32-bit lanes
  const __m128i halves = _mm_add_epi32(_mm_shuffle_epi32(quadrants, _MM_SHUFFLE(2, 0, 1, 0)),
                                       _mm_shuffle_epi32(quadrants, _MM_SHUFFLE(3, 1, 3, 2)));
  return _mm_packs_epi32(quadrants, halves);
}

inline void lower_minima(uint16_t minima[8], __m128i parts) {
  const __m128i old = load_runs<16>(minima, 0);
  store_runs<16>(minima, 0, _mm_sub_epi16(old, _mm_subs_epu16(old, parts)));
}

// Adds the upper and the lower half.
inline uint32_t whole_sum(__m128i parts) {
  return _mm_extract_epi16(parts, 6) + _mm_extract_epi16(parts, 7);
}

inline uint32_t lower_part_minima(uint16_t minima[8], const ByteDifferenceSum& above,
                                  const ByteDifferenceSum& below) {
  const __m128i parts = sums_of_parts(above, below);
  lower_minima(minima, parts);
  return whole_sum(parts);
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

template <typename Pixel>
void four_sads_with_part_minima(uint32_t results[4], const Pixel* block, const Pixel* const refs[4],
                                ptrdiff_t ref_stride, uint16_t minima[8]) {
  for (int i = 0; i < 4; ++i) results[i] = sad_with_part_minima(block, refs[i], ref_stride, minima);
}

#ifndef H264OUT_LEVEL_plain
// With 8-bit samples, each row of the block is loaded once for all four.
template <>
inline void four_sads_with_part_minima(uint32_t results[4], const uint8_t* block,
                                       const uint8_t* const refs[4], ptrdiff_t ref_stride,
                                       uint16_t minima[8]) {
  const uint8_t* const at[4] = {refs[0], refs[1], refs[2], refs[3]};
  ptrdiff_t offset = 0;
  ByteDifferenceSum halves[2][4];
#pragma GCC unroll 2
  for (int half = 0; half < 2; ++half) {
#pragma GCC unroll 4
    for (int y = 8 * half; y < 8 * half + 8; ++y) {
      const U8 row = load<16>(block + 16 * y, 0);
      for (int i = 0; i < 4; ++i) halves[half][i].add_differences(row, load<16>(at[i] + offset, 0));
      offset += ref_stride;
    }
  }
  __m128i parts[4];
  for (int i = 0; i < 4; ++i) {
    parts[i] = sums_of_parts(halves[0][i], halves[1][i]);
    results[i] = whole_sum(parts[i]);
  }
  lower_minima(minima, _mm_min_epi16(_mm_min_epi16(parts[0], parts[1]), _mm_min_epi16(parts[2], parts[3])));
}
#endif

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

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

  Narrow<Pixel> rows(int y, int step) const { return load<W>(samples + y * stride, step * stride); }
};

// The rounded average of two blocks.
template <int W, typename Pixel>
struct AverageBlock {
  Block<W, Pixel> a, b;

  Narrow<Pixel> rows(int y, int step) const { return average(a.rows(y, step), b.rows(y, step)); }
};

// Samples of either depth in 16-bit lanes.
inline I16 to_i16(const U8& samples) {
  return widen(samples);
}
inline I16 to_i16(const I16& samples) {
  return samples;
}

struct Sad {
  template <int W, typename Pixel, typename Other>
  static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    LaneSum sum;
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
  static uint32_t measure(const Block<W, Pixel>& a, const Other& b, int height) {
    constexpr int kTiles = 16 / W;  // 4x4 tiles above one another, which fill the lanes
    LaneSum sum;
    int y = 0;
    for (; y + 4 * kTiles <= height; y += 4 * kTiles) add_tiles(sum, a, b, y, 4);

    LaneSum repeated;  // a row of tiles that can't fill the lanes is measured kTiles times
    for (; y < height; y += 4) add_tiles(repeated, a, b, y, 0);
    return sum.total() + repeated.left() * 2 / kTiles;
  }

 private:
  template <int W, typename Pixel, typename Other>
  H264OUT_INLINE static void add_tiles(LaneSum& sum, const Block<W, Pixel>& a, const Other& b, int y,
                                       int step) {
    I16 rows[4];
    for (int i = 0; i < 4; ++i) rows[i] = to_i16(a.rows(y + i, step)) - to_i16(b.rows(y + i, step));
    forward_1d(rows);
    transpose4(rows);
    if constexpr (sizeof(Pixel) == 1) {
      add_coefficients(sum, rows);
    } else {  // the coefficients of 10-bit samples don't fit into 16 bits
      I32 wide[4] = {widen(rows[0]), widen(rows[1]), widen(rows[2]), widen(rows[3])};
      add_coefficients(sum, wide);
    }
  }

  template <typename Lane>
  H264OUT_INLINE static void add_coefficients(LaneSum& sum, Lane (&rows)[4]) {
    forward_1d(rows);
    sum.add(abs(rows[0]) + abs(rows[1]) + abs(rows[2]) + abs(rows[3]));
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

template <typename Metric, typename Pixel>
constexpr BlockMetric<Pixel> kBlockMetric = {
    {measure_packed<Metric, 4, Pixel>, measure_packed<Metric, 8, Pixel>, measure_packed<Metric, 16, Pixel>},
    {measure_strided<Metric, 4, Pixel>, measure_strided<Metric, 8, Pixel>,
     measure_strided<Metric, 16, Pixel>},
    {measure_averaged<Metric, 4, Pixel>, measure_averaged<Metric, 8, Pixel>,
     measure_averaged<Metric, 16, Pixel>},
};

template <typename Pixel>
uint32_t sad_with_part_minima(const Pixel* block, const Pixel* ref, ptrdiff_t ref_stride,
                              uint16_t minima[8]) {
  uint32_t quadrants[4];
  for (int half = 0; half < 2; ++half) {
    LaneSum sum;
    for (int y = 8 * half; y < 8 * half + 8; ++y) {
      sum.add_differences(load<16>(block + 16 * y, 0), load<16>(ref + y * ref_stride, 0));
    }
    quadrants[2 * half] = sum.left();
    quadrants[2 * half + 1] = sum.right();
  }
  const uint32_t left = quadrants[0] + quadrants[2], right = quadrants[1] + quadrants[3];
  const uint32_t upper = quadrants[0] + quadrants[1], lower = quadrants[2] + quadrants[3];
  const uint32_t parts[8] = {quadrants[0], quadrants[1], quadrants[2], quadrants[3],
                             left,         right,        upper,        lower};
  for (int i = 0; i < 8; ++i) {
    if (parts[i] < minima[i]) minima[i] = parts[i];
  }
  return upper + lower;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

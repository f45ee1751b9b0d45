#pragma once

// These kernels interpolate between the samples of a reference (clause 8.4.2.2), for motion-compensated
// prediction and for the half-sample area. Functions for single samples have the letters of figure 8-4: g is
// a whole sample, b the half sample to its right, h the one below it, j the one between four whole samples.

#include "pixel/kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// A half sample is made of the three samples on either side of it, so the filter reads five rows or columns
// more than it makes.
constexpr int kTapsBefore = 2, kExtraTaps = 5;

// Returns a - 5b + 20c + 20d - 5e + f.
template <typename Lane>
H264OUT_INLINE Lane six_tap(const Lane& a, const Lane& b, const Lane& c, const Lane& d, const Lane& e,
                            const Lane& f) {
  const Lane fourfold = ((c + d) << 2) - (b + e);
  return a + f + fourfold + (fourfold << 2);
}

// Returns the weighted sums from which the half samples behind sixteen whole samples are made. The whole
// samples lie in runs of W, which are `run_stride` apart; `tap_stride` leads from one sample under the filter
// to the next.
template <int W, typename Pixel>
H264OUT_INLINE Wide<Pixel> half_sample_sums(const Pixel* p, ptrdiff_t run_stride, ptrdiff_t tap_stride) {
  const auto tap = [=](int i) { return widen(load<W>(p + i * tap_stride, run_stride)); };
  return six_tap(tap(-2), tap(-1), tap(0), tap(1), tap(2), tap(3));
}

template <typename Lane>
H264OUT_INLINE auto round_half_sample(const Lane& sums, int max) {
  return to_samples((sums + 16) >> 5, max);
}

inline I32 subtract_saturated(const I32& a, const I32& b) {
  return a - b;
}

// Returns sample j from the sums of six rows, which is (six_tap(sums) + 512) >> 10. Dividing as soon as
// possible gives the same result. It keeps the numbers of 8-bit samples within 16 bits, but for one
// difference, which saturates only where the result is clipped anyway.
template <typename Lane>
H264OUT_INLINE auto round_centre_sample(const Lane* sums, int max) {
  const Lane outer = sums[0] + sums[5], middle = sums[1] + sums[4], inner = sums[2] + sums[3];
  const Lane quarter = subtract_saturated((outer - middle) >> 2, middle - inner);
  return to_samples(((quarter >> 2) + inner + 32) >> 6, max);
}

// The samples of a reference block of W columns. If these don't fill the lanes, the block is folded: it
// counts as `rows` rows, and row y is followed by the samples of row y + rows in the other lanes.
template <int W, typename Pixel>
struct LumaReference {
  const Pixel* src;
  ptrdiff_t stride;
  int rows;
  int max;

  const Pixel* at(int x, int y) const { return src + y * stride + x; }
  H264OUT_INLINE Narrow<Pixel> g(int x, int y) const { return load<W>(at(x, y), rows * stride); }
  H264OUT_INLINE Wide<Pixel> b_sums(int y) const { return half_sample_sums<W>(at(0, y), rows * stride, 1); }
  H264OUT_INLINE Narrow<Pixel> b(int y) const { return round_half_sample(b_sums(y), max); }
  H264OUT_INLINE Narrow<Pixel> h(int x, int y) const {
    return round_half_sample(half_sample_sums<W>(at(x, y), rows * stride, stride), max);
  }
};

template <int W, typename Pixel>
void predict_luma_columns(Pixel* dst, const Pixel* src, ptrdiff_t stride, int height, int fx, int fy,
                          int max) {
  const int rows = height * W / 16;
  const LumaReference<W, Pixel> ref = {src, stride, rows, max};
  const auto write = [=](auto samples_of_row) {
    for (int y = 0; y < rows; ++y) store<W>(dst + 16 * y, 16 * rows, samples_of_row(y));
  };
  // Positions at three quarters lie next to the whole and half samples of the next column or row.
  const int next_x = fx == 3, next_y = fy == 3;

  if (fx == 0 && fy == 0) return write([=](int y) { return ref.g(0, y); });
  if (fx == 2 && fy == 0) return write([=](int y) { return ref.b(y); });
  if (fx == 0 && fy == 2) return write([=](int y) { return ref.h(0, y); });
  if (fy == 0) return write([=](int y) { return average(ref.g(next_x, y), ref.b(y)); });
  if (fx == 0) return write([=](int y) { return average(ref.g(0, y + next_y), ref.h(0, y)); });
  if (fx != 2 && fy != 2) {
    return write([=](int y) { return average(ref.b(y + next_y), ref.h(next_x, y)); });
  }

  Wide<Pixel> sums[16 + kExtraTaps];
  for (int y = 0; y < rows + kExtraTaps; ++y) sums[y] = ref.b_sums(y - kTapsBefore);
  const auto j = [&](int y) { return round_centre_sample(sums + y, max); };
  if (fx == 2 && fy == 2) return write(j);
  if (fx == 2)
    return write(
        [&](int y) { return average(j(y), round_half_sample(sums[y + kTapsBefore + next_y], max)); });
  return write([&](int y) { return average(j(y), ref.h(next_x, y)); });
}

template <typename Pixel>
void predict_luma(Pixel* dst, const Pixel* src, ptrdiff_t src_stride, int width, int height, int fx, int fy,
                  int max) {
  const auto predict = width == 16 ? predict_luma_columns<16, Pixel> : predict_luma_columns<8, Pixel>;
  predict(dst, src, src_stride, height, fx, fy, max);
}

// Interpolates chroma as clause 8.4.2.2.2 says. `load(x, y)` returns the samples of row y from column x on,
// and `store(y, samples)` takes a row of the result.
template <typename Pixel, typename Load, typename Store>
H264OUT_INLINE void interpolate_chroma(int rows, int dx, int dy, Load load, Store store) {
  // The sums of 10-bit samples just fit into 16 bits without a sign.
  const auto between_columns = [=](int y) { return to_i16(load(0, y)) * (8 - dx) + to_i16(load(1, y)) * dx; };
  I16 upper = between_columns(0);
  for (int y = 0; y < rows; ++y) {
    const I16 lower = between_columns(y + 1);
    store(y, from_i16<Pixel>(shift_right_unsigned(upper * (8 - dy) + lower * dy + 32, 6)));
    upper = lower;
  }
}

template <int W, typename Pixel>
void predict_chroma_columns(Pixel* dst, const Pixel* src, ptrdiff_t stride, int height, int dx, int dy) {
  const int rows = height * W / kLanes;  // the block is folded like luma
  interpolate_chroma<Pixel>(
      rows, dx, dy, [=](int x, int y) { return load<W>(src + y * stride + x, rows * stride); },
      [=](int y, const Narrow<Pixel>& samples) { store<W>(dst + 8 * y, 8 * rows, samples); });
}

template <typename Pixel>
void predict_chroma(Pixel* dst, const Pixel* src, ptrdiff_t src_stride, int width, int height, int dx,
                    int dy) {
  const auto predict = width == 8 ? predict_chroma_columns<8, Pixel> : predict_chroma_columns<4, Pixel>;
  predict(dst, src, src_stride, height, dx, dy);
}

// Predicts both components at once: Cb and Cr lie side by side in the lanes.
template <int W, typename Pixel>
void predict_both_columns(Pixel* dst, const Pixel* cb, const Pixel* cr, ptrdiff_t stride, int height, int dx,
                          int dy) {
  if (dx == 0 && dy == 0) {
    for (int y = 0; y < height; ++y) {
      std::memcpy(dst + 8 * y, cb + y * stride, W * sizeof(Pixel));
      std::memcpy(dst + kCbToCr + 8 * y, cr + y * stride, W * sizeof(Pixel));
    }
    return;
  }
  interpolate_chroma<Pixel>(
      height, dx, dy, [=](int x, int y) { return load_pair<W>(cb + y * stride + x, cr + y * stride + x); },
      [=](int y, const Narrow<Pixel>& samples) { store<W, 2>(dst + 8 * y, kCbToCr, samples); });
}

template <typename Pixel>
void predict_cb_and_cr(Pixel* dst, const Pixel* cb, const Pixel* cr, ptrdiff_t src_stride, int width,
                       int height, int dx, int dy) {
  const auto predict = width == 8 ? predict_both_columns<8, Pixel> : predict_both_columns<4, Pixel>;
  predict(dst, cb, cr, src_stride, height, dx, dy);
}

// These fill sixteen columns in two planes of the half-sample area. The columns lie in runs of W, which are
// `run_stride` apart; `area` and `src` are the first of them in row 0 of the block.
template <int W, typename Pixel>
void fill_g_and_h(Pixel* area, const Pixel* src, ptrdiff_t stride, int run_stride, int height, int max) {
  Wide<Pixel> samples[kAreaMaxHeight + kAreaExtraRows];
  for (int y = -3; y < height + 3; ++y) {
    const Narrow<Pixel> g = load<W>(src + y * stride, run_stride);
    store<W>(area + y * kAreaPitch, run_stride, g);
    samples[y + 3] = widen(g);
  }
  for (int y = -1; y < height; ++y) {
    const Wide<Pixel>* s = samples + y + 1;
    store<W>(area + y * kAreaPitch + 2 * kAreaPlane, run_stride,
             round_half_sample(six_tap(s[0], s[1], s[2], s[3], s[4], s[5]), max));
  }
}

template <int W, typename Pixel>
void fill_b_and_j(Pixel* area, const Pixel* src, ptrdiff_t stride, int run_stride, int height, int max) {
  Wide<Pixel> sums[kAreaMaxHeight + kAreaExtraRows];
  for (int y = -3; y < height + 3; ++y) {
    sums[y + 3] = half_sample_sums<W>(src + y * stride, run_stride, 1);
    store<W>(area + y * kAreaPitch + kAreaPlane, run_stride, round_half_sample(sums[y + 3], max));
  }
  for (int y = -1; y < height; ++y) {
    store<W>(area + y * kAreaPitch + 3 * kAreaPlane, run_stride, round_centre_sample(sums + y + 1, max));
  }
}

// The last columns of a macroblock's area: 15 and 16 of planes g and h, 15 of planes b and j. Filled like the
// others, they would take as long as sixteen. So here each lane is a row; there are two runs of sixteen rows,
// which overlap. What is stored in single samples takes long to load as a vector, so all reading comes first.
template <typename Pixel>
class LastColumns {
  static constexpr int kRows = kAreaMaxHeight + kAreaExtraRows;  // of planes g and b, from row -3 on
  static constexpr int kLowerRows = kAreaMaxHeight + 1;          // of planes h and j, from row -1 on

 public:
  // `src` is the sample in column 15 and row 0.
  H264OUT_INLINE void read(const Pixel* src, ptrdiff_t stride, int max) {
    for (int first = 0; first <= kRows - kLanes; first += kRows - kLanes) {
      I16 columns[8];
      load_columns(columns, src + (first - 3) * stride - 4, 8 * stride, stride);
      const auto column = [&](int x) { return widen_to<Wide<Pixel>>(columns[4 + x]); };
      const Wide<Pixel> sums = six_tap(column(-2), column(-1), column(0), column(1), column(2), column(3));
      store(g_[0] + first, column(0));
      store(g_[1] + first, column(1));
      store(sums_ + first, sums);
      store<16>(b_ + first, 0, round_half_sample(sums, max));
    }
  }

  // `area` is the place of that sample in plane g.
  H264OUT_INLINE void write(Pixel* area, int max) const {
    Pixel h[2][kLowerRows], j[kLowerRows];
    for (int first = 0; first <= kLowerRows - kLanes; first += kLowerRows - kLanes) {
      Wide<Pixel> rows[6];
      const auto load_rows = [&](const auto* from) {
        for (int y = 0; y < 6; ++y) rows[y] = load(from + first + y);
      };
      for (int x = 0; x < 2; ++x) {
        load_rows(g_[x]);
        store<16>(h[x] + first, 0,
                  round_half_sample(six_tap(rows[0], rows[1], rows[2], rows[3], rows[4], rows[5]), max));
      }
      load_rows(sums_);
      store<16>(j + first, 0, round_centre_sample(rows, max));
    }
    for (int y = 0; y < kRows; ++y) {
      Pixel* const to = area + (y - 3) * kAreaPitch;
      to[0] = static_cast<Pixel>(g_[0][y]);
      to[1] = static_cast<Pixel>(g_[1][y]);
      to[kAreaPlane] = b_[y];
    }
    for (int y = 0; y < kLowerRows; ++y) {
      Pixel* const to = area + (y - 1) * kAreaPitch + 2 * kAreaPlane;
      to[0] = h[0][y];
      to[1] = h[1][y];
      to[kAreaPlane] = j[y];
    }
  }

 private:
  using Number = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;
  alignas(64) Number g_[2][kRows], sums_[kRows];
  Pixel b_[kRows];
};

// Planes g and h have columns -1 to width, planes b and j columns -1 to width - 1. But for macroblocks, both
// are filled by two runs of columns, which overlap so that the second ends at the last column.
template <typename Pixel>
void fill_half_sample_area(Pixel* area, const Pixel* src, ptrdiff_t src_stride, int width, int height,
                           int max) {
  Pixel* origin = area + kAreaOrigin;
  if (width == 16 && height == 16) {
    LastColumns<Pixel> last;
    last.read(src + 15, src_stride, max);
    fill_g_and_h<16>(origin - 1, src - 1, src_stride, 0, height, max);
    fill_b_and_j<16>(origin - 1, src - 1, src_stride, 0, height, max);
    last.write(origin + 15, max);
    return;
  }
  if (width + 2 <= 16) {
    fill_g_and_h<8>(origin - 1, src - 1, src_stride, width - 6, height, max);
    fill_b_and_j<8>(origin - 1, src - 1, src_stride, width - 7, height, max);
    return;
  }
  fill_g_and_h<16>(origin - 1, src - 1, src_stride, 0, height, max);
  fill_g_and_h<16>(origin + width - 15, src + width - 15, src_stride, 0, height, max);
  fill_b_and_j<16>(origin - 1, src - 1, src_stride, 0, height, max);
  fill_b_and_j<16>(origin + width - 16, src + width - 16, src_stride, 0, height, max);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

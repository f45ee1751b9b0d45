#pragma once

// Transforms, quantiser and reconstruction work on bands: four 4x4 blocks, or two 8x8 blocks, whose rows lie
// side by side in sixteen lanes. Coefficients and levels of a band are in column order: row u holds
// horizontal frequency u of all blocks, and within a block the lanes hold the vertical frequencies.

#include "pixel/forward_transform.h"
#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// Where the samples of a band lie: `row` from one row to the next, and `run` from one run of W samples in a
// row to the one that fills the next lanes.
struct Steps {
  ptrdiff_t row, run;
};

// --- One-dimensional transforms

// Transforms 4x4 blocks as clause 8.5.12.2 says.
template <typename Lane>
[[gnu::always_inline]] inline void inverse_1d(Lane (&d)[4]) {
  const Lane e0 = d[0] + d[2], e1 = d[0] - d[2], e2 = (d[1] >> 1) - d[3], e3 = d[1] + (d[3] >> 1);
  d[0] = e0 + e3;
  d[1] = e1 + e2;
  d[2] = e1 - e2;
  d[3] = e0 - e3;
}

// Transforms 8x8 blocks as clause 8.5.13 says.
template <typename Lane>
[[gnu::always_inline]] inline void inverse_1d(Lane (&d)[8]) {
  const Lane a0 = d[0] + d[4], a2 = d[0] - d[4], a4 = (d[2] >> 1) - d[6], a6 = d[2] + (d[6] >> 1);
  const Lane a1 = d[5] - d[3] - d[7] - (d[7] >> 1), a3 = d[1] + d[7] - d[3] - (d[3] >> 1);
  const Lane a5 = d[7] - d[1] + d[5] + (d[5] >> 1), a7 = d[3] + d[5] + d[1] + (d[1] >> 1);
  const Lane b0 = a0 + a6, b2 = a2 + a4, b4 = a2 - a4, b6 = a0 - a6;
  const Lane b1 = a1 + (a7 >> 2), b7 = a7 - (a1 >> 2), b3 = a3 + (a5 >> 2), b5 = (a3 >> 2) - a5;
  d[0] = b0 + b7;
  d[1] = b2 + b5;
  d[2] = b4 + b3;
  d[3] = b6 + b1;
  d[4] = b6 - b1;
  d[5] = b4 - b3;
  d[6] = b2 - b5;
  d[7] = b0 - b7;
}

template <typename Lane, int N>
[[gnu::always_inline]] inline void transpose_blocks(Lane (&rows)[N]) {
  if constexpr (N == 4) {
    transpose4(rows);
  } else {
    transpose8(rows);
  }
}

// --- From samples to coefficients

// Makes coefficients of src - pred. Only the first kRuns runs of a row are read; the other lanes are 0.
template <int W, int kRuns = kLanes / W, typename Pixel, typename Lane, int N>
[[gnu::always_inline]] inline void forward(Lane (&c)[N], const Pixel* src, Steps src_steps, const Pixel* pred,
                                           Steps pred_steps) {
  I16 rows[N];  // the first pass fits into 16 bits at every depth
  for (int y = 0; y < N; ++y) {
    rows[y] = to_i16(load<W, kRuns>(src + y * src_steps.row, src_steps.run)) -
              to_i16(load<W, kRuns>(pred + y * pred_steps.row, pred_steps.run));
  }
  forward_1d(rows);
  transpose_blocks(rows);
  for (int u = 0; u < N; ++u) c[u] = widen_to<Lane>(rows[u]);
  forward_1d(c);
}

// --- From coefficients to levels

inline I16 sixteen_bits(const I16& c) {
  return c;
}
inline I16 sixteen_bits(const I32& c) {
  return narrow(c);
}

// Rounding offsets are in 1 / (1 << kOffsetBits) of a level.
constexpr int kOffsetBits = 15;

// Makes levels of coefficients. Each row of them takes the next kPeriod entries of the quantiser's tables, as
// often as they fit into it. `fraction_bits` is how many more bits the fraction of a product has than an
// offset.
template <int kPeriod, int kRows, typename Lane>
[[gnu::always_inline]] inline void quantise(I16 (&levels)[kRows], const Lane (&c)[kRows],
                                            const QuantRows& rows, int fraction_bits) {
  for (int u = 0; u < kRows; ++u) {
    const int at = kPeriod * u;
    const I32 product = multiply_wide(magnitude(c[u]), load_repeated<kPeriod>(rows.quant_mul + at));
    const I32 offset = widen(load_repeated<kPeriod>(rows.round_off + at)) << fraction_bits;
    const I16 level = narrow(shift_right_unsigned(product + offset, kOffsetBits + fraction_bits));
    levels[u] = with_sign_of(level, sixteen_bits(c[u]));
  }
}

// Returns whether quantise() would leave no level. It may say no where a coefficient is just too small for
// one, but takes a quarter of the time.
template <int kPeriod, int kRows, typename Lane>
[[gnu::always_inline]] inline bool leaves_nothing(const Lane (&c)[kRows], const QuantRows& rows,
                                                  int fraction_bits) {
  // The upper halves of the products are compared with the lowest one that makes a level. The first offset is
  // the largest. With more than 8 bits a sample, the upper halves can fill all 16 bits, so they lose one.
  constexpr int kSpare = std::is_same_v<Lane, I16> ? 0 : 1;
  const int least = ((1 << kOffsetBits) - rows.round_off[0]) << fraction_bits >> (16 + kSpare);
  I16 largest = {};
  for (int u = 0; u < kRows; ++u) {
    const I16 factors = load_repeated<kPeriod>(rows.quant_mul + kPeriod * u);
    largest = max(largest, shift_right_unsigned(multiply_high(magnitude(c[u]), factors), kSpare));
  }
  return !any_lane(is_less(splat(static_cast<int16_t>(least - 1)), largest));
}

// --- One block alone
//
// A band would leave most lanes empty. So the levels of a single block stand in its rows one after another:
// in column order, sixteen in all lanes.

template <int N>
using BlockLevels = I16[N * N / 16];

// With 16 bits, the rows are joined before they are quantised.
template <int N>
[[gnu::always_inline]] inline void quantise_block(BlockLevels<N>& levels, const I16 (&c)[N],
                                                  const QuantRows& rows, int fraction_bits) {
  BlockLevels<N> joined;
  join_rows(joined, c);
  quantise<16>(levels, joined, rows, fraction_bits);
}

// With 32 bits, a row leaves no lane empty, so the rows are joined when they are levels.
template <int N>
[[gnu::always_inline]] inline void quantise_block(BlockLevels<N>& levels, const I32x8 (&c)[N],
                                                  const QuantRows& rows, int fraction_bits) {
  I16 narrow_levels[N];
  for (int u = 0; u < N; ++u) {
    const I32x8 product = abs(c[u]) * load_wide<N>(rows.quant_mul + N * u);
    const I32x8 offset = load_wide<N>(rows.round_off + N * u) << fraction_bits;
    const I32x8 size = shift_right_unsigned(product + offset, kOffsetBits + fraction_bits);
    narrow_levels[u] = narrow(with_sign_of(min(size, splat<int32_t, 8>(kMaxLevel)), c[u]));
  }
  join_rows(levels, narrow_levels);
}

// --- From levels to samples

// Returns level * factor * 2^(qp_per - shift), rounded (clauses 8.5.12.1 and 8.5.13). With 8-bit samples,
// residuals of full contrast can overflow 16 bits at high QPs. They wrap, here and in the inverse transform,
// as in FFmpeg's H.264 decoder (seen in 5.1).
template <typename T>
inline Lanes<T> scale(const I16& level, const I16& factor, int qp_per, int shift) {
  if constexpr (sizeof(T) == 4) {
    return ((multiply_wide_signed(level, factor) << qp_per) + splat(1 << (shift - 1))) >> shift;
  } else {
    const I16 low = level * factor;
    if (qp_per >= shift) return low << (qp_per - shift);
    // A right shift of the 32-bit product, plus the last bit that it drops.
    const int right = shift - qp_per;
    return (multiply_high_signed(level, factor) << (16 - right)) + shift_right_unsigned(low, right) +
           shift_right_unsigned(low << (16 - right), 15);
  }
}

// The shift that ends the scaling of NxN blocks.
template <int N>
inline constexpr int kScaleShift = N == 4 ? 4 : 6;

template <typename T, int N>
[[gnu::always_inline]] inline void dequantise(Lanes<T> (&c)[N], const I16 (&levels)[N], const QuantRows& rows,
                                              int qp_per) {
  for (int u = 0; u < N; ++u)
    c[u] = scale<T>(levels[u], load_repeated<N>(rows.dequant_mul + N * u), qp_per, kScaleShift<N>);
}

// Does the same for one block alone.
template <int N>
[[gnu::always_inline]] inline void dequantise_block(I16 (&c)[N], const BlockLevels<N>& levels,
                                                    const QuantRows& rows, int qp_per) {
  BlockLevels<N> scaled;
  for (int i = 0; i < N * N / 16; ++i)
    scaled[i] = scale<int16_t>(levels[i], load<16>(rows.dequant_mul + 16 * i, 0), qp_per, kScaleShift<N>);
  split_rows(c, scaled);
}

template <int N>
[[gnu::always_inline]] inline void dequantise_block(I32x8 (&c)[N], const BlockLevels<N>& levels,
                                                    const QuantRows& rows, int qp_per) {
  constexpr int kShift = kScaleShift<N>;
  I16 split[N];
  split_rows(split, levels);
  for (int u = 0; u < N; ++u) {
    const I32x8 product = widen_lower(split[u]) * load_wide<N>(rows.dequant_mul + N * u);
    c[u] = ((product << qp_per) + (1 << (kShift - 1))) >> kShift;
  }
}

template <int W, int kRuns = kLanes / W, typename Pixel, typename Lane, int N>
[[gnu::always_inline]] inline void reconstruct(Pixel* recon, Steps recon_steps, const Pixel* pred,
                                               Steps pred_steps, Lane (&c)[N], int max) {
  inverse_1d(c);
  transpose_blocks(c);
  inverse_1d(c);
  for (int y = 0; y < N; ++y) {
    const Lane residual = (c[y] + 32) >> 6;
    const Lane prediction = widen_to<Lane>(to_i16(load<W, kRuns>(pred + y * pred_steps.row, pred_steps.run)));
    store<W, kRuns>(recon + y * recon_steps.row, recon_steps.run, to_samples(prediction + residual, max));
  }
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

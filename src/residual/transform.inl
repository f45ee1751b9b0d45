#pragma once

// Transforms, quantiser and reconstruction on bands: rows of four 4x4 blocks, or of two 8x8 blocks, side by
// side in sixteen lanes. Coefficients and levels of a band are in column order: row u holds horizontal
// frequency u of all blocks, and within a block the lanes hold the vertical frequencies.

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

// Clause 8.5.12.2.
template <typename Lane>
[[gnu::always_inline]] inline void inverse_1d(Lane (&d)[4]) {
  const Lane e0 = d[0] + d[2], e1 = d[0] - d[2], e2 = (d[1] >> 1) - d[3], e3 = d[1] + (d[3] >> 1);
  d[0] = e0 + e3;
  d[1] = e1 + e2;
  d[2] = e1 - e2;
  d[3] = e0 - e3;
}

// Clause 8.5.13.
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

template <typename T, int N>
[[gnu::always_inline]] inline void transpose_blocks(Lanes<T> (&rows)[N]) {
  if constexpr (N == 4) {
    transpose4(rows);
  } else {
    transpose8(rows);
  }
}

// --- From samples to coefficients

// Only the first kRuns runs of a row are read; the other lanes are 0.
template <int W, int kRuns = 16 / W, typename Pixel, typename T, int N>
[[gnu::always_inline]] inline void forward(Lanes<T> (&c)[N], const Pixel* src, Steps src_steps,
                                           const Pixel* pred, Steps pred_steps) {
  I16 rows[N];  // the first pass fits into 16 bits at every depth
  for (int y = 0; y < N; ++y) {
    rows[y] = to_i16(load<W, kRuns>(src + y * src_steps.row, src_steps.run)) -
              to_i16(load<W, kRuns>(pred + y * pred_steps.row, pred_steps.run));
  }
  forward_1d(rows);
  transpose_blocks(rows);
  for (int u = 0; u < N; ++u) {
    if constexpr (sizeof(T) == 2) {
      c[u] = rows[u];
    } else {
      c[u] = widen(rows[u]);
    }
  }
  forward_1d(c);
}

// --- From coefficients to levels

// The quantiser's product and shift ask for magnitudes of 16 bits and for signs of all ones or none.
inline I16 magnitude(const I16& c) {
  return abs(c);
}
inline I16 magnitude(const I32& c) {
  return truncate(abs(c));
}
inline I16 sign(const I16& c) {
  return c >> 15;
}
inline I16 sign(const I32& c) {
  return narrow(c >> 31);
}

// `fraction_bits` are what the product has beyond the 15 bits of a rounding offset.
template <int N, typename Lane>
[[gnu::always_inline]] inline void quantise(I16 (&levels)[N], const Lane (&c)[N], const QuantRows& rows,
                                            int fraction_bits) {
  for (int u = 0; u < N; ++u) {
    const I32 product = multiply_wide(magnitude(c[u]), load_repeated<N>(rows.quant_mul + N * u));
    const I32 offset = widen(load_repeated<N>(rows.round_off + N * u)) << fraction_bits;
    const I16 level = narrow(shift_right_unsigned(product + offset, 15 + fraction_bits));
    levels[u] = (level ^ sign(c[u])) - sign(c[u]);
  }
}

// --- From levels to samples

inline I32 multiply_signed(const I16& a, const I16& positive) {
  const I32 sign_a = widen(a >> 15);
  return (multiply_wide(abs(a), positive) ^ sign_a) - sign_a;
}

// The upper halves of signed products.
inline I16 multiply_high(const I16& a, const I16& b) {
#ifdef H264OUT_LEVEL_plain
  return truncate(multiply_signed(a, b) >> 16);
#else
  return each(a, b, [](auto x, auto y) { return Reg<int16_t>(H264OUT_MM(mulhi_epi16)(Raw(x), Raw(y))); });
#endif
}

// Clauses 8.5.12.1 and 8.5.13: level * factor * 2^(qp_per - shift), rounded. With 8-bit samples, residuals of
// full contrast can overflow 16 bits at high QPs. They wrap, here and in the inverse transform, as in
// FFmpeg's H.264 decoder (seen in 5.1).
template <typename T>
inline Lanes<T> scale(const I16& level, const I16& factor, int qp_per, int shift) {
  if constexpr (sizeof(T) == 4) {
    return ((multiply_signed(level, factor) << qp_per) + splat(1 << (shift - 1))) >> shift;
  } else {
    const I16 low = level * factor;
    if (qp_per >= shift) return low << (qp_per - shift);
    // A right shift of the 32-bit product, plus the last bit that it drops.
    const int right = shift - qp_per;
    return (multiply_high(level, factor) << (16 - right)) + shift_right_unsigned(low, right) +
           shift_right_unsigned(low << (16 - right), 15);
  }
}

template <typename T, int N>
[[gnu::always_inline]] inline void dequantise(Lanes<T> (&c)[N], const I16 (&levels)[N], const QuantRows& rows,
                                              int qp_per) {
  for (int u = 0; u < N; ++u) {
    c[u] = scale<T>(levels[u], load_repeated<N>(rows.dequant_mul + N * u), qp_per, N == 4 ? 4 : 6);
  }
}

template <int W, int kRuns = 16 / W, typename Pixel, typename T, int N>
[[gnu::always_inline]] inline void reconstruct(Pixel* recon, Steps recon_steps, const Pixel* pred,
                                               Steps pred_steps, Lanes<T> (&c)[N], int max) {
  inverse_1d(c);
  transpose_blocks(c);
  inverse_1d(c);
  for (int y = 0; y < N; ++y) {
    const Lanes<T> residual = (c[y] + splat(T{32})) >> 6;
    const Lanes<T> prediction = widen(load<W, kRuns>(pred + y * pred_steps.row, pred_steps.run));
    store<W, kRuns>(recon + y * recon_steps.row, recon_steps.run, to_samples(prediction + residual, max));
  }
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

#include "inque/lookahead_kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

template <typename Lane>
[[gnu::always_inline]] inline void hadamard_1d(Lane (&x)[8]) {
  for (int distance = 1; distance < 8; distance *= 2) {
    for (int i = 0; i < 8; ++i) {
      if ((i & distance) != 0) continue;
      const Lane a = x[i], b = x[i + distance];
      x[i] = a + b;
      x[i + distance] = a - b;
    }
  }
}

// Returns the magnitudes of the transformed columns, without a sign. Those of 10-bit samples take all 16
// bits, but the last step, which makes sums and differences of two numbers, needs no more to tell how large
// these are.
template <typename Pixel>
H264OUT_INLINE void transform_columns(I16 (&x)[8]) {
  if constexpr (sizeof(Pixel) == 1) {
    hadamard_1d(x);
    for (I16& column : x) column = abs(column);
    return;
  }
  for (int distance = 1; distance < 4; distance *= 2) {
    for (int i = 0; i < 8; ++i) {
      if ((i & distance) != 0) continue;
      const I16 a = x[i], b = x[i + distance];
      x[i] = a + b;
      x[i + distance] = a - b;
    }
  }
  for (int i = 0; i < 4; ++i) {
    const I16 a = x[i], b = x[i + 4], c = I16{} - b;
    x[i] = max(a, c) - min(a, c);
    x[i + 4] = max(a, b) - min(a, b);
  }
}

// Returns how many bits each number has, up to 12.
H264OUT_INLINE I16 lengths_of(const I16& level) {
  I16 length{};
#ifdef __SSSE3__
  alignas(16) static constexpr uint8_t kLengths[16] = {0, 1, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 4, 4};
  for (int bit = 0; bit < 12; bit += 4)
    length = length + look_up(kLengths, min(level >> bit, splat<int16_t>(15)));
#else
  for (int bit = 0; bit < 12; ++bit) length = length + min(level >> bit, splat<int16_t>(1));
#endif
  return length;
}

// Returns the bits of two 8x8 blocks of differences that lie side by side.
template <typename Pixel>
H264OUT_INLINE uint32_t bits_of(I16 (&rows)[8], const uint16_t weights[64]) {
  hadamard_1d(rows);
  transpose8(rows);
  transform_columns<Pixel>(rows);
  const I16 quantiser = splat<int16_t>(2622);
  I16 lengths{};
  for (int u = 0; u < 8; ++u)
    lengths =
        lengths + lengths_of(multiply_high(multiply_high(rows[u], load<8>(weights + 8 * u, 0)), quantiser));
  // A level of n bits takes about 2 n bits in the stream. The estimate counts a quarter of that.
  LaneSum sum;
  sum.add(lengths);
  return (sum.left() + 1) / 2 + (sum.right() + 1) / 2;
}

template <typename Pixel>
uint32_t residual_bits(const Pixel* block, const Pixel* prediction, const uint16_t weights[64]) {
  uint32_t bits = 0;
  for (int i = 0; i < 256; i += 128) {
    I16 rows[8];
    for (int y = 0; y < 8; ++y)
      rows[y] = to_i16(load<16>(block + i + 16 * y, 0)) - to_i16(load<16>(prediction + i + 16 * y, 0));
    bits += bits_of<Pixel>(rows, weights);
  }
  return bits;
}

struct HalfSums {
  uint32_t of[2];
};
H264OUT_INLINE HalfSums sums_of_halves(const I16& a) {
  LaneSum sum;
  sum.add(a);
  return {{sum.left(), sum.right()}};
}

template <typename Pixel>
uint32_t intra_cost(const Pixel* mb, ptrdiff_t stride, bool has_left, bool has_top, int neutral,
                    const uint16_t weights[64]) {
  enum Mode { kFromTop, kFromLeft, kMean };  // numbered as they are sent
  uint32_t cost = 4;
  int last_mode = kMean;
  const I16 missing = splat(static_cast<int16_t>(neutral));
  for (int i = 0; i < 2; ++i, mb += 8 * stride) {
    const bool top_exists = has_top || i > 0;
    const I16 top = top_exists ? to_i16(load<16>(mb - stride, 0)) : missing;
    I16 rows[8], left[8], left_sum{}, from_top{}, from_left{}, from_mean{};
    for (int y = 0; y < 8; ++y) {
      const Pixel* const row = mb + y * stride;
      rows[y] = to_i16(load<16>(row, 0));
      left[y] = has_left ? first_of_halves(to_i16(load<16>(row - 1, 0)))
                         : splat_halves(static_cast<int16_t>(neutral), static_cast<int16_t>(row[7]));
      left_sum = left_sum + left[y];
      from_top = from_top + abs(rows[y] - top);
      from_left = from_left + abs(rows[y] - left[y]);
    }
    // Every lane of left_sum holds the sum of its half's column.
    alignas(32) int16_t column_sums[16];
    store(column_sums, left_sum);
    const HalfSums above = sums_of_halves(top);
    const auto mean = [&](int half) {
      return static_cast<int16_t>((column_sums[8 * half] + static_cast<int>(above.of[half]) + 8) >> 4);
    };
    const I16 means = splat_halves(mean(0), mean(1));
    for (int y = 0; y < 8; ++y) from_mean = from_mean + abs(rows[y] - means);

    const HalfSums top_sads = sums_of_halves(from_top), left_sads = sums_of_halves(from_left),
                   mean_sads = sums_of_halves(from_mean);
    int16_t takes_top[2], takes_left[2];
    for (int half = 0; half < 2; ++half) {
      // At equal cost the mean is preferred, and then the row above.
      uint32_t least = mean_sads.of[half];
      int mode = kMean;
      if (top_exists && top_sads.of[half] < least) least = top_sads.of[half], mode = kFromTop;
      if ((has_left || half > 0) && left_sads.of[half] < least) mode = kFromLeft;
      takes_top[half] = mode == kFromTop ? -1 : 0;
      takes_left[half] = mode == kFromLeft ? -1 : 0;
      cost += static_cast<uint32_t>(mode > last_mode ? mode - last_mode : last_mode - mode);
      last_mode = mode;
    }
    const I16 top_mask = splat_halves(takes_top[0], takes_top[1]),
              left_mask = splat_halves(takes_left[0], takes_left[1]);
    const I16 fixed = means ^ masked(top ^ means, top_mask);
    for (int y = 0; y < 8; ++y) rows[y] = rows[y] - (fixed ^ masked(left[y] ^ fixed, left_mask));
    cost += bits_of<Pixel>(rows, weights);
  }
  return cost;
}

}  // namespace

template <typename Pixel>
extern constexpr LookaheadKernels<Pixel> kLookaheadKernels = {.residual_bits = residual_bits<Pixel>,
                                                              .intra_cost = intra_cost<Pixel>};

template const LookaheadKernels<uint8_t> kLookaheadKernels<uint8_t>;
template const LookaheadKernels<uint16_t> kLookaheadKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL

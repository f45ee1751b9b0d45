#include "input/lookahead_kernels.h"
#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// Does the steps that join numbers less than `end` apart. All of them make the whole transform.
template <int end = 8, typename Lane>
[[gnu::always_inline]] inline void hadamard_1d(Lane (&x)[8]) {
  for (int distance = 1; distance < end; distance *= 2) {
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
  hadamard_1d<4>(x);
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

// Two 8x8 blocks side by side, and their neighbours.
struct BlockPair {
  I16 rows[8], left[8], top;
};

template <typename Pixel>
H264OUT_INLINE BlockPair load_blocks(const Pixel* first, ptrdiff_t stride, bool has_left, bool has_top,
                                     int neutral) {
  const auto missing = static_cast<int16_t>(neutral);
  BlockPair blocks;
  blocks.top = has_top ? to_i16(load<16>(first - stride, 0)) : splat(missing);
  for (int y = 0; y < 8; ++y, first += stride) {
    blocks.rows[y] = to_i16(load<16>(first, 0));
    blocks.left[y] = has_left ? first_of_halves(to_i16(load<16>(first - 1, 0)))
                              : splat_halves(missing, static_cast<int16_t>(first[7]));
  }
  return blocks;
}

// One number for each of the two blocks.
struct PairSums {
  uint32_t of[2];
};
H264OUT_INLINE PairSums sums_of_halves(const I16& a) {
  LaneSum sum;
  sum.add(a);
  return {{sum.left(), sum.right()}};
}

// `predict(y)` returns the prediction of row y.
template <typename Predict>
H264OUT_INLINE PairSums measure_sads(const BlockPair& blocks, Predict predict) {
  I16 sads{};
  for (int y = 0; y < 8; ++y) sads = sads + abs(blocks.rows[y] - predict(y));
  return sums_of_halves(sads);
}

// Returns the rounded mean of the neighbours of each block.
H264OUT_INLINE I16 means_of(const BlockPair& blocks) {
  I16 column{};
  for (const I16& left : blocks.left) column = column + left;
  alignas(32) int16_t columns[16];
  store(columns, column);
  const PairSums above = sums_of_halves(blocks.top);
  const auto mean = [&](int i) {
    return static_cast<int16_t>((columns[8 * i] + static_cast<int>(above.of[i]) + 8) >> 4);
  };
  return splat_halves(mean(0), mean(1));
}

template <typename Pixel>
uint32_t intra_cost(const Pixel* mb, ptrdiff_t stride, bool has_left, bool has_top, int neutral,
                    const uint16_t weights[64]) {
  enum Mode { kFromTop, kFromLeft, kMean };  // what a mode takes depends on its distance from the last one
  uint32_t cost = 4;
  int last_mode = kMean;
  for (int lower = 0; lower < 2; ++lower) {
    const bool top_exists = has_top || lower != 0;
    BlockPair blocks = load_blocks(mb + lower * 8 * stride, stride, has_left, top_exists, neutral);
    const I16 means = means_of(blocks);
    const PairSums from_top = measure_sads(blocks, [&](int) { return blocks.top; }),
                   from_left = measure_sads(blocks, [&](int y) { return blocks.left[y]; }),
                   from_mean = measure_sads(blocks, [&](int) { return means; });
    int16_t takes_top[2], takes_left[2];
    for (int i = 0; i < 2; ++i) {
      // At equal cost the mean is preferred, and then the row above.
      uint32_t least = from_mean.of[i];
      int mode = kMean;
      if (top_exists && from_top.of[i] < least) least = from_top.of[i], mode = kFromTop;
      if ((has_left || i > 0) && from_left.of[i] < least) mode = kFromLeft;
      takes_top[i] = mode == kFromTop ? -1 : 0;
      takes_left[i] = mode == kFromLeft ? -1 : 0;
      cost += static_cast<uint32_t>(mode > last_mode ? mode - last_mode : last_mode - mode);
      last_mode = mode;
    }
    const I16 use_top = splat_halves(takes_top[0], takes_top[1]),
              use_left = splat_halves(takes_left[0], takes_left[1]);
    const I16 other = means ^ masked(blocks.top ^ means, use_top);
    for (int y = 0; y < 8; ++y)
      blocks.rows[y] = blocks.rows[y] - (other ^ masked(blocks.left[y] ^ other, use_left));
    cost += bits_of<Pixel>(blocks.rows, weights);
  }
  return cost;
}

}  // namespace

template <typename Pixel>
extern constexpr LookaheadKernels<Pixel> kLookaheadKernels = {.intra_cost = intra_cost<Pixel>};

template const LookaheadKernels<uint8_t> kLookaheadKernels<uint8_t>;
template const LookaheadKernels<uint16_t> kLookaheadKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL

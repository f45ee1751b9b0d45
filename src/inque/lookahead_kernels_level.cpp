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

template <typename Lane>
void add_code_lengths(LaneSum& sum, Lane (&columns)[8], const uint16_t weights[64]) {
  constexpr int kLevelBits = 12;  // no level is longer
  const I16 quantiser = splat<int16_t>(2622);
  for (int u = 0; u < 8; ++u) {
    const I16 level =
        multiply_high(multiply_high(magnitude(columns[u]), load<8>(weights + 8 * u, 0)), quantiser);
    I16 length{};
    for (int bit = 0; bit < kLevelBits; ++bit) length = length + min(level >> bit, splat<int16_t>(1));
    sum.add(length);
  }
}

template <typename Pixel>
[[gnu::flatten]] uint32_t residual_bits(const Pixel* block, const Pixel* prediction,
                                        const uint16_t weights[64]) {
  uint32_t bits = 0;
  for (int i = 0; i < 256; i += 128) {  // two 8x8 blocks side by side
    I16 rows[8];
    for (int y = 0; y < 8; ++y)
      rows[y] = to_i16(load<16>(block + i + 16 * y, 0)) - to_i16(load<16>(prediction + i + 16 * y, 0));
    hadamard_1d(rows);
    transpose8(rows);
    LaneSum lengths;
    if constexpr (sizeof(Pixel) == 1) {
      hadamard_1d(rows);
      add_code_lengths(lengths, rows, weights);
    } else {  // the coefficients of 10-bit samples don't fit into 16 bits
      I32 wide[8];
      for (int x = 0; x < 8; ++x) wide[x] = widen(rows[x]);
      hadamard_1d(wide);
      add_code_lengths(lengths, wide, weights);
    }
    // A level of n bits takes about 2 n bits in the stream. The estimate counts a quarter of that.
    bits += (lengths.left() + 1) / 2 + (lengths.right() + 1) / 2;
  }
  return bits;
}

}  // namespace

template <typename Pixel>
extern constexpr LookaheadKernels<Pixel> kLookaheadKernels = {.residual_bits = residual_bits<Pixel>};

template const LookaheadKernels<uint8_t> kLookaheadKernels<uint8_t>;
template const LookaheadKernels<uint16_t> kLookaheadKernels<uint16_t>;

}  // namespace h264out::H264OUT_LEVEL

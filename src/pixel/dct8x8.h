#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// Cosine transforms of 8x8 blocks, with which source pictures are measured and cleaned. They have nothing to
// do with the transforms of the standard. `Pixel` is uint8_t for 8-bit samples, or uint16_t for samples of 9
// or 10 bits; strides are in samples. The coefficient of horizontal frequency u and vertical frequency v is
// entry 8 * u + v.
template <class Pixel>
struct Dct8x8Kernels {
  // `forward` makes coefficients of 0.88 times their orthonormal size, and `inverse` turns them back into
  // samples of at most `max`. Every sample returns to within 2 of its value.
  void (*forward)(int16_t coefficients[64], const Pixel* block, ptrdiff_t stride);
  void (*inverse)(Pixel* block, const int16_t coefficients[64], ptrdiff_t stride, int max);

  // This transform is for statistics. The coefficients of 8-bit blocks have exactly the orthonormal size.
  void (*spectrum)(int16_t coefficients[64], const Pixel* block, ptrdiff_t stride);
};

template <class Pixel>
const Dct8x8Kernels<Pixel>& dct8x8_kernels(CpuLevel level);

}  // namespace h264out

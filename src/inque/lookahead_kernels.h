#pragma once

#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// Kernels of the look-ahead alone. `Pixel` is uint8_t for 8-bit samples, or uint16_t for up to 10 bits.
template <class Pixel>
struct LookaheadKernels {
  // Roughly the bits of a packed 16x16 block after a packed prediction: the lengths of its Hadamard
  // coefficients, in four 8x8 blocks. `weights` turn them into levels, by horizontal and vertical frequency,
  // in the units of the quantiser.
  uint32_t (*residual_bits)(const Pixel* block, const Pixel* prediction, const uint16_t weights[64]);
};

template <class Pixel>
const LookaheadKernels<Pixel>& lookahead_kernels(CpuLevel level);

}  // namespace h264out

#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// The kernels that only the look-ahead uses. `Pixel` is uint8_t for 8-bit samples, and uint16_t for those of
// 9 or 10 bits.
template <class Pixel>
struct LookaheadKernels {
  // Estimates the bits of a packed 16x16 block with a packed prediction, from the lengths of its quantised
  // Hadamard coefficients in four 8x8 blocks. `weights` are the multipliers of the quantiser, by horizontal
  // and vertical frequency.
  uint32_t (*residual_bits)(const Pixel* block, const Pixel* prediction, const uint16_t weights[64]);

  // Returns the same for a macroblock of a picture whose 8x8 blocks are predicted from their neighbours in
  // the source: from the column to the left, from the row above, or by their mean. To that it adds what it
  // takes to tell the modes. `neutral` takes the place of samples that are missing.
  uint32_t (*intra_cost)(const Pixel* mb, ptrdiff_t stride, bool has_left, bool has_top, int neutral,
                         const uint16_t weights[64]);
};

template <class Pixel>
const LookaheadKernels<Pixel>& lookahead_kernels(CpuLevel level);

}  // namespace h264out

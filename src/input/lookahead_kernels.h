#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// The kernels that only the look-ahead uses. `Pixel` is uint8_t for 8-bit samples, and uint16_t for those of
// 9 or 10 bits.
template <class Pixel>
struct LookaheadKernels {
  // Estimates the bits of an intra macroblock, from the lengths of its quantised Hadamard coefficients. Each
  // of its 8x8 blocks is predicted from its neighbours in the source, whichever fits best: from the row
  // above, from the column to the left, or by their mean. `neutral` takes the place of samples that are
  // missing. `weights` are the multipliers of the quantiser, by horizontal and vertical frequency.
  uint32_t (*intra_cost)(const Pixel* mb, ptrdiff_t stride, bool has_left, bool has_top, int neutral,
                         const uint16_t weights[64]);
};

template <class Pixel>
const LookaheadKernels<Pixel>& lookahead_kernels(CpuLevel level);

}  // namespace h264out

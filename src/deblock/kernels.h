#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// One edge of a macroblock, up to 16 lines across it. Thresholds are in the scale of the samples.
struct EdgeFilter {
  int16_t alpha, beta;
  int16_t max;           // largest sample value
  int16_t tc0[3];        // of strengths 1 to 3
  uint8_t strength[16];  // of each line; a filter leaves alone those that are not its own
};

// Filters of clause 8.7.2. `q0` is the first sample behind the edge on the first line. A vertical edge has
// its lines below one another, a horizontal one beside one another; `count` is 8 or 16.
template <class Pixel>
struct DeblockKernels {
  using Filter = void(Pixel* q0, ptrdiff_t stride, int count, const EdgeFilter& edge);

  // By plane (0 luma, 1 chroma) and strength (0: 1 to 3; 1: 4).
  Filter* vertical_edge[2][2];
  Filter* horizontal_edge[2][2];
};

// The kernels of a processor level, for uint8_t and uint16_t.
template <class Pixel>
const DeblockKernels<Pixel>& deblock_kernels(CpuLevel level);

}  // namespace h264out

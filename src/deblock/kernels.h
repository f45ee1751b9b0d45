#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

enum EdgeDirection : uint8_t { kVerticalEdges, kHorizontalEdges };

// Says what the bits of EdgeStrengths stand for.
enum class EdgeBits : uint8_t {
  left_of_blocks,  // bit block_index(): the left edge of a 4x4 luma block
  top_of_blocks,   // its top edge
  // These are for the left edge of a macroblock where one of two neighbouring MBAFF pairs is coded as fields
  // and the other one as frames. Bit i stands for luma line i.
  lines_beside_frames,
  lines_beside_fields,  // lines of 4:2:0 chroma go with luma lines of their parity
};

// Boundary strengths of the four edges that a macroblock has in one direction.
struct EdgeStrengths {
  uint16_t filtered;  // where the strength is above 0
  uint16_t raised;    // where it is above 1
  // The raised strength on the macroblock's outer edge (2 to 4), and inside (2 or 3). An edge with strength 4
  // has it along its whole length.
  uint8_t strength[2];
  EdgeBits bits;
  bool transform_8x8;  // luma has no edges 1 and 3
};

// Thresholds of a plane at one QP, in the scale of its samples.
struct EdgeLimits {
  int16_t alpha, beta;
  int16_t tc0[3];  // of strengths 1 to 3
  int16_t max;     // largest sample value
};

template <class Pixel>
struct MbEdges {
  Pixel* first[3];    // the macroblock's first sample in each plane
  ptrdiff_t step[2];  // from line to line, in luma and in chroma
  int chroma_format_idc;
  const EdgeLimits* limits[2][3];  // of the outer edge and of those inside, by plane
};

// Filters of clause 8.7.2, for all planes of a macroblock. Samples up to 4 columns to its right may be read
// and stored as they were.
template <class Pixel>
struct DeblockKernels {
  void (*filter[2])(const MbEdges<Pixel>& mb, const EdgeStrengths& strengths);  // by EdgeDirection
};

// The kernels of a processor level, for uint8_t and uint16_t.
template <class Pixel>
const DeblockKernels<Pixel>& deblock_kernels(CpuLevel level);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Which neighbours of the macroblock intra prediction may use, as a set of EdgePart; above right is told
// apart.
struct IntraAvailability {
  uint8_t parts = 0;
  bool above_right = false;
  bool mixed_left = false;  // only one of the two macroblocks to the left is usable
};
template <class Pel>
IntraAvailability intra_availability(const SliceMbContext<Pel>& mb);

// The edge of a whole component of the macroblock (0 Y, 1 Cb, 2 Cr), from the reconstructed picture.
template <class Pel>
void load_edge(const SliceMbContext<Pel>& mb, uint32_t available, int component, IntraEdge<Pel>& edge);

// The edge of a luma block of NxN samples in column x and row y of such blocks, and what of it is
// available. Blocks of the macroblock itself are taken from `recon`.
template <int N, class Pel>
uint32_t load_block_edge(const SliceMbContext<Pel>& mb, const IntraAvailability& around, const Pel* recon,
                         int x, int y, IntraEdge<Pel>& edge);

}  // namespace h264out

#pragma once

#include "residual/intra_edge.h"
#include "slice/mb_context.h"

namespace h264out {

template <class Pixel>
IntraAvailability intra_availability(const SliceMbContext<Pixel>& mb);

// The edge of a whole component of the macroblock (0 Y, 1 Cb, 2 Cr), from the reconstructed picture.
template <class Pixel>
void load_edge(const SliceMbContext<Pixel>& mb, uint32_t available, int component, IntraEdge<Pixel>& edge);

// The edge of a luma block of NxN samples in column x and row y of such blocks, and what of it is
// available. Blocks of the macroblock itself are taken from `recon`.
template <int N, class Pixel>
uint32_t load_block_edge(const SliceMbContext<Pixel>& mb, const IntraAvailability& around, const Pixel* recon,
                         int x, int y, IntraEdge<Pixel>& edge);

}  // namespace h264out

#pragma once

#include "deblock/kernels.h"
#include "deblock/strength.h"

namespace h264out {

// Filters the edges that a macroblock owns, in all planes: left to right, then top to bottom (clause 8.7).
template <class Pel>
void filter_edges(const DeblockJob& job, int32_t address, const EdgeStrengths& strengths,
                  const DeblockKernels<Pel>& kernels);

}  // namespace h264out

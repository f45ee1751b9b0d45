#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Searches and codes the inter candidates of a macroblock: skipped or direct, as a whole, and in partitions.
// If the best prediction of the whole costs more than `hopeless`, it may leave the macroblock without any.
template <class Pel>
void decide_inter(SliceMbContext<Pel>& mb, uint32_t hopeless);

// For pictures without decisions: makes the candidate at hand one with the vector 0, and predicts its luma.
template <class Pel>
void take_still(SliceMbContext<Pel>& mb);

}  // namespace h264out

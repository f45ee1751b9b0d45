#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Chooses how the macroblock is coded at its QP. Afterwards the best() candidates and mb.best_type describe
// it, and mb.best_bits is its size.
template <class Pixel>
void decide_macroblock(SliceMbContext<Pixel>& mb);

}  // namespace h264out

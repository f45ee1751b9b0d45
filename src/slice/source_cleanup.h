#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Changes the copy of a source macroblock before it is coded: lifts nearly black luma to black, and removes
// noise.
template <class Pixel>
void clean_source(SliceMbContext<Pixel>& mb);

}  // namespace h264out

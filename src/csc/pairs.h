#pragma once

#include "csc/formats.h"
#include "csc/kernels/kernels.h"

namespace h264out {

// Whether one layout is converted into the other in one stage. Which routes other pairs take depends on this
// and must not change: the roundings on the way are part of the result.
bool is_direct_pair(CscFormat from, CscFormat to);

// Whether two layouts of a direct pair hold the same samples in the same places.
bool is_same_memory(CscFormat from, CscFormat to);

// Fills in the steps between the layouts of a direct pair, and where the main part of a row ends. From a
// layout to itself, these are the steps that change the colour standard. Some pairs are always computed in
// float.
void choose_steps(Conversion& conversion, bool in_float);

}  // namespace h264out

#pragma once

#include "csc/kernels/kernels.h"
#include "csc/plan.h"

namespace h264out {

// The factors that bring samples from the black, white and depth of one component state to those of another.
RangeChange range_change(const ComponentState& before, const ComponentState& after);

}  // namespace h264out

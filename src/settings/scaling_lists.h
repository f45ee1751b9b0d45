#pragma once

#include "settings/coding_params.h"

namespace h264out {

// The matrix that the settings ask for, as a parameter set sends it.
ScalingMatrix sent_scaling_matrix(const InternalSettings& settings);

// The lists of Tables 7-3 and 7-4.
ScalingMatrix default_scaling_matrix();

// What holds where no parameter set sends a matrix.
ScalingMatrix flat_scaling_matrix();

}  // namespace h264out

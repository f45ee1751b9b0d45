#pragma once

#include "csc/csc.h"

namespace h264out {

// Whether both descriptions are possible, the frames fit each other, and the options make sense.
bool frames_are_valid(const CscFrame& destination, const CscFrame& source, const CscOptions& options);

}  // namespace h264out

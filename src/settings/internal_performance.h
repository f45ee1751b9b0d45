#pragma once

#include "settings/internal_settings.h"

namespace h264out {

// Sets the coding tools as the settings' PerformanceLevel has them, and clamps the settings. If that number
// is out of range or PerformanceLevelOff is set, it returns false and changes nothing.
//
// No exported function calls this: h264OutVideoPerformance changes the host's record (performance.h).
bool apply_internal_performance_level(InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

#pragma once

#include "settings/internal_settings.h"

namespace h264out {

// Sets the coding tools as the settings' PerformanceLevel has them, and clamps the settings. False, with
// nothing changed: the level is not one, or PerformanceLevelOff is set.
//
// No exported function comes here: h264OutVideoPerformance changes the host's record (performance.h).
bool enc_apply_performance_level(InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

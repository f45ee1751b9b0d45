#pragma once

#include "settings/internal_settings.h"

// These functions bring the settings into range. They print nothing, and refuse only what no change could
// mend: the host is told of its errors when its own record is checked (checks.h).
namespace h264out {

enum class ClampResult {
  kUnchanged,
  kChanged,
  kImpossible,  // the frame size cannot be coded, or not at the chosen level
};

// One pass over all settings. Bounds depend on settings that the same pass may still change, so the result
// may need another one.
ClampResult clamp_settings_once(InternalSettings& settings, const FrameInfo& frame);

// Repeats the pass until nothing changes any more. Returns false if the settings don't settle or are
// impossible.
bool clamp_settings(InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

// Bringing the settings into range. Nothing is printed and nothing refused but what no change could mend:
// what the host ought to hear about is checked on its own record.
namespace h264out {

enum class ClampResult {
  kUnchanged,
  kChanged,
  kImpossible,  // the frame size cannot be coded, or not at the chosen level
};

// One pass over all settings. Bounds depend on settings that the same pass may still change, so the result
// may need another one.
ClampResult settings_validate_clamp(InternalSettings& settings, const FrameInfo& frame);

// Passes until nothing changes any more. False: they don't settle, or the settings are impossible.
bool settings_validate(InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

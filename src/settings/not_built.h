#pragma once

#include "settings/coding_params.h"

namespace h264out {

// Switches off what the encoder cannot do yet, and tells `warn` of it, so that no stream promises more than
// it holds.
void switch_off_missing_tools(InternalSettings& settings, const SettingsWarning& warn);

}  // namespace h264out

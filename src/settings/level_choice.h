#pragma once

#include <cstdint>

#include "settings/change_tracker.h"
#include "settings/internal_settings.h"

// What the profile and the level allow, for settings that are in range otherwise.
namespace h264out {

// Switches off the tools that the profile does not have.
void apply_profile_limits(ChangeTracker& change, InternalSettings& settings);

// The lowest level whose limits hold the settings; the highest one if none does.
int32_t choose_level(const InternalSettings& settings, const FrameInfo& frame);

// Reference frames that the chosen level, or the highest one, can hold beside the pictures that wait for
// their output, at most 16.
int32_t level_reference_capacity(const InternalSettings& settings, const FrameInfo& frame);

// Cuts the settings down to the chosen level. Returns false if it cannot hold them.
bool apply_level_limits(ChangeTracker& change, InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

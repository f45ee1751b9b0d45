#pragma once

#include <span>

#include "settings/preset.h"

// The video types of each family.
namespace h264out {

extern const std::span<const Preset> kGenericPresets;
extern const std::span<const Preset> kStreamingPresets;
extern const std::span<const Preset> kDevicePresets;
extern const std::span<const Preset> kDiscPresets;
extern const std::span<const Preset> kCffPresets;
extern const std::span<const Preset> kLongGopPresets;
extern const std::span<const Preset> kIntraPresets;

}  // namespace h264out

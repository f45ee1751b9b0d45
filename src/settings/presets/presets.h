/*
 * Gives the preset tables short names for profiles, rate modes and structures, and declares the
 * spans through which the presets are reached.
 */
#pragma once

#include <span>

#include "settings/internal_settings.h"
#include "settings/preset.h"

// The video types of each family.
namespace h264out {

// Short names for the tables of presets.
inline constexpr int32_t kBaseline = H264OUT_PROFILE_BASELINE;
inline constexpr int32_t kMain = H264OUT_PROFILE_MAIN;
inline constexpr int32_t kHigh = H264OUT_PROFILE_HIGH;
inline constexpr int32_t kHigh10 = H264OUT_PROFILE_HIGH_10;
inline constexpr int32_t kHigh422 = H264OUT_PROFILE_HIGH_422;
inline constexpr int32_t kCbr = H264OUT_RATE_CBR;
inline constexpr int32_t kVbr = H264OUT_RATE_VBR;
inline constexpr int32_t kAuto = H264OUT_LEVEL_AUTO;
inline constexpr int32_t kProgressive = H264OUT_PROGRESSIVE;
inline constexpr int32_t kInterlaced = H264OUT_INTERLACED;
inline constexpr int32_t kMbaff = H264OUT_MBAFF;

// A const variable at namespace scope is private to its file by default. These extern declarations
// make the spans visible to others, so a file that defines one has to include this header first.
extern const std::span<const Preset> kGenericPresets;
extern const std::span<const Preset> kStreamingPresets;
extern const std::span<const Preset> kDevicePresets;
extern const std::span<const Preset> kDiscPresets;
extern const std::span<const Preset> kCffPresets;
extern const std::span<const Preset> kLongGopPresets;
extern const std::span<const Preset> kIntraPresets;

}  // namespace h264out

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The settings that the encoder works on. They come from the host's EncoderSettings (convert.h), are brought
// into range once (clamp.h), and reach every room inside CodingParams.
namespace h264out {

template <size_t N>
using Ints = std::array<int32_t, N>;
template <size_t N>
using Text = std::array<char, N>;  // ends with 0
using ScalingLists4x4 = std::array<std::array<uint8_t, 16>, 6>;
using ScalingLists8x8 = std::array<std::array<uint8_t, 64>, 2>;

inline constexpr int32_t kAutoLevel = 100;

// RCMode.
enum RateMode : int32_t {
  kConstantQp = 0,
  kVariableRate = 1,
  kConstantRate = 2,
  kQuantiserRatio = 3,
  kIntraSize = 4,  // intra-only formats: a size for every picture
};

// VUIFlags: with kVuiChosen the other bits say what the VUI holds.
enum VuiFlag : int32_t {
  kVuiChosen = 1 << 0,
  kVuiAspectRatio = 1 << 1,
  kVuiOverscan = 1 << 2,
  kVuiVideoSignal = 1 << 3,
  kVuiColour = 1 << 4,
  kVuiTiming = 1 << 6,
  kVuiNalHrd = 1 << 7,
  kVuiVclHrd = 1 << 8,
  kVuiPicStruct = 1 << 9,
  kVuiRestriction = 1 << 10,
};

// SeiMask, and the masks of single pictures.
enum SeiMessage : uint32_t {
  kSeiBufferingPeriod = 1u << 0,
  kSeiPicTiming = 1u << 1,
  kSeiPanScan = 1u << 2,
  kSeiRegisteredData = 1u << 4,
  kSeiUnregisteredData = 1u << 5,
  kSeiRecoveryPoint = 1u << 6,
  kSeiFramePacking = 1u << 24,
  kSeiSettingsInfo = 1u << 25,
};

// Members, defaults and meanings are in internal_settings.def.
struct InternalSettings {
#define H264OUT_SETTING(type, member, initial, key, change) type member{initial};
#define H264OUT_KEY(key, member)
#include "settings/internal_settings.def"

  friend bool operator==(const InternalSettings&, const InternalSettings&) = default;

  bool uses_hrd() const {
    return UseNalHRD != 0 || UseVclHRD != 0;
  }
};

// The source frames.
struct FrameInfo {
  int32_t Width = 352;
  int32_t Height = 288;

  friend bool operator==(const FrameInfo&, const FrameInfo&) = default;
};

// Changes while the encoder runs. An update of the host starts as a copy of the settings in force, into which
// take_update() brings what may change; it is then clamped and waits. Coding tools take effect with the next
// picture (tools_differ, copy_tools), everything else with the next IDR picture, if anything else differs.
void take_update(const InternalSettings& from, InternalSettings& to);
bool tools_differ(const InternalSettings& a, const InternalSettings& b);
void copy_tools(const InternalSettings& from, InternalSettings& to);

}  // namespace h264out

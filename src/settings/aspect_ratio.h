#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

inline constexpr int32_t kExtendedSar = 255;

struct AspectRatio {
  int32_t idc;  // aspect_ratio_idc, Table E-1
  int32_t sar_width, sar_height;
};

// The sample aspect ratio: that of the settings, or what follows from the aspect ratio of the picture.
AspectRatio derive_aspect_ratio(const InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

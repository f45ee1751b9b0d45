#pragma once

#include <cstdint>
#include <span>

#include "settings/internal_settings.h"

namespace h264out {

inline constexpr int kMostBFrames = 7;

// A B frame of a run between two anchors, where B frames can be references: its position in display order,
// and its level in the hierarchy. Frames of a level above 0 are references.
struct BFramePlace {
  uint8_t position, level;
};

// The frames of a run of 1 to 7 in coding order.
std::span<const BFramePlace> b_frame_order(const InternalSettings& settings, size_t frames);

}  // namespace h264out

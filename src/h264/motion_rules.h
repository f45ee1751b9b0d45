#pragma once

#include <algorithm>

#include "h264/mb_info.h"

// How motion is predicted from that of neighbours, in slices, in the look-ahead and in the reader of streams.
namespace h264out {

// The median of each component (8.4.1.3.1).
constexpr MotionVector median_of(MotionVector a, MotionVector b, MotionVector c) {
  const auto middle = [](int16_t x, int16_t y, int16_t z) {
    return std::max(std::min(x, y), std::min(std::max(x, y), z));
  };
  return {middle(a.x, b.x, c.x), middle(a.y, b.y, c.y)};
}

// The smaller of two reference indices; a negative one only counts if both are (8.4.1.2.2).
constexpr int smaller_reference(int a, int b) {
  return a >= 0 && b >= 0 ? std::min(a, b) : std::max(a, b);
}

}  // namespace h264out

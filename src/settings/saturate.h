/*
 * Narrows a 64-bit value to int32_t, stopping at the nearest limit instead of wrapping.
 */
#pragma once

#include <algorithm>
#include <cstdint>

namespace h264out {

constexpr int32_t saturate(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

}  // namespace h264out

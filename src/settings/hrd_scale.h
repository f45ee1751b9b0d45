#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

// HRD parameters (clause E.1.2) write a bit rate as value << (6 + bit_rate_scale) and a buffer size as
// value << (4 + cpb_size_scale).
namespace h264out {

inline constexpr int32_t kBitRateShift = 6;
inline constexpr int32_t kCpbSizeShift = 4;

// The buffer holds at least so many frames at the highest bit rate.
inline constexpr int32_t kFramesInBuffer = 4;

// The smallest scale with which `value` needs at most 16 bits. `shift` is one of the two above.
constexpr int32_t scale_to_fit(int32_t value, int32_t shift) {
  const uint32_t shifted = static_cast<uint32_t>(std::max(value, 0)) >> shift;
  return std::max(static_cast<int32_t>(std::bit_width(shifted)) - 16, 0);
}

// What a decoder reads for `value`: rounded down, but never 0.
constexpr int32_t hrd_rounded(int32_t value, int32_t shift, int32_t scale) {
  const int32_t total = shift + scale;
  return std::max(value >> total, 1) << total;
}

}  // namespace h264out

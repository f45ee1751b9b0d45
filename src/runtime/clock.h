#pragma once

#include <chrono>

namespace h264out {

// Milliseconds since some moment in the past. Never jumps when the date is set; only differences mean
// anything.
inline double clock_ms() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

}  // namespace h264out

#pragma once

#include <chrono>

namespace h264out {

// Returns the milliseconds since an arbitrary moment, so only differences mean anything. Setting the system's
// date does not change them.
inline double clock_ms() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

}  // namespace h264out

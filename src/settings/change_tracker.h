#pragma once

#include <algorithm>
#include <cstdint>

#include "settings/saturate.h"

namespace h264out {

// Changes settings and remembers whether any changed. A value that is changed and changed back counts.
class ChangeTracker {
 public:
  void set(int32_t& setting, int32_t value) {
    if (setting == value) return;
    setting = value;
    any_ = true;
  }
  void clamp(int32_t& setting, int64_t low, int64_t high) {
    set(setting, saturate(std::max(low, std::min<int64_t>(setting, high))));
  }
  bool any() const { return any_; }

 private:
  bool any_ = false;
};

}  // namespace h264out

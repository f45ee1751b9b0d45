#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// The tools that a performance level switches on, as far as the host's settings and the encoder's own have
// them in common. Levels go from 0 (fastest) to 15 (best); lower and higher numbers count as these two.
struct ToolLadder {
  int32_t level;

  constexpr bool cabac() const { return level >= 8; }
  constexpr int32_t subpel_mode() const { return level >= 7 ? kQuarterSamples : kWholeSamples; }
  constexpr bool partitions() const { return level >= 9; }
  constexpr bool fast_partitions() const { return level < 11; }
  constexpr bool fast_references() const { return level < 10; }
  constexpr bool fast_inter() const { return level < 13; }
  constexpr bool fast_intra() const { return level < 15; }
  constexpr bool hadamard() const { return level == 12 || level >= 14; }
  constexpr bool trial_coding() const { return level >= 10; }
  constexpr bool live() const { return level < 3; }
};

}  // namespace h264out

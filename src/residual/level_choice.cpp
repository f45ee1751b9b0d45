#include "residual/level_choice.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace h264out {
namespace {

// Errors of more levels than this are never worth it; the bound keeps sums within 32 bits.
constexpr int kLargestError = 12 * kLevelUnit;

// The state of BlockRates::magnitude behind a level of 0, 1 or more.
constexpr uint8_t kNextState[BlockRates::kStates][4] = {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 3, 4},
                                                        {4, 4, 5}, {5, 5, 6}, {6, 6, 7}, {7, 7, 7}};

}  // namespace

// Levels are chosen from the end, as they are sent, each for the contexts that those behind it leave. Then
// the block is cut where that pays most. Costs count from a block without levels.
void choose_levels(int16_t* levels, const uint8_t* scan, const int16_t* values, uint64_t candidates,
                   const BlockRates& rates, int lambda) {
  struct Choice {
    uint8_t position;
    int16_t level;
  } choices[64];
  int count = 0, state = 0;
  int behind = 0;  // cost of the levels so far
  int best_cut = INT32_MAX, first_kept = 0;
  for (; candidates != 0; ++count) {
    const int i = 63 - std::countl_zero(candidates);
    candidates ^= uint64_t{1} << i;
    const int size = std::abs(values[i]), dropped = std::min(size, kLargestError);
    const auto& magnitude = rates.magnitude[state];
    const auto cost_of = [&](int level) {
      const int error = size - level * kLevelUnit;
      const int bits =
          level == 1 ? magnitude.one : magnitude.two + (std::min(level, 15) - 2) * magnitude.each_more;
      return error * error - dropped * dropped + lambda * (rates.position[i].level + bits);
    };
    const int nearest = (size + kLevelUnit / 2) >> kLevelUnitBits;
    // The last level is left to the cut, which knows what it saves.
    const int upper = cost_of(nearest), lower = nearest > 1 ? cost_of(nearest - 1)
                                                : count > 0 ? 0
                                                            : INT32_MAX;
    const int level = nearest - (lower < upper);
    const int cut = level == 0 ? INT32_MAX : lambda * rates.position[i].end - behind;
    first_kept = cut < best_cut ? count : first_kept;
    best_cut = std::min(cut, best_cut);
    behind += std::min(lower, upper);
    state = kNextState[state][std::min(level, 2)];
    choices[count] = {scan[i], static_cast<int16_t>(values[i] < 0 ? -level : level)};
  }
  if (best_cut + behind >= 0) return;
  for (int k = first_kept; k < count; ++k) levels[choices[k].position] = choices[k].level;
}

}  // namespace h264out

/*
 * Holds choose_levels against simple rounding and against a search of the levels near each value,
 * over 500 random blocks of 16. One function, cost_of, prices all three results as squared error
 * plus lambda times bits, so their sums can be compared. The choice may not cost less than the
 * search, and may miss less than a tenth of what the search saves over rounding.
 */
#include "residual/level_choice.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <numeric>
#include <random>

#include "residual/residual_test.h"

namespace h264out {
namespace {

using Levels = std::array<int16_t, 16>;
constexpr int kLambda = 25;
const BlockRates& kRates = residual_test::some_rates().of[LevelRates::kLuma4x4];

Levels chosen(const Levels& values) {
  uint8_t scan[16];
  std::iota(scan, scan + 16, 0);
  uint64_t candidates = 0;
  // Bit i is set where the value reaches half a unit, which is where the nearest level is not 0.
  for (int i = 0; i < 16; ++i) candidates |= uint64_t{std::abs(values[i]) >= kLevelUnit / 2} << i;
  Levels levels = {};
  choose_levels(levels.data(), scan, values.data(), candidates, kRates, kLambda);
  return levels;
}

int64_t cost_of(const Levels& values, const Levels& levels) {
  int64_t error = 0, bits = 0;
  // Runs from the last position to the first, because the price of a level depends on how many
  // ones and larger levels come behind it.
  for (int i = 15, ones = 0, larger = 0; i >= 0; --i) {
    const int rest = values[i] - levels[i] * kLevelUnit, size = std::abs(levels[i]);
    error += rest * rest;
    if (size == 0) continue;
    // Entries 0 to 3 count the ones so far; after the first larger level, entries 4 to 7 count the
    // larger ones instead.
    const auto& magnitude = kRates.magnitude[larger > 0 ? 3 + std::min(larger, 4) : std::min(ones, 3)];
    // The end is paid once, at the last nonzero level, which this loop meets first.
    bits += kRates.position[i].level + (ones + larger == 0 ? kRates.position[i].end : 0);
    bits += size == 1 ? magnitude.one : magnitude.two + (size - 2) * magnitude.each_more;
    ++(size == 1 ? ones : larger);
  }
  return error + kLambda * bits;
}

// Of all levels from position `i` on that are the nearest, one less, or 0.
int64_t least_cost(const Levels& values, Levels& levels, int i) {
  if (i == 16) return cost_of(values, levels);
  const int nearest = (std::abs(values[i]) + kLevelUnit / 2) / kLevelUnit;
  int64_t least = INT64_MAX;
  // For a nearest level of 5 this tries 0, 4 and 5; for 1 it tries 0 and 1; for 0 only 0.
  for (int size = 0; size <= nearest; size = std::max(size + 1, nearest - 1)) {
    levels[i] = static_cast<int16_t>(values[i] < 0 ? -size : size);
    least = std::min(least, least_cost(values, levels, i + 1));
  }
  return least;
}

TEST(LevelChoice, GainsNearlyAllThatAFullSearchGainsOverRounding) {
  std::mt19937 random(1);
  int64_t of_rounding = 0, of_choice = 0, of_search = 0;
  for (int round = 0; round < 500; ++round) {
    Levels values, levels;
    for (int i = 0; i < 16; ++i) {
      const int reach = (1 + round % 5) * 3 * kLevelUnit / (i + 3);
      values[i] = static_cast<int16_t>(static_cast<int>(random() % (2 * reach)) - reach);
      // A quarter is added, not a half, so a magnitude goes up only from three quarters of a unit.
      levels[i] = static_cast<int16_t>((values[i] + (values[i] < 0 ? -1 : 1) * kLevelUnit / 4) / kLevelUnit);
    }
    of_rounding += cost_of(values, levels);
    of_choice += cost_of(values, chosen(values));
    // The search overwrites `levels`, so the cost of rounding has to be taken before it.
    of_search += least_cost(values, levels, 0);
  }
  EXPECT_GE(of_choice, of_search);
  EXPECT_LT(of_choice - of_search, (of_rounding - of_search) / 10);
}

}  // namespace
}  // namespace h264out

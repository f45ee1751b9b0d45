/*
 * Turns the states of the CABAC contexts into tables from which the cost of a block's levels can
 * be summed, per kind of block, in units of 1 / kBitUnit bit.
 */
#include "slice/level_rates.h"

#include <algorithm>

#include "h264/cabac_tables.h"

namespace h264out {

void estimate_level_rates(LevelRates& rates, const CabacContexts& contexts, bool field) {
  static constexpr uint8_t kCategory[LevelRates::kKinds] = {1, 2, 4, 5};  // ctxBlockCat
  const auto bits = [&](int context, bool bin) {
    return static_cast<int32_t>(kCabac.cost[bin][contexts[static_cast<size_t>(context)]] /
                                (65536 / kBitUnit));
  };
  for (int kind = 0; kind < LevelRates::kKinds; ++kind) {
    BlockRates& block = rates.of[kind];
    const bool large = kind == LevelRates::kLuma8x8;
    const int category = kCategory[kind],
              first = kind == LevelRates::kLumaAc || kind == LevelRates::kChromaAc;
    const int final = large ? 63 : 15;  // it has no flags
    int32_t zeros = 0;
    for (int i = first; i < final; ++i) {
      const int significant = h264::kSignificantContexts[field][category] +
                              (large ? h264::kSignificantInc8x8[field][i] : i - first);
      const int last = h264::kLastContexts[field][category] + (large ? h264::kLastInc8x8[i] : i - first);
      zeros += bits(significant, false);
      // The first number is what a nonzero level adds over a zero, the second what is added once,
      // at the last level. With levels at 0 and 2 only, both first numbers and the second one of 2
      // sum up to exactly the flags sent.
      block.position[i] = {bits(significant, true) + bits(last, false) - bits(significant, false),
                           zeros + bits(last, true) - bits(last, false)};
    }
    block.position[final] = {0, zeros};
    for (int state = 0; state < BlockRates::kStates; ++state) {
      // States 0 to 3 count the ones so far; from 4 on, larger levels have occurred. A magnitude
      // of 4 costs the second entry plus twice the third; kBitUnit pays for the sign.
      const int first_bin = h264::kLevelContexts[category] + (state < 4 ? state + 1 : 0);
      const int further_bins = h264::kLevelContexts[category] + 5 + std::max(state - 3, 0);
      block.magnitude[state] = {kBitUnit + bits(first_bin, false),
                                kBitUnit + bits(first_bin, true) + bits(further_bins, false),
                                bits(further_bins, true)};
    }
  }
}

}  // namespace h264out

#pragma once

#include <cstdint>

#include "slice/mb_context.h"

namespace h264out {

// Rate and squared error of a part of a candidate.
struct PartCost {
  uint32_t bits = 0;  // in 1 / kRateUnit
  uint32_t distortion = 0;
};

// Rate and distortion in one figure.
template <class Pel>
uint32_t cost_of(const SliceMbContext<Pel>& mb, uint32_t bits, uint32_t distortion) {
  const uint64_t cost =
      uint64_t{static_cast<uint32_t>(mb.lambda_mode)} * bits / kRateUnit + uint64_t{16} * distortion;
  return static_cast<uint32_t>(std::min<uint64_t>(cost, kNoCost));
}

// Whether a residual that takes so many bits lowers the cost.
template <class Pel>
bool pays(const SliceMbContext<Pel>& mb, uint32_t bits, uint32_t with, uint32_t without) {
  return uint64_t{static_cast<uint32_t>(mb.lambda_mode)} * bits + uint64_t{16 * kRateUnit} * with <
         uint64_t{16 * kRateUnit} * without;
}

// Rate of the levels of the luma candidate at hand, by quadrant.
template <class Pel>
void luma_level_bits(const SliceMbContext<Pel>& mb, bool transform8x8, uint32_t bits[4]);

// Of the chroma candidate at hand.
template <class Pel>
PartCost chroma_cost(const SliceMbContext<Pel>& mb);

// Of the luma candidate at hand, which is intra and has the MbFlag bits `type`.
template <class Pel>
PartCost intra_luma_cost(const SliceMbContext<Pel>& mb, uint32_t type);

// Compares the candidate at hand, whose parts cost as much as given, with the best so far, and keeps it if it
// is better. `type`: the MbFlag bits that it brings. Returns its cost.
template <class Pel>
uint32_t evaluate(SliceMbContext<Pel>& mb, uint32_t type, const PartCost& luma, const PartCost& chroma);

// Makes the luma candidate at hand the best one.
template <class Pel>
void keep(SliceMbContext<Pel>& mb, uint32_t type, uint32_t cost, uint32_t bits, uint32_t distortion);

// Leaves the luma candidate at hand without residual.
template <class Pel>
void take_prediction(SliceMbContext<Pel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// The motion of a partition: a match in one list, or in both.
struct PartChoice {
  Match list[2];
  uint32_t cost = kNoCost;
};

// From list 0, from list 1, and from both.
struct PartChoices {
  PartChoice of[3];

  const PartChoice& cheapest() const {
    return *std::min_element(of, of + 3, [](const auto& a, const auto& b) { return a.cost < b.cost; });
  }
};

// Searches a partition in the references of all lists. The macroblock as a whole comes first; `decided` holds
// the partitions before this one.
template <class Pel>
PartChoices search_part(SliceMbContext<Pel>& mb, const Motion& decided, const Part& part);

// Where film grain matters, averages of two predictions look too smooth.
template <class Pel>
uint32_t smooth_penalty(const SliceMbContext<Pel>& mb, uint32_t cost) {
  if (!mb.is_b || mb.picture->source->type_request == kRequestWeighted) return cost;
  return cost + static_cast<uint32_t>(mb.params->settings.FGOStrength) * cost / 512;
}

}  // namespace h264out

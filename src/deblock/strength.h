#pragma once

#include <cstdint>

#include "deblock/deblock.h"
#include "deblock/kernels.h"

namespace h264out {

// Boundary strengths of the edges that a macroblock owns (8.7.2.1): its left and top edge and those inside.
// All by EdgeDirection.
struct MbStrengths {
  EdgeStrengths edges[2];
  int32_t neighbour[2];  // behind the outer edge; the macroblock itself where that is not filtered

  // In MBAFF pictures an outer edge can lie against both macroblocks of a pair. It is then filtered in two
  // parts, against `neighbour` and the one after it, and is no part of `edges`.
  bool divided[2];
  EdgeStrengths parts[2][2];
};

class BoundaryStrengths {
 public:
  explicit BoundaryStrengths(const DeblockJob& job);

  void derive(int32_t address, MbStrengths& strengths) const;

 private:
  struct Motion;

  bool is(int32_t address, uint32_t flags) const { return (motion_[address].flags & flags) != 0; }
  uint32_t blocks_with_levels(int32_t address) const;
  Motion motion_of(int32_t address) const;
  void find_neighbours(int32_t address, MbStrengths& strengths) const;
  void find_pair_neighbours(int32_t address, MbStrengths& strengths) const;
  void derive_inter(int32_t address, MbStrengths& strengths) const;
  EdgeStrengths left_part(int32_t address, int32_t pair, int part) const;
  EdgeStrengths top_part(int32_t address, int32_t above) const;

  const MbInfo* const mbs_;
  const MbFilterInfo* const filter_;
  const MbMotion* const motion_;
  const int32_t width_;
  const bool mbaff_;
  const bool across_slices_;
  // Tell reference pictures apart, by list set, list and 1 + index; 0: the list is not used.
  uint16_t picture_ids_[3][2][1 + kMaxRefs] = {};
};

}  // namespace h264out

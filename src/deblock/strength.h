#pragma once

#include <cstdint>

#include "deblock/kernels.h"
#include "h264/mb_info.h"

namespace h264out {

// Boundary strengths of the edges that a macroblock owns (8.7.2.1): its left and top edge and those inside.
// Every array is indexed by EdgeDirection first.
struct MbStrengths {
  EdgeStrengths edges[2];
  int32_t neighbour[2];  // beyond the outer edge; the macroblock itself where that edge is not filtered

  // In MBAFF pictures an outer edge can lie against both macroblocks of a pair. It is then filtered in two
  // parts, against `neighbour` and the one after it, and is no part of `edges`.
  bool divided[2];
  EdgeStrengths parts[2][2];
};

// `Records` knows the macroblocks of a picture, by address:
//   int32_t width() const;                               width of the picture in macroblocks
//   bool mbaff() const;                                  whether this is an MBAFF frame
//   bool at_left(int32_t address) const;                 whether it is in the first column
//   uint32_t flags(int32_t address) const;               MbFlag and slice index
//   uint32_t blocks_with_levels(int32_t address) const;  luma blocks, by block_index()
//   bool across_slices(int32_t address) const;           whether edges to other slices are filtered
//   void compare_motion(int32_t address, int32_t left, int32_t upper, uint32_t (&moved)[2]) const;
// The last one finds the 4x4 blocks whose motion differs from that of the block to the left, and of the block
// above. `left` and `upper` are the macroblocks beyond the outer edges.
template <class Records>
class BoundaryStrengths {
 public:
  explicit BoundaryStrengths(const Records& records) : records_(records) {}

  void derive(int32_t address, MbStrengths& strengths) const;

 private:
  bool is(int32_t address, uint32_t flags) const { return (records_.flags(address) & flags) != 0; }
  void find_neighbours(int32_t address, MbStrengths& strengths) const;
  void find_pair_neighbours(int32_t address, MbStrengths& strengths) const;
  void derive_inter(int32_t address, MbStrengths& strengths) const;
  EdgeStrengths left_part(int32_t address, int32_t pair, int part) const;
  EdgeStrengths top_part(int32_t address, int32_t above) const;

  const Records records_;
};

}  // namespace h264out

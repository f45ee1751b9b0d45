#pragma once

#include "deblock/deblock.h"

namespace h264out {

// Shows the loop filter the macroblocks of a picture as the encoder keeps them, with a vector for each
// quadrant.
class EncoderRecords {
 public:
  explicit EncoderRecords(const DeblockJob& job);

  int32_t width() const { return width_; }
  bool mbaff() const { return mbaff_; }
  bool at_left(int32_t address) const { return filter_[address].x == 0; }
  uint32_t flags(int32_t address) const { return motion_[address].flags; }
  uint32_t blocks_with_levels(int32_t address) const { return mbs_[address].coded_bits[0] >> 1 & 0xffff; }
  bool across_slices(int32_t) const { return across_slices_; }
  bool is_filtered(int32_t) const { return true; }
  void compare_motion(int32_t address, int32_t left, int32_t upper, uint32_t (&moved)[2]) const;

 private:
  struct Motion;

  Motion motion_of(int32_t address) const;

  const MbInfo* const mbs_;
  const MbFilterInfo* const filter_;
  const MbMotion* const motion_;
  const int32_t width_;
  const bool mbaff_;
  const bool across_slices_;
  // Numbers that tell reference pictures apart, by list set, list and 1 + index; 0: the list is not used.
  uint16_t picture_ids_[3][2][1 + kMaxRefs] = {};
};

}  // namespace h264out

#pragma once

#include <cstdint>

#include "bitstream/mb_syntax_context.h"
#include "reader/stream_picture.h"

// Motion of skipped and direct macroblocks in B slices (clause 8.4.1.2).
namespace h264out {

class DirectMotion {
 public:
  DirectMotion(const StreamPicture& picture, const StreamSlice& slice);

  // Derives the motion of the quadrants whose bits are set. Only the motion around the macroblock must be
  // known.
  void derive(const MbContext& c, int32_t address, uint32_t quadrants, MbParts& parts) const;

 private:
  // Which way vertical vector components change from the co-located macroblock to the current one.
  enum class VerticalScale { none, frame_to_field, field_to_frame };
  struct Colocated {
    const ColocatedMb* mb;  // null if it is intra or unknown
    int row;                // the row of 4x4 blocks in it
    VerticalScale scale;

    int list(int quadrant) const { return mb->ref_idx[0][quadrant] >= 0 ? 0 : 1; }
  };

  void derive_spatial(const MbContext& c, int32_t address, uint32_t quadrants, MbParts& parts) const;
  void derive_temporal(const MbContext& c, int32_t address, uint32_t quadrants, MbParts& parts) const;
  void set_temporal(const MbContext& c, int32_t address, int column, int row, int block,
                    MbParts& parts) const;
  Colocated colocated(const MbContext& c, int32_t address, int row) const;
  bool colocated_is_still(const MbContext& c, int32_t address, int column, int row) const;
  int nearer_field(const StreamFrame& frame) const;
  int reference_of(const MbContext& c, uint32_t ref_id, VerticalScale scale) const;

  const StreamPicture& picture_;
  const StreamSlice& slice_;
};

}  // namespace h264out

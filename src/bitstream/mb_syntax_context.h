#pragma once

#include <cstdint>

#include "bitstream/slice_header.h"
#include "h264/chroma_format.h"
#include "h264/mb_info.h"
#include "h264/mbaff_neighbours.h"

// These records tell the macroblock writers what to code, and what surrounds it.
namespace h264out {

// What the macroblocks of a slice have in common.
struct SliceSyntax {
  const MbInfo* mbs = nullptr;  // all macroblocks of the picture, by address
  int32_t width = 0;            // that of the picture, in macroblocks
  SliceType type = kSliceI;
  int32_t qp = 0;
  bool cabac = false;
  bool mbaff = false;
  bool transform_8x8_mode = false;
  uint8_t chroma_format_idc = kChroma420;
  uint8_t bit_depth_luma = 8;
  uint8_t bit_depth_chroma = 8;
  uint8_t num_ref_idx_active[2] = {};  // as in the slice header
  uint8_t cabac_init_idc = 0;
  bool direct_8x8_inference = true;
  // The finer records that streams with MotionDetail::blocks have beside `mbs`; null for others.
  const MbParts* parts = nullptr;
};

// How finely the writers know motion: by quadrant, as the encoder makes it and MbInfo has it, or by 4x4 block
// with all types of sub-macroblocks, as in SliceSyntax::parts.
enum class MotionDetail { quadrants, blocks };

// What the writers carry from one macroblock of a slice to the next.
struct MbHistory {
  int32_t qp = 0;         // the last one sent, or the slice's
  int32_t qp_delta = 0;   // mb_qp_delta of the last macroblock, 0 if it sent none
  uint32_t skip_run = 0;  // skipped macroblocks that mb_skip_run has not counted yet
  bool any = false;       // whether the slice has begun
  bool skipped = false;   // whether the last macroblock was skipped
};

// A macroblock with its neighbours (clause 6.4).
class MbContext {
 public:
  // A row of blocks in a neighbouring macroblock.
  struct Block {
    const MbInfo* mb;  // null if the macroblock is not available
    int row;
  };
  // The macroblocks to the left (A) and above (B), or null.
  struct Neighbours {
    const MbInfo* a;
    const MbInfo* b;
  };

  MbContext(const SliceSyntax& slice, const MbInfo& mb, int32_t address)
      : slice(slice), mb(mb), a(at(mb.mb_a)), b(at(mb.mb_b)), address_(address) {
    for (int y = 0; y < 4; ++y) left_[y] = {a, y};
    if (slice.mbaff && a && is_field(*a) != is(kMbField)) mix_left();
  }

  const SliceSyntax& slice;
  const MbInfo& mb;
  const MbInfo* const a;
  const MbInfo* const b;

  bool is(uint32_t flags) const { return (mb.flags & flags) != 0; }
  bool is_bottom_of_pair() const { return slice.mbaff && (address_ & 1) != 0; }

  // These return what lies to the left of a row of 4x4 blocks, or of 8x8 quadrants.
  Block left_block(int y) const { return left_[y]; }
  Block left_quadrant(int y) const { return {left_[2 * y].mb, left_[2 * y].row >> 1}; }

  const MbParts& parts_of(const MbInfo& other) const { return slice.parts[&other - slice.mbs]; }
  SubMbType sub_mb_type(int quadrant) const {
    const int type = parts_of(mb).sub_mb_type[quadrant];
    return slice.type == kSliceP ? kSubMbTypesP[type] : kSubMbTypesB[type];
  }

  int num_ref_idx_active(int list) const {
    return slice.num_ref_idx_active[list] << (slice.mbaff && is(kMbField));
  }

  // These return the top macroblocks of the neighbouring pairs in an MBAFF picture, or null.
  const MbInfo* left_pair() const { return is(kMbHasA) ? at(top_address() - 2) : nullptr; }
  const MbInfo* upper_pair() const { return is(kMbHasB) ? at(top_address() - 2 * slice.width) : nullptr; }

  // Returns the neighbours that the macroblock would have if its pair were coded as fields, or as frames.
  Neighbours neighbours_as(bool field) const {
    using h264::MbaffPair;
    const auto inside = [&](const MbInfo* pair, MbaffPair which, int y) {
      if (!pair) return pair;
      return pair + mbaff_location(field, is_bottom_of_pair(), is_field(*pair), which, y, 16).bottom;
    };
    const bool b_is_top = h264::mbaff_pair(field, is_bottom_of_pair(), 0, -1, 16, 16) == MbaffPair::current;
    return {inside(left_pair(), MbaffPair::a, 0),
            b_is_top ? at(top_address()) : inside(upper_pair(), MbaffPair::b, -1)};
  }

  static bool is_field(const MbInfo& mb) { return (mb.flags & kMbField) != 0; }

 private:
  const MbInfo* at(int32_t address) const { return address < 0 ? nullptr : &slice.mbs[address]; }
  int32_t top_address() const { return address_ & ~1; }

  // Finds the neighbour of each row. Beside a pair of the other kind, frame or field, the rows of a
  // macroblock can have different ones.
  void mix_left() {
    const MbInfo* pair = left_pair();
    for (int y = 0; y < 4; ++y) {
      const h264::MbaffLocation location =
          mbaff_location(is(kMbField), is_bottom_of_pair(), is_field(*pair), h264::MbaffPair::a, 4 * y, 16);
      left_[y] = {pair + location.bottom, location.row / 4};
    }
  }

  int32_t address_;
  Block left_[4];
};

}  // namespace h264out

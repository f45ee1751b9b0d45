#pragma once

#include <cstdint>

#include "bitstream/slice_header.h"
#include "h264/mb_info.h"
#include "h264/mbaff_neighbours.h"

// Where the macroblock writers find what they code and what surrounds it.
namespace h264out {

// What the macroblocks of a slice have in common.
struct SliceSyntax {
  const MbInfo* mbs = nullptr;  // of the picture, by macroblock address
  int32_t width = 0;            // of the picture, in macroblocks
  SliceType type = kSliceI;
  int32_t qp = 0;
  bool cabac = false;
  bool mbaff = false;
  bool transform_8x8_mode = false;
  uint8_t chroma_format_idc = 1;
  uint8_t bit_depth_luma = 8;
  uint8_t bit_depth_chroma = 8;
  uint8_t num_ref_idx_active[2] = {};  // as in the slice header
  uint8_t cabac_init_idc = 0;
  bool direct_8x8_inference = true;
  // Beside mbs, in streams with MotionDetail::blocks; else null.
  const MbParts* parts = nullptr;
};

// How finely the writers know motion: by quadrant, as the encoder makes it and MbInfo has it, or by 4x4 block
// with all types of sub-macroblocks, as in SliceSyntax::parts.
enum class MotionDetail { quadrants, blocks };

// What the writers carry from one macroblock of a slice to the next.
struct MbHistory {
  int32_t qp = 0;         // of the last macroblock, or of the slice
  int32_t qp_delta = 0;   // that the last macroblock sent
  uint32_t skip_run = 0;  // skipped macroblocks that mb_skip_run has not counted yet
  bool any = false;       // there was a macroblock before
  bool skipped = false;   // and it was skipped
};

// A macroblock with its neighbours (clause 6.4).
class MbContext {
 public:
  struct Block {
    const MbInfo* mb;  // null: not available
    int row;
  };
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

  // What lies to the left of a row of 4x4 blocks, or of 8x8 quadrants.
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

  // The neighbouring pairs of an MBAFF picture by their top macroblocks, or null.
  const MbInfo* left_pair() const { return is(kMbHasA) ? at(top_address() - 2) : nullptr; }
  const MbInfo* upper_pair() const { return is(kMbHasB) ? at(top_address() - 2 * slice.width) : nullptr; }

  // Neighbours A and B if the own pair were coded as fields, or as frames.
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

  // Frame and field pairs side by side: each row has its own neighbour.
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

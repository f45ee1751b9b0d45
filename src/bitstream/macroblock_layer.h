#pragma once

#include <algorithm>

#include "bitstream/mb_context.h"

// The syntax of a macroblock (clauses 7.3.4 and 7.3.5) for a coder that knows how to code its elements:
// CabacMb or CavlcMb, each for writing and for counting.
namespace h264out {

// Numbered as ctxBlockCat.
enum BlockKind : uint8_t { kLumaDc, kLumaAc, kLuma4x4, kChromaDc, kChromaAc, kLuma8x8 };

struct ResidualBlock {
  BlockKind kind;
  uint8_t plane;  // 0 luma, 1 Cb, 2 Cr
  uint8_t x, y;   // in blocks of 4x4
  uint8_t size;   // levels that it can have
  uint8_t count;  // levels that are not zero
};

// A 4x4 block beside another one.
struct NeighbourBlock {
  const MbInfo* mb;  // null: not available
  int x, y;
};

// To the left of the block (clause 6.4.11.4). Chroma has fewer columns than luma, and in 4:2:0 fewer rows.
inline NeighbourBlock block_left_of(const MbContext& c, const ResidualBlock& block) {
  if (block.x > 0) return {&c.mb, block.x - 1, block.y};
  const bool chroma = block.kind == kChromaAc;
  const MbContext::Block left =
      chroma && c.slice.chroma_format_idc == 1 ? c.left_quadrant(block.y) : c.left_block(block.y);
  return {left.mb, chroma && c.slice.chroma_format_idc != 3 ? 1 : 3, left.row};
}
inline NeighbourBlock block_above(const MbContext& c, const ResidualBlock& block) {
  if (block.y > 0) return {&c.mb, block.x, block.y - 1};
  return {c.b, block.x, block.kind == kChromaAc && c.slice.chroma_format_idc == 1 ? 1 : 3};
}

// Column and row of luma4x4BlkIdx.
constexpr int block_column(int index) {
  return (index & 1) | (index >> 1 & 2);
}
constexpr int block_row(int index) {
  return (index >> 1 & 1) | (index >> 2 & 2);
}

// Quadrants that begin a partition, by shape: bit x + 2 * y.
inline constexpr uint8_t kPartitions[] = {0b0001, 0b0101, 0b0011, 0b1111};

template <class Coder>
class MacroblockLayer {
 public:
  MacroblockLayer(Coder& coder, const MbContext& context, MbHistory& history, const int16_t* levels)
      : coder_(coder), c_(context), mb_(context.mb), history_(history), levels_(levels) {}

  // Everything before the residual. False for a skipped macroblock, which ends here.
  bool code_header() {
    const bool skipped = c_.is(kMbSkip);
    const bool sends_field_flag = c_.slice.mbaff && (!c_.is_bottom_of_pair() || history_.skipped);
    coder_.begin(c_, history_);
    history_.any = true;
    history_.skipped = skipped;
    if (!skipped) {
      if (sends_field_flag) coder_.field_decoding_flag(c_);
      coder_.mb_type(c_);
    }
    if (skipped || c_.is(kMbIPcm)) {
      history_.qp_delta = 0;
      return !skipped;
    }
    code_prediction();
    code_qp_delta();
    return true;
  }

  // Returns where the levels of the next macroblock begin.
  const int16_t* code_residual() {
    if (c_.is(kMbIPcm)) {
      code_samples();
    } else {
      code_luma();
      code_chroma();
    }
    return levels_;
  }

 private:
  void code_prediction() {
    const bool may_transform_8x8 = c_.slice.transform_8x8_mode;
    if (c_.is(kMbInter8x8))
      for (int quadrant = 0; quadrant < 4; ++quadrant) coder_.sub_mb_type(c_, quadrant);
    if (c_.is(kMbINxN)) {
      if (may_transform_8x8) coder_.transform_size_8x8_flag(c_);
      code_intra_modes();
    }
    if (c_.is(kMbIntra) && c_.slice.chroma_format_idc != 0) coder_.intra_chroma_pred_mode(c_);
    if (c_.is(kMbInterLarge | kMbInter8x8)) code_motion();
    if (!c_.is(kMbI16x16)) coder_.coded_block_pattern(c_);
    if (may_transform_8x8 && !c_.is(kMbIntra) && (mb_.cbp & 15) != 0) coder_.transform_size_8x8_flag(c_);
  }

  void code_intra_modes() {
    for (int i = 0; i < 16; i += c_.is(kMbTransform8x8) ? 4 : 1) {
      const int block = block_index(block_column(i), block_row(i));
      const int mode = mb_.intra_mode[block];
      const int predicted = mb_.intra_mode_pred[block];
      coder_.intra_pred_mode(mode == predicted, mode - (mode > predicted));
    }
  }

  template <class Function>
  void for_each_partition(int list, Function code) {
    for (int quadrant = 0; quadrant < 4; ++quadrant)
      if ((kPartitions[mb_.part_shape] >> quadrant & 1) != 0 && mb_.ref_idx[list][quadrant] >= 0)
        code(quadrant);
  }

  void code_motion() {
    const int lists = c_.slice.type == kSliceB ? 2 : 1;
    for (int list = 0; list < lists; ++list)
      if (c_.num_ref_idx_active(list) > 1)
        for_each_partition(list, [&](int quadrant) { coder_.ref_idx(c_, list, quadrant); });
    for (int list = 0; list < lists; ++list)
      for_each_partition(list, [&](int quadrant) { coder_.mvd(c_, list, quadrant); });
  }

  void code_qp_delta() {
    if (mb_.cbp == 0 && !c_.is(kMbI16x16)) {
      history_.qp_delta = 0;
      return;
    }
    // Decoders add the difference modulo the number of QPs.
    const int qps = 52 + 6 * (c_.slice.bit_depth_luma - 8);
    int delta = mb_.qp - history_.qp;
    if (delta < -qps / 2) delta += qps;
    if (delta >= qps / 2) delta -= qps;
    coder_.qp_delta(delta, history_.qp_delta);
    history_.qp = mb_.qp;
    history_.qp_delta = delta;
  }

  void code_samples() {
    const int chroma = c_.slice.chroma_format_idc == 0 ? 0 : 64 << c_.slice.chroma_format_idc;
    coder_.begin_samples();
    for (int i = 0; i < 256; ++i) coder_.sample(*levels_++, c_.slice.bit_depth_luma);
    for (int i = 0; i < chroma; ++i) coder_.sample(*levels_++, c_.slice.bit_depth_chroma);
  }

  void code_luma() {
    if (c_.is(kMbI16x16)) code_block(kLumaDc, 0, 0, 0, 16);
    const bool whole_8x8 = Coder::kWhole8x8Blocks && c_.is(kMbTransform8x8);
    for (int i = 0; i < 16; i += whole_8x8 ? 4 : 1) {
      if ((mb_.cbp >> (i / 4) & 1) == 0) continue;
      if (whole_8x8)
        code_block(kLuma8x8, 0, block_column(i), block_row(i), 64);
      else if (c_.is(kMbI16x16))
        code_block(kLumaAc, 0, block_column(i), block_row(i), 15);
      else
        code_block(kLuma4x4, 0, block_column(i), block_row(i), 16);
    }
  }

  void code_chroma() {
    const int format = c_.slice.chroma_format_idc;
    const int blocks = 2 << format;
    if (format == 0 || mb_.cbp < 16) return;
    code_block(kChromaDc, 1, 0, 0, blocks);
    code_block(kChromaDc, 2, 0, 0, blocks);
    if (mb_.cbp < 32) return;
    for (int plane = 1; plane <= 2; ++plane)
      for (int i = 0; i < blocks; ++i)
        if (format == 3)
          code_block(kChromaAc, plane, block_column(i), block_row(i), 15);
        else
          code_block(kChromaAc, plane, i & 1, i >> 1, 15);
  }

  void code_block(BlockKind kind, int plane, int x, int y, int size) {
    const bool dc = kind == kLumaDc || kind == kChromaDc;
    const uint8_t count = dc ? mb_.total_coeff_dc[plane] : mb_.total_coeff[plane][block_index(x, y)];
    const ResidualBlock block = {kind,
                                 static_cast<uint8_t>(plane),
                                 static_cast<uint8_t>(x),
                                 static_cast<uint8_t>(y),
                                 static_cast<uint8_t>(size),
                                 count};
    levels_ = coder_.block(c_, block, levels_);
  }

  Coder& coder_;
  const MbContext& c_;
  const MbInfo& mb_;
  MbHistory& history_;
  const int16_t* levels_;
};

}  // namespace h264out

#pragma once

#include <bit>

#include "bitstream/mb_syntax_context.h"
#include "h264/chroma_format.h"
#include "settings/internal_settings.h"

// MacroblockLayer goes through the syntax of a macroblock (clauses 7.3.4 and 7.3.5), and has its elements
// coded by a CabacMb or a CavlcMb. Either can write the macroblock, or only count its bits.
namespace h264out {

// The kinds of residual blocks, numbered as ctxBlockCat (Table 9-42).
enum BlockKind : uint8_t { kLumaDc, kLumaAc, kLuma4x4, kChromaDcBlock, kChromaAc, kLuma8x8 };

// How the 4x4 blocks of a plane are arranged. Chroma can have fewer columns than luma, and in 4:2:0 fewer
// rows.
struct BlockGrid {
  int plane;  // 0 luma, 1 Cb, 2 Cr
  int columns, rows;

  // Returns the macroblock to the left of row y, and which of its rows lies there (clause 6.4.11.4).
  MbContext::Block left_of(const MbContext& c, int y) const {
    return rows == 2 ? c.left_quadrant(y) : c.left_block(y);
  }
};

// How many levels a block can have, by BlockKind. For chroma DC it depends on the format.
inline constexpr uint8_t kBlockSize[6] = {16, 15, 16, 0, 15, 64};

// Which quadrants begin a partition, by PartShape. Bit x + 2 * y stands for the quadrant in column x and row
// y.
inline constexpr uint8_t kPartitions[] = {0b0001, 0b0101, 0b0011, 0b1111};

// Whether the type is P_8x8ref0, whose references are all 0 and not sent. Only CAVLC has it.
inline bool is_8x8_ref0(const MbContext& c) {
  return c.slice.type == kSliceP && c.mb.mb_type == kMbTypeP8x8Ref0;
}

// Whether an inter macroblock with levels sends transform_size_8x8_flag.
inline bool may_transform_8x8(const MbContext& c) {
  if (c.is(kMbDirect)) return c.slice.direct_8x8_inference;
  for (int quadrant = 0; quadrant < 4 && c.is(kMbInter8x8); ++quadrant) {
    const SubMbType type = c.sub_mb_type(quadrant);
    if (type.lists == 0 ? !c.slice.direct_8x8_inference : type.shape != kPart16x16) return false;
  }
  return true;
}

template <class Coder>
class MacroblockLayer {
  static constexpr bool kByBlock = Coder::kMotionDetail == MotionDetail::blocks;

 public:
  MacroblockLayer(Coder& coder, const MbContext& context, MbHistory& history, const int16_t* levels)
      : coder_(coder), c_(context), mb_(context.mb), history_(history), levels_(levels) {}

  // Codes everything in front of the residual. Returns false for a skipped macroblock, which has no more.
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

  // Codes the residual, or the samples of I_PCM. Returns where the levels of the next macroblock begin.
  const int16_t* code_residual() {
    return code_residual_until([] { return false; });
  }

  // The same, but ends early once `enough()` holds.
  template <class Enough>
  const int16_t* code_residual_until(Enough enough) {
    if (c_.is(kMbIPcm)) {
      code_samples();
    } else {
      code_luma(enough);
      if (!enough()) code_chroma();
    }
    return levels_;
  }

 private:
  void code_prediction() {
    const bool transform_8x8_mode = c_.slice.transform_8x8_mode;
    if (c_.is(kMbInter8x8))
      for (int quadrant = 0; quadrant < 4; ++quadrant) coder_.sub_mb_type(c_, quadrant);
    if (c_.is(kMbINxN)) {
      if (transform_8x8_mode) coder_.transform_size_8x8_flag(c_);
      code_intra_modes();
    }
    if (c_.is(kMbIntra) && c_.slice.chroma_format_idc != kChroma400) coder_.intra_chroma_pred_mode(c_);
    if (c_.is(kMbInterLarge | kMbInter8x8)) code_motion();
    if (!c_.is(kMbI16x16)) coder_.coded_block_pattern(c_);
    if (transform_8x8_mode && !c_.is(kMbIntra) && (mb_.cbp & 15) != 0 && (!kByBlock || may_transform_8x8(c_)))
      coder_.transform_size_8x8_flag(c_);
  }

  void code_intra_modes() {
    for (int i = 0; i < 16; i += c_.is(kMbTransform8x8) ? 4 : 1) {
      const int block = decoded_block(i);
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
      if (c_.num_ref_idx_active(list) > 1 && !(kByBlock && Coder::kHas8x8Ref0 && is_8x8_ref0(c_)))
        for_each_partition(list, [&](int quadrant) { coder_.ref_idx(c_, list, quadrant); });
    for (int list = 0; list < lists; ++list)
      for_each_partition(list, [&](int quadrant) { code_mvds(list, quadrant); });
  }

  void code_mvds(int list, int quadrant) {
    if constexpr (kByBlock) {
      const PartShape shape = c_.is(kMbInter8x8) ? c_.sub_mb_type(quadrant).shape : kPart16x16;
      for (int i = 0; i < 4; ++i)
        if ((kPartitions[shape] >> i & 1) != 0)
          coder_.mvd_of_block(c_, list, decoded_block(4 * quadrant + i));
    } else {
      coder_.mvd(c_, list, quadrant);
    }
  }

  void code_qp_delta() {
    if (mb_.cbp == 0 && !c_.is(kMbI16x16)) {
      history_.qp_delta = 0;
      return;
    }
    // Decoders add the difference modulo the number of QPs, so the shorter way round is sent.
    const int qps = kMaxQp + 1 + 6 * (c_.slice.bit_depth_luma - 8);
    int delta = mb_.qp - history_.qp;
    if (delta < -qps / 2) delta += qps;
    if (delta >= qps / 2) delta -= qps;
    coder_.qp_delta(delta, history_.qp_delta);
    history_.qp = mb_.qp;
    history_.qp_delta = delta;
  }

  void code_samples() {
    const int chroma = c_.slice.chroma_format_idc == kChroma400 ? 0 : 64 << c_.slice.chroma_format_idc;
    coder_.begin_samples();
    for (int i = 0; i < 256; ++i) coder_.sample(*levels_++, c_.slice.bit_depth_luma);
    for (int i = 0; i < chroma; ++i) coder_.sample(*levels_++, c_.slice.bit_depth_chroma);
  }

  template <class Enough>
  void code_luma(Enough enough) {
    const bool whole_8x8 = Coder::kWhole8x8Blocks && c_.is(kMbTransform8x8);
    if ((mb_.cbp & 15) == 0 && !c_.is(kMbI16x16)) return;
    if (!whole_8x8) coder_.begin_blocks(c_, {0, 4, 4});
    if (c_.is(kMbI16x16)) levels_ = coder_.luma_dc(c_, mb_.total_coeff_dc[0], levels_);
    const BlockKind kind = whole_8x8 ? kLuma8x8 : c_.is(kMbI16x16) ? kLumaAc : kLuma4x4;
    for (uint32_t rest = mb_.cbp & 15; rest != 0 && !enough(); rest &= rest - 1) {
      const int first = 4 * std::countr_zero(rest);
      for (int i = first; i < first + (whole_8x8 ? 1 : 4); ++i) code_block(kind, 0, decoded_block(i));
    }
  }

  void code_chroma() {
    const int format = c_.slice.chroma_format_idc;
    const int blocks = 2 << format;
    if (format == kChroma400 || mb_.cbp < 16) return;
    for (int plane = 1; plane <= 2; ++plane)
      levels_ = coder_.chroma_dc(c_, plane, blocks, mb_.total_coeff_dc[plane], levels_);
    if (mb_.cbp < 32) return;
    for (int plane = 1; plane <= 2; ++plane) {
      coder_.begin_blocks(c_, {plane, format == kChroma444 ? 4 : 2, format == kChroma420 ? 2 : 4});
      for (int i = 0; i < blocks; ++i)
        code_block(kChromaAc, plane, format == kChroma444 ? decoded_block(i) : block_index(i & 1, i >> 1));
    }
  }

  void code_block(BlockKind kind, int plane, int block) {
    levels_ = coder_.block(c_, kind, block, mb_.total_coeff[plane][block], levels_);
  }

  Coder& coder_;
  const MbContext& c_;
  const MbInfo& mb_;
  MbHistory& history_;
  const int16_t* levels_;
};

}  // namespace h264out

/*
 * Writes a macroblock as CABAC bins through an engine that either codes them or counts their cost.
 * The methods choose the bins themselves and get contexts that depend on neighbours from functions
 * in cabac::, which take the MbContext. The caller keeps the order of the syntax; begin_blocks()
 * has to come before block(), which reads the neighbour flags stored there. Levels come as one
 * array: a coded block takes its position words and levels from the front, and the pointer it
 * returns is where the next block starts.
 */
#pragma once

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "bitstream/cabac_contexts.h"
#include "bitstream/cabac_engine.h"
#include "bitstream/macroblock_layer.h"

namespace h264out {

// Turns the syntax elements of a macroblock into bins, as clause 9.3.2 has them, and gives each bin its
// context. An Engine is a CabacEncoder, which codes the bins, or a CabacCost, which adds up what they would
// cost.
template <class Engine, MotionDetail kDetail>
class CabacMb {
 public:
  static constexpr MotionDetail kMotionDetail = kDetail;
  static constexpr bool kWhole8x8Blocks = true;
  static constexpr bool kHas8x8Ref0 = false;

  explicit CabacMb(Engine& engine) : engine_(engine) {}

  size_t bits_written() const { return engine_.bits_written(); }

  // Codes the end_of_slice_flag that belongs to the macroblock (or pair) before, and mb_skip_flag.
  void begin(const MbContext& c, const MbHistory& history) {
    // The first macroblock has none before it to end. Between the two macroblocks of a pair the
    // syntax has no end_of_slice_flag, so the bottom one skips it too.
    if (history.any && !c.is_bottom_of_pair()) engine_.terminate_not();
    if (c.slice.type == kSliceI) return;
    // The pair's field flag is coded with its first macroblock that is not skipped. At the bottom
    // one it is therefore known only if the top one was not skipped, and the context choice
    // depends on that.
    const bool field_known = c.is_bottom_of_pair() && !history.skipped;
    engine_.decision(cabac::skip_flag(c, field_known), c.is(kMbSkip));
  }

  void field_decoding_flag(const MbContext& c) {
    engine_.decision(cabac::field_decoding_flag(c), c.is(kMbField));
  }

  void mb_type(const MbContext& c) {
    // CABAC has no code for the 8x8 type whose references are all 0, so it is coded as the type
    // just below it, and the references follow as usual.
    const int type = kDetail == MotionDetail::blocks && is_8x8_ref0(c) ? kMbTypeP8x8Ref0 - 1 : c.mb.mb_type;
    if (c.slice.type == kSliceP) return mb_type_p(type - 1);
    if (c.slice.type == kSliceB) return mb_type_b(c, type);
    engine_.decision(cabac::mb_type_i(c), type != 0);
    if (type != 0) mb_type_16x16(type - 1, cabac::kIntraTypeI);
  }

  void sub_mb_type(const MbContext& c, int quadrant) {
    // With full motion detail the stored sub_mb_type decides. Otherwise the type follows from
    // which lists have a reference, and only whole 8x8 partitions occur.
    if constexpr (kDetail == MotionDetail::blocks) return any_sub_mb_type(c, quadrant);
    if (c.slice.type == kSliceP) return engine_.decision(cabac::kSubMbTypeP, true);  // P_L0_8x8
    const bool list0 = c.mb.ref_idx[0][quadrant] >= 0;
    const bool list1 = c.mb.ref_idx[1][quadrant] >= 0;
    engine_.decision(cabac::kSubMbTypeB, true);
    engine_.decision(cabac::kSubMbTypeB + 1, list0 && list1);
    // After the leading 1, list 0 alone gives 0 0, list 1 alone gives 0 1, and both give 1 0 0 0.
    // A direct partition cannot be expressed here, because the first bin is fixed at 1.
    if (list0 && list1) {
      engine_.decision(cabac::kSubMbTypeB + 2, false);
      engine_.decision(cabac::kSubMbTypeB + 3, false);
      engine_.decision(cabac::kSubMbTypeB + 3, false);
    } else {
      engine_.decision(cabac::kSubMbTypeB + 3, list1);
    }
  }

  void transform_size_8x8_flag(const MbContext& c) {
    engine_.decision(cabac::transform_size_8x8_flag(c), c.is(kMbTransform8x8));
  }

  void intra_pred_mode(bool predicted, int rem) {
    engine_.decision(cabac::kPrevIntraPredModeFlag, predicted);
    // The three bits go out lowest first, so a rem of 6 gives 0 1 1. A predicted mode has no rem
    // bins.
    for (int bit = 0; !predicted && bit < 3; ++bit)
      engine_.decision(cabac::kRemIntraPredMode, rem >> bit & 1);
  }

  void intra_chroma_pred_mode(const MbContext& c) {
    const int mode = c.mb.chroma_pred_mode;
    engine_.decision(cabac::intra_chroma_pred_mode(c), mode != 0);
    // Unary without a closing 0 at the maximum of 3: mode 2 gives 1 1 0 and mode 3 gives 1 1 1.
    // Only the first bin has a context that depends on the neighbours.
    if (mode > 0) engine_.decision(cabac::kIntraChromaPredMode + 3, mode > 1);
    if (mode > 1) engine_.decision(cabac::kIntraChromaPredMode + 3, mode > 2);
  }

  void coded_block_pattern(const MbContext& c) {
    for (int quadrant = 0; quadrant < 4; ++quadrant)
      engine_.decision(cabac::cbp_luma(c, quadrant), c.mb.cbp >> quadrant & 1);
    if (c.slice.chroma_format_idc == kChroma400) return;
    // The chroma part stands above the four luma bits as 0, 1 or 2. A cbp of 47 is 15 + 32, which
    // gives four luma bins of 1 and then 1 1 for chroma.
    engine_.decision(cabac::cbp_chroma(c, 0), c.mb.cbp > 15);
    if (c.mb.cbp > 15) engine_.decision(cabac::cbp_chroma(c, 1), c.mb.cbp > 31);
  }

  void qp_delta(int delta, int delta_before) {
    // Folds the sign into an unsigned number: 0, 1, -1, 2, -2 become 0, 1, 2, 3, 4. A delta of 2
    // is therefore coded as 1 1 1 0.
    const int mapped = delta > 0 ? 2 * delta - 1 : -2 * delta;
    engine_.decision(cabac::kMbQpDelta + (delta_before != 0), mapped != 0);
    if (mapped != 0) unary(mapped - 1, cabac::kMbQpDelta + 2, cabac::kMbQpDelta + 3);
  }

  void ref_idx(const MbContext& c, int list, int quadrant) {
    const int ref = c.mb.ref_idx[list][quadrant];
    // The first bin takes its context from the neighbours, the rest from two fixed ones. Reference
    // 2 gives 1 here and 1 0 from unary().
    engine_.decision(cabac::ref_idx(c, list, quadrant), ref > 0);
    if (ref > 0) unary(ref - 1, cabac::kRefIdx + 4, cabac::kRefIdx + 5);
  }

  void mvd(const MbContext& c, int list, int quadrant) {
    put_mvd(c.mb.mvd[list][quadrant], cabac::mvd_sums(c, list, quadrant));
  }
  void mvd_of_block(const MbContext& c, int list, int block) {
    put_mvd(c.parts_of(c.mb).mvd[list][block], cabac::mvd_sums_of_block(c, list, block));
  }

  // Codes the terminate bin of 1 that mb_type_16x16() leaves out for I_PCM, so this must follow
  // mb_type() directly. It also brings the writer to a byte boundary, where the raw samples can
  // start.
  void begin_samples() { engine_.finish(); }
  void sample(int16_t value, int bit_depth) { engine_.raw_bits(static_cast<uint16_t>(value), bit_depth); }

  // Has to run before the blocks of this grid, since block() picks its neighbour flags out of
  // coded_ by shifting with the block number.
  void begin_blocks(const MbContext& c, const BlockGrid& grid) { coded_ = cabac::coded_neighbours(c, grid); }

  const int16_t* luma_dc(const MbContext& c, int count, const int16_t* levels) {
    return dc_block(c, kLumaDc, 0, kBlockSize[kLumaDc], count, levels);
  }

  const int16_t* chroma_dc(const MbContext& c, int plane, int size, int count, const int16_t* levels) {
    return dc_block(c, kChromaDcBlock, plane, size, count, levels);
  }

  // Returns where the next block's data starts. An empty block has no data in the array, so its
  // pointer comes back unchanged. A kLuma8x8 block gets no coded_block_flag; with a count of 0 it
  // leaves no bin at all, and only coded_block_pattern can tell that it is empty.
  const int16_t* block(const MbContext& c, BlockKind kind, int block, int count, const int16_t* levels) {
    if (kind != kLuma8x8)
      engine_.decision(cabac::coded_block_flag(kind, coded_.left >> block, coded_.above >> block),
                       count != 0);
    return count == 0 ? levels : coded_block(c.is(kMbField), kind, kBlockSize[kind], count, levels);
  }

 private:
  // Codes I_16x16 (types 0 to 23) and I_PCM (24) behind the bins that tell them from other types (Tables 9-36
  // and 9-37).
  void mb_type_16x16(int type, const cabac::IntraTypeContexts& contexts) {
    if (type == 24) return;  // the terminate bin of 1 comes with the flush in front of the samples
    engine_.terminate_not();
    // The type is 12 x luma + 4 x chroma + mode. Type 17 gives luma 1, chroma 1 and mode 1, so the
    // bins after the terminate bin are 1, 1 0, 0 1.
    const int chroma = type / 4 % 3;
    engine_.decision(contexts.luma, type >= 12);
    engine_.decision(contexts.chroma, chroma != 0);
    if (chroma != 0) engine_.decision(contexts.chroma_ac, chroma == 2);
    engine_.decision(contexts.mode[0], type >> 1 & 1);
    engine_.decision(contexts.mode[1], type & 1);
  }

  // Types 0 to 3 become 0 0 0, 0 1 1, 0 1 0 and 0 0 1. From 5 on they are intra types behind a
  // prefix of 1: 5 itself adds a 0, higher ones add a 1 and go on as I_16x16 or I_PCM.
  void mb_type_p(int type) {
    engine_.decision(cabac::kMbTypeP, type >= 5);
    if (type >= 5) {
      engine_.decision(cabac::kMbTypeP + 3, type != 5);
      if (type != 5) mb_type_16x16(type - 6, cabac::kIntraTypeP);
      return;
    }
    const bool two_parts = type == 1 || type == 2;
    engine_.decision(cabac::kMbTypeP + 1, two_parts);
    engine_.decision(cabac::kMbTypeP + 2 + two_parts, type == 1 || type == 3);
  }

  void mb_type_b(const MbContext& c, int type) {
    // The bins after the first one, for types 1 to 22. The last entry is the prefix of intra types.
    struct Bins {
      uint8_t bits, length;
    };
    static constexpr Bins kBins[] = {
        {0b00, 2},     {0b01, 2},     {0b10000, 5},  {0b10001, 5},  {0b10010, 5},  {0b10011, 5},
        {0b10100, 5},  {0b10101, 5},  {0b10110, 5},  {0b10111, 5},  {0b11110, 5},  {0b110000, 6},
        {0b110001, 6}, {0b110010, 6}, {0b110011, 6}, {0b110100, 6}, {0b110101, 6}, {0b110110, 6},
        {0b110111, 6}, {0b111000, 6}, {0b111001, 6}, {0b11111, 5},  {0b11101, 5}};
    engine_.decision(cabac::mb_type_b(c), type != 0);
    if (type == 0) return;
    // The table starts at type 1, and types from 23 on share the intra prefix in its last entry.
    // The bits are read from the highest down, so length keeps leading zeros: type 1 is 0 0, not a
    // single 0.
    const Bins bins = kBins[std::min(type, 23) - 1];
    const bool second = bins.bits >> (bins.length - 1) & 1;
    constexpr int kOtherBins = cabac::kMbTypeB + 5;
    engine_.decision(cabac::kMbTypeB + 3, second);
    // The context of this bin depends on the value of the one before it.
    engine_.decision(second ? cabac::kMbTypeB + 4 : kOtherBins, bins.bits >> (bins.length - 2) & 1);
    for (int bit = bins.length - 3; bit >= 0; --bit) engine_.decision(kOtherBins, bins.bits >> bit & 1);
    if (type < 23) return;
    engine_.decision(kOtherBins, type != 23);
    if (type != 23) mb_type_16x16(type - 24, cabac::kIntraTypeB);
  }

  // Codes any sub_mb_type (Tables 9-37 and 9-38). The encoder itself makes only those of sub_mb_type().
  void any_sub_mb_type(const MbContext& c, int quadrant) {
    const int type = c.parts_of(c.mb).sub_mb_type[quadrant];
    // P types 0 to 3 become 1, 0 0, 0 1 1 and 0 1 0.
    if (c.slice.type == kSliceP) {
      engine_.decision(cabac::kSubMbTypeP, type == 0);
      if (type != 0) engine_.decision(cabac::kSubMbTypeP + 1, type != 1);
      if (type > 1) engine_.decision(cabac::kSubMbTypeP + 2, type == 2);
      return;
    }
    constexpr int kLastBins = cabac::kSubMbTypeB + 3;
    engine_.decision(cabac::kSubMbTypeB, type != 0);
    if (type == 0) return;
    engine_.decision(cabac::kSubMbTypeB + 1, type > 2);
    if (type <= 2) return engine_.decision(kLastBins, type == 2);
    engine_.decision(cabac::kSubMbTypeB + 2, type > 6);
    if (type > 6) {
      engine_.decision(kLastBins, type > 10);
      if (type > 10) return engine_.decision(kLastBins, type == 12);
    }
    // Types 3 to 6 and 7 to 10 both end in the two low bits of type - 3. Type 9 gives 6, whose low
    // bits are 1 0, so all its bins are 1 1 1 0 1 0.
    engine_.decision(kLastBins, (type - 3) >> 1 & 1);
    engine_.decision(kLastBins, (type - 3) & 1);
  }

  // Codes a number in unary: so many bins of 1, and a 0.
  void unary(int value, int first_ctx, int other_ctx) {
    engine_.decision(first_ctx, value > 0);
    // The pass with value 1 codes the closing 0, so 2 gives 1 1 0 in total. For 0 the first bin
    // has already closed the number.
    for (; value > 0; --value) engine_.decision(other_ctx, value > 1);
  }

  // Codes the suffix of the UEGk binarisation (clause 9.3.2.3), for what lies above the limit of its prefix.
  [[gnu::always_inline]] static void exp_golomb(Engine& engine, uint32_t value, int k) {
    // Adding 2^k lets the bit width give the number of prefix ones. With value 10 and k = 3 the
    // sum is 18 and length is 4: the prefix is 1 0, and 18 - 16 = 2 follows in four bits as 0 0 1
    // 0. Length must stay within the 16 bits that bypass() takes.
    value += 1u << k;
    const int length = std::bit_width(value) - 1;
    engine.bypass((1u << (length - k + 1)) - 2, length - k + 1);
    engine.bypass(value - (1u << length), length);
  }

  void put_mvd(MotionVector difference, cabac::MvdSums neighbours) {
    mvd_component(0, difference.x, neighbours.x);
    mvd_component(1, difference.y, neighbours.y);
  }

  void mvd_component(int component, int value, int neighbours) {
    constexpr int kPrefixLimit = 9;
    const int size = std::abs(value), ctx = component == 0 ? cabac::kMvdX : cabac::kMvdY;
    engine_.decision(cabac::mvd_component(component, neighbours), size != 0);
    if (size == 0) return;
    // A size below 9 ends with a 0, so 3 gives 1 1 1 0. From 9 on there are nine ones without a
    // closing 0, and the excess follows as a suffix: 19 leaves 10 for exp_golomb(). The sign comes
    // last, and a size of 0 has none.
    for (int bin = 1; bin < kPrefixLimit; ++bin) {
      engine_.decision(ctx + 2 + std::min(bin, 4), size > bin);
      if (size == bin) break;
    }
    if (size >= kPrefixLimit) exp_golomb(engine_, size - kPrefixLimit, 3);
    engine_.bypass(value < 0, 1);
  }

  const int16_t* dc_block(const MbContext& c, BlockKind kind, int plane, int size, int count,
                          const int16_t* levels) {
    engine_.decision(cabac::coded_dc_flag(c, kind, plane), count != 0);
    return count == 0 ? levels : coded_block(c.is(kMbField), kind, size, count, levels);
  }

  // Codes a block that has levels, and returns their end. Where the levels are cannot be predicted, so no
  // branch depends on it.
  const int16_t* coded_block(bool field, BlockKind kind, int size, int count, const int16_t* levels) {
    // The copy shares the contexts and the output with engine_, so engine_ must stay unused until
    // the copy is stored back below. Without that store the range and the counts would be lost.
    Engine engine = engine_;
    // Bit n is set if scan position n has a level. One 16-bit word holds this for up to 16
    // positions, and an 8x8 block uses four.
    uint64_t positions = static_cast<uint16_t>(*levels);
    if (kind == kLuma8x8) std::memcpy(&positions, levels, sizeof(positions));
    // The levels stand behind the position words. With size 64 and 5 levels, the last is at index
    // 4 + 5 - 1 = 8, and the next block starts at index 9. The count must be at least 1.
    const int16_t* const last = levels + (size + 15) / 16 + count - 1;
    significance_map(engine, cabac::map_contexts(field, kind, size), size, positions);
    level_values(engine, kind, count, last);
    engine_ = engine;
    return last + 1;
  }

  // Codes for each scan position whether there is a level, and if so, whether it is the last one; both are
  // known without a bin at the block's last position.
  [[gnu::always_inline]] static void significance_map(Engine& engine, const cabac::MapContexts& contexts,
                                                      int size, uint64_t positions) {
    // Nothing is coded behind the last level. Levels at positions 0 and 3 give an end of 4; a
    // level at position 15 of 16 gives 15, because that position is implied when no earlier level
    // was the last.
    const int end = std::min(static_cast<int>(std::bit_width(positions)), size - 1);
    if constexpr (Engine::kKeepsOrder) {
      uint16_t bins[2 * 64];  // 2 x ctxIdx + bin
      uint16_t* next = bins;
      for (int at = 0; at < end; ++at, positions >>= 1) {
        const cabac::MapContext context = contexts.at(at);
        const bool coded = (positions & 1) != 0;
        next[0] = static_cast<uint16_t>(2 * context.significant + coded);
        // Written even if there is no level here; next then moves by one only, and the following
        // position overwrites it. The shifted positions equal 1 exactly when this level is the
        // last.
        next[1] = static_cast<uint16_t>(2 * context.last + (positions == 1));
        next += 1 + coded;
      }
      engine.decisions(bins, next);
    } else {
      // A sum of costs needs the right order only within one context. The significance bins can
      // therefore all go first, and the second loop visits just the positions that have levels.
      for (int at = 0; at < end; ++at)
        engine.decision(contexts.at(at).significant, (positions >> at & 1) != 0);
      // Clearing the lowest set bit moves on to the next level. When none is left, countr_zero
      // gives 64, which ends the loop.
      for (int at; (at = std::countr_zero(positions)) < end; positions &= positions - 1)
        engine.decision(contexts.at(at).last, std::has_single_bit(positions));
    }
  }

  // Codes the levels themselves, from the last to the first.
  [[gnu::always_inline]] static void level_values(Engine& engine, BlockKind kind, int count,
                                                  const int16_t* last) {
    const int ctx = h264::kLevelContexts[kind];
    const uint8_t* rest_inc = cabac::kRestLevelInc[kind == kChromaDcBlock];
    // The levels before this one choose its contexts, through the small state in before, so the
    // order from last to first cannot change.
    for (int i = 0, before = 0; i < count; ++i) {
      const int level = last[-i], rest = std::abs(level) - 1;
      engine.decision(ctx + cabac::kFirstLevelInc[before], rest > 0);
      // Codes nothing if rest is 0. A level of -3 has a rest of 2: bins 1 1 0, then the sign 1. A
      // level of 16 has a rest of 15: 14 ones, then 1 as an Exp-Golomb suffix.
      engine.rest_of_level(ctx + rest_inc[before], rest);
      if (rest >= kLevelPrefixLimit) [[unlikely]]
        exp_golomb(engine, rest - kLevelPrefixLimit, 0);
      engine.bypass(level < 0, 1);
      before = cabac::kNextLevelState[rest > 0][before];
    }
  }

  Engine& engine_;
  cabac::CodedNeighbours coded_ = {};
};

}  // namespace h264out

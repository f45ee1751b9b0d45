#pragma once

#include <bit>
#include <cstdlib>
#include <cstring>

#include "bitstream/level_codes.h"
#include "bitstream/macroblock_layer.h"
#include "bitstream/run_codes.h"
#include "h264/vlc_tables.h"

namespace h264out {

// Turns the syntax elements of a macroblock into the codes of clauses 9.1 and 9.2. A Sink is a BitWriter or a
// BitCounter.
template <class Sink, MotionDetail kDetail>
class CavlcMb {
 public:
  static constexpr MotionDetail kMotionDetail = kDetail;
  static constexpr bool kWhole8x8Blocks = false;
  static constexpr bool kHas8x8Ref0 = true;

  explicit CavlcMb(Sink& sink) : sink_(sink) {}

  size_t bits_written() const { return sink_.bits_written(); }

  // Codes mb_skip_run in front of a macroblock that is not skipped.
  void begin(const MbContext& c, MbHistory& history) {
    if (c.slice.type == kSliceI) return;
    if (c.is(kMbSkip)) {
      ++history.skip_run;
    } else {
      put_ue(sink_, history.skip_run);
      history.skip_run = 0;
    }
  }

  void field_decoding_flag(const MbContext& c) { put_bits(sink_, c.is(kMbField), 1); }

  void mb_type(const MbContext& c) { put_ue(sink_, c.mb.mb_type - (c.slice.type == kSliceP ? 1 : 0)); }

  void sub_mb_type(const MbContext& c, int quadrant) {
    if constexpr (kDetail == MotionDetail::blocks)
      return put_ue(sink_, c.parts_of(c.mb).sub_mb_type[quadrant]);
    if (c.slice.type == kSliceP) return put_ue(sink_, 0);  // P_L0_8x8
    const bool list0 = c.mb.ref_idx[0][quadrant] >= 0;
    const bool list1 = c.mb.ref_idx[1][quadrant] >= 0;
    put_ue(sink_, list0 && list1 ? 3 : list1 ? 2 : 1);
  }

  void transform_size_8x8_flag(const MbContext& c) { put_bits(sink_, c.is(kMbTransform8x8), 1); }

  void intra_pred_mode(bool predicted, int rem) { put_bits(sink_, rem | -int{predicted}, 4 - 3 * predicted); }

  void intra_chroma_pred_mode(const MbContext& c) { put_ue(sink_, c.mb.chroma_pred_mode); }

  void coded_block_pattern(const MbContext& c) {
    const bool inter = !c.is(kMbIntra);
    put_ue(sink_, c.slice.chroma_format_idc == kChroma400 ? h264::kCbpCodeNumLuma[inter][c.mb.cbp]
                                                          : h264::kCbpCodeNum[inter][c.mb.cbp]);
  }

  void qp_delta(int delta, int) { put_se(sink_, delta); }

  void ref_idx(const MbContext& c, int list, int quadrant) {
    put_te(sink_, c.mb.ref_idx[list][quadrant], c.num_ref_idx_active(list) - 1);
  }

  void mvd(const MbContext& c, int list, int quadrant) { put_mvd(c.mb.mvd[list][quadrant]); }
  void mvd_of_block(const MbContext& c, int list, int block) { put_mvd(c.parts_of(c.mb).mvd[list][block]); }

  void begin_samples() { flush_bits(sink_); }
  void sample(int16_t value, int bit_depth) { put_bits(sink_, static_cast<uint16_t>(value), bit_depth); }

  // Finds nC of all blocks of a plane (clause 9.2.1): the mean of how many levels the blocks to the left and
  // above have. A word holds the four blocks of a row, one in each byte.
  void begin_blocks(const MbContext& c, const BlockGrid& grid) {
    const auto row_of = [&](const MbInfo& mb, int y) {
      uint32_t counts;
      std::memcpy(&counts, &mb.total_coeff[grid.plane][block_index(0, y)], sizeof(counts));
      return counts;
    };
    uint32_t above = c.b ? row_of(*c.b, grid.rows - 1) : 0;
    for (int y = 0; y < grid.rows; ++y) {
      const MbContext::Block beside = grid.left_of(c, y);
      const uint32_t own = row_of(c.mb, y);
      // Where one neighbour is missing, the other counts twice.
      const uint32_t first =
          beside.mb ? beside.mb->total_coeff[grid.plane][block_index(grid.columns - 1, beside.row)]
                    : above & 0xff;
      const uint32_t left = own << 8 | first;
      const uint32_t nc = (left + (y > 0 || c.b ? above : left) + 0x01010101) >> 1 & 0x1f1f1f1f;
      std::memcpy(&nc_[block_index(0, y)], &nc, sizeof(nc));
      above = own;
    }
  }

  const int16_t* luma_dc(const MbContext& c, int count, const int16_t* levels) {
    return block(c, kLumaDc, 0, count, levels);
  }

  const int16_t* chroma_dc(const MbContext&, int, int size, int count, const int16_t* levels) {
    const h264::CoeffTokenClass token_class = size == 4   ? h264::kTokenChromaDc420
                                              : size == 8 ? h264::kTokenChromaDc422
                                                          : h264::kTokenNc0;
    return put_block(token_class, size, count, levels);
  }

  const int16_t* block(const MbContext&, BlockKind kind, int block, int count, const int16_t* levels) {
    // The column of kCoeffToken by nC.
    static constexpr uint8_t kClass[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};
    return put_block(kClass[nc_[block]], kBlockSize[kind], count, levels);
  }

 private:
  void put_mvd(MotionVector difference) {
    put_se(sink_, difference.x);
    put_se(sink_, difference.y);
  }

  const int16_t* put_block(int token_class, int size, int count, const int16_t* levels) {
    if (count > 0) return put_coded_block(token_class, size, count, levels);
    const h264::VlcCode token = h264::kCoeffToken[token_class][0][0];
    put_bits(sink_, BitString{token.bits, token.length});
    return levels;
  }

  // Codes a block that has levels, and returns their end.
  const int16_t* put_coded_block(int token_class, int size, int count, const int16_t* levels) {
    const uint32_t positions = static_cast<uint16_t>(*levels);
    const int16_t* const last = levels + count;
    // Up to three trailing ones. Whether there are any cannot be predicted, so no branch depends on them.
    const int third = last[count > 2 ? -2 : 0];
    const bool one = std::abs(last[0]) == 1, two = one & (count > 1) & (std::abs(last[-1]) == 1);
    const int ones = one + two + (two & (count > 2) & (std::abs(third) == 1));
    const uint32_t signs = (last[0] < 0) << 2 | (last[-1] < 0) << 1 | (third < 0);
    const h264::VlcCode token = h264::kCoeffToken[token_class][ones][count];
    BitString codes = {uint64_t{token.bits} << ones | signs >> (3 - ones), token.length + ones};
    append_levels(codes, last - ones, count - ones, first_level_state(ones, count));
    if (count < size) append(codes, total_zeros_and_runs(size, count, positions));
    put_bits(sink_, codes);
    return last + 1;
  }

  // Appends the levels up to `last`, but for the trailing ones, from the last to the first (clause 9.2.2).
  void append_levels(BitString& codes, const int16_t* last, int count, LevelState state) {
    const auto take = [&](const auto& code) {
      append(codes, {code.bits, code.length});
      state = code.next;
    };
    for (const int16_t* const end = last - count; last != end; --last) {
      const int level = *last;
      if (std::abs(level) <= kMaxSmallLevel) [[likely]]
        take(kSmallLevelCodes[state][level + kMaxSmallLevel]);
      else
        take(make_level_code(level, state));
    }
  }

  // Returns the codes of how many zeros there are up to the last level, and where they are (clause 9.2.3).
  // They take up to 30 bits.
  static BitString total_zeros_and_runs(int size, int count, uint32_t positions) {
    const int total_zeros = std::bit_width(positions) - count;
    const h264::VlcCode zeros = size > 8    ? h264::kTotalZeros4x4[count - 1][total_zeros]
                                : size == 4 ? h264::kTotalZerosDc420[count - 1][total_zeros]
                                            : h264::kTotalZerosDc422[count - 1][total_zeros];
    BitString codes = {zeros.bits, zeros.length};
    append_runs(codes, positions, total_zeros);
    return codes;
  }

  // Appends codes to a string, which is put into the sink before if they don't fit.
  void append(BitString& codes, const BitString& more) {
    if (codes.length + more.length > BitWriter::kBitsAtOnce) [[unlikely]]
      codes = put_early(codes);
    codes.append(more);
  }
  [[gnu::noinline, gnu::cold]] BitString put_early(BitString codes) {
    put_bits(sink_, codes);
    return {};
  }

  Sink& sink_;
  uint8_t nc_[16];  // for the blocks of the plane that is being coded, by block_index()
};

}  // namespace h264out

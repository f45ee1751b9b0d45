#pragma once

#include <cstdlib>
#include <cstring>

#include "bitstream/macroblock_layer.h"
#include "bitstream/run_codes.h"
#include "h264/vlc_tables.h"

namespace h264out {

// Codes of clauses 9.1 and 9.2. Sink is BitWriter or BitCounter.
template <class Sink, MotionDetail kDetail>
class CavlcMb {
 public:
  static constexpr MotionDetail kMotionDetail = kDetail;
  static constexpr bool kWhole8x8Blocks = false;
  static constexpr bool kHas8x8Ref0 = true;

  explicit CavlcMb(Sink& sink) : sink_(sink) {}

  size_t bits_written() const { return sink_.bits_written(); }

  // mb_skip_run
  void begin(const MbContext& c, MbHistory& history) {
    if (c.slice.type == kSliceI) return;
    if (c.is(kMbSkip)) {
      ++history.skip_run;
    } else {
      bits_put_ue(sink_, history.skip_run);
      history.skip_run = 0;
    }
  }

  void field_decoding_flag(const MbContext& c) { bits_put(sink_, c.is(kMbField), 1); }

  void mb_type(const MbContext& c) { bits_put_ue(sink_, c.mb.mb_type - (c.slice.type == kSliceP ? 1 : 0)); }

  void sub_mb_type(const MbContext& c, int quadrant) {
    if constexpr (kDetail == MotionDetail::blocks)
      return bits_put_ue(sink_, c.parts_of(c.mb).sub_mb_type[quadrant]);
    if (c.slice.type == kSliceP) return bits_put_ue(sink_, 0);  // P_L0_8x8
    const bool list0 = c.mb.ref_idx[0][quadrant] >= 0;
    const bool list1 = c.mb.ref_idx[1][quadrant] >= 0;
    bits_put_ue(sink_, list0 && list1 ? 3 : list1 ? 2 : 1);
  }

  void transform_size_8x8_flag(const MbContext& c) { bits_put(sink_, c.is(kMbTransform8x8), 1); }

  void intra_pred_mode(bool predicted, int rem) { bits_put(sink_, rem | -int{predicted}, 4 - 3 * predicted); }

  void intra_chroma_pred_mode(const MbContext& c) { bits_put_ue(sink_, c.mb.chroma_pred_mode); }

  void coded_block_pattern(const MbContext& c) {
    const bool inter = !c.is(kMbIntra);
    bits_put_ue(sink_, c.slice.chroma_format_idc == 0 ? h264::kCbpCodeNumLuma[inter][c.mb.cbp]
                                                      : h264::kCbpCodeNum[inter][c.mb.cbp]);
  }

  void qp_delta(int delta, int) { bits_put_se(sink_, delta); }

  void ref_idx(const MbContext& c, int list, int quadrant) {
    bits_put_te(sink_, c.mb.ref_idx[list][quadrant], c.num_ref_idx_active(list) - 1);
  }

  void mvd(const MbContext& c, int list, int quadrant) { put_mvd(c.mb.mvd[list][quadrant]); }
  void mvd_of_block(const MbContext& c, int list, int block) { put_mvd(c.parts_of(c.mb).mvd[list][block]); }

  void begin_samples() { bits_flush(sink_); }
  void sample(int16_t value, int bit_depth) { bits_put(sink_, static_cast<uint16_t>(value), bit_depth); }

  // nC of all blocks (clause 9.2.1), with the four of a row in the bytes of a word.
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
    static constexpr uint8_t kClass[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};
    return put_block(kClass[nc_[block]], kBlockSize[kind], count, levels);
  }

 private:
  void put_mvd(MotionVector difference) {
    bits_put_se(sink_, difference.x);
    bits_put_se(sink_, difference.y);
  }

  const int16_t* put_block(int token_class, int size, int count, const int16_t* levels) {
    if (count > 0) return put_coded_block(token_class, size, count, levels);
    const h264::VlcCode token = h264::kCoeffToken[token_class][0][0];
    bits_put(sink_, token.bits, token.length);
    return levels;
  }

  // With as few branches as can be: none of them could be predicted.
  const int16_t* put_coded_block(int token_class, int size, int count, const int16_t* levels) {
    int16_t found[2 + 16];  // the levels that are not zero, behind two zeros
    found[0] = found[1] = 0;
    uint32_t positions = 0;
    int length = 0;
    for (int taken = 0; taken < count; ++length) {
      const uint32_t coded = levels[length] != 0;
      found[2 + taken] = levels[length];
      positions |= coded << length;
      taken += coded;
    }
    const int16_t* last = &found[1 + count];
    const auto is_one = [&](int i) { return int{std::abs(last[-i]) == 1}; };
    const int ones = is_one(0) + (is_one(0) & is_one(1)) * (1 + is_one(2));
    const uint32_t signs = (last[0] < 0) << 2 | (last[-1] < 0) << 1 | (last[-2] < 0);
    const h264::VlcCode token = h264::kCoeffToken[token_class][ones][count];
    bits_put(sink_, token.bits << ones | signs >> (3 - ones), token.length + ones);
    put_levels(last, ones, count);
    if (count < size) put_runs(size, count, length - count, positions);
    return levels + length;
  }

  // Clause 9.2.3
  void put_runs(int size, int count, int total_zeros, uint32_t positions) {
    const h264::VlcCode zeros = size > 8    ? h264::kTotalZeros4x4[count - 1][total_zeros]
                                : size == 4 ? h264::kTotalZerosDc420[count - 1][total_zeros]
                                            : h264::kTotalZerosDc422[count - 1][total_zeros];
    const RunCodes runs = run_codes(positions, total_zeros);
    bits_put(sink_, uint64_t{zeros.bits} << runs.length | runs.bits, zeros.length + runs.length);
  }

  // Clause 9.2.2
  void put_levels(const int16_t* last, int ones, int count) {
    int suffix_length = (count > 10) & (ones < 3);
    // With fewer than three trailing ones the next level cannot be one of them.
    for (int i = ones, smallest = 1 + (ones < 3); i < count; ++i, smallest = 1) {
      const int size = std::abs(last[-i]);
      put_level(2 * (size - smallest) + (last[-i] < 0), suffix_length);
      suffix_length += suffix_length == 0;
      suffix_length += (size > 3 << (suffix_length - 1)) & (suffix_length < 6);
    }
  }

  // levelCode with its level_prefix and level_suffix (clause 9.2.2.1).
  void put_level(int code, int suffix_length) {
    if (code >> suffix_length < 14 + (suffix_length > 0)) {
      const int suffix = code & ((1 << suffix_length) - 1);
      return bits_put(sink_, 1 << suffix_length | suffix, (code >> suffix_length) + 1 + suffix_length);
    }
    if (suffix_length == 0 && code < 30) return bits_put(sink_, 16 | (code - 14), 19);
    const int escape = suffix_length == 0 ? 30 : 15 << suffix_length;
    int prefix = 15;
    int first = 0;  // that this prefix can code
    while (code - escape - first >= 1 << (prefix - 3)) first += 1 << (prefix++ - 3);
    bits_put(sink_, (1 << (prefix - 3)) + code - escape - first, 2 * prefix - 2);
  }

  Sink& sink_;
  uint8_t nc_[16];  // of the plane that is being coded
};

}  // namespace h264out

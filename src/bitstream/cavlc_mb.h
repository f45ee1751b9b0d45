#pragma once

#include <algorithm>
#include <cstdlib>

#include "bitstream/macroblock_layer.h"
#include "h264/vlc_tables.h"

namespace h264out {

// Codes of clauses 9.1 and 9.2. Sink is BitWriter or BitCounter.
template <class Sink>
class CavlcMb {
 public:
  static constexpr bool kWhole8x8Blocks = false;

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
    if (c.slice.type == kSliceP) return bits_put_ue(sink_, 0);  // P_L0_8x8
    const bool list0 = c.mb.ref_idx[0][quadrant] >= 0;
    const bool list1 = c.mb.ref_idx[1][quadrant] >= 0;
    bits_put_ue(sink_, list0 && list1 ? 3 : list1 ? 2 : 1);
  }

  void transform_size_8x8_flag(const MbContext& c) { bits_put(sink_, c.is(kMbTransform8x8), 1); }

  void intra_pred_mode(bool predicted, int rem) { bits_put(sink_, predicted ? 1 : rem, predicted ? 1 : 4); }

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

  void mvd(const MbContext& c, int list, int quadrant) {
    bits_put_se(sink_, c.mb.mvd[list][quadrant].x);
    bits_put_se(sink_, c.mb.mvd[list][quadrant].y);
  }

  void begin_samples() { bits_flush(sink_); }
  void sample(int16_t value, int bit_depth) { bits_put(sink_, static_cast<uint16_t>(value), bit_depth); }

  const int16_t* block(const MbContext& c, const ResidualBlock& block, const int16_t* levels) {
    const h264::CoeffTokenClass token_class = coeff_token_class(c, block);
    if (block.count == 0) {
      put(h264::kCoeffToken[token_class][0][0]);
      return levels;
    }
    const Levels found = scan(block, levels);
    put(h264::kCoeffToken[token_class][found.trailing_ones][block.count]);
    put_levels(found, block.count);
    put_runs(found, block);
    return levels + block.count + found.total_zeros;
  }

 private:
  // Levels that are not zero, from the last to the first.
  struct Levels {
    int16_t level[16];
    uint8_t run[16];  // zeros in front of it
    int total_zeros;
    int trailing_ones;
  };

  void put(h264::VlcCode code) { bits_put(sink_, code.bits, code.length); }

  static Levels scan(const ResidualBlock& block, const int16_t* levels) {
    Levels found;
    found.total_zeros = 0;
    int run = 0;
    for (int at = block.count; at > 0; ++levels) {
      if (*levels == 0) {
        ++run;
        continue;
      }
      --at;
      found.level[at] = *levels;
      found.run[at] = run;
      found.total_zeros += run;
      run = 0;
    }
    found.trailing_ones = 0;
    while (found.trailing_ones < std::min<int>(block.count, 3) &&
           std::abs(found.level[found.trailing_ones]) == 1)
      ++found.trailing_ones;
    return found;
  }

  // Clause 9.2.1
  static h264::CoeffTokenClass coeff_token_class(const MbContext& c, const ResidualBlock& block) {
    if (block.kind == kChromaDc)
      return block.size == 4   ? h264::kTokenChromaDc420
             : block.size == 8 ? h264::kTokenChromaDc422
                               : h264::kTokenNc0;
    const auto count = [&](const NeighbourBlock& n) {
      return n.mb ? n.mb->total_coeff[block.plane][block_index(n.x, n.y)] : 0;
    };
    const NeighbourBlock a = block_left_of(c, block), b = block_above(c, block);
    int nc = count(a) + count(b);
    if (a.mb && b.mb) nc = (nc + 1) >> 1;
    return nc < 2 ? h264::kTokenNc0 : nc < 4 ? h264::kTokenNc2 : nc < 8 ? h264::kTokenNc4 : h264::kTokenNc8;
  }

  // Clause 9.2.2
  void put_levels(const Levels& found, int count) {
    uint32_t signs = 0;
    for (int i = 0; i < found.trailing_ones; ++i) signs = 2 * signs + (found.level[i] < 0);
    bits_put(sink_, signs, found.trailing_ones);
    int suffix_length = count > 10 && found.trailing_ones < 3 ? 1 : 0;
    for (int i = found.trailing_ones; i < count; ++i) {
      const int size = std::abs(found.level[i]);
      // With fewer than three trailing ones the next level cannot be one of them.
      const int skipped = i == found.trailing_ones && i < 3 ? 1 : 0;
      put_level(2 * (size - skipped - 1) + (found.level[i] < 0), suffix_length);
      if (suffix_length == 0) suffix_length = 1;
      if (size > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
    }
  }

  // levelCode with its level_prefix and level_suffix (clause 9.2.2.1).
  void put_level(int code, int suffix_length) {
    if (suffix_length == 0 && code < 14) return bits_put(sink_, 1, code + 1);
    if (suffix_length == 0 && code < 30) return bits_put(sink_, 16 | (code - 14), 19);
    const int escape = suffix_length == 0 ? 30 : 15 << suffix_length;
    if (code < escape) {
      const int suffix = code & ((1 << suffix_length) - 1);
      return bits_put(sink_, 1 << suffix_length | suffix, (code >> suffix_length) + 1 + suffix_length);
    }
    int prefix = 15;
    int first = 0;  // that this prefix can code
    while (code - escape - first >= 1 << (prefix - 3)) first += 1 << (prefix++ - 3);
    bits_put(sink_, (1 << (prefix - 3)) + code - escape - first, 2 * prefix - 2);
  }

  // Clause 9.2.3
  void put_runs(const Levels& found, const ResidualBlock& block) {
    if (block.count < block.size) {
      const h264::VlcCode* codes = block.size == 4   ? h264::kTotalZerosDc420[block.count - 1]
                                   : block.size == 8 ? h264::kTotalZerosDc422[block.count - 1]
                                                     : h264::kTotalZeros4x4[block.count - 1];
      put(codes[found.total_zeros]);
    }
    int zeros = found.total_zeros;
    for (int i = 0; i < block.count - 1 && zeros > 0; ++i) {
      put(h264::kRunBefore[std::min(zeros, 7) - 1][found.run[i]]);
      zeros -= found.run[i];
    }
  }

  Sink& sink_;
};

}  // namespace h264out

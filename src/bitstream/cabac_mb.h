#pragma once

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "bitstream/cabac_engine.h"
#include "bitstream/macroblock_layer.h"
#include "h264/cabac_tables.h"

namespace h264out {

// Binarisations and contexts of clause 9.3. Engine is CabacEncoder or CabacCost.
template <class Engine>
class CabacMb {
 public:
  static constexpr bool kWhole8x8Blocks = true;

  explicit CabacMb(Engine& engine) : engine_(engine) {}

  size_t bits_written() const { return engine_.bits_written(); }

  // end_of_slice_flag of the macroblock (or pair) before, and mb_skip_flag.
  void begin(const MbContext& c, const MbHistory& history) {
    if (history.any && !c.is_bottom_of_pair()) engine_.terminate_not();
    if (c.slice.type == kSliceI) return;
    MbContext::Neighbours n = {c.a, c.b};
    // A decoder that has no field flag for the pair yet assumes that of a neighbouring pair.
    if (c.slice.mbaff && (!c.is_bottom_of_pair() || history.skipped)) {
      const MbInfo* pair = c.left_pair() ? c.left_pair() : c.upper_pair();
      n = c.neighbours_as(pair && MbContext::is_field(*pair));
    }
    const auto coded = [](const MbInfo* mb) { return mb && (mb->flags & kMbSkip) == 0; };
    engine_.decision((c.slice.type == kSliceP ? 11 : 24) + coded(n.a) + coded(n.b), c.is(kMbSkip));
  }

  void field_decoding_flag(const MbContext& c) {
    const auto field = [](const MbInfo* pair) { return pair && MbContext::is_field(*pair); };
    engine_.decision(70 + field(c.left_pair()) + field(c.upper_pair()), c.is(kMbField));
  }

  void mb_type(const MbContext& c) {
    const int type = c.mb.mb_type;
    if (c.slice.type == kSliceP) return mb_type_p(type - 1);
    if (c.slice.type == kSliceB) return mb_type_b(c, type);
    const auto other = [](const MbInfo* mb) { return mb && (mb->flags & kMbINxN) == 0; };
    engine_.decision(3 + other(c.a) + other(c.b), type != 0);
    if (type != 0) mb_type_16x16(type - 1, kTypeContextsI);
  }

  void sub_mb_type(const MbContext& c, int quadrant) {
    if (c.slice.type == kSliceP) return engine_.decision(21, true);  // P_L0_8x8
    const bool list0 = c.mb.ref_idx[0][quadrant] >= 0;
    const bool list1 = c.mb.ref_idx[1][quadrant] >= 0;
    engine_.decision(36, true);
    engine_.decision(37, list0 && list1);
    if (list0 && list1) {
      engine_.decision(38, false);
      engine_.decision(39, false);
      engine_.decision(39, false);
    } else {
      engine_.decision(39, list1);
    }
  }

  void transform_size_8x8_flag(const MbContext& c) {
    const auto large = [](const MbInfo* mb) { return mb && (mb->flags & kMbTransform8x8) != 0; };
    engine_.decision(399 + large(c.a) + large(c.b), c.is(kMbTransform8x8));
  }

  void intra_pred_mode(bool predicted, int rem) {
    engine_.decision(68, predicted);
    for (int bit = 0; !predicted && bit < 3; ++bit) engine_.decision(69, rem >> bit & 1);
  }

  void intra_chroma_pred_mode(const MbContext& c) {
    const auto not_dc = [](const MbInfo* mb) { return mb && mb->chroma_pred_mode != 0; };
    const int mode = c.mb.chroma_pred_mode;
    engine_.decision(64 + not_dc(c.a) + not_dc(c.b), mode != 0);
    if (mode > 0) engine_.decision(67, mode > 1);
    if (mode > 1) engine_.decision(67, mode > 2);
  }

  void coded_block_pattern(const MbContext& c) {
    for (int quadrant = 0; quadrant < 4; ++quadrant) {
      const int x = quadrant & 1, y = quadrant >> 1;
      const MbContext::Block left = x == 0 ? c.left_quadrant(y) : MbContext::Block{&c.mb, y};
      const bool a = lacks_quadrant(left.mb, 2 * left.row + 1 - x);
      const bool b = lacks_quadrant(y == 0 ? c.b : &c.mb, x + 2 * (1 - y));
      engine_.decision(73 + a + 2 * b, c.mb.cbp >> quadrant & 1);
    }
    if (c.slice.chroma_format_idc == 0) return;
    const auto above = [](const MbInfo* mb, int cbp) {
      return mb && ((mb->flags & kMbIPcm) != 0 || mb->cbp > cbp);
    };
    engine_.decision(77 + above(c.a, 15) + 2 * above(c.b, 15), c.mb.cbp > 15);
    if (c.mb.cbp > 15) engine_.decision(81 + above(c.a, 31) + 2 * above(c.b, 31), c.mb.cbp > 31);
  }

  void qp_delta(int delta, int delta_before) {
    const int mapped = delta > 0 ? 2 * delta - 1 : -2 * delta;
    engine_.decision(60 + (delta_before != 0), mapped != 0);
    if (mapped != 0) unary(mapped - 1, 62, 63);
  }

  void ref_idx(const MbContext& c, int list, int quadrant) {
    const auto large = [&](Partition n) {
      if (!n.mb || (n.mb->flags & (kMbInterLarge | kMbInter8x8)) == 0) return false;
      const bool doubled = c.slice.mbaff && !c.is(kMbField) && MbContext::is_field(*n.mb);
      return n.mb->ref_idx[list][n.quadrant] > (doubled ? 1 : 0);
    };
    const int ref = c.mb.ref_idx[list][quadrant];
    engine_.decision(54 + large(partition_a(c, quadrant)) + 2 * large(partition_b(c, quadrant)), ref > 0);
    if (ref > 0) unary(ref - 1, 58, 59);
  }

  void mvd(const MbContext& c, int list, int quadrant) {
    const Partition a = partition_a(c, quadrant), b = partition_b(c, quadrant);
    const auto horizontal = [&](Partition n) { return n.mb ? std::abs(n.mb->mvd[list][n.quadrant].x) : 0; };
    const auto vertical = [&](Partition n) {
      if (!n.mb) return 0;
      const int size = std::abs(n.mb->mvd[list][n.quadrant].y);
      if (MbContext::is_field(*n.mb) == c.is(kMbField)) return size;
      return c.is(kMbField) ? size / 2 : size * 2;
    };
    const MotionVector difference = c.mb.mvd[list][quadrant];
    mvd_component(40, difference.x, horizontal(a) + horizontal(b));
    mvd_component(47, difference.y, vertical(a) + vertical(b));
  }

  void begin_samples() { engine_.finish(); }
  void sample(int16_t value, int bit_depth) { engine_.raw_bits(static_cast<uint16_t>(value), bit_depth); }

  // What coded_block_flag of all blocks finds to their left and above them (clause 9.3.3.1.1.9).
  void begin_blocks(const MbContext& c, const BlockGrid& grid) {
    const uint32_t own = c.mb.coded_bits[grid.plane] >> 1;
    coded_above_ = own << 4 | (coded_bits(c, c.b, grid.plane) >> (1 + block_index(0, grid.rows - 1)) & 15);
    coded_left_ = own << 1 & 0xeeee;
    for (int y = 0; y < grid.rows; ++y) {
      const MbContext::Block left = grid.left_of(c, y);
      const int bit = 1 + block_index(grid.columns - 1, left.row);
      coded_left_ |= (coded_bits(c, left.mb, grid.plane) >> bit & 1) << block_index(0, y);
    }
  }

  const int16_t* luma_dc(const MbContext& c, int count, const int16_t* levels) {
    return dc_block(c, kLumaDc, 0, kBlockSize[kLumaDc], count, levels);
  }

  const int16_t* chroma_dc(const MbContext& c, int plane, int size, int count, const int16_t* levels) {
    return dc_block(c, kChromaDc, plane, size, count, levels);
  }

  const int16_t* block(const MbContext& c, BlockKind kind, int block, int count, const int16_t* levels) {
    if (kind != kLuma8x8) coded_block_flag(kind, coded_left_ >> block, coded_above_ >> block, count);
    return count == 0 ? levels : coded_block(c.is(kMbField), kind, kBlockSize[kind], count, levels);
  }

 private:
  struct Partition {
    const MbInfo* mb;  // null: not available
    int quadrant;
  };

  // ctxIdx of the bins of an I_16x16 type, after the terminate bin: luma, chroma present, chroma AC, the two
  // bins of the prediction mode.
  struct TypeContexts {
    uint8_t luma, chroma, chroma_ac, mode[2];
  };
  static constexpr TypeContexts kTypeContextsI = {6, 7, 8, {9, 10}};
  static constexpr TypeContexts kTypeContextsP = {18, 19, 19, {20, 20}};
  static constexpr TypeContexts kTypeContextsB = {33, 34, 34, {35, 35}};

  // Tables 9-36 and 9-37 for I_16x16 (0 to 23) and I_PCM (24).
  void mb_type_16x16(int type, const TypeContexts& contexts) {
    if (type == 24) return;  // the terminate bin of 1 comes with the flush in front of the samples
    engine_.terminate_not();
    const int chroma = type / 4 % 3;
    engine_.decision(contexts.luma, type >= 12);
    engine_.decision(contexts.chroma, chroma != 0);
    if (chroma != 0) engine_.decision(contexts.chroma_ac, chroma == 2);
    engine_.decision(contexts.mode[0], type >> 1 & 1);
    engine_.decision(contexts.mode[1], type & 1);
  }

  void mb_type_p(int type) {
    engine_.decision(14, type >= 5);
    if (type >= 5) {
      engine_.decision(17, type != 5);
      if (type != 5) mb_type_16x16(type - 6, kTypeContextsP);
      return;
    }
    const bool two_parts = type == 1 || type == 2;
    engine_.decision(15, two_parts);
    engine_.decision(16 + two_parts, type == 1 || type == 3);
  }

  void mb_type_b(const MbContext& c, int type) {
    // Bins after the first, for types 1 to 22 and, last, the prefix of intra types.
    struct Bins {
      uint8_t bits, length;
    };
    static constexpr Bins kBins[] = {
        {0b00, 2},     {0b01, 2},     {0b10000, 5},  {0b10001, 5},  {0b10010, 5},  {0b10011, 5},
        {0b10100, 5},  {0b10101, 5},  {0b10110, 5},  {0b10111, 5},  {0b11110, 5},  {0b110000, 6},
        {0b110001, 6}, {0b110010, 6}, {0b110011, 6}, {0b110100, 6}, {0b110101, 6}, {0b110110, 6},
        {0b110111, 6}, {0b111000, 6}, {0b111001, 6}, {0b11111, 5},  {0b11101, 5}};
    const auto not_direct = [](const MbInfo* mb) { return mb && (mb->flags & (kMbSkip | kMbDirect)) == 0; };
    engine_.decision(27 + not_direct(c.a) + not_direct(c.b), type != 0);
    if (type == 0) return;
    const Bins bins = kBins[std::min(type, 23) - 1];
    const bool second = bins.bits >> (bins.length - 1) & 1;
    engine_.decision(30, second);
    engine_.decision(second ? 31 : 32, bins.bits >> (bins.length - 2) & 1);
    for (int bit = bins.length - 3; bit >= 0; --bit) engine_.decision(32, bins.bits >> bit & 1);
    if (type < 23) return;
    engine_.decision(32, type != 23);
    if (type != 23) mb_type_16x16(type - 24, kTypeContextsB);
  }

  static bool lacks_quadrant(const MbInfo* mb, int quadrant) {
    return mb && (mb->flags & kMbIPcm) == 0 && (mb->cbp >> quadrant & 1) == 0;
  }

  static Partition partition_a(const MbContext& c, int quadrant) {
    if ((quadrant & 1) != 0) return {&c.mb, quadrant - 1};
    const MbContext::Block left = c.left_quadrant(quadrant >> 1);
    return {left.mb, 2 * left.row + 1};
  }
  static Partition partition_b(const MbContext& c, int quadrant) {
    return quadrant >= 2 ? Partition{&c.mb, quadrant - 2} : Partition{c.b, quadrant + 2};
  }

  // `value` bins of 1 and a 0.
  void unary(int value, int first_ctx, int other_ctx) {
    engine_.decision(first_ctx, value > 0);
    for (; value > 0; --value) engine_.decision(other_ctx, value > 1);
  }

  // The suffix of UEGk (clause 9.3.2.3).
  [[gnu::always_inline]] static void exp_golomb(Engine& engine, uint32_t value, int k) {
    value += 1u << k;
    const int length = std::bit_width(value) - 1;
    engine.bypass((1u << (length - k + 1)) - 2, length - k + 1);
    engine.bypass(value - (1u << length), length);
  }

  void mvd_component(int ctx, int value, int neighbours) {
    constexpr int kPrefixLimit = 9;
    const int size = std::abs(value);
    engine_.decision(ctx + (neighbours > 2) + (neighbours > 32), size != 0);
    if (size == 0) return;
    for (int bin = 1; bin < kPrefixLimit; ++bin) {
      engine_.decision(ctx + 2 + std::min(bin, 4), size > bin);
      if (size == bin) break;
    }
    if (size >= kPrefixLimit) exp_golomb(engine_, size - kPrefixLimit, 3);
    engine_.bypass(value < 0, 1);
  }

  // MbInfo::coded_bits of a neighbour, as coded_block_flag sees them.
  static uint32_t coded_bits(const MbContext& c, const MbInfo* mb, int plane) {
    if (!mb) return c.is(kMbIntra) ? ~0u : 0;
    return (mb->flags & kMbIPcm) != 0 ? ~0u : mb->coded_bits[plane];
  }

  // The neighbours' flags are the lowest bits.
  void coded_block_flag(BlockKind kind, uint32_t left, uint32_t above, int count) {
    engine_.decision(85 + 4 * kind + (left & 1) + 2 * (above & 1), count != 0);
  }

  const int16_t* dc_block(const MbContext& c, BlockKind kind, int plane, int size, int count,
                          const int16_t* levels) {
    coded_block_flag(kind, coded_bits(c, c.left_block(0).mb, plane), coded_bits(c, c.b, plane), count);
    return count == 0 ? levels : coded_block(c.is(kMbField), kind, size, count, levels);
  }

  // Contexts of the significance map (clause 9.3.3.1.3): ctxIdx of its first, and increments by scan
  // position.
  struct MapContexts {
    int significant, last;
    const uint8_t *significant_inc, *last_inc;
  };
  static MapContexts map_contexts(bool field, BlockKind kind, int size) {
    static constexpr uint8_t kPosition[15] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};
    static constexpr uint8_t kChromaDc422[7] = {0, 0, 1, 1, 2, 2, 2};
    static constexpr uint8_t kChromaDc444[15] = {0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2};
    const int significant = h264::kSignificantContexts[field][kind], last = h264::kLastContexts[field][kind];
    if (kind == kLuma8x8) return {significant, last, h264::kSignificantInc8x8[field], h264::kLastInc8x8};
    const uint8_t* inc = kind != kChromaDc || size == 4 ? kPosition : size == 8 ? kChromaDc422 : kChromaDc444;
    return {significant, last, inc, inc};
  }

  // Where levels are cannot be predicted, so no branch asks for it.
  const int16_t* coded_block(bool field, BlockKind kind, int size, int count, const int16_t* levels) {
    Engine engine = engine_;
    uint8_t positions[64];
    significance_map(engine, map_contexts(field, kind, size), size, count, levels, positions);
    level_values(engine, kind, count, levels, positions);
    engine_ = engine;
    return levels + positions[count - 1] + 1;
  }

  // Also finds the positions of the levels that are not zero. The block's last position sends nothing.
  [[gnu::always_inline]] static void significance_map(Engine& engine, const MapContexts& contexts, int size,
                                                      int count, const int16_t* levels, uint8_t* positions) {
    uint16_t bins[2 * 64];  // 2 x ctxIdx + bin
    int found = 0, at = 0;
    do {
      const bool coded = levels[at] != 0;
      const int significant = contexts.significant + contexts.significant_inc[at];
      if constexpr (Engine::kKeepsOrder) {
        bins[at + found] = static_cast<uint16_t>(2 * significant + coded);
        bins[at + found + 1] =
            static_cast<uint16_t>(2 * (contexts.last + contexts.last_inc[at]) + (found + 1 == count));
      } else {
        engine.decision(significant, coded);
      }
      positions[found] = static_cast<uint8_t>(at++);
      found += coded;
    } while (found < count && at < size - 1);
    positions[found] = static_cast<uint8_t>(at);

    if constexpr (Engine::kKeepsOrder) {
      for (int i = 0; i < at + found; ++i) engine.decision(bins[i] >> 1, bins[i] & 1);
    } else {
      for (int i = 0; i < found; ++i)
        engine.decision(contexts.last + contexts.last_inc[positions[i]], i + 1 == count);
    }
  }

  [[gnu::always_inline]] static void level_values(Engine& engine, BlockKind kind, int count,
                                                  const int16_t* levels, const uint8_t* positions) {
    // By what came before: 0 to 3 levels of 1 and no other, or 1 to 4 larger ones.
    static constexpr uint8_t kFirstInc[8] = {1, 2, 3, 4, 0, 0, 0, 0};
    static constexpr uint8_t kRestInc[2][8] = {{5, 5, 5, 5, 6, 7, 8, 9}, {5, 5, 5, 5, 6, 7, 8, 8}};
    static constexpr uint8_t kNext[2][8] = {{1, 2, 3, 3, 4, 5, 6, 7}, {4, 4, 4, 4, 5, 6, 7, 7}};
    const int ctx = h264::kLevelContexts[kind];
    const uint8_t* rest_inc = kRestInc[kind == kChromaDc];
    for (int i = count - 1, before = 0; i >= 0; --i) {
      const int level = levels[positions[i]], rest = std::abs(level) - 1;
      engine.decision(ctx + kFirstInc[before], rest > 0);
      engine.rest_of_level(ctx + rest_inc[before], rest);
      if (rest >= kLevelPrefixLimit) [[unlikely]]
        exp_golomb(engine, rest - kLevelPrefixLimit, 0);
      engine.bypass(level < 0, 1);
      before = kNext[rest > 0][before];
    }
  }

  Engine& engine_;
  uint32_t coded_left_ = 0, coded_above_ = 0;  // by block_index(), in the plane that is being coded
};

}  // namespace h264out

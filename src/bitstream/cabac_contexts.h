#pragma once

#include <cstdlib>

#include "bitstream/macroblock_layer.h"
#include "h264/cabac_tables.h"

// The ctxIdx of what neighbours and the macroblock itself decide (clauses 9.3.3.1.1 to 9.3.3.1.3), for
// writing and for reading.
namespace h264out::cabac {

// mb_skip_flag. `field_known`: the pair's mb_field_decoding_flag was coded; else a decoder assumes that of a
// neighbouring pair.
inline int skip_flag(const MbContext& c, bool field_known) {
  MbContext::Neighbours n = {c.a, c.b};
  if (c.slice.mbaff && !field_known) {
    const MbInfo* pair = c.left_pair() ? c.left_pair() : c.upper_pair();
    n = c.neighbours_as(pair && MbContext::is_field(*pair));
  }
  const auto coded = [](const MbInfo* mb) { return mb && (mb->flags & kMbSkip) == 0; };
  return (c.slice.type == kSliceP ? 11 : 24) + coded(n.a) + coded(n.b);
}

inline int field_decoding_flag(const MbContext& c) {
  const auto field = [](const MbInfo* pair) { return pair && MbContext::is_field(*pair); };
  return 70 + field(c.left_pair()) + field(c.upper_pair());
}

inline int mb_type_i(const MbContext& c) {
  const auto other = [](const MbInfo* mb) { return mb && (mb->flags & kMbINxN) == 0; };
  return 3 + other(c.a) + other(c.b);
}

inline int mb_type_b(const MbContext& c) {
  const auto not_direct = [](const MbInfo* mb) { return mb && (mb->flags & (kMbSkip | kMbDirect)) == 0; };
  return 27 + not_direct(c.a) + not_direct(c.b);
}

// ctxIdx of the bins of an I_16x16 type, after the terminate bin: luma, chroma present, chroma AC, the two
// bins of the prediction mode.
struct IntraTypeContexts {
  uint8_t luma, chroma, chroma_ac, mode[2];
};
inline constexpr IntraTypeContexts kIntraTypeI = {6, 7, 8, {9, 10}};
inline constexpr IntraTypeContexts kIntraTypeP = {18, 19, 19, {20, 20}};
inline constexpr IntraTypeContexts kIntraTypeB = {33, 34, 34, {35, 35}};

inline int transform_size_8x8_flag(const MbContext& c) {
  const auto large = [](const MbInfo* mb) { return mb && (mb->flags & kMbTransform8x8) != 0; };
  return 399 + large(c.a) + large(c.b);
}

inline int intra_chroma_pred_mode(const MbContext& c) {
  const auto not_dc = [](const MbInfo* mb) { return mb && mb->chroma_pred_mode != 0; };
  return 64 + not_dc(c.a) + not_dc(c.b);
}

// Needs the macroblock's own pattern up to the quadrant before.
inline int cbp_luma(const MbContext& c, int quadrant) {
  const auto lacks_quadrant = [](const MbInfo* mb, int which) {
    return mb && (mb->flags & kMbIPcm) == 0 && (mb->cbp >> which & 1) == 0;
  };
  const int x = quadrant & 1, y = quadrant >> 1;
  const MbContext::Block left = x == 0 ? c.left_quadrant(y) : MbContext::Block{&c.mb, y};
  const bool a = lacks_quadrant(left.mb, 2 * left.row + 1 - x);
  const bool b = lacks_quadrant(y == 0 ? c.b : &c.mb, x + 2 * (1 - y));
  return 73 + a + 2 * b;
}

// The first bin says that there is chroma, the second that it has AC levels.
inline int cbp_chroma(const MbContext& c, int bin) {
  const int below = bin == 0 ? 15 : 31;
  const auto above = [&](const MbInfo* mb) { return mb && ((mb->flags & kMbIPcm) != 0 || mb->cbp > below); };
  return 77 + 4 * bin + above(c.a) + 2 * above(c.b);
}

struct Partition {
  const MbInfo* mb;  // null: not available
  int quadrant;
};
inline Partition partition_a(const MbContext& c, int quadrant) {
  if ((quadrant & 1) != 0) return {&c.mb, quadrant - 1};
  const MbContext::Block left = c.left_quadrant(quadrant >> 1);
  return {left.mb, 2 * left.row + 1};
}
inline Partition partition_b(const MbContext& c, int quadrant) {
  return quadrant >= 2 ? Partition{&c.mb, quadrant - 2} : Partition{c.b, quadrant + 2};
}

inline int ref_idx(const MbContext& c, int list, int quadrant) {
  const auto large = [&](Partition n) {
    if (!n.mb || (n.mb->flags & (kMbInterLarge | kMbInter8x8)) == 0) return false;
    const bool doubled = c.slice.mbaff && !c.is(kMbField) && MbContext::is_field(*n.mb);
    return n.mb->ref_idx[list][n.quadrant] > (doubled ? 1 : 0);
  };
  return 54 + large(partition_a(c, quadrant)) + 2 * large(partition_b(c, quadrant));
}

// Sums of the neighbours' absolute vector differences.
struct MvdSums {
  int x, y;
};

inline int vertical_mvd(const MbContext& c, const MbInfo& mb, int y) {
  const int size = std::abs(y);
  if (MbContext::is_field(mb) == c.is(kMbField)) return size;
  return c.is(kMbField) ? size / 2 : size * 2;
}

inline MvdSums mvd_sums(const MbContext& c, int list, int quadrant) {
  const Partition a = partition_a(c, quadrant), b = partition_b(c, quadrant);
  const auto horizontal = [&](Partition n) { return n.mb ? std::abs(n.mb->mvd[list][n.quadrant].x) : 0; };
  const auto vertical = [&](Partition n) {
    return n.mb ? vertical_mvd(c, *n.mb, n.mb->mvd[list][n.quadrant].y) : 0;
  };
  return {horizontal(a) + horizontal(b), vertical(a) + vertical(b)};
}

// The same by 4x4 block, from SliceSyntax::parts.
inline MvdSums mvd_sums_of_block(const MbContext& c, int list, int block) {
  const int x = block & 3, y = block >> 2;
  MvdSums sums = {0, 0};
  const auto add = [&](MbContext::Block n, int column) {
    if (!n.mb) return;
    const MotionVector mvd = c.parts_of(*n.mb).mvd[list][block_index(column, n.row)];
    sums.x += std::abs(mvd.x);
    sums.y += vertical_mvd(c, *n.mb, mvd.y);
  };
  add(x > 0 ? MbContext::Block{&c.mb, y} : c.left_block(y), (x + 3) & 3);
  add(y > 0 ? MbContext::Block{&c.mb, y - 1} : MbContext::Block{c.b, 3}, x);
  return sums;
}

inline int mvd_component(int component, int sum) {
  return (component == 0 ? 40 : 47) + (sum > 2) + (sum > 32);
}

// MbInfo::coded_bits of a neighbour, as coded_block_flag sees them.
inline uint32_t coded_bits(const MbContext& c, const MbInfo* mb, int plane) {
  if (!mb) return c.is(kMbIntra) ? ~0u : 0;
  return (mb->flags & kMbIPcm) != 0 ? ~0u : mb->coded_bits[plane];
}

// What coded_block_flag of all blocks finds to their left and above them (clause 9.3.3.1.1.9).
struct CodedNeighbours {
  uint32_t left, above;  // by block_index(), in the plane that is being coded
};

// Of the macroblock's own blocks only those count that are known to be coded.
inline CodedNeighbours coded_neighbours(const MbContext& c, const BlockGrid& grid) {
  const uint32_t own = c.mb.coded_bits[grid.plane] >> 1;
  CodedNeighbours n;
  n.above = own << 4 | (coded_bits(c, c.b, grid.plane) >> (1 + block_index(0, grid.rows - 1)) & 15);
  n.left = own << 1 & 0xeeee;
  for (int y = 0; y < grid.rows; ++y) {
    const MbContext::Block left = grid.left_of(c, y);
    const int bit = 1 + block_index(grid.columns - 1, left.row);
    n.left |= (coded_bits(c, left.mb, grid.plane) >> bit & 1) << block_index(0, y);
  }
  return n;
}

// coded_block_flag; the neighbours' flags are the lowest bits.
inline int coded_block_flag(BlockKind kind, uint32_t left, uint32_t above) {
  return 85 + 4 * kind + (left & 1) + 2 * (above & 1);
}
inline int coded_dc_flag(const MbContext& c, BlockKind kind, int plane) {
  return coded_block_flag(kind, coded_bits(c, c.left_block(0).mb, plane), coded_bits(c, c.b, plane));
}

// Contexts of the significance map: ctxIdx of its first, and increments by scan position.
struct MapContexts {
  int significant, last;
  const uint8_t *significant_inc, *last_inc;
};
inline MapContexts map_contexts(bool field, BlockKind kind, int size) {
  static constexpr uint8_t kPosition[15] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};
  static constexpr uint8_t kChromaDc422[7] = {0, 0, 1, 1, 2, 2, 2};
  static constexpr uint8_t kChromaDc444[15] = {0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2};
  const int significant = h264::kSignificantContexts[field][kind], last = h264::kLastContexts[field][kind];
  if (kind == kLuma8x8) return {significant, last, h264::kSignificantInc8x8[field], h264::kLastInc8x8};
  const uint8_t* inc = kind != kChromaDcBlock || size == 4 ? kPosition
                       : size == 8                         ? kChromaDc422
                                                           : kChromaDc444;
  return {significant, last, inc, inc};
}

// Contexts of coeff_abs_level_minus1. The state is what came before: 0 to 3 levels of 1 and no other, or 1 to
// 4 larger ones.
inline constexpr uint8_t kFirstLevelInc[8] = {1, 2, 3, 4, 0, 0, 0, 0};
inline constexpr uint8_t kRestLevelInc[2][8] = {{5, 5, 5, 5, 6, 7, 8, 9},
                                                {5, 5, 5, 5, 6, 7, 8, 8}};  // chroma DC
inline constexpr uint8_t kNextLevelState[2][8] = {{1, 2, 3, 3, 4, 5, 6, 7}, {4, 4, 4, 4, 5, 6, 7, 7}};  // > 1

}  // namespace h264out::cabac

#pragma once

#include <cstdlib>

#include "bitstream/macroblock_layer.h"
#include "h264/cabac_tables.h"

// Each function returns the ctxIdx of a syntax element's bin where that depends on the macroblock or on its
// neighbours (clauses 9.3.3.1.1 to 9.3.3.1.3). The writers use them, and so does the reader of coded streams.
namespace h264out::cabac {

// The first ctxIdx of each syntax element (ctxIdxOffset in Table 9-34).
enum FirstContext : int {
  kMbTypeI = 3,
  kMbSkipFlagP = 11,
  kMbTypeP = 14,
  kSubMbTypeP = 21,
  kMbSkipFlagB = 24,
  kMbTypeB = 27,
  kSubMbTypeB = 36,
  kMvdX = 40,
  kMvdY = 47,
  kRefIdx = 54,
  kMbQpDelta = 60,
  kIntraChromaPredMode = 64,
  kPrevIntraPredModeFlag = 68,
  kRemIntraPredMode = 69,
  kMbFieldDecodingFlag = 70,
  kCbpLuma = 73,
  kCbpChroma = 77,
  kCodedBlockFlag = 85,
  kTransformSize8x8Flag = 399,
};

// For mb_skip_flag. `field_known` says that the pair's mb_field_decoding_flag was already sent. If not, a
// decoder assumes that of a neighbouring pair.
inline int skip_flag(const MbContext& c, bool field_known) {
  MbContext::Neighbours n = {c.a, c.b};
  if (c.slice.mbaff && !field_known) {
    const MbInfo* pair = c.left_pair() ? c.left_pair() : c.upper_pair();
    n = c.neighbours_as(pair && MbContext::is_field(*pair));
  }
  const auto coded = [](const MbInfo* mb) { return mb && (mb->flags & kMbSkip) == 0; };
  return (c.slice.type == kSliceP ? kMbSkipFlagP : kMbSkipFlagB) + coded(n.a) + coded(n.b);
}

inline int field_decoding_flag(const MbContext& c) {
  const auto field = [](const MbInfo* pair) { return pair && MbContext::is_field(*pair); };
  return kMbFieldDecodingFlag + field(c.left_pair()) + field(c.upper_pair());
}

inline int mb_type_i(const MbContext& c) {
  const auto other = [](const MbInfo* mb) { return mb && (mb->flags & kMbINxN) == 0; };
  return kMbTypeI + other(c.a) + other(c.b);
}

inline int mb_type_b(const MbContext& c) {
  const auto not_direct = [](const MbInfo* mb) { return mb && (mb->flags & (kMbSkip | kMbDirect)) == 0; };
  return kMbTypeB + not_direct(c.a) + not_direct(c.b);
}

// The bins of an I_16x16 type behind the terminate bin. They say whether there are luma AC levels, whether
// there is chroma, whether it has AC levels, and, in two bins, the prediction mode.
struct IntraTypeContexts {
  uint8_t luma, chroma, chroma_ac, mode[2];
};
inline constexpr IntraTypeContexts kIntraTypeI = {6, 7, 8, {9, 10}};
inline constexpr IntraTypeContexts kIntraTypeP = {18, 19, 19, {20, 20}};
inline constexpr IntraTypeContexts kIntraTypeB = {33, 34, 34, {35, 35}};

inline int transform_size_8x8_flag(const MbContext& c) {
  const auto large = [](const MbInfo* mb) { return mb && (mb->flags & kMbTransform8x8) != 0; };
  return kTransformSize8x8Flag + large(c.a) + large(c.b);
}

inline int intra_chroma_pred_mode(const MbContext& c) {
  const auto not_dc = [](const MbInfo* mb) { return mb && mb->chroma_pred_mode != 0; };
  return kIntraChromaPredMode + not_dc(c.a) + not_dc(c.b);
}

// For a quadrant's bit of the luma pattern. It depends on the bits of the quadrants before it, too.
inline int cbp_luma(const MbContext& c, int quadrant) {
  const auto lacks_quadrant = [](const MbInfo* mb, int which) {
    return mb && (mb->flags & kMbIPcm) == 0 && (mb->cbp >> which & 1) == 0;
  };
  const int x = quadrant & 1, y = quadrant >> 1;
  const MbContext::Block left = x == 0 ? c.left_quadrant(y) : MbContext::Block{&c.mb, y};
  const bool a = lacks_quadrant(left.mb, 2 * left.row + 1 - x);
  const bool b = lacks_quadrant(y == 0 ? c.b : &c.mb, x + 2 * (1 - y));
  return kCbpLuma + a + 2 * b;
}

// For the chroma part of the pattern. Bin 0 says whether chroma has levels, bin 1 whether any are AC levels.
inline int cbp_chroma(const MbContext& c, int bin) {
  const int below = bin == 0 ? 15 : 31;
  const auto above = [&](const MbInfo* mb) { return mb && ((mb->flags & kMbIPcm) != 0 || mb->cbp > below); };
  return kCbpChroma + 4 * bin + above(c.a) + 2 * above(c.b);
}

// A quadrant of this or of a neighbouring macroblock.
struct Partition {
  const MbInfo* mb;  // null if the macroblock is not available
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
  return kRefIdx + large(partition_a(c, quadrant)) + 2 * large(partition_b(c, quadrant));
}

// The absolute vector differences of the neighbours to the left and above, added up.
struct MvdSums {
  int x, y;
};

// The size of a neighbour's vertical difference, in the unit of the current macroblock: field rows are twice
// as far apart as frame rows.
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

// The same for a 4x4 block, from the finer records in SliceSyntax::parts.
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
  return (component == 0 ? kMvdX : kMvdY) + (sum > 2) + (sum > 32);
}

// Returns the MbInfo::coded_bits that coded_block_flag takes a neighbour to have. All blocks of I_PCM count
// as coded, and so does what is not available to an intra macroblock.
inline uint32_t coded_bits(const MbContext& c, const MbInfo* mb, int plane) {
  if (!mb) return c.is(kMbIntra) ? ~0u : 0;
  return (mb->flags & kMbIPcm) != 0 ? ~0u : mb->coded_bits[plane];
}

// For every block of a plane, whether the block to its left and the one above have levels. That decides the
// context of its coded_block_flag (clause 9.3.3.1.1.9).
struct CodedNeighbours {
  uint32_t left, above;  // one bit for each block, by block_index()
};

// `grid` says which plane is meant. Blocks of the macroblock itself count as far as its record has them.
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

// For coded_block_flag. The lowest bits of `left` and `above` are the flags of the neighbours.
inline int coded_block_flag(BlockKind kind, uint32_t left, uint32_t above) {
  return kCodedBlockFlag + 4 * kind + (left & 1) + 2 * (above & 1);
}
inline int coded_dc_flag(const MbContext& c, BlockKind kind, int plane) {
  return coded_block_flag(kind, coded_bits(c, c.left_block(0).mb, plane), coded_bits(c, c.b, plane));
}

// Contexts of the significance map, which says where the levels of a block are: the ctxIdx of
// significant_coeff_flag and of last_significant_coeff_flag, or what a scan position adds to them.
struct MapContext {
  uint16_t significant, last;
};

struct MapContexts {
  MapContext first;
  const MapContext* incs;  // by scan position

  MapContext at(int position) const {
    return {static_cast<uint16_t>(first.significant + incs[position].significant),
            static_cast<uint16_t>(first.last + incs[position].last)};
  }
};

MapContexts map_contexts(bool field, BlockKind kind, int size);

// The contexts of coeff_abs_level_minus1 follow from the levels of the block that were sent before. States 0
// to 3 stand for as many levels of 1 and no other, states 4 to 7 for one to four larger levels. The first
// table has what the first bin adds to the ctxIdx, the second what the others add (its second row is for
// chroma DC), and the last one the next state, after a level of 1 and after a larger one.
inline constexpr uint8_t kFirstLevelInc[8] = {1, 2, 3, 4, 0, 0, 0, 0};
inline constexpr uint8_t kRestLevelInc[2][8] = {{5, 5, 5, 5, 6, 7, 8, 9},
                                                {5, 5, 5, 5, 6, 7, 8, 8}};  // chroma DC
inline constexpr uint8_t kNextLevelState[2][8] = {{1, 2, 3, 3, 4, 5, 6, 7}, {4, 4, 4, 4, 5, 6, 7, 7}};

}  // namespace h264out::cabac

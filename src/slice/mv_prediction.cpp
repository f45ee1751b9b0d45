/*
 * Predicts motion vectors from the blocks around a macroblock and derives the motion of skipped
 * and direct macroblocks from them. read_neighbour_motion has to run first, since it fills
 * mb.beside, which the other functions read. For each list, neighbours_of picks the three
 * neighbours of a partition, and PartNeighbours::predict then turns them into a vector for a given
 * reference. Direct motion also looks at the co-located macroblock in the first picture of list 1.
 */
#include "slice/mv_prediction.h"

#include <cstdlib>

#include "h264/motion_rules.h"
#include "slice/mb_setup.h"

namespace h264out {
namespace {

// The blocks around a macroblock that its partitions are predicted from, in mb.beside.
enum { kLeft0, kLeft1, kAbove0, kAbove1, kAboveRight, kAboveLeft0, kAboveLeft1, kBeside };
// Offsets in luma samples from the macroblock's first one, in the order of the enum. neighbours_of
// adds quadrant columns or rows to kLeft0, kAbove0 and kAboveLeft0, so that order must stay:
// kAbove0 + 2 is kAboveRight.
constexpr struct {
  int8_t x, y;
} kBesideAt[kBeside] = {{-1, 0}, {-1, 8}, {0, -1}, {8, -1}, {16, -1}, {-1, -1}, {-1, 7}};

// Converts motion between the units of frame and of field macroblocks.
void adapt(NeighbourMotion& n, bool to_field) {
  if (n.ref < 0) return;
  // A field has half the rows of its frame, and each frame counts as two field references.
  // Vertical 6 in reference 1 becomes 3 in reference 2 for a field macroblock, and vertical 5 in
  // reference 3 becomes 10 in reference 1 for a frame macroblock.
  n.mv.y = static_cast<int16_t>(to_field ? n.mv.y / 2 : n.mv.y * 2);
  n.ref = static_cast<int8_t>(to_field ? n.ref * 2 : n.ref >> 1);
}

// The neighbours of a partition in one list.
struct PartNeighbours {
  NeighbourMotion a, b, c;
  NeighbourMotion first_choice;  // for 16x8 and 8x16 partitions, the neighbour that counts alone if it fits
  MotionVector middle;           // the median of their vectors

  MotionVector predict(int ref) const {
    if (first_choice.available && first_choice.ref == ref) return first_choice.mv;
    const bool in_a = a.ref == ref, in_b = b.ref == ref, in_c = c.ref == ref;
    // A neighbour that is alone in using the reference decides. With none, two or three of them,
    // the median does.
    if (in_a + in_b + in_c == 1) return in_a ? a.mv : in_b ? b.mv : c.mv;
    return middle;
  }
};

template <class Pixel>
PartNeighbours neighbours_of(const SliceMbContext<Pixel>& mb, const Motion& decided, const Part& part,
                             int list) {
  const NeighbourMotion* const beside = mb.beside[list];
  const auto inside = [&](int q) { return NeighbourMotion{decided.mv[list][q], decided.ref[list][q], true}; };
  const int q = part.quadrant(), right = part.x8 + part.width8;
  PartNeighbours n;
  n.a = part.x8 == 0 ? beside[kLeft0 + part.y8] : inside(q - 1);
  n.b = part.y8 == 0 ? beside[kAbove0 + part.x8] : inside(q - 2);
  // In the lower row, only quadrant 2 has a decided block to its upper right, which is quadrant 1.
  // Elsewhere in that row the block comes later in coding order or belongs to the next macroblock,
  // so the upper left one replaces it below.
  n.c = part.y8 == 0 ? beside[kAbove0 + right] : right == 1 ? inside(1) : NeighbourMotion{};
  if (!n.c.available)
    n.c = part.x8 == 0 ? beside[kAboveLeft0 + part.y8] : part.y8 == 0 ? beside[kAbove0] : inside(0);
  // If only the left neighbour exists, it stands in for all three, and the median is its vector. A
  // neighbour that exists but doesn't use this list still counts as available, and prevents this.
  if (!n.b.available && !n.c.available && n.a.available) n.b = n.c = n.a;
  // The upper 16x8 partition prefers the block above and the lower one the block to the left. This
  // must follow the replacements above, since the right 8x16 partition prefers C, which may be the
  // upper left block by now.
  if (part.width8 > part.height8) n.first_choice = part.y8 == 0 ? n.b : n.a;
  if (part.width8 < part.height8) n.first_choice = part.x8 == 0 ? n.a : n.c;
  n.middle = median_of(n.a.mv, n.b.mv, n.c.mv);
  return n;
}

// Derived vectors may reach as far as there are samples for their fractions. The range of the search doesn't
// limit them.
template <class Pixel>
bool is_permitted(const SliceMbContext<Pixel>& mb, MotionVector v) {
  return mb.reach.holds(v.x / 4, v.y / 4, 5);
}

// Finds the co-located quadrant in an MBAFF frame (Table 8-8).
template <class Pixel>
void locate_colocated(const SliceMbContext<Pixel>& mb, const DpbPicture& picture, int32_t& address,
                      int& row) {
  const int32_t top = address & ~1;
  const bool field = (picture.motion[top].flags & kMbField) != 0;
  if (mb.field && !field) {
    // A field macroblock spans the whole pair, so its upper quadrants look into the top macroblock
    // and its lower ones into the bottom one.
    address = top + row;
  } else if (!mb.field && field) {
    // A frame macroblock covers half of the pair's height, so both of its rows fall into the same
    // half of a field macroblock: the upper half for the top one, the lower for the bottom one.
    row = address & 1;
    // The co-located macroblock is in the field that is nearer to the current frame.
    const auto distance = [&](int parity) { return std::abs(picture.fields[parity]->poc - mb.picture->poc); };
    address = top + (distance(0) < distance(1) ? 0 : 1);
  }
}

// colZeroFlag (8.4.1.2.2) of a quadrant.
template <class Pixel>
bool colocated_is_still(const SliceMbContext<Pixel>& mb, int quadrant) {
  const DpbPicture& picture = *mb.refs->list[1][0];
  int32_t address = mb.address;
  int row = quadrant >> 1;
  if (mb.mbaff) locate_colocated(mb, picture, address, row);
  const MbMotion& at = picture.motion[address];
  const int q = (quadrant & 1) + 2 * row;
  // List 1 counts only where list 0 is unused. If neither is used, the reference is -1 and the
  // quadrant is not still.
  const int list = at.ref_idx[0][q] >= 0 ? 0 : 1;
  const MotionVector v = at.mv[list][q];
  return at.ref_idx[list][q] == 0 && std::abs(v.x) <= 1 && std::abs(v.y) <= 1;
}

}  // namespace

template <class Pixel>
void read_neighbour_motion(SliceMbContext<Pixel>& mb) {
#pragma GCC unroll 7
  for (int i = 0; i < kBeside; ++i) {
    // The macroblock as a whole never reads these three, so without partitions they may keep old
    // values.
    const bool only_for_parts = i == kLeft1 || i == kAbove1 || i == kAboveLeft1;
    if (only_for_parts && mb.on.sub_blocks == kNoPartitions) continue;
    const BlockLocation at = locate(mb, kBesideAt[i].x, kBesideAt[i].y);
    if (at.address < 0) {
      mb.beside[0][i] = mb.beside[1][i] = {};
      continue;
    }
    const MbMotion& other = mb.motion[at.address];
    // A block at (3, 2) gives 1 + 2, which is quadrant 3.
    const int quadrant = (at.x >> 1) + (at.y & 2);
    for (int list = 0; list < 2; ++list) {
      mb.beside[list][i] = {other.mv[list][quadrant], other.ref_idx[list][quadrant], true};
      if (mb.mbaff && mb.field != ((other.flags & kMbField) != 0)) adapt(mb.beside[list][i], mb.field);
    }
  }
}

template <class Pixel>
void predict_vectors(SliceMbContext<Pixel>& mb, const Motion& decided, const Part& part) {
  for (int list = 0; list < mb.lists(); ++list) {
    const PartNeighbours neighbours = neighbours_of(mb, decided, part, list);
    for (int ref = 0; ref < mb.refs->count[list]; ++ref) mb.predictor[list][ref] = neighbours.predict(ref);
  }
}

template <class Pixel>
bool derive_p_skip(SliceMbContext<Pixel>& mb) {
  const auto still = [](const NeighbourMotion& n) {
    return !n.available || (n.ref == 0 && n.mv == MotionVector{});
  };
  const bool zero = still(mb.beside[0][kLeft0]) || still(mb.beside[0][kAbove0]);
  // For the whole macroblock, neighbours_of reads only mb.beside, so it doesn't matter what
  // mb.derived holds here.
  const MotionVector vector = zero ? MotionVector{} : neighbours_of(mb, mb.derived, kWholeMb, 0).predict(0);
  mb.derived.set(0, kWholeMb, vector, 0);
  mb.derived.set(1, kWholeMb, {}, -1);
  return is_permitted(mb, vector);
}

template <class Pixel>
bool derive_b_direct(SliceMbContext<Pixel>& mb) {
  int ref[2];
  MotionVector vector[2] = {};
  for (int list = 0; list < 2; ++list) {
    const PartNeighbours n = neighbours_of(mb, mb.derived, kWholeMb, list);
    ref[list] = std::max(smaller_reference(smaller_reference(n.a.ref, n.b.ref), n.c.ref), -1);
    if (ref[list] >= 0) vector[list] = n.predict(ref[list]);
  }
  if (ref[0] < 0 && ref[1] < 0) {
    // Without any reference around, both lists predict from reference 0 with vector 0. The zeroed
    // references mean just that, as an unused list would have -1.
    mb.derived = {};
    return true;
  }
  bool still[4] = {};
  // Stillness only matters to a list with reference 0, so the co-located motion is not read
  // otherwise.
  if (ref[0] == 0 || ref[1] == 0)
    for (int q = 0; q < 4; ++q) still[q] = colocated_is_still(mb, q);
  for (int list = 0; list < 2; ++list) {
    bool moves = false;
    for (int q = 0; q < 4; ++q) {
      // With references 0 and 1 and only quadrant 2 still, list 0 has vector 0 in that quadrant
      // alone, while list 1 keeps its vector in all four.
      const bool quadrant_moves = ref[list] > 0 || (ref[list] == 0 && !still[q]);
      moves |= quadrant_moves;
      mb.derived.mv[list][q] = quadrant_moves ? vector[list] : MotionVector{};
      mb.derived.ref[list][q] = static_cast<int8_t>(ref[list]);
    }
    // A vector that no quadrant uses can't rule the mode out. After a failure in list 0, list 1 of
    // mb.derived is not filled in.
    if (moves && !is_permitted(mb, vector[list])) return false;
  }
  return true;
}

#define H264OUT_INSTANTIATE(Pixel)                                                   \
  template void read_neighbour_motion(SliceMbContext<Pixel>&);                       \
  template void predict_vectors(SliceMbContext<Pixel>&, const Motion&, const Part&); \
  template bool derive_p_skip(SliceMbContext<Pixel>&);                               \
  template bool derive_b_direct(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

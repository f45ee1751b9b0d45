#include "slice/mv_prediction.h"

#include <cstdlib>

#include "slice/mb_setup.h"
#include "slice/motion_search.h"

namespace h264out {
namespace {

// The blocks around a macroblock that its partitions are predicted from, in mb.beside.
enum { kLeft0, kLeft1, kAbove0, kAbove1, kAboveRight, kAboveLeft0, kAboveLeft1, kBeside };
constexpr struct {
  int8_t x, y;
} kBesideAt[kBeside] = {{-1, 0}, {-1, 8}, {0, -1}, {8, -1}, {16, -1}, {-1, -1}, {-1, 7}};

// Between field and frame macroblocks, vectors and references change their unit.
void adapt(NeighbourMotion& n, bool to_field) {
  if (n.ref < 0) return;
  n.mv.y = static_cast<int16_t>(to_field ? n.mv.y / 2 : n.mv.y * 2);
  n.ref = static_cast<int8_t>(to_field ? n.ref * 2 : n.ref >> 1);
}

int16_t median(int16_t a, int16_t b, int16_t c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

template <class Pel>
void derive_p_skip(SliceMbContext<Pel>& mb) {
  const auto still = [](const NeighbourMotion& n) {
    return !n.available || (n.ref == 0 && n.mv == MotionVector{});
  };
  const bool zero = still(mb.beside[0][kLeft0]) || still(mb.beside[0][kAbove0]);
  mb.derived.set(0, kWholeMb, zero ? MotionVector{} : predictors_of(mb, mb.derived, kWholeMb, 0).of(0), 0);
  mb.derived.set(1, kWholeMb, {}, -1);
}

int smaller_reference(int a, int b) {
  return a >= 0 && b >= 0 ? std::min(a, b) : std::max(a, b);
}

// Where the co-located quadrant lies in an MBAFF frame (Table 8-8).
template <class Pel>
void locate_colocated(const SliceMbContext<Pel>& mb, const DpbPicture& picture, int32_t& address, int& row) {
  const int32_t top = address & ~1;
  const bool field = (picture.motion[top].flags & kMbField) != 0;
  if (mb.field && !field) {
    address = top + row;
  } else if (!mb.field && field) {
    row = address & 1;
    // The field that is nearer to the current frame.
    const auto distance = [&](int parity) { return std::abs(picture.fields[parity]->poc - mb.picture->poc); };
    address = top + (distance(0) < distance(1) ? 0 : 1);
  }
}

// colZeroFlag (8.4.1.2.2) of a quadrant.
template <class Pel>
bool colocated_is_still(const SliceMbContext<Pel>& mb, int quadrant) {
  const DpbPicture& picture = *mb.refs->list[1][0];
  int32_t address = mb.address;
  int row = quadrant >> 1;
  if (mb.mbaff) locate_colocated(mb, picture, address, row);
  const MbMotion& at = picture.motion[address];
  const int q = (quadrant & 1) + 2 * row;
  const int list = at.ref_idx[0][q] >= 0 ? 0 : 1;
  const MotionVector v = at.mv[list][q];
  return at.ref_idx[list][q] == 0 && std::abs(v.x) <= 1 && std::abs(v.y) <= 1;
}

template <class Pel>
bool derive_direct(SliceMbContext<Pel>& mb) {
  int ref[2];
  bool depends_on_colocated = false;
  for (int list = 0; list < 2; ++list) {
    const VectorPredictors n = predictors_of(mb, mb.derived, kWholeMb, list);
    ref[list] = smaller_reference(smaller_reference(n.a.ref, n.b.ref), n.c.ref);
    const MotionVector vector = ref[list] >= 0 ? n.of(ref[list]) : MotionVector{};
    if (ref[list] >= 0 && !is_allowed(mb, vector, ref[list])) return false;
    mb.derived.set(list, kWholeMb, vector, ref[list]);
    depends_on_colocated |= ref[list] == 0 && vector != MotionVector{};
  }
  if (ref[0] < 0 && ref[1] < 0) mb.derived = {};
  for (int q = 0; q < 4 && depends_on_colocated; ++q) {
    if (!colocated_is_still(mb, q)) continue;
    for (int list = 0; list < 2; ++list)
      if (ref[list] == 0) mb.derived.mv[list][q] = {};
  }
  return true;
}

}  // namespace

template <class Pel>
void read_neighbour_motion(SliceMbContext<Pel>& mb) {
#pragma GCC unroll 7
  for (int i = 0; i < kBeside; ++i) {
    const BlockLocation at = locate(mb, kBesideAt[i].x, kBesideAt[i].y);
    if (at.address < 0) {
      mb.beside[0][i] = mb.beside[1][i] = {};
      continue;
    }
    const MbMotion& other = mb.motion[at.address];
    const int quadrant = (at.x >> 1) + (at.y & 2);
    for (int list = 0; list < 2; ++list) {
      mb.beside[list][i] = {other.mv[list][quadrant], other.ref_idx[list][quadrant], true};
      if (mb.mbaff && mb.field != ((other.flags & kMbField) != 0)) adapt(mb.beside[list][i], mb.field);
    }
  }
}

MotionVector VectorPredictors::of(int ref) const {
  if (first_choice.available && first_choice.ref == ref) return first_choice.mv;
  const bool in_a = a.ref == ref, in_b = b.ref == ref, in_c = c.ref == ref;
  if (in_a + in_b + in_c == 1) return in_a ? a.mv : in_b ? b.mv : c.mv;
  return {median(a.mv.x, b.mv.x, c.mv.x), median(a.mv.y, b.mv.y, c.mv.y)};
}

template <class Pel>
VectorPredictors predictors_of(const SliceMbContext<Pel>& mb, const Motion& decided, const Part& part,
                               int list) {
  const NeighbourMotion* const beside = mb.beside[list];
  const auto inside = [&](int q) { return NeighbourMotion{decided.mv[list][q], decided.ref[list][q], true}; };
  const int q = part.quadrant(), right = part.x8 + part.width8;
  VectorPredictors n;
  n.a = part.x8 == 0 ? beside[kLeft0 + part.y8] : inside(q - 1);
  n.b = part.y8 == 0 ? beside[kAbove0 + part.x8] : inside(q - 2);
  n.c = part.y8 == 0 ? beside[kAbove0 + right] : right == 1 ? inside(1) : NeighbourMotion{};
  if (!n.c.available)
    n.c = part.x8 == 0 ? beside[kAboveLeft0 + part.y8] : part.y8 == 0 ? beside[kAbove0] : inside(0);
  if (!n.b.available && !n.c.available && n.a.available) n.b = n.c = n.a;
  if (part.width8 > part.height8) n.first_choice = part.y8 == 0 ? n.b : n.a;
  if (part.width8 < part.height8) n.first_choice = part.x8 == 0 ? n.a : n.c;
  return n;
}

template <class Pel>
bool derive_skip_motion(SliceMbContext<Pel>& mb) {
  if (mb.is_b) return derive_direct(mb);
  derive_p_skip(mb);
  return is_allowed(mb, mb.derived.mv[0][0], 0);
}

#define H264OUT_INSTANTIATE(Pel)                                                                        \
  template void read_neighbour_motion(SliceMbContext<Pel>&);                                            \
  template VectorPredictors predictors_of(const SliceMbContext<Pel>&, const Motion&, const Part&, int); \
  template bool derive_skip_motion(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

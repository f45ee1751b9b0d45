#include "slice/mv_prediction.h"

#include <cstdlib>

#include "slice/mb_setup.h"

namespace h264out {
namespace {

// Motion of a neighbouring block, as the current macroblock sees it.
struct Neighbour {
  bool available = false;
  int ref = -1;
  MotionVector mv{};
};

struct Neighbours {
  Neighbour a, b, c;
};

template <class Pel>
Neighbour motion_at(const SliceMbContext<Pel>& mb, const BlockLocation& at, int list) {
  if (at.address < 0) return {};
  const int quadrant = (at.x >> 1) + (at.y & 2);
  if (at.address == mb.address) return {true, mb.parts.ref[list][quadrant], mb.parts.mv[list][quadrant]};
  const MbMotion& other = mb.motion[at.address];
  Neighbour n{true, other.ref_idx[list][quadrant], other.mv[list][quadrant]};
  if (!mb.mbaff || n.ref < 0) return n;
  const bool field = (other.flags & kMbField) != 0;
  if (mb.field && !field) {
    n.mv.y = static_cast<int16_t>(n.mv.y / 2);
    n.ref *= 2;
  } else if (!mb.field && field) {
    n.mv.y = static_cast<int16_t>(n.mv.y * 2);
    n.ref >>= 1;
  }
  return n;
}

int median(int a, int b, int c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

MotionVector median(const Neighbours& n) {
  return {static_cast<int16_t>(median(n.a.mv.x, n.b.mv.x, n.c.mv.x)),
          static_cast<int16_t>(median(n.a.mv.y, n.b.mv.y, n.c.mv.y))};
}

MotionVector predict(const Neighbours& n, int ref) {
  const bool a = n.a.ref == ref, b = n.b.ref == ref, c = n.c.ref == ref;
  if (a + b + c != 1) return median(n);
  return a ? n.a.mv : b ? n.b.mv : n.c.mv;
}

// Locations of the neighbours of a partition; an unavailable one above right is replaced by the one above
// left.
struct PartitionNeighbours {
  BlockLocation a, b, c;
};

template <class Pel>
PartitionNeighbours around(const SliceMbContext<Pel>& mb, int x8, int y8, int width8) {
  const int x = 8 * x8, y = 8 * y8, right = x + 8 * width8;
  PartitionNeighbours around{locate(mb, x - 1, y), locate(mb, x, y - 1), {}};
  // Inside the macroblock only what has been decided already can be used.
  if (y8 == 0 || right == 8) around.c = locate(mb, right, y - 1);
  if (around.c.address < 0) around.c = locate(mb, x - 1, y - 1);
  return around;
}

template <class Pel>
Neighbours read(const SliceMbContext<Pel>& mb, const PartitionNeighbours& at, int list) {
  Neighbours n{motion_at(mb, at.a, list), motion_at(mb, at.b, list), motion_at(mb, at.c, list)};
  if (!n.b.available && !n.c.available && n.a.available) n.b = n.c = n.a;
  return n;
}

// Vectors that point too far outside are left to the search, which stays in its window.
template <class Pel>
bool reachable(const SliceMbContext<Pel>& mb, MotionVector v) {
  return mb.reach.holds(v.x / 4, v.y / 4, 5);
}

template <class Pel>
void derive_p_skip(SliceMbContext<Pel>& mb) {
  const PartitionNeighbours at = around(mb, 0, 0, 2);
  const Neighbours n = read(mb, at, 0);
  const Neighbour a = motion_at(mb, at.a, 0), b = motion_at(mb, at.b, 0);
  const auto still = [](const Neighbour& m) {
    return !m.available || (m.ref == 0 && m.mv == MotionVector{});
  };
  mb.derived.set_list(0, 0, 2, 2, still(a) || still(b) ? MotionVector{} : predict(n, 0), 0);
  mb.derived.set_list(1, 0, 2, 2, {}, -1);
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
    // The field that is nearer to the current frame; without an order count of its own the bottom field has
    // that of the top field.
    const int bottom_distance = mb.picture->pps->bottom_field_pic_order_in_frame_present_flag;
    const int distance = picture.frame->poc - mb.picture->poc;
    address = top + (std::abs(distance) < std::abs(distance + bottom_distance) ? 0 : 1);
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
  const PartitionNeighbours at = around(mb, 0, 0, 2);
  int ref[2];
  MotionVector vector[2] = {};
  for (int list = 0; list < 2; ++list) {
    const Neighbour c = motion_at(mb, at.c, list);
    ref[list] = smaller_reference(
        smaller_reference(motion_at(mb, at.a, list).ref, motion_at(mb, at.b, list).ref), c.ref);
    if (ref[list] >= 0) vector[list] = predict(read(mb, at, list), ref[list]);
  }
  if (ref[0] < 0 && ref[1] < 0) {
    mb.derived = {};
    return true;
  }
  for (int q = 0; q < 4; ++q) {
    const bool still = colocated_is_still(mb, q);
    for (int list = 0; list < 2; ++list) {
      const MotionVector v = ref[list] < 0 || (ref[list] == 0 && still) ? MotionVector{} : vector[list];
      if (!(v == MotionVector{}) && !reachable(mb, v)) return false;
      mb.derived.set_list(list, q, 1, 1, v, std::max(ref[list], -1));
    }
  }
  return true;
}

}  // namespace

template <class Pel>
void predict_vectors(SliceMbContext<Pel>& mb, int x8, int y8, int width8, int height8) {
  const PartitionNeighbours at = around(mb, x8, y8, width8);
  for (int list = 0; list < mb.lists(); ++list) {
    const Neighbours n = read(mb, at, list);
    const Neighbour* preferred = width8 == height8 ? nullptr
                                 : width8 == 2     ? (y8 == 0 ? &n.b : &n.a)
                                                   : (x8 == 0 ? &n.a : &n.c);
    for (int ref = 0; ref < mb.refs->count[list]; ++ref)
      mb.predictor[list][ref] = preferred && preferred->ref == ref ? preferred->mv : predict(n, ref);
  }
}

template <class Pel>
bool derive_skip_motion(SliceMbContext<Pel>& mb) {
  if (mb.is_b) return derive_direct(mb);
  derive_p_skip(mb);
  return reachable(mb, mb.derived.mv[0][0]);
}

#define H264OUT_INSTANTIATE(Pel)                                           \
  template void predict_vectors(SliceMbContext<Pel>&, int, int, int, int); \
  template bool derive_skip_motion(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

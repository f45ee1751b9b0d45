/*
 * Predicts motion vectors from the blocks to the left of a partition, above it and above to its
 * right. around() gathers them through at(), which looks inside the current macroblock or hands
 * over to outside(). median(), predict_partition() and p_skip() then choose or combine their
 * vectors. The slice's parts are read directly, so the references and vectors of a partition have
 * to be stored before the next one is predicted.
 */
#include "reader/vector_prediction.h"

#include "bitstream/macroblock_layer.h"
#include "h264/mbaff_neighbours.h"
#include "h264/motion_rules.h"

namespace h264out {
namespace {

// median() also uses the vector of a block whose ref is -1, so parts has to hold zero vectors
// there.
AdjacentMotion motion_of(const MbParts& parts, int list, int x, int y) {
  return {true, parts.ref_idx[list][(x >> 3) + 2 * (y >> 3)], parts.mv[list][block_index(x >> 2, y >> 2)]};
}

// The place in decoding order of the block that holds the sample (x, y).
int decoding_index(int x, int y) {
  return decoded_block(block_index(x >> 2, y >> 2));
}

}  // namespace

VectorPrediction::VectorPrediction(const MbContext& context, int32_t address)
    : c_(context), address_(address) {}

AdjacentMotion VectorPrediction::at(int list, int x, int y) const {
  if ((x | y) >= 0 && x < 16) return motion_of(c_.parts_of(c_.mb), list, x, y);
  return outside(list, x, y);
}

// The motion at a place outside the macroblock: one sample to its left, or one line above it, where it may
// also be to the right.
AdjacentMotion VectorPrediction::outside(int list, int x, int y) const {
  using h264::MbaffPair;
  // Indexed by MbaffPair, as is distance below. Both rely on its order: current, a, b, c, d.
  static constexpr uint32_t kHas[] = {0, kMbHasA, kMbHasB, kMbHasC, kMbHasD};
  const bool field = c_.is(kMbField), bottom = c_.is_bottom_of_pair();
  const MbaffPair pair = c_.slice.mbaff ? h264::mbaff_pair(field, bottom, x, y, 16, 16)
                         : y >= 0       ? (x < 0 ? MbaffPair::a : MbaffPair::none)
                         : x < 0        ? MbaffPair::d
                                        : (x < 16 ? MbaffPair::b : MbaffPair::c);
  if (pair == MbaffPair::none) return {};
  if (pair != MbaffPair::current && !c_.is(kHas[static_cast<int>(pair)])) return {};
  const int width = c_.slice.width;
  const int distance[] = {0, -1, -width, 1 - width, -1 - width};
  const int step = distance[static_cast<int>(pair)];
  if (!c_.slice.mbaff) return motion_of(c_.slice.parts[address_ + step], list, x & 15, y & 15);

  // Steps count pairs here: from address 47 with a width of 10, pair b begins at 46 - 20 = 26.
  const int32_t top = (address_ & ~1) + 2 * step;
  const bool other_field = MbContext::is_field(c_.slice.mbs[top]);
  const h264::MbaffLocation place = mbaff_location(field, bottom, other_field, pair, y, 16);
  AdjacentMotion n = motion_of(c_.slice.parts[top + place.bottom], list, x & 15, place.row & 15);
  if (field == other_field || n.ref < 0) return n;
  // A frame neighbour with mv.y 8 and ref 1 counts as 4 and 2 for a field macroblock. A field
  // neighbour with 4 and 3 counts as 8 and 1 for a frame macroblock.
  n.mv.y = static_cast<int16_t>(field ? n.mv.y / 2 : n.mv.y * 2);
  n.ref = field ? 2 * n.ref : n.ref >> 1;
  return n;
}

VectorPrediction::Neighbours VectorPrediction::around(int list, int x, int y, int width) const {
  Neighbours n = {at(list, x - 1, y), at(list, x, y - 1), {}};
  // For the 4x4 block at (4, 4), the one at (8, 3) comes later, so D at (3, 3) serves as C.
  const int right = x + width;
  // Inside the macroblock, blocks that come later are not available.
  if (y == 0 || (right < 16 && decoding_index(right, y - 1) < decoding_index(x, y)))
    n.c = at(list, right, y - 1);
  if (!n.c.available) n.c = at(list, x - 1, y - 1);
  return n;
}

MotionVector VectorPrediction::median(const Neighbours& n, int ref) {
  // With only A left, its vector is taken even if its reference differs.
  if (!n.b.available && !n.c.available) return n.a.mv;
  const bool in_a = n.a.ref == ref, in_b = n.b.ref == ref, in_c = n.c.ref == ref;
  if (in_a + in_b + in_c == 1) return in_a ? n.a.mv : in_b ? n.b.mv : n.c.mv;
  return median_of(n.a.mv, n.b.mv, n.c.mv);
}

MotionVector VectorPrediction::predict_partition(int list, int ref, PartShape shape, int quadrant) const {
  const int x = 8 * (quadrant & 1), y = 8 * (quadrant >> 1);
  const Neighbours n = around(list, x, y, shape == kPart8x16 ? 8 : 16);
  if (shape != kPart16x16) {
    const AdjacentMotion& first_choice = shape == kPart16x8 ? (y == 0 ? n.b : n.a) : (x == 0 ? n.a : n.c);
    if (first_choice.ref == ref) return first_choice.mv;
  }
  return median(n, ref);
}

// Works with reference 0 of list 0. A or B alone can force the zero vector, while C counts only in
// the median.
MotionVector VectorPrediction::p_skip() const {
  const Neighbours n = around(0, 0, 0, 16);
  const auto still = [](const AdjacentMotion& m) {
    return !m.available || (m.ref == 0 && m.mv == MotionVector{});
  };
  return still(n.a) || still(n.b) ? MotionVector{} : median(n, 0);
}

}  // namespace h264out

/*
 * Derives reference indices and motion vectors for direct prediction in the quadrants that a bit
 * mask selects, and writes them to MbParts. The spatial way predicts one vector for each list from
 * the neighbours and sets it to zero where the co-located block hardly moves. The temporal way
 * takes the vector of the co-located block and scales it by picture distances. Both find that
 * block through colocated(), which handles the mixes of frame and field coding between the current
 * picture and the first picture of list 1.
 */
#include "reader/direct_motion.h"

#include <algorithm>
#include <cstdlib>

#include "h264/motion_rules.h"
#include "reader/vector_prediction.h"

namespace h264out {
namespace {

// Calls code(column, row, block) for each 4x4 block of the quadrants: with the place of its co-located block,
// and its own block_index(). With direct_8x8_inference_flag (`corners`), the co-located block is the one in
// the macroblock's corner.
template <class Function>
void for_each_block(uint32_t quadrants, bool corners, Function code) {
  // In quadrant 1, x is 2 and y is 0. With corners, its four blocks all get the co-located place
  // (3, 0), but each keeps its own index.
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    if ((quadrants >> quadrant & 1) == 0) continue;
    const int x = 2 * (quadrant & 1), y = quadrant & 2;
    for (int i = 0; i < 4; ++i) {
      const int column = x + (i & 1), row = y + (i >> 1);
      corners ? code(x / 2 * 3, y / 2 * 3, block_index(column, row))
              : code(column, row, block_index(column, row));
    }
  }
}

constexpr int quadrant_of(int column, int row) {
  return (column >> 1) + (row & 2);
}

}  // namespace

DirectMotion::DirectMotion(const StreamPicture& picture, const StreamSlice& slice)
    : picture_(picture), slice_(slice) {}

void DirectMotion::derive(const MbContext& c, int32_t address, uint32_t quadrants, MbParts& parts) const {
  slice_.header.direct_spatial_mv_pred_flag ? derive_spatial(c, address, quadrants, parts)
                                            : derive_temporal(c, address, quadrants, parts);
}

// Which field of the frame is nearer to the current frame: 0 the top field, 1 the bottom field.
int DirectMotion::nearer_field(const StreamFrame& frame) const {
  // With only one field there is no choice.
  if (frame.fields != kBothFields) return frame.fields == kBottomField;
  const int32_t current = std::min(picture_.frame->poc[0], picture_.frame->poc[1]);
  // Order counts are subtracted in 64 bits, as their difference can exceed an int32_t. Equal
  // distances choose the bottom field.
  const auto distance = [&](int parity) { return std::abs(int64_t{frame.poc[parity]} - current); };
  return distance(0) < distance(1) ? 0 : 1;
}

// Finds the co-located macroblock (Tables 8-6 and 8-8).
DirectMotion::Colocated DirectMotion::colocated(const MbContext& c, int32_t address, int row) const {
  const RefPicture& ref = slice_.refs.list[1][0];
  const StreamFrame& frame = *ref.frame;
  const int width = picture_.width;
  // A frame coded as two fields keeps the macroblocks of the top field in the first half of motion
  // and those of the bottom field in the second.
  const int32_t bottom_field = static_cast<int32_t>(frame.motion.size() / 2);
  const bool lower_half = row >= 2;
  Colocated found = {nullptr, row, VerticalScale::none};
  int32_t at = address;
  // A field macroblock covers the height of two frame macroblocks. Its rows 0 and 1 lie in the
  // upper one, at rows 0 and 2, and its rows 2 and 3 in the lower one, at the same rows.
  const auto from_frame = [&](int32_t top, int below) {
    at = top + lower_half * below;
    found.row = 2 * row & 3;
    found.scale = VerticalScale::frame_to_field;
  };
  // Two frame macroblocks share one field macroblock: the even one uses its rows 0 and 1, the odd
  // one its rows 2 and 3. Row 3 of an odd one leads to 2 * 1 + 1 = 3.
  const auto from_field = [&](int32_t field_mb, int current_row) {
    at = field_mb;
    found.row = 2 * (current_row & 1) + lower_half;
    found.scale = VerticalScale::field_to_frame;
  };
  // Checks the range first, so a short motion array counts as a frame pair instead of being read
  // past its end.
  const auto is_field_pair = [&](int32_t top) {
    return static_cast<size_t>(top) < frame.motion.size() && frame.motion[static_cast<size_t>(top)].field;
  };

  // In a field, address counts rows of field macroblocks. At a width of 10, address 23 is row 2,
  // column 3, and its frame macroblocks are 43 and 53. In an MBAFF frame the pair starts at 2 *
  // address.
  if (picture_.is_field()) {
    if (frame.coded_as_fields)
      at += ref.structure == PictureStructure::bottom_field ? bottom_field : 0;
    else if (!frame.mbaff)
      from_frame(2 * width * (address / width) + address % width, width);
    else if (is_field_pair(2 * address))
      at = 2 * address + picture_.is_bottom();
    else
      from_frame(2 * address, 1);
  } else if (!picture_.mbaff) {
    // At a width of 10, address 57 is row 5, column 7. Rows 4 and 5 share row 2 of the field, so
    // the macroblock is 27 there.
    if (frame.coded_as_fields)
      from_field(nearer_field(frame) * bottom_field + address / (2 * width) * width + address % width,
                 address / width);
  } else {
    // Addresses run in pairs here, so address / 2 is the place in a field, and the lowest bit
    // tells top from bottom. A field macroblock keeps its parity, while a frame macroblock takes
    // the nearer field.
    const int32_t top = address & ~1;
    const bool field = c.is(kMbField);
    if (frame.coded_as_fields && field)
      at = address / 2 + (address & 1) * bottom_field;
    else if (frame.coded_as_fields)
      from_field(nearer_field(frame) * bottom_field + address / 2, address);
    else if (field && !is_field_pair(top))
      from_frame(top, 1);
    else if (!field && is_field_pair(top))
      from_field(top + nearer_field(frame), address);
  }
  // Intra macroblocks, frames that do not exist and addresses beyond the array all leave mb null.
  const bool known = !frame.non_existing && static_cast<size_t>(at) < frame.motion.size();
  if (known && !frame.motion[static_cast<size_t>(at)].intra)
    found.mb = &frame.motion[static_cast<size_t>(at)];
  return found;
}

// colZeroFlag (clause 8.4.1.2.2).
bool DirectMotion::colocated_is_still(const MbContext& c, int32_t address, int column, int row) const {
  const Colocated at = colocated(c, address, row);
  if (!at.mb) return false;
  // The quadrant follows from the row in the co-located macroblock, which can differ from the
  // current row.
  const int quadrant = quadrant_of(column, at.row), list = at.list(quadrant);
  const MotionVector v = at.mb->mv[list][block_index(column, at.row)];
  // Both components may be at most 1 in size, in the units of the co-located macroblock, without
  // conversion between field and frame.
  return at.mb->ref_idx[list][quadrant] == 0 && std::abs(v.x) <= 1 && std::abs(v.y) <= 1;
}

void DirectMotion::derive_spatial(const MbContext& c, int32_t address, uint32_t quadrants,
                                  MbParts& parts) const {
  const VectorPrediction prediction(c, address);
  int ref[2];
  MotionVector mv[2] = {};
  for (int list = 0; list < 2; ++list) {
    // The neighbours are those of the whole 16x16 macroblock, even if only some quadrants are
    // asked for, so all of them share one vector per list.
    const VectorPrediction::Neighbours n = prediction.around(list, 0, 0, 16);
    ref[list] = smaller_reference(smaller_reference(n.a.ref, n.b.ref), n.c.ref);
    if (ref[list] >= 0) mv[list] = VectorPrediction::median(n, ref[list]);
  }
  const bool none = ref[0] < 0 && ref[1] < 0;
  // With no reference in either list, both lists use index 0 with the zero vectors set above. If
  // just one has none, its index stays negative.
  if (none) ref[0] = ref[1] = 0;
  // The co-located block can only change a list with index 0 and a vector other than zero. Without
  // one, the search is skipped. A long-term picture rules it out as well.
  const auto moves = [&](int list) { return ref[list] == 0 && mv[list] != MotionVector{}; };
  const bool asks_colocated = (moves(0) || moves(1)) && !slice_.refs.list[1][0].long_term;

  for (int quadrant = 0; quadrant < 4; ++quadrant)
    for (int list = 0; list < 2; ++list)
      if ((quadrants >> quadrant & 1) != 0) parts.ref_idx[list][quadrant] = static_cast<int8_t>(ref[list]);
  for_each_block(quadrants, c.slice.direct_8x8_inference, [&](int column, int row, int block) {
    const bool still = asks_colocated && colocated_is_still(c, address, column, row);
    // Decided for each list: with indices 0 and 1, a still block clears the vector of list 0 but
    // leaves that of list 1.
    for (int list = 0; list < 2; ++list)
      parts.mv[list][block] = still && ref[list] == 0 ? MotionVector{} : mv[list];
  });
}

void DirectMotion::derive_temporal(const MbContext& c, int32_t address, uint32_t quadrants,
                                   MbParts& parts) const {
  for_each_block(quadrants, c.slice.direct_8x8_inference, [&](int column, int row, int block) {
    set_temporal(c, address, column, row, block, parts);
  });
}

// The index in list 0 of the picture that the co-located macroblock refers to.
int DirectMotion::reference_of(const MbContext& c, uint32_t ref_id, VerticalScale scale) const {
  const bool mbaff_field = c.slice.mbaff && c.is(kMbField);
  const bool of_field = mbaff_field || picture_.is_field();
  const bool own_bottom = mbaff_field ? c.is_bottom_of_pair() : picture_.is_bottom();
  const bool bottom = scale == VerticalScale::frame_to_field
                          ? own_bottom
                          : ref_id % 4 == static_cast<uint32_t>(PictureStructure::bottom_field);
  for (int i = 0; i < slice_.refs.count[0]; ++i) {
    const RefPicture& ref = slice_.refs.list[0][i];
    if (ref.frame->id != ref_id / 4) continue;
    // Each frame in the list gives two indices for field macroblocks, the field of the own parity
    // first: frame 1 gives 2 for that one and 3 for the other.
    if (mbaff_field) return 2 * i + (bottom != own_bottom);
    if (!of_field || (ref.structure == PictureStructure::bottom_field) == bottom) return i;
  }
  return 0;
}

void DirectMotion::set_temporal(const MbContext& c, int32_t address, int column, int row, int block,
                                MbParts& parts) const {
  const Colocated at = colocated(c, address, row);
  // Without co-located motion, index 0 and a zero vector remain.
  int ref = 0;
  MotionVector v = {};
  if (at.mb) {
    const int quadrant = quadrant_of(column, at.row), list = at.list(quadrant);
    v = at.mb->mv[list][block_index(column, at.row)];
    ref = reference_of(c, at.mb->ref_id[list][quadrant], at.scale);
    // Vertical field vectors count field lines, which are twice as far apart as frame lines. The
    // division rounds toward zero, so -3 becomes -1.
    if (at.scale == VerticalScale::frame_to_field) v.y = static_cast<int16_t>(v.y / 2);
    if (at.scale == VerticalScale::field_to_frame) v.y = static_cast<int16_t>(v.y * 2);
  }
  const int own_quadrant = quadrant_of(block & 3, block >> 2);
  parts.ref_idx[0][own_quadrant] = static_cast<int8_t>(ref);
  parts.ref_idx[1][own_quadrant] = 0;

  const bool mbaff_field = c.slice.mbaff && c.is(kMbField), bottom = c.is_bottom_of_pair();
  const RefPicture ref0 = slice_.refs.at(0, ref, mbaff_field, bottom);
  const RefPicture ref1 = slice_.refs.at(1, 0, mbaff_field, bottom);
  const StreamFrame& frame = *picture_.frame;
  // The order count must belong to what is being predicted: the field of the own parity for a
  // field macroblock or field picture, otherwise the earlier field of the frame.
  const int32_t current = mbaff_field           ? frame.poc[bottom]
                          : picture_.is_field() ? frame.poc[picture_.is_bottom()]
                                                : std::min(frame.poc[0], frame.poc[1]);
  const int64_t poc0 = ref0.frame->order_count(ref0.structure);
  const int td =
      static_cast<int>(std::clamp<int64_t>(ref1.frame->order_count(ref1.structure) - poc0, -128, 127));
  // A td of 0 would divide by zero below, and distances to long-term pictures are not used for
  // scaling.
  if (ref0.long_term || td == 0) {
    parts.mv[0][block] = v;
    parts.mv[1][block] = {};
    return;
  }
  const int tb = static_cast<int>(std::clamp<int64_t>(current - poc0, -128, 127));
  // Fixed point with 256 for 1. With td = 4 and tb = 2 the division gives 4096 and scale is 128, a
  // half. A component of 10 then becomes 5 in list 0 and 5 - 10 = -5 in list 1.
  const int scale = std::clamp((tb * ((16384 + std::abs(td / 2)) / td) + 32) >> 6, -1024, 1023);
  const auto scaled = [&](int component) { return static_cast<int16_t>((scale * component + 128) >> 8); };
  parts.mv[0][block] = {scaled(v.x), scaled(v.y)};
  parts.mv[1][block] = {static_cast<int16_t>(parts.mv[0][block].x - v.x),
                        static_cast<int16_t>(parts.mv[0][block].y - v.y)};
}

}  // namespace h264out

#pragma once

#include "deblock/strength.h"

namespace h264out {

// Masks of 4x4 blocks, by block_index().
inline constexpr uint32_t kAllBlocks = 0xffff;
inline constexpr uint32_t kOuterBlocks[2] = {0x1111, 0x000f};  // along the left and the top edge

template <class Records>
inline void BoundaryStrengths<Records>::find_neighbours(int32_t address, MbStrengths& s) const {
  const int32_t width = records_.width();
  s.neighbour[kVerticalEdges] = records_.at_left(address) ? address : address - 1;
  s.neighbour[kHorizontalEdges] = address >= width ? address - width : address;
  s.divided[kVerticalEdges] = s.divided[kHorizontalEdges] = false;
  if (records_.mbaff()) find_pair_neighbours(address, s);
  if (records_.across_slices(address)) return;
  for (int direction = 0; direction < 2; ++direction) {
    if (same_slice(records_.flags(s.neighbour[direction]), records_.flags(address))) continue;
    s.neighbour[direction] = address;
    s.divided[direction] = false;
  }
}

template <class Records>
void BoundaryStrengths<Records>::find_pair_neighbours(int32_t address, MbStrengths& s) const {
  const bool field = is(address, kMbField);
  const int32_t bottom = address & 1, left_pair = address - bottom - 2,
                upper_pair = address - bottom - 2 * records_.width();
  if (!records_.at_left(address)) {
    s.divided[kVerticalEdges] = is(left_pair, kMbField) != field;
    s.neighbour[kVerticalEdges] = s.divided[kVerticalEdges] ? left_pair : left_pair + bottom;
  }
  int32_t& upper = s.neighbour[kHorizontalEdges];
  if (bottom && !field) {
    upper = address - 1;
  } else if (upper_pair < 0) {
    upper = address;
  } else if (is(upper_pair, kMbField)) {
    s.divided[kHorizontalEdges] = !field;
    upper = upper_pair + bottom;
  } else {
    upper = upper_pair + 1;
  }
}

// Derives the strengths inside an inter macroblock, and those of its outer edges as if the neighbours were
// inter macroblocks, too.
template <class Records>
inline void BoundaryStrengths<Records>::derive_inter(int32_t address, MbStrengths& s) const {
  const int32_t left = s.neighbour[kVerticalEdges], upper = s.neighbour[kHorizontalEdges];
  const uint32_t own = records_.blocks_with_levels(address);
  const uint32_t raised[2] = {own | (own << 1 & 0xeeee) | (records_.blocks_with_levels(left) >> 3 & 0x1111),
                              own | own << 4 | records_.blocks_with_levels(upper) >> 12};
  uint32_t moved[2];
  records_.compare_motion(address, left, upper, moved);
  for (int direction = 0; direction < 2; ++direction) {
    s.edges[direction].raised = static_cast<uint16_t>(raised[direction]);
    s.edges[direction].filtered = static_cast<uint16_t>(raised[direction] | moved[direction]);
  }
}

// The strengths of those lines of the left edge that lie against one macroblock of a pair, where one of both
// pairs is coded as fields and the other one as frames.
template <class Records>
EdgeStrengths BoundaryStrengths<Records>::left_part(int32_t address, int32_t pair, int part) const {
  const bool field = is(address, kMbField), intra = is(address, kMbIntra) || is(pair + part, kMbIntra);
  const int bottom = address & 1;
  const uint32_t own = records_.blocks_with_levels(address), left = records_.blocks_with_levels(pair + part);
  const uint16_t lines = field ? 0x00ff << 8 * part : 0x5555 << part;
  uint32_t raised = 0;
  for (int i = 0; i < 16; ++i) {
    const int beside = field ? (2 * i + bottom) & 15 : (16 * bottom + i) >> 1;
    raised |= ((own >> block_index(0, i / 4) | left >> block_index(3, beside / 4)) & 1) << i;
  }
  return {.filtered = lines,
          .raised = static_cast<uint16_t>(intra ? lines : lines & raised),
          .strength = {static_cast<uint8_t>(intra ? 4 : 2), 2},
          .bits = field ? EdgeBits::lines_beside_frames : EdgeBits::lines_beside_fields,
          .transform_8x8 = false};
}

// The strengths of the top edge of a frame macroblock against one field of the pair above it.
template <class Records>
EdgeStrengths BoundaryStrengths<Records>::top_part(int32_t address, int32_t above) const {
  constexpr uint16_t kEdge = kOuterBlocks[kHorizontalEdges];
  const bool intra = is(address, kMbIntra) || is(above, kMbIntra);
  const uint32_t raised =
      intra ? kEdge
            : (records_.blocks_with_levels(address) | records_.blocks_with_levels(above) >> 12) & kEdge;
  return {.filtered = kEdge,
          .raised = static_cast<uint16_t>(raised),
          .strength = {static_cast<uint8_t>(intra ? 3 : 2), 2},
          .bits = EdgeBits::top_of_blocks,
          .transform_8x8 = false};
}

template <class Records>
void BoundaryStrengths<Records>::derive(int32_t address, MbStrengths& s) const {
  find_neighbours(address, s);
  const uint32_t flags = records_.flags(address);
  const bool intra = (flags & kMbIntra) != 0;
  if (!intra) derive_inter(address, s);
#pragma GCC unroll 2
  for (int direction = 0; direction < 2; ++direction) {
    EdgeStrengths& edges = s.edges[direction];
    const uint32_t other = records_.flags(s.neighbour[direction]), outer = kOuterBlocks[direction];
    const bool any_intra = ((flags | other) & kMbIntra) != 0;
    const bool below_fields = direction == kHorizontalEdges && ((flags | other) & kMbField) != 0;
    const uint32_t raised = intra ? kAllBlocks : edges.raised | (any_intra ? outer : 0);
    uint32_t filtered =
        intra ? kAllBlocks : edges.filtered | raised | ((flags ^ other) & kMbField ? outer : 0);
    if (s.neighbour[direction] == address || s.divided[direction]) filtered &= ~outer;
    edges = {.filtered = static_cast<uint16_t>(filtered),
             .raised = static_cast<uint16_t>(raised),
             .strength = {static_cast<uint8_t>(2 + any_intra * (2 - below_fields)),
                          static_cast<uint8_t>(2 + intra)},
             .bits = direction == kVerticalEdges ? EdgeBits::left_of_blocks : EdgeBits::top_of_blocks,
             .transform_8x8 = (flags & kMbTransform8x8) != 0};
  }
  for (int part = 0; part < 2 && s.divided[kVerticalEdges]; ++part)
    s.parts[kVerticalEdges][part] = left_part(address, s.neighbour[kVerticalEdges], part);
  for (int part = 0; part < 2 && s.divided[kHorizontalEdges]; ++part)
    s.parts[kHorizontalEdges][part] = top_part(address, s.neighbour[kHorizontalEdges] + part);
}

}  // namespace h264out

/*
 * Works out which luma edges of a macroblock the deblocking filter touches, and how strongly.
 * derive() settles the neighbours beyond the left and top edge first, since all later steps read
 * them. An inter macroblock then compares levels and motion with them, after which derive() adds
 * what intra and field coding demand. The results are 16-bit masks: `filtered` selects edges, and
 * `raised` marks those with levels or intra coding beside them. Edges that touch both macroblocks
 * of a pair come last, in two parts.
 */
#include "deblock/strength.h"

#include <emmintrin.h>

namespace h264out {
namespace {

// Masks of 4x4 blocks, by block_index().
constexpr uint32_t kAllBlocks = 0xffff;
// Bit 4 * y + x stands for the block in column x and row y, so 0x1111 is column 0 and 0x000f is
// row 0.
constexpr uint32_t kOuterBlocks[2] = {0x1111, 0x000f};  // along the left and the top edge

// Blocks along the left and the top edge of quadrants, by a mask of these.
constexpr uint16_t along_quadrants(uint32_t quadrants, uint32_t along_first) {
  // Moves the quadrant bits to blocks 0, 2, 8 and 10, the first of each quadrant, and multiplies
  // to copy them along the edge. Quadrant 1 alone with 0x11 gives 4 * 0x11 = 0x44, blocks 2 and 6.
  return static_cast<uint16_t>(
      along_first * ((quadrants & 1) | (quadrants & 2) << 1 | (quadrants & 4) << 6 | (quadrants & 8) << 7));
}

// Four values by quadrant: of those to the left of the quadrants of `own`, and of those above them.
__m128i left_of(__m128i own, __m128i left) {
  // Yields left 1, own 0, left 3, own 2: the right quadrants look into their own macroblock, the
  // left ones into the neighbour.
  return _mm_or_si128(_mm_slli_epi64(own, 32), _mm_srli_epi64(left, 32));
}
__m128i above(__m128i own, __m128i upper) {
  // Yields upper 2, upper 3, own 0, own 1.
  return _mm_unpacklo_epi64(_mm_srli_si128(upper, 8), own);
}

}  // namespace

// Each register holds the four quadrants of a macroblock.
struct BoundaryStrengths::Motion {
  __m128i vectors[2];  // by list
  // Each 32-bit lane has the id for list 0 in its low half and that for list 1 in its high half.
  __m128i pictures;    // of list 0 and list 1

  template <__m128i (*kBeside)(__m128i, __m128i)>
  Motion moved(const Motion& neighbour) const {
    return {{kBeside(vectors[0], neighbour.vectors[0]), kBeside(vectors[1], neighbour.vectors[1])},
            kBeside(pictures, neighbour.pictures)};
  }

  // Mask of the quadrants that are predicted from other pictures than those of `other`, or from places that
  // are further apart than `tolerance`. It doesn't matter which list names a picture.
  uint32_t differs_from(const Motion& other, __m128i tolerance) const {
    const auto distance = [](__m128i a, __m128i b) {
      // The larger of the two differences is the absolute distance. Saturation keeps vectors that
      // are very far apart from wrapping round to a small value.
      return _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
    };
    const auto agree = [&](__m128i first, __m128i second, __m128i their_pictures) {
      const __m128i largest = _mm_max_epi16(distance(vectors[0], first), distance(vectors[1], second));
      // Becomes 0 up to the tolerance: with 3, a distance of 3 gives 0 and one of 4 gives 1.
      const __m128i excess = _mm_subs_epu16(largest, tolerance);
      return _mm_cmpeq_epi32(_mm_or_si128(excess, _mm_xor_si128(pictures, their_pictures)), __m128i{});
    };
    const __m128i swapped =
        _mm_or_si128(_mm_slli_epi32(other.pictures, 16), _mm_srli_epi32(other.pictures, 16));
    // One matching pairing of the lists is enough. Both are tried even if the two lists name the
    // same picture, since the vectors may still be crossed.
    const __m128i same = _mm_or_si128(agree(other.vectors[0], other.vectors[1], other.pictures),
                                      agree(other.vectors[1], other.vectors[0], swapped));
    return 15 ^ _mm_movemask_ps(_mm_castsi128_ps(same));
  }
};

BoundaryStrengths::BoundaryStrengths(const DeblockJob& job)
    : mbs_(job.mbs.data()),
      filter_(job.filter.data()),
      motion_(job.picture->recon->motion),
      width_(job.picture->params->mb_map.aligned_width),
      mbaff_(job.picture->params->seq.mb_adaptive_frame_field_flag),
      across_slices_(job.picture->params->settings.DeblockMode != 2) {
  // Entry 0 stays free for a ref_idx of -1, hence the 1 + ref here and in motion_of(). Ids are
  // compared instead of indices because different indices can name the same picture.
  for (int set = 0; set < 3; ++set)
    for (int list = 0; list < 2; ++list)
      for (int ref = 0; ref < job.picture->refs[set].count[list]; ++ref)
        picture_ids_[set][list][1 + ref] = job.picture->refs[set].list[list][ref]->id;
}

inline uint32_t BoundaryStrengths::blocks_with_levels(int32_t address) const {
  // Block 0 has bit 1 of coded_bits[0], so the shift lines the mask up with block_index().
  return mbs_[address].coded_bits[0] >> 1 & kAllBlocks;
}

inline BoundaryStrengths::Motion BoundaryStrengths::motion_of(int32_t address) const {
  const MbMotion& motion = motion_[address];
  const auto& ids = picture_ids_[filter_[address].list_set];
  const auto id = [&](int list, int q) {
    // Only the low 16 bits of an id take part in the comparison, so pictures must differ in these.
    return static_cast<int16_t>(ids[list][1 + motion.ref_idx[list][q]]);
  };
  const auto vectors = [&](int list) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(motion.mv[list]));
  };
  return {{vectors(0), vectors(1)},
          _mm_setr_epi16(id(0, 0), id(1, 0), id(0, 1), id(1, 1), id(0, 2), id(1, 2), id(0, 3), id(1, 3))};
}

inline void BoundaryStrengths::find_neighbours(int32_t address, MbStrengths& s) const {
  s.neighbour[kVerticalEdges] = filter_[address].x > 0 ? address - 1 : address;
  s.neighbour[kHorizontalEdges] = address >= width_ ? address - width_ : address;
  s.divided[kVerticalEdges] = s.divided[kHorizontalEdges] = false;
  if (mbaff_) find_pair_neighbours(address, s);
  if (across_slices_) return;
  for (int direction = 0; direction < 2; ++direction) {
    // Comes after the pair lookup because it must test the final neighbours. Clearing `divided` as
    // well keeps derive() from computing parts for an edge that is not filtered.
    if (same_slice(motion_[s.neighbour[direction]].flags, motion_[address].flags)) continue;
    s.neighbour[direction] = address;
    s.divided[direction] = false;
  }
}

void BoundaryStrengths::find_pair_neighbours(int32_t address, MbStrengths& s) const {
  const bool field = is(address, kMbField);
  // A pair has two successive addresses, top first, so a row of pairs takes 2 * width_. With a
  // width of 10, address 47 is a bottom macroblock, the left pair starts at 44 and the upper one
  // at 26.
  const int32_t bottom = address & 1, left_pair = address - bottom - 2,
                upper_pair = address - bottom - 2 * width_;
  if (filter_[address].x > 0) {
    s.divided[kVerticalEdges] = is(left_pair, kMbField) != field;
    s.neighbour[kVerticalEdges] = s.divided[kVerticalEdges] ? left_pair : left_pair + bottom;
  }
  int32_t& upper = s.neighbour[kHorizontalEdges];
  if (bottom && !field) {
    upper = address - 1;
  } else if (upper_pair < 0) {
    upper = address;
  } else if (is(upper_pair, kMbField)) {
    // A frame macroblock that gets here is the top one, so `bottom` is 0 and top_part() can go
    // through both fields from there. A field macroblock meets the field of its own parity.
    s.divided[kHorizontalEdges] = !field;
    upper = upper_pair + bottom;
  } else {
    upper = upper_pair + 1;
  }
}

// Inside an inter macroblock, and on its outer edges as if the neighbours were inter macroblocks too.
inline void BoundaryStrengths::derive_inter(int32_t address, MbStrengths& s) const {
  const int32_t left = s.neighbour[kVerticalEdges], upper = s.neighbour[kHorizontalEdges];
  const uint32_t own = blocks_with_levels(address);
  // An edge is raised if the block on either side has levels. The mask 0xeeee stops the last block
  // of a row from reaching the first of the next: block 3 shifted by one would become block 4.
  const uint32_t raised[2] = {own | (own << 1 & 0xeeee) | (blocks_with_levels(left) >> 3 & 0x1111),
                              own | own << 4 | blocks_with_levels(upper) >> 12};
  // Less than a sample, in lines of the frame.
  const __m128i tolerance = _mm_set1_epi32(is(address, kMbField) ? 3 | 1 << 16 : 3 | 3 << 16);
  const Motion motion = motion_of(address);
  const uint32_t moved[2] = {
      along_quadrants(motion.differs_from(motion.moved<left_of>(motion_of(left)), tolerance), 0x11),
      along_quadrants(motion.differs_from(motion.moved<above>(motion_of(upper)), tolerance), 0x03)};
  for (int direction = 0; direction < 2; ++direction) {
    // The cast drops bits 16 to 19, where own << 4 has put the bottom row.
    s.edges[direction].raised = static_cast<uint16_t>(raised[direction]);
    s.edges[direction].filtered = static_cast<uint16_t>(raised[direction] | moved[direction]);
  }
}

// The lines of the left edge that lie against one macroblock of a pair of the other kind.
EdgeStrengths BoundaryStrengths::left_part(int32_t address, int32_t pair, int part) const {
  const bool field = is(address, kMbField), intra = is(address, kMbIntra) || is(pair + part, kMbIntra);
  const int bottom = address & 1;
  const uint32_t own = blocks_with_levels(address), left = blocks_with_levels(pair + part);
  // A field macroblock has its first eight lines beside the upper frame macroblock and the rest
  // beside the lower. A frame macroblock alternates between the two fields line by line.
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

// The top edge of a frame macroblock against one field of the pair above it.
EdgeStrengths BoundaryStrengths::top_part(int32_t address, int32_t above) const {
  constexpr uint16_t kEdge = kOuterBlocks[kHorizontalEdges];
  const bool intra = is(address, kMbIntra) || is(above, kMbIntra);
  const uint32_t raised =
      intra ? kEdge : (blocks_with_levels(address) | blocks_with_levels(above) >> 12) & kEdge;
  // Every block is filtered, whatever its levels, because frame meets field. Intra gives 3 here,
  // not 4 as on a left edge.
  return {.filtered = kEdge,
          .raised = static_cast<uint16_t>(raised),
          .strength = {static_cast<uint8_t>(intra ? 3 : 2), 2},
          .bits = EdgeBits::top_of_blocks,
          .transform_8x8 = false};
}

void BoundaryStrengths::derive(int32_t address, MbStrengths& s) const {
  find_neighbours(address, s);
  const uint32_t flags = motion_[address].flags;
  const bool intra = (flags & kMbIntra) != 0;
  if (!intra) derive_inter(address, s);
#pragma GCC unroll 2
  for (int direction = 0; direction < 2; ++direction) {
    EdgeStrengths& edges = s.edges[direction];
    const uint32_t other = motion_[s.neighbour[direction]].flags, outer = kOuterBlocks[direction];
    const bool any_intra = ((flags | other) & kMbIntra) != 0;
    const bool below_fields = direction == kHorizontalEdges && ((flags | other) & kMbField) != 0;
    // An intra macroblock skips derive_inter(), so the old contents of `edges` must not be read
    // for it.
    const uint32_t raised = intra ? kAllBlocks : edges.raised | (any_intra ? outer : 0);
    uint32_t filtered =
        intra ? kAllBlocks : edges.filtered | raised | ((flags ^ other) & kMbField ? outer : 0);
    // Must follow all the steps that add outer blocks, or an edge without a neighbour would be
    // filtered, and a divided one twice.
    if (s.neighbour[direction] == address || s.divided[direction]) filtered &= ~outer;
    // The first strength is for the outer edge, the second for those inside. An inter macroblock
    // beside an intra one gets 4 and 2, or 3 and 2 on a top edge where either is a field
    // macroblock.
    edges = {.filtered = static_cast<uint16_t>(filtered),
             .raised = static_cast<uint16_t>(raised),
             .strength = {static_cast<uint8_t>(2 + any_intra * (2 - below_fields)),
                          static_cast<uint8_t>(2 + intra)},
             .bits = direction == kVerticalEdges ? EdgeBits::left_of_blocks : EdgeBits::top_of_blocks,
             .transform_8x8 = (flags & kMbTransform8x8) != 0};
  }
  // Without a divided edge, `parts` keeps its old contents, so `divided` has to be checked before
  // reading it.
  for (int part = 0; part < 2 && s.divided[kVerticalEdges]; ++part)
    s.parts[kVerticalEdges][part] = left_part(address, s.neighbour[kVerticalEdges], part);
  for (int part = 0; part < 2 && s.divided[kHorizontalEdges]; ++part)
    s.parts[kHorizontalEdges][part] = top_part(address, s.neighbour[kHorizontalEdges] + part);
}

}  // namespace h264out

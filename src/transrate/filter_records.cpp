/*
 * Collects what the deblocking filter has to know about each macroblock, then runs the filter over
 * one set of planes. After reserve has made room, begin_picture resets the records, note fills
 * them in by macroblock for either set, and filter_planes hands them to EdgeFilter through
 * SetRecords. Levels and QPs are held by set, while the comparison of motion is cached once and
 * serves both.
 */
#include "transrate/filter_records.h"

#include <emmintrin.h>

#include "deblock/edges.inl"
#include "deblock/strength.inl"

namespace h264out {
namespace {

// Four 4x4 blocks side by side: their vectors, and the pictures that these point into, by list.
struct BlockRow {
  __m128i vectors[2], pictures[2];

  BlockRow() = default;
  BlockRow(const ColocatedMb& mb, int y) {
    for (int list = 0; list < 2; ++list) {
      // References are stored by 8x8 quadrant, so y & 2 picks the upper or lower pair of ids, and
      // unpacking repeats each: a, b becomes a, a, b, b.
      const __m128i two = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&mb.ref_id[list][y & 2]));
      pictures[list] = _mm_unpacklo_epi32(two, two);
      // An id of 0 marks a list that the block doesn't use. Its vector is cleared, as a leftover
      // value would make equal blocks seem different.
      const __m128i unused = _mm_cmpeq_epi32(pictures[list], __m128i{});
      vectors[list] =
          _mm_andnot_si128(unused, _mm_loadu_si128(reinterpret_cast<const __m128i*>(&mb.mv[list][4 * y])));
    }
  }

  // The blocks to the left of these. That of the first one is the last one of the row `beside`.
  BlockRow moved_right(const BlockRow& beside) const {
    // Lane 0 is the leftmost block. Each block moves up by one lane of 4 bytes, and the last block
    // of the other row drops into lane 0.
    const auto moved = [](__m128i own, __m128i other) {
      return _mm_or_si128(_mm_slli_si128(own, 4), _mm_srli_si128(other, 12));
    };
    BlockRow row;
    for (int list = 0; list < 2; ++list) {
      row.vectors[list] = moved(vectors[list], beside.vectors[list]);
      row.pictures[list] = moved(pictures[list], beside.pictures[list]);
    }
    return row;
  }

  // Mask of the blocks that are predicted from other pictures, or from places further apart than `tolerance`.
  // It doesn't matter which list names a picture.
  uint32_t differs_from(const BlockRow& other, __m128i tolerance) const {
    const auto agree = [&](int first, int second) {
      const auto excess = [&](__m128i a, __m128i b) {
        // The larger of the two saturated differences is the distance. Only what exceeds the
        // tolerance is left: components 5 and 9 are 4 apart, which leaves 1 with a tolerance of 3.
        const __m128i distance = _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
        return _mm_subs_epu16(distance, tolerance);
      };
      const __m128i vectors_differ =
          _mm_or_si128(excess(vectors[0], other.vectors[first]), excess(vectors[1], other.vectors[second]));
      const __m128i pictures_differ = _mm_or_si128(_mm_xor_si128(pictures[0], other.pictures[first]),
                                                   _mm_xor_si128(pictures[1], other.pictures[second]));
      return _mm_cmpeq_epi32(_mm_or_si128(vectors_differ, pictures_differ), __m128i{});
    };
    // Lists are paired straight, then crossed, and either pairing may agree. The mask has one bit
    // for each block that is the same, so the XOR with 15 turns it into those that differ.
    const __m128i same = _mm_or_si128(agree(0, 1), agree(1, 0));
    return 15 ^ static_cast<uint32_t>(_mm_movemask_ps(_mm_castsi128_ps(same)));
  }
};

// Shows EdgeFilter the macroblocks of one set of planes.
class SetRecords {
 public:
  SetRecords(FilterRecords& records, PlaneSet set)
      : records_(&records),
        mbs_(records.macroblocks(set)),
        filter_(records.filter(set).data()),
        width_(records.picture().width),
        mbaff_(records.picture().mbaff) {}

  int32_t width() const { return width_; }
  bool mbaff() const { return mbaff_; }
  bool at_left(int32_t address) const { return filter_[address].x == 0; }
  uint32_t flags(int32_t address) const { return mbs_[address].flags; }
  uint32_t blocks_with_levels(int32_t address) const { return mbs_[address].blocks_with_levels; }
  bool across_slices(int32_t address) const { return mode(address) != kFilterInsideSlices; }
  bool is_filtered(int32_t address) const { return mode(address) != kFilterOff; }
  void compare_motion(int32_t address, int32_t left, int32_t upper, uint32_t (&moved)[2]) const {
    records_->compare_motion(address, left, upper, moved);
  }

 private:
  int mode(int32_t address) const {
    return records_->picture().slices[flags(address) >> kMbSliceShift].header.disable_deblocking_filter_idc;
  }

  FilterRecords* records_;
  const FilterRecords::Macroblock* mbs_;
  const MbFilterInfo* filter_;
  int32_t width_;
  bool mbaff_;
};

}  // namespace

void FilterRecords::reserve(size_t macroblocks, size_t slices) {
  moved_.resize(macroblocks);
  slices_.reserve(slices);
  for (Set& set : sets_) {
    set.macroblocks.resize(macroblocks);
    set.filter.resize(macroblocks);
  }
}

void FilterRecords::begin_picture(const StreamPicture& picture) {
  picture_ = &picture;
  const auto count = static_cast<size_t>(picture.width * picture.height);
  // The motion of a frame's two fields lies one after the other, so that of a bottom field begins
  // behind the macroblocks of the top one.
  motion_ = picture.frame->motion.data() + (picture.is_bottom() ? count : 0);
  // Forgets the comparisons of the previous picture, which compare_motion would otherwise return
  // again.
  std::fill_n(moved_.begin(), count, Moved{});
  slices_.clear();
  any_filtered_ = false;
  for (const StreamSlice& slice : picture.slices) {
    SliceInfo info;
    info.alpha_offset = static_cast<int8_t>(2 * slice.header.slice_alpha_c0_offset_div2);
    info.beta_offset = static_cast<int8_t>(2 * slice.header.slice_beta_offset_div2);
    slices_.push_back(info);
    any_filtered_ |= slice.header.disable_deblocking_filter_idc != kFilterOff;
  }
}

void FilterRecords::note(PlaneSet set, int32_t address, const MbInfo& mb, int qp, const int (&qp_chroma)[2]) {
  const bool mbaff = picture_->mbaff, field = (mb.flags & kMbField) != 0;
  const int32_t cell = address >> mbaff, bottom = mbaff ? address & 1 : 0;
  const int32_t column = cell % picture_->width, row = cell / picture_->width;
  const int32_t line = mbaff ? 32 * row + (field ? bottom : 16 * bottom) : 16 * row << picture_->is_field();
  const auto at = static_cast<size_t>(address);
  sets_[set].macroblocks[at] = {mb.flags, static_cast<uint16_t>(mb.coded_bits[0] >> 1)};
  sets_[set].filter[at] = {.qp = static_cast<int8_t>(qp),
                           .qp_cb = static_cast<int8_t>(qp_chroma[0]),
                           .qp_cr = static_cast<int8_t>(qp_chroma[1]),
                           .list_set = 0,
                           .x = static_cast<uint16_t>(16 * column),
                           .y = static_cast<uint16_t>(line)};
}

// The first call for a macroblock compares; later ones return that result without looking at
// `left` and `upper`. note must have been called for the output planes before, as the field flag
// is read from there.
void FilterRecords::compare_motion(int32_t address, int32_t left, int32_t upper, uint32_t (&moved)[2]) {
  Moved& found = moved_[static_cast<size_t>(address)];
  if (!found.known) {
    // Vectors agree where they differ by less than a sample of the frame; lines of a field are two samples
    // apart.
    const bool field = (sets_[kOutputPlanes].macroblocks[static_cast<size_t>(address)].flags & kMbField) != 0;
    // The low half of a lane is the horizontal component, the high half the vertical one, in
    // quarter samples. A vertical distance of 2 is tolerated in a frame but not in a field.
    const __m128i tolerance = _mm_set1_epi32(field ? 3 | 1 << 16 : 3 | 3 << 16);
    uint32_t blocks[2] = {};
    BlockRow above(motion_[upper], 3);
    for (int y = 0; y < 4; ++y) {
      const BlockRow row(motion_[address], y);
      blocks[kVerticalEdges] |= row.differs_from(row.moved_right({motion_[left], y}), tolerance) << 4 * y;
      blocks[kHorizontalEdges] |= row.differs_from(above, tolerance) << 4 * y;
      above = row;
    }
    found = {true, {static_cast<uint16_t>(blocks[0]), static_cast<uint16_t>(blocks[1])}};
  }
  moved[0] = found.blocks[0];
  moved[1] = found.blocks[1];
}

template <class Pixel>
void filter_planes(FilterRecords& records, PlaneSet set, const FramePool& pool, CpuLevel level,
                   std::pmr::memory_resource* memory) {
  if (!records.any_slice_filtered()) return;
  const StreamPicture& picture = records.picture();
  // There is at least one slice here, since one of them is filtered. The sample format can't
  // change within a picture, so the first slice speaks for all.
  const SeqParams& seq = *picture.slices[0].seq;
  FilterPlanes<Pixel> planes = {
      .first = {},
      .stride = {},
      .chroma_format_idc = seq.chroma_format_idc,
      .bit_depth = {seq.bit_depth_luma_minus8 + 8, seq.bit_depth_chroma_minus8 + 8}};
  for (int c = 0; c < 3; ++c) {
    // A field begins at its own first line, but the stride passed on is that of the whole frame in
    // either case.
    planes.first[c] = pool.plane<Pixel>(picture.frame->planes, set, c, picture.structure).first;
    planes.stride[c != 0] = pool.plane<Pixel>(picture.frame->planes, set, c, PictureStructure::frame).stride;
  }
  const EdgeFilter<Pixel, SetRecords> edges(planes, records.slices(), records.filter(set),
                                            SetRecords(records, set), level, memory);
  edges.filter(0, picture.width * picture.height);
}

template void filter_planes<uint8_t>(FilterRecords&, PlaneSet, const FramePool&, CpuLevel,
                                     std::pmr::memory_resource*);
template void filter_planes<uint16_t>(FilterRecords&, PlaneSet, const FramePool&, CpuLevel,
                                      std::pmr::memory_resource*);

}  // namespace h264out

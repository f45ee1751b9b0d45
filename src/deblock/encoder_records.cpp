#include "deblock/encoder_records.h"

#include <emmintrin.h>

#include "deblock/strength.inl"

namespace h264out {
namespace {

// The 4x4 blocks along one edge of the quadrants in a mask. `along_first` holds those of the first quadrant.
constexpr uint16_t along_quadrants(uint32_t quadrants, uint32_t along_first) {
  return static_cast<uint16_t>(
      along_first * ((quadrants & 1) | (quadrants & 2) << 1 | (quadrants & 4) << 6 | (quadrants & 8) << 7));
}

// Registers have a value for each quadrant of a macroblock. These return, for each quadrant of `own`, the
// value of the quadrant to its left, or above it; for two of them it is in the neighbouring macroblock.
__m128i left_of(__m128i own, __m128i left) {
  return _mm_or_si128(_mm_slli_epi64(own, 32), _mm_srli_epi64(left, 32));
}
__m128i above(__m128i own, __m128i upper) {
  return _mm_unpacklo_epi64(_mm_srli_si128(upper, 8), own);
}

}  // namespace

// Each register holds the four quadrants of a macroblock.
struct EncoderRecords::Motion {
  __m128i vectors[2];  // by list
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
      return _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
    };
    const auto agree = [&](__m128i first, __m128i second, __m128i their_pictures) {
      const __m128i largest = _mm_max_epi16(distance(vectors[0], first), distance(vectors[1], second));
      const __m128i excess = _mm_subs_epu16(largest, tolerance);
      return _mm_cmpeq_epi32(_mm_or_si128(excess, _mm_xor_si128(pictures, their_pictures)), __m128i{});
    };
    const __m128i swapped =
        _mm_or_si128(_mm_slli_epi32(other.pictures, 16), _mm_srli_epi32(other.pictures, 16));
    const __m128i same = _mm_or_si128(agree(other.vectors[0], other.vectors[1], other.pictures),
                                      agree(other.vectors[1], other.vectors[0], swapped));
    return 15 ^ _mm_movemask_ps(_mm_castsi128_ps(same));
  }
};

EncoderRecords::EncoderRecords(const DeblockJob& job)
    : mbs_(job.mbs.data()),
      filter_(job.filter.data()),
      motion_(job.picture->recon->motion),
      width_(job.picture->params->mb_map.aligned_width),
      mbaff_(job.picture->params->seq.mb_adaptive_frame_field_flag),
      across_slices_(job.picture->params->settings.DeblockMode != kFilterInsideSlices) {
  for (int set = 0; set < 3; ++set)
    for (int list = 0; list < 2; ++list)
      for (int ref = 0; ref < job.picture->refs[set].count[list]; ++ref)
        picture_ids_[set][list][1 + ref] = job.picture->refs[set].list[list][ref]->id;
}

inline EncoderRecords::Motion EncoderRecords::motion_of(int32_t address) const {
  const MbMotion& motion = motion_[address];
  const auto& ids = picture_ids_[filter_[address].list_set];
  const auto id = [&](int list, int q) {
    return static_cast<int16_t>(ids[list][1 + motion.ref_idx[list][q]]);
  };
  const auto vectors = [&](int list) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(motion.mv[list]));
  };
  return {{vectors(0), vectors(1)},
          _mm_setr_epi16(id(0, 0), id(1, 0), id(0, 1), id(1, 1), id(0, 2), id(1, 2), id(0, 3), id(1, 3))};
}

inline void EncoderRecords::compare_motion(int32_t address, int32_t left, int32_t upper,
                                           uint32_t (&moved)[2]) const {
  // Vectors agree where they differ by less than a sample of the frame; lines of a field are two samples
  // apart.
  const __m128i tolerance = _mm_set1_epi32((flags(address) & kMbField) != 0 ? 3 | 1 << 16 : 3 | 3 << 16);
  const Motion motion = motion_of(address);
  moved[kVerticalEdges] =
      along_quadrants(motion.differs_from(motion.moved<left_of>(motion_of(left)), tolerance), 0x11);
  moved[kHorizontalEdges] =
      along_quadrants(motion.differs_from(motion.moved<above>(motion_of(upper)), tolerance), 0x03);
}

template class BoundaryStrengths<EncoderRecords>;

}  // namespace h264out

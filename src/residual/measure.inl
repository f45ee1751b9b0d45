// What a coded candidate costs: its squared error, and a model of the bits that its levels take.

#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

template <typename Pixel>
inline I16 difference(const Pixel* a, const Pixel* b) {
  return to_i16(load<16>(a, 0)) - to_i16(load<16>(b, 0));
}

template <typename Pixel>
void quadrant_errors(uint32_t errors[4], const Pixel* a, const Pixel* b) {
  for (int half = 0; half < 2; ++half) {
    LaneSum sum;
#pragma GCC unroll 8
    for (int y = 0; y < 8; ++y) sum.add_squares(difference(a + 128 * half + 16 * y, b + 128 * half + 16 * y));
    errors[2 * half] = sum.left();
    errors[2 * half + 1] = sum.right();
  }
}

// Weights in 1 / 8 of a bit, fitted to what CABAC and CAVLC spend on natural pictures.
struct LevelWeights {
  uint32_t block, last, level, magnitude;
};
constexpr LevelWeights kWeights4x4 = {12, 5, 20, 13};
constexpr LevelWeights kWeights8x8 = {18, 3, 25, 11};

// What a level costs by its size: a weight for being there, and one for each bit of size - 1.
struct SizeCosts {
  alignas(16) uint8_t of[16];
};
template <const LevelWeights& kWeights>
constexpr SizeCosts kSizeCosts = [] {
  SizeCosts costs = {};
  for (int size = 1; size < 16; ++size)
    costs.of[size] =
        kWeights.level + kWeights.magnitude * ((size > 1) + (size > 2) + (size > 4) + (size > 8));
  return costs;
}();

// Adds up what groups of levels cost, with hardly a branch: which levels there are cannot be predicted.
template <const LevelWeights& kWeights>
class LevelBits {
 public:
  // Returns the number of levels up to the last that is not zero.
  H264OUT_INLINE uint32_t add(const I16& levels) {
    const I16 size = abs(levels);
#ifdef __SSSE3__
    bits_ = bits_ + look_up(kSizeCosts<kWeights>.of, min(size, splat<int16_t>(15)));
#else
    bits_ = bits_ + masked(splat<int16_t>(kWeights.level), is_less(I16{}, size));
    add_widths(size, 1, 8);
#endif
    if (lanes_in_use(is_less(splat<int16_t>(16), size)) != 0) [[unlikely]]
      add_widths(size, 16, kMaxLevel);
    return lanes_in_use(is_less(I16{}, size));
  }

  H264OUT_INLINE uint32_t total(uint32_t blocks, uint32_t lengths) const {
    LaneSum sum;
    sum.add(bits_);
    return sum.total() + kWeights.block * blocks + kWeights.last * lengths;
  }

 private:
  H264OUT_INLINE void add_widths(const I16& size, int first_limit, int last_limit) {
    for (int limit = first_limit; limit <= last_limit; limit *= 2)
      bits_ = bits_ + masked(splat<int16_t>(kWeights.magnitude), is_less(splat<int16_t>(limit), size));
  }

  I16 bits_ = {};
};

// A group that is not `coded` holds no defined levels.
inline I16 load_group(const int16_t* levels, uint32_t coded) {
  return masked(load(levels), splat(static_cast<int16_t>(-coded)));
}

inline uint32_t block_bits_8x8(const int16_t* levels) {
  LevelBits<kWeights8x8> bits;
  uint32_t length = 0;
#pragma GCC unroll 4
  for (int i = 0; i < 64; i += 16) {
    const uint32_t used = bits.add(load(levels + i));
    length = used != 0 ? i + used : length;
  }
  return bits.total(1, length);
}

template <typename Pixel>
void luma_bits(uint32_t bits[4], const BlkCodeJob<Pixel>& job, bool whole8x8, bool split8x8) {
  constexpr uint32_t kEmpty = 16;  // a group without levels in a quadrant that has some
  for (int q = 0; q < 4; ++q) bits[q] = 0;
  for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1) {
    const int q = __builtin_ctz(rest);
    if (whole8x8) {
      bits[q] = block_bits_8x8(job.ac_levels + 64 * q);
      continue;
    }
    LevelBits<kWeights4x4> levels;
    uint32_t lengths = 0, blocks = 0;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const int block = 2 * (q & 1) + 4 * (q & 2) + (i & 1) + 2 * (i & 2);
      const uint32_t coded = job.nz_mask >> (15 - block) & 1;
      lengths += levels.add(load_group(job.ac_levels + (split8x8 ? 64 * q + 16 * i : 16 * block), coded));
      blocks += coded;
    }
    bits[q] = levels.total(blocks, lengths) + kEmpty * (4 - blocks);
  }
}

template <typename Pixel>
uint32_t dc_bits(const BlkCodeJob<Pixel>& job) {
  LevelBits<kWeights4x4> levels;
  const uint32_t length = levels.add(load(job.dc_levels));
  return levels.total(1, length);
}

template <typename Pixel>
uint32_t chroma_bits(const ChromaCodeJob<Pixel>& job, int blocks) {
  alignas(32) static constexpr int16_t kLanes[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  if (job.chroma_cbp == 0) return 0;
  const I16 dc_lanes = is_less(load(kLanes), splat(static_cast<int16_t>(blocks)));
  LevelBits<kWeights4x4> levels;
  uint32_t lengths = 0, groups = 0;
  const auto add = [&](const I16& group, uint32_t coded) {
    lengths += levels.add(group);
    groups += coded;
  };
  for (const auto& plane : job.plane) {
    add(masked(load_group(plane.dc_levels, plane.dc_nonzero), dc_lanes), plane.dc_nonzero);
    for (int k = 0; k < blocks && job.chroma_cbp == 32; ++k) {
      const uint32_t coded = plane.ac_mask >> (blocks - 1 - k) & 1;
      add(load_group(plane.ac_levels + 16 * k, coded), coded);
    }
  }
  return levels.total(groups, lengths);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

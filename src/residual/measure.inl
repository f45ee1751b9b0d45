// These kernels estimate the bits that the levels of a coded candidate take.

#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// A level whose magnitude has n bits costs 4 * n + 3 half bits: 2 * se(v) + 1.
constexpr int kPerPlace = 3, kPerBit = 4, kPerBlock = 2;

// What the bits of a magnitude cost, for magnitudes up to 15.
struct SizeCosts {
  alignas(16) uint8_t of[16];
};
constexpr SizeCosts kSizeCosts = [] {
  SizeCosts costs = {};
  for (int size = 1; size < 16; ++size) costs.of[size] = costs.of[size / 2] + kPerBit;
  return costs;
}();

// Adds up what groups of levels cost, with hardly a branch: which levels there are cannot be predicted.
class LevelCosts {
 public:
  // Returns the number of places up to the last that is not zero.
  H264OUT_INLINE uint32_t add(const I16& levels) {
    const I16 size = abs(levels);
#ifdef __SSSE3__
    sum_ = sum_ + look_up(kSizeCosts.of, min(size, splat<int16_t>(15)));
#else
    add_bits(size, 1, 8);
#endif
    if (any_lane(size >> 4)) [[unlikely]]
      add_bits(size, 16, 16384);
    return lanes_in_use(is_less(I16{}, size));
  }

  H264OUT_INLINE uint32_t total(uint32_t places) const {
    LaneSum sum;
    sum.add(sum_);
    return sum.total() + kPerPlace * places;
  }

 private:
  H264OUT_INLINE void add_bits(const I16& size, int first, int last) {
    for (int bit = first; bit <= last; bit *= 2)
      sum_ = sum_ + masked(splat<int16_t>(kPerBit), is_less(splat(static_cast<int16_t>(bit - 1)), size));
  }

  I16 sum_ = {};
};

// Loads a group of levels. A group that is not `coded` (0) holds no defined levels, and counts as zeros.
inline I16 load_group(const int16_t* levels, uint32_t coded) {
  return masked(load(levels), splat(static_cast<int16_t>(-coded)));
}

inline uint32_t cost_of_8x8(const int16_t* levels) {
  LevelCosts costs;
  uint32_t places = 0;
#pragma GCC unroll 4
  for (int i = 0; i < 64; i += 16) {
    const uint32_t used = costs.add(load(levels + i));
    places = used != 0 ? i + used : places;
  }
  return costs.total(places);
}

template <typename Pixel>
uint32_t luma_bits(const BlkCodeJob<Pixel>& job, LevelGroups groups) {
  uint32_t cost = 0;
  for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1) {
    const int q = __builtin_ctz(rest);
    if (groups == LevelGroups::of8x8) {
      cost += kPerBlock + cost_of_8x8(job.ac_levels + 64 * q);
      continue;
    }
    LevelCosts costs;
    uint32_t places = 0, coded_blocks = 0;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const int block = 2 * (q & 1) + 4 * (q & 2) + (i & 1) + 2 * (i & 2);
      const int group = groups == LevelGroups::split8x8 ? 4 * q + i : block;
      const uint32_t coded = job.nz_mask >> (15 - block) & 1;
      places += costs.add(load_group(job.ac_levels + 16 * group, coded));
      coded_blocks += coded;
    }
    // The place of a DC level that is coded apart is empty.
    if (groups == LevelGroups::without_dc) places -= coded_blocks;
    cost += 4 * kPerBlock + costs.total(places);
  }
  return cost;
}

template <typename Pixel>
uint32_t dc_bits(const BlkCodeJob<Pixel>& job) {
  LevelCosts costs;
  const uint32_t places = costs.add(load(job.dc_levels));
  return costs.total(places);
}

template <typename Pixel>
uint32_t chroma_bits(const ChromaCodeJob<Pixel>& job, int blocks) {
  alignas(32) static constexpr int16_t kLaneNumbers[16] = {0, 1, 2,  3,  4,  5,  6,  7,
                                                           8, 9, 10, 11, 12, 13, 14, 15};
  if (job.chroma_cbp == 0) return 0;
  const I16 dc_lanes = is_less(load(kLaneNumbers), splat(static_cast<int16_t>(blocks)));
  LevelCosts costs;
  uint32_t places = 0;
  for (const auto& plane : job.plane) {
    places += costs.add(masked(load_group(plane.dc_levels, plane.dc_nonzero), dc_lanes));
    for (int k = 0; k < blocks && job.chroma_cbp == 32; ++k) {
      const uint32_t coded = plane.ac_mask >> (blocks - 1 - k) & 1;
      places += costs.add(load_group(plane.ac_levels + 16 * k, coded)) - coded;
    }
  }
  const uint32_t counted_blocks = job.chroma_cbp == 32 ? 3 + 2 * blocks : 2;
  return kPerBlock * counted_blocks + costs.total(places);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

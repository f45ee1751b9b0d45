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

// Adds up what groups of levels cost, without a branch: which levels there are cannot be predicted.
class LevelCosts {
 public:
  // Returns the number of places up to the last that is not zero.
  H264OUT_INLINE uint32_t add(const I16& levels) {
    const I16 size = abs(levels);
    add_four_bits(size);
    sizes_ = sizes_ | size;
    return lanes_in_use(is_less(I16{}, size));
  }

  // Whether there are levels whose size has more than four bits. All groups then have to be passed to
  // add_large(), too.
  H264OUT_INLINE bool has_large() const { return any_lane(sizes_ >> 4); }
  H264OUT_INLINE void add_large(const I16& levels) {
    const I16 size = abs(levels);
    for (int shift = 4; shift < 16; shift += 4) add_four_bits(size >> shift);
  }

  H264OUT_INLINE uint32_t total(uint32_t places) const {
    LaneSum sum;
    sum.add(sum_);
    return sum.total() + kPerPlace * places;
  }

 private:
  // Adds what the lowest four bits of a size cost, or all four if it has more.
  H264OUT_INLINE void add_four_bits(const I16& size) {
#ifdef __SSSE3__
    sum_ = sum_ + look_up(kSizeCosts.of, min(size, splat<int16_t>(15)));
#else
    for (int16_t below = 0; below < 8; below = static_cast<int16_t>(2 * below + 1))
      sum_ = sum_ + masked(splat<int16_t>(kPerBit), is_less(splat(below), size));
#endif
  }

  I16 sum_ = {}, sizes_ = {};
};

// Loads a group of levels. A group that is not `coded` (0) holds no defined levels, and counts as zeros.
inline I16 load_group(const int16_t* levels, uint32_t coded) {
  return masked(load(levels), splat(static_cast<int16_t>(-coded)));
}

// Passes the groups of luma in quadrants with levels to `take`, with zeros for those that are not coded.
template <typename Pixel, typename Take>
H264OUT_INLINE void for_each_group(const BlockCodeJob<Pixel>& job, bool split8x8, Take take) {
  const I16 coded = splat(static_cast<int16_t>(job.nz_mask));
  const int second_row = split8x8 ? 32 : 64;
  for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1) {
    const int q = __builtin_ctz(rest), block = 2 * (q & 1) + 4 * (q & 2);
    const int16_t* const levels = job.ac_levels + (split8x8 ? 64 * q : 16 * block);
    // The bit of each block is moved to the top, from where it fills its lane.
    const I16 bits = coded << block;
    take(masked(load(levels), bits >> 15));
    take(masked(load(levels + 16), bits << 1 >> 15));
    take(masked(load(levels + second_row), bits << 4 >> 15));
    take(masked(load(levels + second_row + 16), bits << 5 >> 15));
  }
}

template <typename Pixel>
H264OUT_INLINE uint32_t bits_of_8x8(const BlockCodeJob<Pixel>& job) {
  LevelCosts costs;
  uint32_t places = 0, blocks = 0;
  for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1, ++blocks) {
    const int16_t* const levels = job.ac_levels + 64 * __builtin_ctz(rest);
    uint32_t last = 0;
#pragma GCC unroll 4
    for (int i = 0; i < 64; i += 16) {
      const uint32_t used = costs.add(load(levels + i));
      last = used != 0 ? i + used : last;
    }
    places += last;
  }
  if (costs.has_large()) [[unlikely]]
    for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1)
      for (int i = 0; i < 64; i += 16) costs.add_large(load(job.ac_levels + 64 * __builtin_ctz(rest) + i));
  return kPerBlock * blocks + costs.total(places);
}

template <typename Pixel>
uint32_t luma_bits(const BlockCodeJob<Pixel>& job, LevelGroups groups) {
  if (groups == LevelGroups::of8x8) return bits_of_8x8(job);
  const bool split8x8 = groups == LevelGroups::split8x8;
  LevelCosts costs;
  uint32_t places = 0, blocks = 0;
  for_each_group(job, split8x8, [&](const I16& levels) {
    places += costs.add(levels);
    ++blocks;
  });
  if (costs.has_large()) [[unlikely]]
    for_each_group(job, split8x8, [&](const I16& levels) { costs.add_large(levels); });
  // The place of a DC level that is coded apart is empty.
  if (groups == LevelGroups::without_dc)
    for (uint32_t rest = job.cbp & 15; rest != 0; rest &= rest - 1) {
      const int q = __builtin_ctz(rest);
      const uint32_t coded = job.nz_mask >> (10 - 2 * (q & 1) - 4 * (q & 2));
      places -= (coded & 1) + (coded >> 1 & 1) + (coded >> 4 & 1) + (coded >> 5 & 1);
    }
  return kPerBlock * blocks + costs.total(places);
}

template <typename Pixel>
uint32_t dc_bits(const BlockCodeJob<Pixel>& job) {
  LevelCosts costs;
  const I16 levels = load(job.dc_levels);
  const uint32_t places = costs.add(levels);
  if (costs.has_large()) [[unlikely]]
    costs.add_large(levels);
  return costs.total(places);
}

template <typename Pixel>
uint32_t chroma_bits(const ChromaCodeJob<Pixel>& job, int blocks) {
  alignas(32) static constexpr int16_t kLaneNumbers[16] = {0, 1, 2,  3,  4,  5,  6,  7,
                                                           8, 9, 10, 11, 12, 13, 14, 15};
  if (job.chroma_cbp == 0) return 0;
  const I16 dc_lanes = is_less(load(kLaneNumbers), splat(static_cast<int16_t>(blocks)));
  const auto for_each = [&](auto take) {
    for (const auto& plane : job.plane) {
      take(masked(load_group(plane.dc_levels, plane.dc_nonzero), dc_lanes), 0);
      for (int k = 0; k < blocks && job.chroma_cbp == 32; ++k) {
        const uint32_t coded = plane.ac_mask >> (blocks - 1 - k) & 1;
        take(load_group(plane.ac_levels + 16 * k, coded), coded);
      }
    }
  };
  LevelCosts costs;
  uint32_t places = 0;
  for_each([&](const I16& levels, uint32_t empty) { places += costs.add(levels) - empty; });
  if (costs.has_large()) [[unlikely]]
    for_each([&](const I16& levels, uint32_t) { costs.add_large(levels); });
  const uint32_t counted_blocks = job.chroma_cbp == 32 ? 3 + 2 * blocks : 2;
  return kPerBlock * counted_blocks + costs.total(places);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

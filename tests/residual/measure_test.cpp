/*
 * Compares the kernels that measure the cost of levels, and those that pack nonzero levels into a
 * stream, with simple loops written here. check_all_levels fills luma and chroma jobs with random
 * levels and masks, then asks the kernels of each CPU level up to this machine's for the same
 * costs that cost_of, luma_cost and chroma_cost add up. The packing test builds the expected
 * stream by hand and compares both its content and the returned count.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "h264/mb_info.h"
#include "residual_test.h"
#include "runtime/cpu.h"

namespace h264out::residual_test {
namespace {

// The expected cost in half bits: for each level, twice the length of its signed Exp-Golomb code (9.1) and
// one more.
uint32_t cost_of(const int16_t* levels, int count) {
  while (count > 0 && levels[count - 1] == 0) --count;
  // Zeros behind the last level are already cut off and cost nothing, but a zero before it costs 3
  // half bits. The levels 2, 0, 1, 0 cost 11 + 3 + 7 = 21.
  uint32_t cost = 0;
  for (int i = 0; i < count; ++i) {
    int length = 1;
    // Two more bits for each binary digit of the size: 0 has length 1, 1 has 3, 2 and 3 have 5,
    // and 4 has 7.
    for (int size = std::abs(levels[i]); size != 0; size /= 2) length += 2;
    cost += 2 * length + 1;
  }
  return cost;
}

// Levels that thin out towards the end of a block; a few are large.
void fill_levels(int16_t (&levels)[256], std::mt19937& random) {
  // Drawn once for all 256 levels: on average this many of 64 are nonzero, and at 64 none is zero.
  const unsigned density = 1 + random() % 64;
  for (int i = 0; i < 256; ++i) {
    // The size stops at 32767, so that both signs fit in 16 bits.
    const int size = random() % 50 == 0 ? 1 + random() % 32767 : 1 + random() % 3;
    levels[i] = random() % 64 >= density ? 0 : random() % 2 ? size : -size;
  }
}

// Adds 2 half bits for each group in a coded quadrant, even an empty one; a quadrant whose bit in
// `cbp` is clear costs nothing at all.
template <typename Pixel>
uint32_t luma_cost(const BlockCodeJob<Pixel>& job, LevelGroups groups) {
  uint32_t cost = 0;
  for (int q = 0; q < 4; ++q) {
    if ((job.cbp >> q & 1) == 0) continue;
    if (groups == LevelGroups::of8x8) {
      cost += 2 + cost_of(job.ac_levels + 64 * q, 64);
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      // The raster number of the 4x4 block, which picks its mask bit, with block 0 in bit 15.
      // Quadrant 3, block 1 is 2 + 8 + 1 = 11, while split8x8 keeps its levels in group 4 * 3 + 1
      // = 13.
      const int block = q % 2 * 2 + q / 2 * 8 + i % 2 + i / 2 * 4;
      const int group = groups == LevelGroups::split8x8 ? 4 * q + i : block;
      // 1 where the DC level is coded apart: its place is skipped and 15 levels remain.
      const int first = groups == LevelGroups::without_dc;
      cost += 2;
      if ((job.nz_mask >> (15 - block) & 1) != 0)
        cost += cost_of(job.ac_levels + 16 * group + first, 16 - first);
    }
  }
  return cost;
}

// A `chroma_cbp` of 0 costs nothing, 16 pays for the DC levels of both planes, and 32 pays for the
// AC levels too. The mask holds block 0 in its highest used bit, `blocks - 1`.
template <typename Pixel>
uint32_t chroma_cost(const ChromaCodeJob<Pixel>& job, int blocks) {
  uint32_t cost = job.chroma_cbp == 32 ? 2 : 0;
  for (const auto& plane : job.plane) {
    if (job.chroma_cbp != 0) cost += 2 + (plane.dc_nonzero ? cost_of(plane.dc_levels, blocks) : 0);
    for (int k = 0; k < blocks && job.chroma_cbp == 32; ++k) {
      cost += 2;
      if ((plane.ac_mask >> (blocks - 1 - k) & 1) != 0) cost += cost_of(plane.ac_levels + 16 * k + 1, 15);
    }
  }
  return cost;
}

template <typename Pixel>
void check_all_levels() {
  std::mt19937 random(1);
  const auto luma = std::make_unique<BlockCodeJob<Pixel>>();
  const auto chroma = std::make_unique<ChromaCodeJob<Pixel>>();
  for (int round = 0; round < 200; ++round) {
    fill_levels(luma->ac_levels, random);
    // The DC levels are random ones borrowed from the AC levels. For chroma the copy must come
    // before the loop that clears every sixteenth level, or the first DC level would always be 0.
    std::copy_n(luma->ac_levels + 32, 16, luma->dc_levels);
    luma->cbp = random() % 16;
    // The mask is drawn apart from the levels, so a block with a clear bit may still hold levels,
    // which must not be counted.
    luma->nz_mask = static_cast<uint16_t>(random());
    chroma->chroma_cbp = static_cast<uint8_t>(16 * (round % 3));
    for (auto& plane : chroma->plane) {
      fill_levels(plane.ac_levels, random);
      std::copy_n(plane.ac_levels + 32, 16, plane.dc_levels);
      plane.dc_nonzero = random() % 2;
      plane.ac_mask = static_cast<uint16_t>(random());
      // Where DC levels are coded apart, their place among the others holds 0, and every block with a bit has
      // a level.
      for (int group = 0; group < 256; group += 16)
        plane.ac_levels[group] = 0, plane.ac_levels[group + 1] |= 1;
    }
    for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
      const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(static_cast<CpuLevel>(level));
      for (const LevelGroups groups : {LevelGroups::of4x4, LevelGroups::of8x8, LevelGroups::split8x8})
        ASSERT_EQ(kernels.luma_bits(*luma, groups), luma_cost(*luma, groups)) << level;
      ASSERT_EQ(kernels.dc_bits(*luma), cost_of(luma->dc_levels, 16)) << level;
      for (const int blocks : {4, 8, 16})
        ASSERT_EQ(kernels.chroma_bits(*chroma, blocks), chroma_cost(*chroma, blocks)) << level;
    }
    // The chroma levels already have a 0 in each DC place and a level behind it, as without_dc
    // needs. This grouping is asked of the plain kernels only.
    std::copy_n(chroma->plane[0].ac_levels, 256, luma->ac_levels);
    ASSERT_EQ(residual_kernels<Pixel>(CpuLevel::plain).luma_bits(*luma, LevelGroups::without_dc),
              luma_cost(*luma, LevelGroups::without_dc));
  }
}

TEST(LevelCosts, FollowTheCodesOfTheLevels) {
  check_all_levels<uint8_t>();
  check_all_levels<uint16_t>();
}

// The sets of places with levels, and these levels.
TEST(LevelPacking, KeepsWhatIsNotZero) {
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    int16_t levels[256];
    fill_levels(levels, random);
    // Even rounds pack one 4x4 block, and every second of these leaves out the first level; odd
    // rounds pack four groups.
    const int groups = round % 2 == 0 ? 1 : 4, first = round % 4 == 0;
    // Makes sure that the 8x8 kernel is never given a block without levels.
    if (groups == 4) levels[20] = 1;
    // The stream starts with one mask for each group, followed by the nonzero levels of all groups
    // in order.
    std::vector<int16_t> expected(groups);
    for (int i = first; i < 16 * groups; ++i) {
      if (levels[i] == 0) continue;
      // Bits count from the first level that is packed: when level 0 is left out, level 1 has bit
      // 0.
      expected[i / 16] |= static_cast<int16_t>(1 << (i - first) % 16);
      expected.push_back(levels[i]);
    }
    const size_t count = expected.size() - groups;
    // A block without levels leaves no trace in the stream, not even its mask.
    if (count == 0) expected.clear();
    for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
      // The kernels move `end` behind what they wrote, so the range from `stream` to `end` is
      // their whole output.
      int16_t stream[64 + kRoomBehindLevels], *end = stream;
      const auto& kernels = residual_kernels<uint8_t>(static_cast<CpuLevel>(level));
      ASSERT_EQ(groups == 1 ? kernels.pack_4x4(end, levels, first) : kernels.pack_8x8(end, levels), count);
      ASSERT_EQ(std::vector<int16_t>(stream, end), expected) << level;
    }
  }
}

}  // namespace
}  // namespace h264out::residual_test

/*
 * Checks how apply_internal_performance_level turns levels 0 to 15 into a search range and coding
 * tools, and that it refuses other levels. at_level runs it on fresh settings, so one level cannot
 * influence the next. The expected values are the points where a tool comes in or drops out.
 */
#include "settings/internal_performance.h"

#include <gtest/gtest.h>

#include <array>

namespace h264out {
namespace {

InternalSettings at_level(int32_t level, const FrameInfo& frame = {1920, 1080}) {
  InternalSettings settings;
  settings.Profile = kProfileHigh;
  settings.TransformType = kBothTransforms;
  settings.RCMode = kConstantQp;
  // A value other than zero shows whether a level clears the strength, as 11 does, or keeps it, as
  // 12 does.
  settings.MaskingStrength[2] = 40;
  settings.PerformanceLevel = level;
  EXPECT_TRUE(apply_internal_performance_level(settings, frame));
  return settings;
}

TEST(InternalPerformance, SearchRangeGrowsWithLevelAndPicture) {
  // From level 4 on, each smaller picture size has half the range, rounded down: level 8 gives
  // 127, 63 and 31.
  const std::array<int32_t, 16> hd = {0, 3, 7, 15, 31, 63, 63, 63, 127, 127, 127, 255, 255, 255, 511, 511};
  const std::array<int32_t, 16> sd = {0, 3, 7, 15, 15, 31, 31, 31, 63, 63, 63, 127, 127, 127, 255, 255};
  const std::array<int32_t, 16> cif = {0, 3, 7, 7, 7, 15, 15, 15, 31, 31, 31, 63, 63, 63, 127, 127};
  for (int32_t level = 0; level < 16; ++level) {
    EXPECT_EQ(at_level(level).SearchRange, hd[level]) << level;
    EXPECT_EQ(at_level(level, {720, 576}).SearchRange, sd[level]) << level;
    EXPECT_EQ(at_level(level, {352, 288}).SearchRange, cif[level]) << level;
  }
}

TEST(InternalPerformance, ToolsComeInWithTheLevels) {
  const InternalSettings fastest = at_level(0);
  EXPECT_EQ(fastest.BFramesCount, 0) << "one reference only";
  EXPECT_EQ(fastest.EntropyMode, 0);
  EXPECT_EQ(fastest.DeblockMode, 1);
  EXPECT_EQ(at_level(8).EntropyMode, 1);
  EXPECT_EQ(at_level(8).DeblockMode, 1);
  // DeblockMode 0 means that the filter runs, so deblocking starts at level 9.
  EXPECT_EQ(at_level(9).DeblockMode, 0);
  EXPECT_EQ(at_level(9).RDOMode, 1);
  EXPECT_EQ(at_level(10).RDOMode, 3);
  EXPECT_EQ(at_level(11).MaskingStrength[2], 0);
  EXPECT_EQ(at_level(12).MaskingStrength[2], 40);
  EXPECT_EQ(at_level(12).HadamardTransform, 1);
  // This does not grow steadily: it is 1 at level 12, 0 at 13 and 1 again at 14.
  EXPECT_EQ(at_level(13).HadamardTransform, 0);
  EXPECT_EQ(at_level(14).HadamardTransform, 1);
  EXPECT_EQ(at_level(15).NumRefFrames, 7);
}

TEST(InternalPerformance, LeavesSettingsAloneWhenOffOrUnknown) {
  // 16 and -1 lie just outside the levels, and 5 is a good level that PerformanceLevelOff
  // overrules.
  for (const auto& [level, off] : {std::pair{16, 0}, {-1, 0}, {5, 1}}) {
    InternalSettings settings;
    settings.PerformanceLevel = level;
    settings.PerformanceLevelOff = off;
    const InternalSettings before = settings;
    EXPECT_FALSE(apply_internal_performance_level(settings, {}));
    EXPECT_EQ(settings, before);
  }
}

}  // namespace
}  // namespace h264out

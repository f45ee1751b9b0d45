/*
 * Pins the H.264 level limits and the rounding of HRD values at their edges, where one macroblock
 * or one step more changes the answer.
 */
#include "settings/levels.h"

#include <gtest/gtest.h>

#include "settings/hrd_scale.h"

namespace h264out {
namespace {

TEST(Levels, SearchFindsTheLowestLevelThatHolds) {
  EXPECT_EQ(level_min_for_fs(1620), 22);
  EXPECT_EQ(level_min_for_fs(1621), 31);
  EXPECT_EQ(level_min_for_fs(36865), kNoLevel);
  EXPECT_EQ(level_min_for_mbps(1485), 10);
  EXPECT_EQ(level_min_for_mbps(1486), 11);
  // Level 1 ends at 64,000 bits per second, 1b at 128,000 and 1.1 at 192,000. As 1b has the number
  // 16, the search cannot go by numeric order.
  EXPECT_EQ(level_min_for_bit_rate(true, 0, 100'000), 16) << "level 1b stands between 1 and 1.1";
  EXPECT_EQ(level_min_for_bit_rate(true, 0, 150'000), 11);
}

TEST(Levels, RatesDependOnProfileAndHrdKind) {
  EXPECT_EQ(level_max_bit_rate(false, 3, 41), 75'000'000);
  EXPECT_EQ(level_max_bit_rate(true, 3, 41), 62'500'000);
  EXPECT_EQ(level_max_cpb(false, 5, 52), 1'152'000'000);
  EXPECT_EQ(level_max_bit_rate(false, -7, 41), level_max_bit_rate(false, 1, 41));
}

TEST(Levels, FieldsHaveWholeMacroblockRows) {
  // 486 lines need 31 rows of 16, but two fields of 243 lines need 16 rows each, hence 32.
  EXPECT_EQ(level_frame_size_mbs(720, 486, true), 45 * 31);
  EXPECT_EQ(level_frame_size_mbs(720, 486, false), 45 * 32);
  EXPECT_EQ(level_frame_size_mbs(INT32_MAX, INT32_MAX, true), INT32_MAX);
}

TEST(HrdScale, LeavesSixteenBits) {
  // 20,000,000 >> 6 is 312,500. Two more shifts leave 78,125, which is too wide for 16 bits; three
  // leave 39,062.
  EXPECT_EQ(scale_to_fit(20'000'000, kBitRateShift), 3);
  EXPECT_EQ(scale_to_fit(65535 << 6, kBitRateShift), 0);
  EXPECT_EQ(scale_to_fit(65536 << 6, kBitRateShift), 1);
  EXPECT_EQ(scale_to_fit(-1, kBitRateShift), 0);
  EXPECT_EQ(hrd_rounded(1'500'000, kBitRateShift, 0), 1'499'968);
  // 5 >> 8 is 0, but the result stays at one unit, 1 << 8.
  EXPECT_EQ(hrd_rounded(5, kBitRateShift, 2), 256);
}

}  // namespace
}  // namespace h264out

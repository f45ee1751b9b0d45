/*
 * Tests a host's way through its settings: default_settings fills a record from a video type,
 * set_performance changes it for a speed level, and check_host_settings judges or repairs it. Even
 * a plain check may alter the record, so some tests look at it afterwards or check a copy.
 * Messages arrive through test_host in the shared lists errors and others, which have to be reset
 * before they are counted.
 */
#include "settings/host_settings.h"

#include <limits>
#include <random>

#include "settings/host_settings_tools.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

TEST(HostSettings, PresetCodesNameVideoTypes) {
  struct Row {
    int32_t code;
    int32_t video_type;
  };
  const Row rows[] = {{0x1020, 28}, {0x2800, 14}, {0x2807, 88},  {0x280E, 86},  {0x2832, 95},
                      {0x6396, 71}, {0x8600, 42}, {0x8604, 42},  {0x8640, 48},  {0x8661, 49},
                      {0x866B, 59}, {0x8673, 62}, {0x11011, 24}, {0x14014, 103}};
  for (const Row& row : rows) {
    EncoderSettings by_code, by_type;
    const char* name = nullptr;
    EXPECT_EQ(default_settings(row.code, 0, 0, 0, -1, nullptr, &by_code, &name), SettingsResult::kValid);
    default_settings(row.video_type, 0, 0, 0, -1, nullptr, &by_type, nullptr);
    // The records can match only if default_settings stores the type in place of the code.
    EXPECT_TRUE(same(by_code, by_type)) << std::hex << row.code;
    EXPECT_STREQ(name, video_type_name(row.video_type));

    by_code.video_type = row.code;
    // The check, too, replaces the code by the type, even without kAdjustSettings, and still
    // answers kValid.
    EXPECT_EQ(check_host_settings(nullptr, &by_code, 0), SettingsResult::kValid);
    EXPECT_EQ(by_code.video_type, row.video_type);
  }
}

TEST(HostSettings, UnknownTypesBecomeBaselineOrFail) {
  // 107 is one past the last type, while 29 and 77 are gaps in the numbering. default_settings
  // falls back to Baseline and counts that as valid; check_host_settings refuses the same numbers
  // even when it may adjust.
  for (int32_t type : {29, 77, 107, 0x2808, -1}) {
    reset_messages();
    EncoderSettings s;
    EXPECT_EQ(default_settings(type, 0, 0, 0, -1, test_host, &s, nullptr), SettingsResult::kValid);
    EXPECT_EQ(s.video_type, H264OUT_TYPE_BASELINE);
    EXPECT_EQ(
        others.at(0),
        "Chosen preset either unknown or not available in this encoder version. H.264 Baseline is set.");
    s.video_type = type;
    EXPECT_EQ(check_host_settings(test_host, &s, kAdjustSettings), SettingsResult::kInvalid);
    EXPECT_EQ(errors.at(0), "There is no video type " + std::to_string(type) + ".");
  }
}

TEST(HostSettings, MissingRecordsFail) {
  reset_messages();
  EXPECT_EQ(default_settings(0, 0, 0, 0, -1, test_host, nullptr, nullptr), SettingsResult::kInvalid);
  EXPECT_EQ(check_host_settings(test_host, nullptr, 0), SettingsResult::kInvalid);
  EXPECT_EQ(errors.size(), 2u);
  set_performance(nullptr, 9);
}

// Repairs either make settings that pass the check, or fail.
TEST(HostSettings, RepairsHoldForAnyRecord) {
  std::mt19937 random(1);
  const int32_t extremes[] = {0, 1, -1, 2, 16, 100, 4096, 1 << 16, INT32_MAX, INT32_MIN};
  const double rates[] = {0,
                          -1,
                          0.5,
                          25,
                          172.5,
                          27e6,
                          1e300,
                          std::numeric_limits<double>::quiet_NaN(),
                          std::numeric_limits<double>::infinity()};
  int32_t repaired = 0;
  for (int32_t round = 0; round < 20'000; ++round) {
    EncoderSettings s;
    default_settings(static_cast<int32_t>(random() % H264OUT_TYPE_COUNT), 0, 0, 0, -1, nullptr, &s, nullptr);
    // Every fourth round writes 200 words and wrecks the record; the others write 1 to 4 and stay
    // closer to settings that can be repaired.
    const size_t changes = round % 4 == 3 ? 200 : 1 + random() % 4;
    for (size_t change = 0; change < changes; ++change) {
      const size_t place = random() % (sizeof s / sizeof(int32_t)) * sizeof(int32_t);
      // An unknown type is refused whatever else the record holds, and would test no repair.
      if (place == offsetof(EncoderSettings, video_type)) continue;
      const int32_t value =
          random() % 4 == 0 ? static_cast<int32_t>(random()) : extremes[random() % std::size(extremes)];
      std::memcpy(reinterpret_cast<char*>(&s) + place, &value, sizeof value);
    }
    if (random() % 4 == 0) s.frame_rate = rates[random() % std::size(rates)];
    if (random() % 4 == 0) s.level_id = 30;

    // The lambda checks a copy, because a plain check can change the record and the repair below
    // has to start from the damaged one.
    const SettingsResult plain = [s]() mutable { return check_host_settings(nullptr, &s, 0); }();
    if (check_host_settings(nullptr, &s, kAdjustSettings) == SettingsResult::kInvalid) continue;
    repaired += plain == SettingsResult::kInvalid;
    ASSERT_NE(check_host_settings(nullptr, &s, 0), SettingsResult::kInvalid) << round;
    // Levels from -2 to 17 reach past both ends; the call has to cope with them on a repaired
    // record.
    set_performance(&s, static_cast<int32_t>(random() % 20) - 2);
  }
  EXPECT_GT(repaired, 5'000);
}

TEST(HostSettings, CuttingToALevelLowersTheAverageRateToo) {
  EncoderSettings s;
  default_settings(H264OUT_TYPE_HIGH, 1280, 720, 25, 0, nullptr, &s, nullptr);
  s.level_id = 31;
  s.bit_rate = s.max_bit_rate = 40'000'000;
  EXPECT_EQ(check_host_settings(nullptr, &s, kAdjustSettings), SettingsResult::kAdjusted);
  // Level 3.1 allows 14,000 units of 1,500 bits per second in High profile, which makes
  // 21,000,000. Lowering max_bit_rate alone would leave the average above the maximum.
  EXPECT_EQ(s.bit_rate, 21'000'000);
  EXPECT_EQ(s.max_bit_rate, 21'000'000);
}

TEST(HostSettings, ALevelTooLowForTheFormatCannotBeRepaired) {
  EncoderSettings s;
  default_settings(H264OUT_TYPE_BLU_RAY_HDMV, 0, 0, 0, -1, nullptr, &s, nullptr);
  s.level_id = 30;
  // A bit rate can be cut to suit a level, but here the conflict lies in the picture format and
  // has to end in a refusal.
  EXPECT_EQ(check_host_settings(nullptr, &s, kAdjustSettings), SettingsResult::kInvalid);
}

TEST(HostSettings, PerformanceLevelsChangeReferencesAndSearchRange) {
  struct Row {
    int32_t width, height, structure, level, references, search_range;
  };
  // At level 15 and 1920x1080, structure 1 halves the search range from 480 to 240 but raises the
  // references from 3 to 4. At 720x576 levels 13 and 15 share 208, so the range has a ceiling.
  const Row rows[] = {
      {1920, 1080, 0, 0, 2, 0},    {1920, 1080, 0, 9, 3, 288}, {1920, 1080, 0, 15, 3, 480},
      {1920, 1080, 1, 15, 4, 240}, {720, 576, 0, 13, 4, 208},  {720, 576, 0, 15, 5, 208},
      {720, 576, 1, 6, 3, 96},     {720, 576, 1, 15, 5, 96},   {352, 288, 0, 15, 5, 104},
  };
  for (const Row& row : rows) {
    EncoderSettings s;
    default_settings(H264OUT_TYPE_HIGH, row.width, row.height, 25, row.structure, nullptr, &s, nullptr);
    set_performance(&s, row.level);
    EXPECT_EQ(s.num_reference_frames, row.references) << row.width << ", level " << row.level;
    EXPECT_EQ(s.search_range, row.search_range) << row.width << ", level " << row.level;
  }
}

TEST(HostSettings, FieldsBecomeProgressiveWithAMessageAlsoAfterAPerformanceLevel) {
  EncoderSettings s;
  default_settings(H264OUT_TYPE_HIGH, 1920, 1080, 25, H264OUT_INTERLACED, nullptr, &s, nullptr);
  // H.264 has no field coding at level 5.0, so the check has to turn it off.
  s.level_id = 50;
  set_performance(&s, 9);
  // Cleared after set_performance, so that the one message counted below must come from the check.
  reset_messages();
  EXPECT_EQ(check_host_settings(test_host, &s, 0), SettingsResult::kValid);
  EXPECT_EQ(s.interlace_mode, H264OUT_PROGRESSIVE);
  ASSERT_EQ(others.size(), 1u);
  EXPECT_EQ(others[0], "Picture mode was set to progressive due to level restrictions.");

  // A type without fields gets none.
  default_settings(H264OUT_TYPE_IPOD, 320, 240, 25, H264OUT_PROGRESSIVE, nullptr, &s, nullptr);
  s.interlace_mode = H264OUT_INTERLACED;
  // Here set_performance makes the change itself, as no check follows.
  set_performance(&s, 9);
  EXPECT_EQ(s.interlace_mode, H264OUT_PROGRESSIVE);
}

}  // namespace
}  // namespace h264out

/*
 * Feeds settings through the host's check and then through the steps that prepare an encoder, to
 * show that the two agree. The settings come from the defaults of each video type at three
 * performance levels, from random edits of these, and from a table of hard cases.
 * check_host_settings() changes the settings it is given, so each test goes on with the checked
 * ones, and checks them a second time without repairs where a first check may have altered them.
 */
#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <iterator>
#include <memory_resource>
#include <random>
#include <string>
#include <vector>

#include "host_settings_tools.h"
#include "settings/clamp.h"
#include "settings/coding_params.h"
#include "settings/convert.h"
#include "settings/host_settings.h"
#include "settings/preset.h"
#include "settings/video_types.h"

// An encoder can be made with all settings that pass the check.
namespace h264out {
namespace {

// Goes the way from host settings to coding parameters: convert, clamp, derive. Clamping may
// refuse the settings; the final comparison makes sure that the picture size has come through
// unchanged.
bool makes_an_encoder(const EncoderSettings& host) {
  InternalSettings own = to_internal_settings(host);
  const FrameInfo frame = {host.width, host.height};
  if (!clamp_settings(own, frame)) return false;
  const auto params = derive_coding_params(own, frame, {}, std::pmr::get_default_resource());
  return params->luma.width == host.width && params->luma.height == host.height;
}

std::vector<EncoderSettings> settings_of_all_types() {
  std::vector<EncoderSettings> all;
  for (int32_t type = 0; type < H264OUT_TYPE_COUNT; ++type) {
    for (const int32_t level : {0, 9, 15}) {
      EncoderSettings settings;
      // Size and rate 0 and structure -1 leave the picture format to the video type.
      default_settings(type, 0, 0, 0, -1, test_host, &settings, nullptr);
      set_performance(&settings, level);
      all.push_back(settings);
    }
  }
  return all;
}

TEST(CheckedSettings, EveryTypeMakesAnEncoder) {
  for (EncoderSettings& settings : settings_of_all_types()) {
    EXPECT_TRUE(makes_an_encoder(settings)) << video_type_name(settings.video_type);
  }
}

TEST(CheckedSettings, SoDoesWhateverElsePasses) {
  const std::vector<EncoderSettings> starts = settings_of_all_types();
  const std::string fields[] = {"level_id",
                                "idr_interval",
                                "reordering_delay",
                                "interlace_mode",
                                "width",
                                "height",
                                "num_reference_frames",
                                "bit_rate_mode",
                                "bit_rate",
                                "max_bit_rate",
                                "vbv_buffer_units",
                                "bit_rate_buffer_size",
                                "vbv_buffer_fullness",
                                "bit_rate_scale",
                                "cpb_size_scale",
                                "hrd_maintain",
                                "b_slice_reference",
                                "b_slice_pyramid",
                                "isolated_gops",
                                "max_slice_size",
                                "max_frame_size[1]",
                                "enable_intra_8x8",
                                "enable_intra_4x4",
                                "enable_intra_big",
                                "vui_presentation",
                                "slice_arg",
                                "video_pulldown_flag",
                                "search_range",
                                "live_mode",
                                "buffering"};
  // A random number would seldom be a level at all, so level_id is drawn from this list.
  const int32_t levels[] = {10, 16, 11, 13, 21, 30, 31, 32, 40, 41, 42, 50, 51, 52, 100};
  // The fixed seed makes each run try the same settings, so a failure can be repeated.
  std::mt19937 random(1);
  int passed = 0;
  for (int round = 0; round < 20'000; ++round) {
    // Drops the messages of the round before, which would otherwise pile up over 20,000 rounds.
    reset_messages();
    EncoderSettings settings = starts[random() % starts.size()];
    std::string changes = video_type_name(settings.video_type);
    // One to ten edits. A field may be drawn twice, and then the later value counts; `changes`
    // lists both in their order.
    for (uint32_t left = 1 + random() % 10; left > 0; --left) {
      const std::string& name = fields[random() % std::size(fields)];
      // The shift is 0 to 26, and small shifts are more likely because its own bound is random
      // too. A limit of 4 gives values from 0 to 7, and the largest possible value is 134,217,727.
      // Evenly spread values would nearly always be out of range and test little but the range
      // checks.
      const uint32_t limit = 1u << random() % (1 + random() % 27);  // most settings are small
      const int32_t value = name == "level_id" ? levels[random() % std::size(levels)]
                                               : static_cast<int32_t>(random() % (2 * limit));
      field(settings, name) = value;
      changes += ", " + name + " " + std::to_string(value);
    }
    // Half of the rounds go without repairs, so that settings which pass as they are get tested as
    // well.
    const int32_t options = random() % 2 != 0 ? kAdjustSettings : 0;
    if (check_host_settings(test_host, &settings, options) == SettingsResult::kInvalid) {
      // Only a type with rules of its own can be beyond repair: the level may be too low for its formats.
      EXPECT_TRUE(options == 0 || find_preset(settings.video_type)->family->check != nullptr) << changes;
      continue;
    }
    // What the first check let through or repaired must stand on its own: a repair of one field
    // must not break a rule for another. The second check gets no permission to repair, so it
    // can't hide such a case.
    EXPECT_NE(check_host_settings(test_host, &settings, 0), SettingsResult::kInvalid) << changes;
    ++passed;
    EXPECT_TRUE(makes_an_encoder(settings)) << changes;
  }
  // Guards the test itself: if nearly all rounds were refused, the loop would succeed without
  // having tested anything.
  EXPECT_GT(passed, 4'000);
}

// In each row, a repair or a rounding breaks a rule that was checked before it.
TEST(CheckedSettings, HoldWhenCheckedAgain) {
  struct Row {
    int32_t type;
    // Handed to default_settings(), so the other defaults already suit this frame rate when the
    // changes are applied.
    double rate;
    int32_t options;
    std::vector<std::pair<std::string, int32_t>> changes;
  };
  // Rows with options 0 have to pass without repairs; there only the changes that the check makes
  // in any case can upset an earlier rule. The order of the changes doesn't matter, as each row
  // names a field once.
  const Row rows[] = {
      {H264OUT_TYPE_HIGH, 25, kAdjustSettings, {{"slice_arg", 30}, {"level_id", 21}}},
      {H264OUT_TYPE_MAIN, 30, kAdjustSettings, {{"video_pulldown_flag", 1}, {"level_id", 16}}},
      {H264OUT_TYPE_MAIN, 1, kAdjustSettings, {{"level_id", 30}}},
      {H264OUT_TYPE_MAIN, 1, kAdjustSettings, {{"level_id", 22}, {"bit_rate_scale", 15}}},
      {H264OUT_TYPE_MAIN, 25, kAdjustSettings, {{"level_id", 10}, {"cpb_size_scale", 15}}},
      {H264OUT_TYPE_MAIN, 25, kAdjustSettings, {{"level_id", 11}, {"reordering_delay", 8}}},
      {H264OUT_TYPE_MAIN, 9'000, kAdjustSettings, {{"level_id", 40}, {"width", 112}, {"height", 112}}},
      {H264OUT_TYPE_1SEG, 15, kAdjustSettings, {{"level_id", 11}}},
      {H264OUT_TYPE_IPOD, 25, kAdjustSettings, {{"level_id", 2}}},
      {H264OUT_TYPE_DASH264, 25, kAdjustSettings, {{"vui_presentation", -1}}},
      {H264OUT_TYPE_AVC_INTRA_HD, 25, kAdjustSettings, {{"enable_intra_big", 1}, {"enable_intra_8x8", 0}}},
      {H264OUT_TYPE_LONG_G_25, 50, 0, {{"b_slice_reference", 0}}},
      {H264OUT_TYPE_MAIN, 25, 0, {{"bit_rate", 7'000'001}, {"max_bit_rate", 7'000'002}}},
      {H264OUT_TYPE_MAIN, 1, 0, {{"cpb_size_scale", 14}}},
      // The encoder takes the average for the highest rate, and then has to fit the level.
      {H264OUT_TYPE_HIGH, 1, 0, {{"level_id", 40}, {"bit_rate_mode", 3}, {"bit_rate", 100'000'000}}},
  };
  for (const Row& row : rows) {
    // The pointer difference is the index of the row, as the rows have no names to print.
    SCOPED_TRACE(testing::Message() << "row " << &row - rows);
    EncoderSettings settings;
    default_settings(row.type, 0, 0, row.rate, H264OUT_PROGRESSIVE, test_host, &settings, nullptr);
    for (const auto& [name, value] : row.changes) field(settings, name) = value;
    // The first check may repair what the row's options allow, the second one nothing. Both must
    // succeed on the same object before the encoder is tried.
    EXPECT_NE(check_host_settings(test_host, &settings, row.options), SettingsResult::kInvalid);
    EXPECT_NE(check_host_settings(test_host, &settings, 0), SettingsResult::kInvalid);
    EXPECT_TRUE(makes_an_encoder(settings));
  }
}

}  // namespace
}  // namespace h264out

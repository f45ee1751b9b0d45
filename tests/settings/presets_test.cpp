/*
 * Compares presets with tables of expected values and runs finished records through
 * check_host_settings. apply_preset is called directly where the plain preset matters,
 * default_settings and set_performance where the host's whole path does. all_formats expands the
 * rows of picture_formats into single combinations of type and rate for two of the tests. Rates in
 * the tables are hundredths of a frame per second.
 */
#include <map>

#include "settings/host_settings.h"
#include "settings/host_settings_tools.h"
#include "settings/preset.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

const HostCallbacks kSilent(nullptr, HostCallbacks::MissingPrinters::kAreSilent);

// Turns hundredths into the exact rate. For 2397 and 2398 alike, (rate + 50) / 100 is 24 in whole
// numbers, and 24 * 1000 / 1001.0 is about 23.976.
double frames_per_second(int32_t rate) {
  switch (rate) {
    case 2397:
    case 2398:
    case 2997:
    case 5994:
    case 11988:
    case 23976:
      return (rate + 50) / 100 * 1000 / 1001.0;
    default:
      return rate / 100.0;
  }
}

TEST(Presets, GiveTheirValues) {
  std::map<std::string, std::map<int32_t, int32_t>> expected;
  for (const auto& row : read_table("preset_values")) {
    const bool common = row[2].empty();
    // A row without types holds for 0 to 106. Later rows overwrite earlier ones, so common values
    // must stand before their exceptions in the file.
    for (int32_t type : numbers(common ? "0-106" : row[2])) expected[row[0]][type] = std::stoi(row[1]);
  }
  int32_t types = 0;
  for (int32_t type = 0; type < H264OUT_TYPE_COUNT; ++type) {
    const Preset* preset = find_preset(type);
    // Gaps in the numbering are passed over; the count at the end notices a preset that
    // disappears.
    if (!preset) continue;
    ++types;
    EncoderSettings s;
    ASSERT_EQ(apply_preset(*preset, {0, 0, -1, 0}, s, kSilent), Verdict::kValid) << type;
    for (const auto& [name, values] : expected) {
      if (!values.contains(type)) continue;
      // field reads int32_t members, so the double is first brought to hundredths; adding 0.5
      // rounds it, which makes 29.97003 into 2997.
      const int32_t actual =
          name == "frame_rate" ? static_cast<int32_t>(s.frame_rate * 100 + 0.5) : field(s, name);
      EXPECT_EQ(actual, values.at(type)) << name << " of " << video_type_name(type);
    }
  }
  EXPECT_EQ(types, 100);
}

// One row of the table for a single type and rate; sar holds the sample's width, then its height.
struct FormatRow {
  int32_t type, width, height, structure, rate, level;
  std::vector<int32_t> sar;
};

std::vector<FormatRow> all_formats() {
  std::vector<FormatRow> formats;
  for (const auto& row : read_table("picture_formats")) {
    for (int32_t type : numbers(row[0])) {
      for (int32_t rate : numbers(row[4])) {
        formats.push_back({type, std::stoi(row[1]), std::stoi(row[2]), std::stoi(row[3]), rate,
                           std::stoi(row[5]), numbers(row[6])});
      }
    }
  }
  return formats;
}

TEST(Presets, KnowTheirPictureFormats) {
  for (const FormatRow& format : all_formats()) {
    SCOPED_TRACE(testing::Message() << "type " << format.type << ", " << format.width << "x" << format.height
                                    << ", structure " << format.structure << ", rate " << format.rate);
    EncoderSettings s;
    const PictureFormat picture = {format.width, format.height, format.structure, format.rate};
    ASSERT_EQ(apply_preset(*find_preset(format.type), picture, s, kSilent), Verdict::kValid);
    EXPECT_EQ(s.width, format.width);
    EXPECT_EQ(s.height, format.height);
    EXPECT_EQ(s.interlace_mode, format.structure);
    EXPECT_NEAR(s.frame_rate, frames_per_second(format.rate), 1e-9);
    EXPECT_EQ(s.level_id, format.level);
    EXPECT_EQ((std::vector{s.sar_width, s.sar_height}), format.sar);
  }
}

// A group of pictures on a Blu-ray disc lasts a second, in whole frames.
TEST(Presets, BlurayGroupsFollowTheFrameRate) {
  struct Row {
    PictureFormat picture;
    int32_t idr_interval;
  };
  // The interval is the rate rounded to whole frames: 23.976 gives 24, where cutting off the
  // fraction would give 23.
  for (const Row& row :
       {Row{{1920, 1080, 0, 2398}, 24}, {{1920, 1080, 1, 2500}, 25}, {{1280, 720, 0, 5994}, 60}}) {
    for (const int32_t type : {H264OUT_TYPE_BLU_RAY, H264OUT_TYPE_BLU_RAY_HDMV}) {
      EncoderSettings s;
      ASSERT_EQ(apply_preset(*find_preset(type), row.picture, s, kSilent), Verdict::kValid);
      EXPECT_EQ(s.idr_interval, row.idr_interval) << type << " at " << row.picture.rate;
    }
  }
}

// The settings of every type, format and performance level pass the check as they are.
TEST(Presets, MakeValidSettings) {
  std::vector<FormatRow> formats = all_formats();
  // Adds the format a type has by itself, asked for by zeros and -1. Numbers without a preset take
  // part too, since default_settings gives them Baseline.
  for (int32_t type = 0; type < H264OUT_TYPE_COUNT; ++type) formats.push_back({type, 0, 0, -1, 0, 0, {}});
  for (const FormatRow& format : formats) {
    EncoderSettings usual;
    ASSERT_EQ(default_settings(format.type, format.width, format.height, frames_per_second(format.rate),
                               format.structure, test_host, &usual, nullptr),
              SettingsResult::kValid);
    // Level -1 stands for a host that does not call set_performance.
    for (int32_t level = -1; level <= 16; ++level) {
      EncoderSettings s = usual;
      if (level >= 0) set_performance(&s, level);
      const EncoderSettings before = s;
      reset_messages();
      ASSERT_EQ(check_host_settings(test_host, &s, 0), SettingsResult::kValid)
          << "type " << format.type << " at " << format.width << "x" << format.height << ", level " << level
          << ": " << (errors.empty() ? "" : errors[0]);
      // kValid alone would not prove this, as the check gives the same answer after turning fields
      // into progressive pictures.
      ASSERT_TRUE(same(s, before)) << "type " << format.type << ", level " << level;
    }
  }
}

// A wrong value brings one message, which names it, and is repaired.
TEST(Presets, InsistOnRequiredValues) {
  for (const auto& row : read_table("required_values")) {
    const std::string& name = row[2];
    const int32_t required = std::stoi(row[3]);
    for (int32_t type : numbers(row[0])) {
      SCOPED_TRACE(name + " of type " + std::to_string(type));
      EncoderSettings good;
      default_settings(type, 0, 0, 0, -1, nullptr, &good, nullptr);
      ASSERT_EQ(field(good, name), required);

      EncoderSettings s = good;
      // Takes a neighbouring value that must be wrong: 1 for a required 0, otherwise one less,
      // such as 3 for 4.
      field(s, name) = required == 0 ? 1 : required - 1;
      reset_messages();
      EXPECT_EQ(check_host_settings(test_host, &s, 0), SettingsResult::kInvalid);
      ASSERT_EQ(errors.size(), 1u);
      EXPECT_TRUE(errors[0].starts_with("Preset restriction E" + row[1] + "(incorrect value")) << errors[0];

      // Goes on with the record that the failed check left behind. The repair has to bring back
      // the preset's exact bytes, and its answer is kValid, not kAdjusted.
      EXPECT_EQ(check_host_settings(nullptr, &s, kAdjustSettings), SettingsResult::kValid);
      EXPECT_TRUE(same(s, good));
    }
  }
}

}  // namespace
}  // namespace h264out

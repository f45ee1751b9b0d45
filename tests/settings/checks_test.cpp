/*
 * Compares the checks of host settings with tables of expected messages, results and repairs. The
 * tests start from the default settings of a video type, break one thing, run the check and look
 * at what the test host collected in `errors` and `others` and at the fields that were changed.
 * Those two lists are shared by all tests, so reset_messages() has to come before each check whose
 * messages count. The ranges come from a data table and go through check_ranges() alone; the other
 * rules go through check_host_settings(), and picture formats through default_settings().
 */
#include "settings/checks.h"

#include <functional>
#include <span>

#include "settings/frame_rate.h"
#include "settings/host_settings.h"
#include "settings/host_settings_tools.h"
#include "settings/preset.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

using Edit = std::function<void(EncoderSettings&)>;

// Zeros and a structure of -1 leave the choice to the video type. Passing no host keeps the
// messages of this call out of the lists that the tests read.
EncoderSettings defaults(int32_t video_type, int32_t width = 0, int32_t height = 0, double rate = 0,
                         int32_t structure = -1) {
  EncoderSettings s;
  EXPECT_NE(default_settings(video_type, width, height, rate, structure, nullptr, &s, nullptr),
            SettingsResult::kInvalid);
  return s;
}

TEST(Checks, EveryFieldHasItsRange) {
  // The columns are the number in the message, the field, the minimum, the maximum, and the value
  // a repair sets. An empty maximum marks a field that only has to be positive, with a message of
  // its own. A sixth column, if there is one, means that zero is excluded although it lies within
  // the range.
  for (const auto& row : read_table("ranges")) {
    const std::string& name = row[1];
    const int32_t minimum = std::stoi(row[2]);
    const bool positive = row[3].empty();
    const int32_t repair = std::stoi(row[4]);
    // Tries the values just outside the range: one below the minimum, one above the maximum if
    // there is one, and zero where it is excluded.
    std::vector<int32_t> wrong = {minimum - 1};
    // search_range takes 1 above for its maximum.
    if (!positive) wrong.push_back(std::stoi(row[3]) + (name == "search_range" ? 2 : 1));
    if (row.size() > 5) wrong.push_back(0);
    for (int32_t value : wrong) {
      SCOPED_TRACE(name + " = " + std::to_string(value));
      EncoderSettings s = defaults(H264OUT_TYPE_HIGH);
      field(s, name) = value;
      reset_messages();
      const HostCallbacks host(test_host);
      Report report(host, true);
      // Called directly and not through check_host_settings(), so that no other rule can report
      // first or change the field again.
      check_ranges(s, report);
      // Ends the test here, because errors[0] is read below.
      ASSERT_FALSE(errors.empty());
      const std::string rule = positive ? name + " must be positive value. Adjusted to zero."
                                        : "available range for " + name + " is " + row[2] + ".." + row[3] +
                                              (row.size() > 5 ? ", zero excluded" : "") + ", default is " +
                                              row[4] + ". Adjusted to default value.";
      EXPECT_EQ(errors[0], "General restriction E" + row[0] + "(incorrect value " + std::to_string(value) +
                               "): " + rule);
      EXPECT_EQ(field(s, name), repair);
    }
  }
}

// One case for check_rules(): the edit is applied to a copy of the settings, which is then checked
// once without and once with repairs. `expected` is applied to the edited settings, not to the
// original ones, so it names only what the repair changes. An empty function there demands that
// nothing changes, while nullptr leaves the outcome unchecked.
struct RuleRow {
  EncoderSettings settings;
  Edit edit;
  const char* message;   // the first error, or the first other message if there is no error
  SettingsResult plain;  // without repairs
  SettingsResult repaired;
  Edit expected;  // what repairs change of the settings as edited
};

constexpr SettingsResult kValid = SettingsResult::kValid;
constexpr SettingsResult kInvalid = SettingsResult::kInvalid;
constexpr SettingsResult kAdjusted = SettingsResult::kAdjusted;

void check_rules(std::span<const RuleRow> rows) {
  for (const RuleRow& row : rows) {
    SCOPED_TRACE(row.message);
    EncoderSettings plain = row.settings;
    row.edit(plain);
    // Copied before the first check, since a check may change settings even when repairs are not
    // allowed.
    EncoderSettings repaired = plain;
    EncoderSettings expected = plain;
    reset_messages();
    EXPECT_EQ(check_host_settings(test_host, &plain, 0), row.plain);
    // Errors come first; other messages count only if there are none. A row with an empty message
    // therefore expects silence in both lists.
    const std::vector<std::string>& messages = errors.empty() ? others : errors;
    EXPECT_EQ(messages.empty() ? "" : messages[0], row.message);
    // Runs without a host, so the messages compared above are those of the plain check alone.
    EXPECT_EQ(check_host_settings(nullptr, &repaired, kAdjustSettings), row.repaired);
    if (!row.expected) continue;
    row.expected(expected);
    EXPECT_TRUE(same(repaired, expected));
  }
}

// The texts are those without repairs, which end in a point.
TEST(Checks, RulesHaveTheirMessagesAndRepairs) {
  const EncoderSettings main = defaults(H264OUT_TYPE_MAIN);
  const EncoderSettings high = defaults(H264OUT_TYPE_HIGH);
  const EncoderSettings baseline = defaults(H264OUT_TYPE_BASELINE);
  // The edits lie close to the limits. The bit rate 8,000,064 is the first multiple of 64 above
  // the maximum of 8,000,000, and 64 bits per second is the smallest unit in which H.264 codes a
  // bit rate. Rows that expect kValid twice show changes made without calling the settings wrong,
  // such as enable_intra_8x8 below High Profile. Where a row has nullptr at the end, only the
  // result of the repair is checked.
  const RuleRow rows[] = {
      {main, [](auto& s) { s.level_id = 0; },
       "General restriction E2(incorrect value 0.0): Level 0.0 is undefined.", kInvalid, kAdjusted,
       [](auto& s) { s.level_id = 31; }},
      {high, [](auto& s) { s.frame_rate = 0.5, s.time_scale = 1, s.num_units_in_tick = 2; },
       "General restriction E8(incorrect value 0.50): frame rate cannot be less than 1.0 fps.", kInvalid,
       kAdjusted, [](auto& s) { s.frame_rate = 25, s.time_scale = 25, s.num_units_in_tick = 1; }},
      {high, [](auto& s) { s.video_pulldown_flag = 1; },
       "General restriction E47(incorrect value 1): available range for video_pulldown_flag is 0..0, default "
       "is 0.",
       kInvalid, kAdjusted, [](auto& s) { s.video_pulldown_flag = 0; }},
      {high,
       [](auto& s) { s.use_scaling_matrix = s.scaling_list_present[7] = s.inter_y_8x8_scaling_list[0] = 16; },
       "General restriction E151(incorrect value 0): weights of inter_y_8x8_scaling_list must be in the "
       "range of 1..255.",
       kInvalid, kAdjusted,
       [](auto& s) {
         // The edit has put 16 into both flags and into one weight. The repair makes the flags a
         // plain 1 and takes the weight back to 0.
         s.use_scaling_matrix = s.scaling_list_present[7] = 1, s.inter_y_8x8_scaling_list[0] = 0;
       }},
      {high, [](auto& s) { s.bit_rate_scale = 16; },
       "General restriction E34(incorrect value 16): available range for bit_rate_scale is 0..15, default is "
       "0.",
       kInvalid, kAdjusted, nullptr},
      {baseline, [](auto& s) { s.reordering_delay = 2; },
       "Baseline restriction E4(incorrect value 2): available range for reordering_delay is 1..1, default is "
       "1.",
       kInvalid, kAdjusted, [](auto& s) { s.reordering_delay = 1; }},
      {defaults(H264OUT_TYPE_INTRA_HIGH_10), [](auto& s) { s.bit_depth_luma = 4; },
       "High10 restriction E54(incorrect value 4): available range for bit_depth_luma is 8..10, default is "
       "8.",
       kInvalid, kAdjusted, [](auto& s) { s.bit_depth_luma = 8; }},
      {main, [](auto& s) { s.enable_intra_8x8 = 1; },
       "Logical restriction E121(incorrect value 1): if profile_id is less than High Profile "
       "enable_intra_8x8 can be equal only to 0. Adjusted.",
       kValid, kValid, [](auto& s) { s.enable_intra_8x8 = 0; }},
      {main, [](auto& s) { s.num_reference_frames = 1; },
       "Logical restriction E9(incorrect value 1): for current stream configuration num_reference_frames "
       "should be at least 2.",
       kInvalid, kAdjusted, [](auto& s) { s.num_reference_frames = 2; }},
      {main, [](auto& s) { s.bit_rate = 8'000'064; },
       "Logical restriction E19(incorrect value 8000064): when using VBR mode and hrd_maintain is set bit "
       "rate should be less than max_bit_rate(8000000).",
       kInvalid, kAdjusted, [](auto& s) { s.bit_rate = 8'000'000; }},
      {main, [](auto& s) { s.video_pulldown_flag = 2; },
       "Logical restriction E47(incorrect value 2): invalid frame_rate (25.000000)/pulldown combination.",
       kInvalid, kAdjusted, [](auto& s) { s.video_pulldown_flag = 0; }},
      {high, [](auto& s) { s.enable_intra_big = s.enable_intra_8x8 = s.enable_intra_4x4 = 0; },
       "All intra prediction modes are disabled.", kInvalid, kAdjusted,
       [](auto& s) { s.enable_intra_4x4 = 1; }},
      {main, [](auto& s) { s.log2_max_poc = 4, s.reordering_delay = 5; },
       "Logical restriction E68(incorrect value 4): log2_max_poc should be in the range of [5..16] for "
       "reordering delay 5.",
       kInvalid, kAdjusted, [](auto& s) { s.log2_max_poc = 5; }},
      {main,
       [](auto& s) {
         // The buffer is given in bits here, so the message is in bits too. At 8,000,000 bits per
         // second and 25 frames a frame takes 320,000 bits, and four of them take the 1,280,000
         // that the repair sets. With cpb_size_scale 1 H.264 counts the size in units of 32 bits,
         // which makes 40,000.
         s.vbv_buffer_units = H264OUT_BUFFER_BITS, s.bit_rate_buffer_size = 500'000,
         s.vbv_buffer_fullness = 0;
       },
       "Encoder restriction E18(incorrect value 500000 bits): illegal bit rate, frame rate and CPB size "
       "combination. CPB should be able to hold at least 4 frames (1280000 bits).",
       kInvalid, kAdjusted, [](auto& s) { s.bit_rate_buffer_size = 1'280'000, s.cpb_size_scale = 1; }},
      {main, [](auto& s) { s.vbv_buffer_fullness = 120; },
       "General restriction E30(incorrect value 120): initial buffer fullness must be between 0 and 100 "
       "percent.",
       kInvalid, kAdjusted, [](auto& s) { s.vbv_buffer_fullness = 100; }},
      {main, [](auto& s) { s.search_range = 300; },
       "Level restriction L6(incorrect value 300): Level 3.0 does not allow search_range be greater than 255 "
       "pixels.",
       kInvalid, kAdjusted, [](auto& s) { s.search_range = 255; }},
      // From level 4.2 on and below 2.1 there is no interlaced video.
      {high, [](auto& s) { s.interlace_mode = H264OUT_MBAFF, s.level_id = 50; },
       "Picture mode was set to progressive due to level restrictions.", kValid, kValid,
       [](auto& s) { s.interlace_mode = H264OUT_PROGRESSIVE; }},
      {defaults(H264OUT_TYPE_MAIN, 176, 144, 10, 1),
       [](auto& s) { s.level_id = 20, s.search_range = 64, s.hrd_maintain = 0; },
       "Picture mode was set to progressive due to level restrictions.", kValid, kValid,
       [](auto& s) { s.interlace_mode = H264OUT_PROGRESSIVE; }},
      {high,
       [](auto& s) {
         // The level is left open, so the check has to find it first: 1920x1080 has 120 x 68 =
         // 8160 macroblocks, and 50 frames make 408,000 per second. Level 4.1 allows 245,760 and
         // level 4.2 allows 522,240. Since 4.2 has no interlaced video, the choice of the level in
         // turn changes the picture mode.
         s.interlace_mode = H264OUT_MBAFF, s.level_id = H264OUT_LEVEL_AUTO;
         s.width = 1920, s.height = 1080, s.frame_rate = s.time_scale = 50;
       },
       "Level was set to 4.2.", kValid, kValid,
       [](auto& s) { s.interlace_mode = H264OUT_PROGRESSIVE, s.level_id = 42; }},
      {main, [](auto& s) { s.width = 0; },
       "Primary check restriction E2(incorrect resolution 0x576): frames of this size cannot be coded.",
       kInvalid, kAdjusted, [](auto& s) { s.width = s.height = 16; }},
      {main, [](auto& s) { s.width = 60'000, s.height = 60'000; },
       "Primary check restriction E2(incorrect resolution 60000x60000): frames of this size cannot be coded.",
       kInvalid, kAdjusted, nullptr},
  };
  check_rules(rows);
}

TEST(Checks, VideoTypesHaveTheirRules) {
  // 30 / 1.001 is the rate that messages print as 29.97, and structure 1 is interlaced, printed as
  // "720x480i".
  const EncoderSettings avchd = defaults(H264OUT_TYPE_AVCHD, 720, 480, 30 / 1.001, 1);
  const EncoderSettings xavc = defaults(H264OUT_TYPE_XAVC_LONG_HD_MP4);
  // With these settings 4 slices pass without a message and still come back as 2, while 5 slices
  // are an error.
  const EncoderSettings xavc_fields = defaults(H264OUT_TYPE_XAVC_LONG_HD_MXF, 1920, 1080, 25, 1);
  // A repair by the rules of a video type ends in kValid, where most repairs in the table above
  // end in kAdjusted. Some rows stay kInvalid even with repairs, such as a frame rate of 31 for a
  // type that ends at 30. The limit for idr_interval is rounded down: three seconds at 29.97
  // frames are 89.9, so 89 is the highest value.
  const RuleRow rows[] = {
      {defaults(H264OUT_TYPE_BLU_RAY_HDMV), [](auto& s) { s.interlace_mode = H264OUT_PROGRESSIVE; },
       "Incorrect value(s) (1920x1080p @ 25.00): H.264 Blu-ray HDMV does not allow such combination of input "
       "parameters. Valid combination is 1920x1080i@25.00.",
       kInvalid, kValid, [](auto& s) { s.interlace_mode = H264OUT_INTERLACED; }},
      {defaults(H264OUT_TYPE_BLU_RAY_HDMV), [](auto& s) { s.level_id = 50; },
       "Incorrect value(s) (1920x1080p @ 25.00): H.264 Blu-ray HDMV does not allow such combination of input "
       "parameters. Valid combination is 1920x1080i@25.00.",
       kInvalid, kInvalid, nullptr},
      {avchd, [](auto& s) { s.sar_width = 40, s.sar_height = 33; }, "", kValid, kValid, [](auto&) {}},
      {avchd, [](auto& s) { s.sar_width = s.sar_height = 1; },
       "Preset restriction E24, E25(incorrect value SAR 1:1): for H.264 AVCHD video 720x480i @29.97 sample "
       "aspect ratio should be equal to 10:11 or 40:33.",
       kInvalid, kValid, [](auto& s) { s.sar_width = 10, s.sar_height = 11; }},
      {defaults(H264OUT_TYPE_IPOD), [](auto& s) { s.frame_rate = 31; },
       "Primary check restriction E3(incorrect frame rate 31.00): frame rate cannot be less than 1.0 fps or "
       "more 30.0 frames per second for H.264 Apple iPod. No adjustment available.",
       kInvalid, kInvalid, nullptr},
      {defaults(H264OUT_TYPE_PSP), [](auto& s) { s.level_id = 40; },
       "Preset restriction E2(incorrect value 4.0): for H.264 Sony PSP compatible video level_id can be up "
       "to Level 3.2.",
       kInvalid, kValid, [](auto& s) { s.level_id = 32; }},
      {defaults(H264OUT_TYPE_CFF_HD_1080, 0, 0, 30 / 1.001), [](auto& s) { s.idr_interval = 91; },
       "Preset restriction E3(incorrect value 91): for H.264 Fragmented MP4 CFF (DECE/UV) HD 25 Mb "
       "idr_interval should not be greater than 3 seconds(89).",
       kInvalid, kValid, [](auto& s) { s.idr_interval = 89; }},
      {xavc, [](auto& s) { s.bit_rate = s.max_bit_rate = 49'995'776; }, "", kValid, kValid,
       [](auto& s) {
         // The rate is raised although the check has no complaint. With bit_rate_scale 6 the unit
         // is 64 x 64 = 4096 bits per second, and 14,648 units make 59,998,208, the highest
         // multiple that doesn't exceed 60,000,000.
         s.bit_rate = s.max_bit_rate = 59'998'208, s.bit_rate_scale = 6;
         // With cpb_size_scale 4 the unit is 256 bits, so 8,000,000 is exactly 31,250 units and
         // needs no rounding.
         s.bit_rate_buffer_size = 8'000'000, s.cpb_size_scale = 4;
       }},
      {xavc, [](auto& s) { s.bit_rate = s.max_bit_rate = 200'000'000; },
       "Preset restriction E19(incorrect value 200000000): for H.264 SONY XAVC LongGOP HD for MP4 bit_rate "
       "should be less or equal to 188 Mbps.",
       kInvalid, kValid, [&](auto& s) { s.bit_rate = s.max_bit_rate = 79'994'880; }},
      {xavc_fields, [](auto& s) { s.slice_arg = 4; }, "", kValid, kValid, [](auto& s) { s.slice_arg = 2; }},
      {xavc_fields, [](auto& s) { s.slice_arg = 5; },
       "Preset restriction E81(incorrect value 5): for H.264 SONY XAVC LongGOP HD for MXF slice_arg can be "
       "equal to 2 or 3 slices per picture for level 4.1 and 4.2.",
       kInvalid, kValid, [](auto& s) { s.slice_arg = 2; }},
      {defaults(H264OUT_TYPE_LONG_G_50, 0, 0, 50),
       [](auto& s) { s.reordering_delay = 3, s.b_slice_pyramid = 0; },
       "Preset restriction E4(incorrect value 3): for H.264 Panasonic AVC-LongG 4:2:2 Class 50 1920x1080p "
       "@50.00 reordering_delay should be equal to 4.",
       kInvalid, kValid, [](auto& s) { s.reordering_delay = 4, s.b_slice_pyramid = 1; }},
      {defaults(H264OUT_TYPE_XAVC_INTRA_HD_VBR, 1280, 720, 25), [](auto& s) { s.level_id = 40; },
       "Preset restriction E2(incorrect value 4.0): for H.264 SONY XAVC HD Intra VBR for MP4 level_id should "
       "be equal to 4.1.",
       kInvalid, kValid, [](auto& s) { s.level_id = 41; }},
      {defaults(H264OUT_TYPE_XAVC_INTRA_HD_50), [](auto& s) { s.enable_intra_8x8 = 0; },
       "Preset restriction: for H.264 SONY XAVC HD Intra CBG Class 50 for MXF at least one intra mode should "
       "be on.",
       kInvalid, kValid, [](auto& s) { s.enable_intra_8x8 = 1; }},
      {defaults(H264OUT_TYPE_P2_INTRA_100), [](auto& s) { s.intra_y_8x8_scaling_list[9] = 99; },
       "Warning: intra_y_8x8_scaling_list values does not match defaults for H.264 P2 Intra Class 100 "
       "1920x1080p.",
       kValid, kValid, [](auto&) {}},
  };
  check_rules(rows);
}

TEST(Checks, AWrongLevelIsNotBlamedOnTheSlices) {
  EncoderSettings s = defaults(H264OUT_TYPE_XAVC_LONG_HD_MXF);
  // The number of slices allowed for this type depends on the level. A level that is wrong in
  // itself must give one error, without a second one about slices that were fine for the default
  // level.
  s.level_id = H264OUT_LEVEL_AUTO;
  reset_messages();
  EXPECT_EQ(check_host_settings(test_host, &s, 0), kInvalid);
  EXPECT_EQ(errors.size(), 1u);
}

TEST(Checks, AnAutomaticLevelAllowsTheSidesOfAStrip) {
  // The strip is 240 macroblocks wide but has only 960 in all, so it is the length of a side that
  // decides. H.264 limits a side to the square root of eight times the largest frame size: 202
  // macroblocks at level 3.2, 256 at level 4. An automatic level therefore has to become 4.0,
  // whereas a level of 3.2 that the host has chosen is kept.
  for (const auto& [chosen, level] : {std::pair<int32_t, int32_t>{H264OUT_LEVEL_AUTO, 40}, {32, 32}}) {
    EncoderSettings s = defaults(H264OUT_TYPE_HIGH);
    s.width = 3840;
    s.height = 64;
    s.level_id = chosen;
    EXPECT_NE(check_host_settings(test_host, &s, 0), kInvalid);
    EXPECT_EQ(s.level_id, level);
  }
}

// A request for default settings, and the expected result.
struct RequestRow {
  int32_t video_type;
  // Width, height, structure, and the frame rate times 100. In a request, 0 for a size or rate and
  // -1 for the structure mean that the type may choose.
  PictureFormat asked;
  SettingsResult result;
  PictureFormat given;
  const char* message;  // the first error
};

TEST(Checks, PictureFormatsAreCompletedOrReplaced) {
  // The largest frame of level 5.2 has 36,864 macroblocks. 4096x2304 is exactly that, 256 x 144,
  // and so is the strip of 589,824x16, which is one macroblock high. A request can be completed,
  // as when 0x720 becomes 1920x720, or replaced as a whole, as when 1280x720 with an open
  // structure becomes 1920x1080 for Blu-ray. The rows with kInvalid expect zeros in all four
  // values. Rows with nullptr don't check the message.
  const RequestRow rows[] = {
      {H264OUT_TYPE_HIGH,
       {8, 8, 0, 2500},
       kAdjusted,
       {16, 16, 0, 2500},
       "Primary check restriction E2(incorrect resolution 8x8): minimum resolution is 16x16(one MB). "
       "Adjusted to 16 x 16."},
      {H264OUT_TYPE_HIGH,
       {7680, 4320, 0, 2500},
       kAdjusted,
       {4096, 2304, 0, 2500},
       "Primary check restriction E2(incorrect resolution 7680x4320): frame size does not fit the highest "
       "level (Level 5.2) restrictions. Resolution adjusted to 4096x2304."},
      {H264OUT_TYPE_HIGH, {2'000'000'000, 16, 0, 2500}, kAdjusted, {589'824, 16, 0, 2500}, nullptr},
      {H264OUT_TYPE_HIGH,
       {3840, 2160, 5, 2500},
       kAdjusted,
       {3840, 2160, 0, 2500},
       "Primary check restriction E1(incorrect picture structure 5): picture mode can be progressive, "
       "interlaced or mbaff. Adjusted to progressive."},
      {H264OUT_TYPE_HIGH,
       {0, 0, -1, 50},
       kInvalid,
       {0, 0, 0, 0},
       "Primary check restriction E3(incorrect frame rate 0.50): frame rate cannot be less than 1.0 fps. No "
       "adjustment available."},
      {H264OUT_TYPE_DASH264,
       {3840, 2160, 0, 2500},
       kAdjusted,
       {1280, 720, 0, 2500},
       "Primary check restriction E2(incorrect resolution 3840x2160): for H.264 DASH264 encoded resolution "
       "should be less or equal to 1920x1080. Adjusted to 1280x720(default)."},
      {H264OUT_TYPE_HLS_CELLULAR_L1, {8, 8, -1, 0}, kAdjusted, {16, 16, 0, 1200}, nullptr},
      {H264OUT_TYPE_SILVERLIGHT,
       {1280, 720, 2, 2500},
       kAdjusted,
       {640, 480, 0, 2500},
       "Primary check restriction E1(incorrect picture structure 2): picture structure can be only "
       "progressive or interlaced for H.264 Silverlight video. Adjusted to progressive."},
      {H264OUT_TYPE_PSP,
       {720, 576, 0, 2500},
       kAdjusted,
       {320, 240, 0, 2500},
       "Incorrect value(s) (720x576p@ 25.00): H.264 Sony PSP compatible video does not allow such "
       "combination of input parameters. Valid combination is 320x240p@25.00. Adjusted to default."},
      {H264OUT_TYPE_ZYRA, {1918, 1080, 0, 2500}, kAdjusted, {1912, 1080, 0, 2500}, nullptr},
      {H264OUT_TYPE_ZYRA, {0, 720, 0, 2500}, kValid, {1920, 720, 0, 2500}, nullptr},
      {H264OUT_TYPE_ZYRA, {1920, 1080, 0, 5000}, kAdjusted, {1280, 720, 0, 5000}, nullptr},
      {H264OUT_TYPE_ZYRA, {0, 0, 1, 2400}, kInvalid, {0, 0, 0, 0}, nullptr},
      {H264OUT_TYPE_BLU_RAY, {1280, 720, 0, 0}, kValid, {1280, 720, 0, 2398}, nullptr},
      {H264OUT_TYPE_BLU_RAY,
       {1280, 720, -1, 0},
       kAdjusted,
       {1920, 1080, 0, 2398},
       "Incorrect value(s) (1280x720i @ 23.98): H.264 Blu-ray does not allow such combination of input "
       "parameters. Valid combination is 1920x1080p@23.98. Adjusted to default."},
      {H264OUT_TYPE_AVCHD_PROGRESSIVE, {1440, 1080, 0, 2500}, kInvalid, {0, 0, 0, 0}, nullptr},
      {H264OUT_TYPE_CFF_SD_4_3, {320, 240, 0, 2500}, kValid, {320, 240, 0, 2500}, nullptr},
      {H264OUT_TYPE_XAVC_LONG_4K, {0, 0, 1, 0}, kAdjusted, {3840, 2160, 0, 2500}, nullptr},
      {H264OUT_TYPE_P2_INTRA_100,
       {1920, 1080, 1, 2500},
       kAdjusted,
       {1920, 1080, 0, 2500},
       "Primary check restriction E1(incorrect picture structure 1): picture structure can be only "
       "progressive or mbaff for H.264 P2 Intra Class 100. Adjusted to progressive."},
  };
  for (const RequestRow& row : rows) {
    const PictureFormat& asked = row.asked;
    SCOPED_TRACE(testing::Message() << video_type_name(row.video_type) << " " << asked.width << "x"
                                    << asked.height << ", " << asked.structure << ", " << asked.rate);
    reset_messages();
    EncoderSettings s;
    // A wrong result ends the whole test, as the comparisons below would mean little after it.
    ASSERT_EQ(default_settings(row.video_type, asked.width, asked.height, asked.rate / 100.0, asked.structure,
                               test_host, &s, nullptr),
              row.result);
    if (row.message) {
      EXPECT_EQ(errors.empty() ? "" : errors[0], row.message);
    }
    EXPECT_EQ(s.width, row.given.width);
    EXPECT_EQ(s.height, row.given.height);
    EXPECT_EQ(s.interlace_mode, row.given.structure);
    // Compared in hundredths, because a rate like 24000/1001 is only roughly the 23.98 of the
    // table.
    EXPECT_EQ(rate_times_100(s.frame_rate), row.given.rate);
  }
}

}  // namespace
}  // namespace h264out

// What an independent parser reads in the headers of each video type is what its checked settings say.
#include <h264out/h264out.h>

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "api/small_pictures.h"
#include "stream/clips.h"
#include "stream/header_trace.h"

namespace {

using Header = TracedElements;

// The sequence parameter sets for these settings, one for each record.
std::vector<Header> sequence_parameter_sets(std::vector<EncoderSettings> records) {
  // All records are parsed as one stream, so the parser runs once however many there are. A record
  // that is refused adds nothing and the result gets shorter, which is why the callers compare the
  // sizes before they pair sets and records by index.
  std::string all;
  for (EncoderSettings& record : records) {
    uint8_t sets[2000];
    uint32_t size = sizeof sets;
    if (h264OutVideoGetParSets(nullptr, &record, sets, &size) == H264OUT_OK)
      all.insert(all.end(), sets, sets + size);
  }
  return trace_headers(all, "Sequence Parameter Set");
}

void expect_format(const Header& sps, const EncoderSettings& s) {
  // Indexed by profile_id, so the settings tell 1 and 2 apart while both are sent as 77.
  constexpr int kProfiles[] = {66, 77, 77, 100, 110, 122};
  EXPECT_EQ(sps("profile_idc"), kProfiles[s.profile_id]);
  // A level_id of 16 is level 1b. Profiles below High send it as level_idc 11, and
  // constraint_set3_flag tells it from level 1.1; High and above send 9.
  EXPECT_EQ(sps("level_idc"), s.level_id != 16 ? s.level_id : s.profile_id < H264OUT_PROFILE_HIGH ? 11 : 9);
  // Profiles below High send no chroma_format_idc, which then means 4:2:0, so the value to fall
  // back on is 1. The setting is one higher than the element.
  EXPECT_EQ(sps("chroma_format_idc", 1), s.chroma_format - 1);
  EXPECT_EQ(sps("bit_depth_luma_minus8") + 8, s.bit_depth_luma);
  EXPECT_EQ(sps("bit_depth_chroma_minus8") + 8, s.bit_depth_chroma);

  // Levels below 2.1 and above 4.1 have no fields.
  const int64_t fields = 2 - sps("frame_mbs_only_flag");
  // Outside these levels the interlace mode of the settings counts for nothing, and the stream has
  // to be progressive.
  const int32_t structure = s.level_id >= 21 && s.level_id <= 41 ? s.interlace_mode : H264OUT_PROGRESSIVE;
  EXPECT_EQ(fields == 2, structure != H264OUT_PROGRESSIVE);
  EXPECT_EQ(sps("mb_adaptive_frame_field_flag"), structure == H264OUT_MBAFF);
  // Rows are cropped in units of 2 for 4:2:0, because of the chroma rows, and the unit doubles if
  // there may be fields. For 1080 progressive rows in 4:2:0 the unit is 2 and 68 rows of
  // macroblocks make 1088, so an offset of 4 leaves 1088 - 8 = 1080.
  const int64_t crop_rows = fields * (s.chroma_format == H264OUT_CHROMA_420 ? 2 : 1);
  EXPECT_EQ(16 * (sps("pic_width_in_mbs_minus1") + 1) - 2 * sps("frame_crop_right_offset"), s.width);
  // A height that is no multiple of the unit is announced rounded up: 486 rows with a unit of 4
  // become 489 / 4 * 4 = 488.
  EXPECT_EQ(
      16 * fields * (sps("pic_height_in_map_units_minus1") + 1) - crop_rows * sps("frame_crop_bottom_offset"),
      (s.height + crop_rows - 1) / crop_rows * crop_rows);
}

// Whether this part of the VUI is written: the host leaves the choice to the encoder, or has chosen it.
bool wants(const EncoderSettings& s, uint32_t part) {
  return (s.vui_presentation & H264OUT_VUI_CUSTOM) == 0 || (s.vui_presentation & part) != 0;
}

void expect_vui(const Header& sps, const EncoderSettings& s) {
  // Keyed by aspect_ratio_idc. For a code that isn't listed here at() throws, which fails the
  // test.
  const std::map<int64_t, double> ratios = {{1, 1},         {2, 12 / 11.0}, {3, 10 / 11.0}, {4, 16 / 11.0},
                                            {5, 40 / 33.0}, {14, 4 / 3.0},  {15, 1.5},      {16, 2}};  // E-1
  // A failed ASSERT leaves only this function, so the HRD of the same record is still compared.
  ASSERT_EQ(sps("aspect_ratio_info_present_flag"), wants(s, H264OUT_VUI_ASPECT_RATIO));
  // A width of 0 or -1 is no ratio to compare with. The row for 1440x1080 below gives -1 and
  // describes the picture's shape instead.
  if (sps.has("aspect_ratio_idc") && s.sar_width > 0) {
    const double ratio = sps.has("sar_width") ? 1.0 * sps("sar_width") / sps("sar_height")
                                              : ratios.at(sps("aspect_ratio_idc"));
    EXPECT_DOUBLE_EQ(ratio, 1.0 * s.sar_width / s.sar_height);
  }
  ASSERT_EQ(sps("timing_info_present_flag"), wants(s, H264OUT_VUI_TIMING));
  if (sps.has("time_scale")) {
    // The header counts two ticks for each frame, so its time_scale is twice that of the settings
    // if the units are equal. Multiplying crosswise also accepts a fraction that was reduced:
    // 60'000 * 1001 = 2 * 1001 * 30'000.
    EXPECT_EQ(sps("time_scale") * s.num_units_in_tick, 2 * sps("num_units_in_tick") * s.time_scale);
    EXPECT_EQ(sps("fixed_frame_rate_flag"), s.fixed_frame_rate);
  }
  ASSERT_EQ(sps("video_signal_type_present_flag"), wants(s, H264OUT_VUI_VIDEO_SIGNAL));
  // The wanted value is also the fallback, so a header without the element passes.
  EXPECT_EQ(sps("video_format", s.video_format), s.video_format);
  EXPECT_EQ(sps("video_full_range_flag"), s.video_full_range);
  if (s.matrix_coefficients != 0) {
    EXPECT_EQ(sps("colour_primaries"), s.colour_primaries);
    EXPECT_EQ(sps("transfer_characteristics"), s.transfer_characteristics);
    EXPECT_EQ(sps("matrix_coefficients"), s.matrix_coefficients);
  }
  EXPECT_LE(sps("max_num_reorder_frames"), sps("max_dec_frame_buffering"));
}

void expect_hrd(const Header& sps, const EncoderSettings& s) {
  const bool has_rate = s.bit_rate_mode == H264OUT_RATE_CBR || s.bit_rate_mode == H264OUT_RATE_VBR;
  // There is a buffer model only if a constant or variable rate is coded and the settings ask to
  // maintain it. Neither HRD may be announced otherwise.
  const bool modelled = has_rate && s.hrd_maintain != 0;
  EXPECT_EQ(sps("nal_hrd_parameters_present_flag"), modelled && wants(s, H264OUT_VUI_NAL_HRD));
  // Unlike the other parts, this one is written only when its own bit is set; leaving the choice
  // to the encoder doesn't bring it.
  EXPECT_EQ(sps("vcl_hrd_parameters_present_flag"), modelled && (s.vui_presentation & H264OUT_VUI_VCL_HRD));
  if (!sps.has("bit_rate_scale")) return;
  // A scale that the encoder chooses may round down.
  const auto expect_value = [&](const char* value, const char* scale, int shift, int64_t wanted) {
    // Without this, a missing element would pass, since the loop below would have nothing to
    // compare.
    EXPECT_TRUE(sps.has(value));
    // The decoder computes (minus1 + 1) << (shift + scale), so the low bits of the wanted value
    // are lost. A rate of 25'000'000 with scale 3 gives 25'000'000 >> 9 = 48'828, sent as 48'827.
    // The loop covers the NAL and the VCL parameters if both are there.
    for (const int64_t minus1 : sps.all(value)) EXPECT_EQ(minus1 + 1, wanted >> (shift + sps(scale)));
  };
  const int64_t unit = s.vbv_buffer_units == H264OUT_BUFFER_PERCENT ? 8 : 1;
  expect_value("bit_rate_value_minus1[0]", "bit_rate_scale", 6, s.max_bit_rate);
  expect_value("cpb_size_value_minus1[0]", "cpb_size_scale", 4, s.bit_rate_buffer_size * unit);
  // A scale of 0 in the settings leaves the choice to the encoder; another one has to arrive
  // unchanged.
  EXPECT_TRUE(s.bit_rate_scale == 0 || s.bit_rate_scale == sps("bit_rate_scale"));
  EXPECT_TRUE(s.cpb_size_scale == 0 || s.cpb_size_scale == sps("cpb_size_scale"));
  EXPECT_EQ(sps("cbr_flag[0]"), s.bit_rate_mode == H264OUT_RATE_CBR);
}

void expect_settings(const Header& sps, const EncoderSettings& s) {
  SCOPED_TRACE(testing::Message() << "type " << s.video_type << ", " << s.width << "x" << s.height << " at "
                                  << double{s.frame_rate} << ", structure " << s.interlace_mode);
  // Headers alone prove little: the same settings must also open an encoder.
  EXPECT_TRUE(make_encoder(s));
  expect_format(sps, s);
  expect_vui(sps, s);
  expect_hrd(sps, s);
}

TEST(VideoTypes, MakeEncodersAndAnnounceTheirSettings) {
  struct Request {
    int32_t width, height;
    double rate;
    int32_t structure;
  };
  // The zeros and the -1 give no size, rate or structure, so the first request shows what a type
  // brings by itself.
  const Request requests[] = {
      {0, 0, 0, -1}, {0, 0, 24000 / 1001.0, 0}, {0, 0, 30000 / 1001.0, 1}, {0, 0, 25, 2},
      {0, 0, 50, 0}, {1280, 720, 50, 0},        {720, 576, 25, 1}};
  std::vector<EncoderSettings> records;
  std::set<int32_t> types;
  for (int32_t type = 0; type < H264OUT_TYPE_COUNT; ++type) {
    for (const Request& r : requests) {
      EncoderSettings s;
      const int32_t result =
          h264OutVideoDefaultSettings(type, r.width, r.height, r.rate, r.structure, silent_host, &s, nullptr);
      // A number without a type, or a request that the type can't meet, is passed over here. The
      // count of types below keeps this from hiding a type that fails every request.
      if (result != H264OUT_OK || s.video_type != type) continue;
      // Checked without leave to adjust: defaults have to be right as they come.
      EXPECT_EQ(h264OutVideoChkSettings(silent_host, &s, 0, nullptr), H264OUT_OK) << type << " at " << r.rate;
      records.push_back(s);
      types.insert(type);
    }
  }
  EXPECT_EQ(types.size(), 100u);
  const std::vector<Header> sets = sequence_parameter_sets(records);
  ASSERT_EQ(sets.size(), records.size());
  for (size_t i = 0; i < sets.size(); ++i) expect_settings(sets[i], records[i]);

  std::string list;
  WorkFolder().run(H264ENC " --list-types", list);
  std::istringstream lines(list);
  std::set<int32_t> listed;
  // stoi reads the number at the start of a line and ignores the text behind it. A line that
  // starts with anything else throws.
  for (std::string line; std::getline(lines, line);) listed.insert(std::stoi(line));
  EXPECT_EQ(listed, types);
}

TEST(VideoTypes, GarbageIsRefusedOrMended) {
  // The default seed is fixed, so each run sees the same garbage and the count at the end is
  // repeatable.
  std::minstd_rand random;
  int mended = 0;
  // Each type gets four rounds: zeros, random bytes, and both again with a usable frame rate.
  // Round 7, for example, is type 1 with random bytes and 25 frames per second.
  for (int32_t round = 0; round < 4 * H264OUT_TYPE_COUNT; ++round) {
    EncoderSettings s;
    std::generate_n(reinterpret_cast<uint8_t*>(&s), sizeof s,
                    [&] { return static_cast<uint8_t>(round % 2 == 0 ? 0 : random() >> 8); });
    s.video_type = round / 4;
    if (round % 4 >= 2) s.frame_rate = 25;
    EXPECT_FALSE(make_encoder(s)) << round;
    uint32_t size = 0;
    // The calls work on a copy, so that the check below gets the garbage as it was made. What the
    // performance call does with it isn't compared; it only has to return.
    EncoderSettings copy = s;
    EXPECT_EQ(h264OutVideoGetParSets(nullptr, &copy, nullptr, &size), H264OUT_ERROR);
    h264OutVideoPerformance(&copy, nullptr, round % 16, nullptr);
    // Refusal is a good answer too, but whatever the check claims to have mended must open an
    // encoder.
    if (h264OutVideoChkSettings(silent_host, &s, H264OUT_CHECK_ADJUST, nullptr) == H264OUT_ERROR) continue;
    EXPECT_TRUE(make_encoder(s)) << round;
    ++mended;
  }
  // Keeps a check that refuses nearly everything from passing.
  EXPECT_GT(mended, 200);
}

using Edit = std::function<void(EncoderSettings&)>;

// Takes the defaults, applies the edit and lets the check adjust the result. Adjustments are
// expected, so only an error fails; what the rows hold is the settings after mending, which may
// differ from the arguments.
EncoderSettings mended(int32_t type, int32_t width, int32_t height, double rate, int32_t structure,
                       const Edit& edit = nullptr) {
  EncoderSettings s;
  h264OutVideoDefaultSettings(type, width, height, rate, structure, silent_host, &s, nullptr);
  if (edit) edit(s);
  EXPECT_NE(h264OutVideoChkSettings(silent_host, &s, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
  return s;
}

TEST(VideoTypes, ParameterSetsHaveTheWorkedValues) {
  constexpr int32_t kHigh = H264OUT_TYPE_HIGH;
  const Edit level_1b = [](auto& s) { s.level_id = 16; };
  struct Row {
    EncoderSettings settings;
    std::map<std::string, int64_t> elements;
  };
  // Some of the values worked out: 78'125 << 7 is 10'000'000 bits per second. A width of 53
  // macroblocks is 848 columns, so the request for 1920 at level_id 30 comes back smaller. 43:33
  // isn't in the table of ratios and needs the code 255. 1440x1080 shown as 16:9 has samples of 16
  // * 1080 : 9 * 1440 = 4:3, which is code 14.
  const Row rows[] = {
      {mended(12, 0, 0, 0, -1),
       {{"bit_rate_scale", 1}, {"bit_rate_value_minus1[0]", 78'124}, {"frame_crop_bottom_offset", 2}}},
      {mended(70, 0, 0, 0, -1), {{"bit_rate_scale", 3}, {"bit_rate_value_minus1[0]", 48'827}}},
      {mended(kHigh, 1920, 1080, 25, 0), {{"frame_crop_bottom_offset", 4}, {"colour_primaries", 1}}},
      {mended(kHigh, 720, 486, 30000 / 1001.0, 1), {{"time_scale", 60'000}, {"matrix_coefficients", 6}}},
      {mended(kHigh, 1280, 720, 50, 0), {{"level_idc", 32}}},
      {mended(kHigh, 3840, 2160, 25, 0), {{"level_idc", 51}}},
      {mended(kHigh, 3840, 2160, 50, 0), {{"level_idc", 52}}},
      {mended(H264OUT_TYPE_MAIN, 176, 144, 15, 0, level_1b),
       {{"level_idc", 11}, {"constraint_set3_flag", 1}}},
      {mended(kHigh, 176, 144, 15, 0, level_1b), {{"level_idc", 9}, {"constraint_set3_flag", 0}}},
      {mended(kHigh, 1920, 1080, 50, 0, [](auto& s) { s.level_id = 30; }), {{"pic_width_in_mbs_minus1", 52}}},
      {mended(kHigh, 720, 576, 25, 0, [](auto& s) { s.sar_width = 43, s.sar_height = 33; }),
       {{"aspect_ratio_idc", 255}}},
      {mended(kHigh, 1440, 1080, 25, 0,
              [](auto& s) { s.sar_width = s.sar_height = -1, s.pic_ar_x = 16, s.pic_ar_y = 9; }),
       {{"aspect_ratio_idc", 14}}},
      {mended(
           kHigh, 720, 576, 25, 0,
           [](auto& s) { s.colour_primaries = s.matrix_coefficients = 9, s.transfer_characteristics = 14; }),
       {{"matrix_coefficients", 9}}},
      {mended(kHigh, 720, 576, 25, 0, [](auto& s) { h264OutVideoPerformance(&s, nullptr, 0, nullptr); }),
       {{"max_num_ref_frames", 2}, {"log2_max_mv_length_vertical", 0}}},
      {mended(kHigh, 720, 576, 25, 0, [](auto& s) { h264OutVideoPerformance(&s, nullptr, 15, nullptr); }),
       {{"max_num_ref_frames", 5}, {"log2_max_mv_length_vertical", 10}}},
  };
  std::vector<EncoderSettings> records;
  for (const Row& row : rows) records.push_back(row.settings);
  const std::vector<Header> sets = sequence_parameter_sets(records);
  ASSERT_EQ(sets.size(), records.size());
  for (size_t i = 0; i < sets.size(); ++i) {
    SCOPED_TRACE(testing::Message() << "row " << i);
    expect_settings(sets[i], records[i]);
    // The fallback of -1 makes a missing element fail even where the row wants 0.
    for (const auto& [name, value] : rows[i].elements) EXPECT_EQ(sets[i](name, -1), value) << name;
  }
}

// The weights of a list that are sent as `deltas`, row by row (clause 7.3.2.1.1.1).
std::vector<uint8_t> scaling_list(const std::function<int64_t(int)>& delta, int side) {
  std::vector<uint8_t> list(static_cast<size_t>(side * side));
  int index = 0;
  // Each delta is added to the weight before it, and the first one to 8, so a first delta of 8
  // gives 16. Sums wrap at 256, which is how negative deltas work in unsigned arithmetic.
  uint8_t weight = 8;
  for (int diagonal = 0; diagonal < 2 * side - 1; ++diagonal) {
    for (int step = 0; step <= diagonal; ++step) {
      // The zigzag scan changes direction with each diagonal: diagonal 1 goes (1,0), (0,1) and
      // diagonal 2 goes (0,2), (1,1), (2,0), as x,y.
      const int x = diagonal % 2 == 0 ? step : diagonal - step, y = diagonal - x;
      // Places outside the square use up no delta, so the index moves on only inside.
      if (x < side && y < side) list[y * side + x] = weight += static_cast<uint8_t>(delta(index++));
    }
  }
  return list;
}

TEST(VideoTypes, IntraFormatsSendTheirScalingLists) {
  const EncoderSettings s = mended(H264OUT_TYPE_P2_INTRA_100, 1920, 1080, 25, H264OUT_MBAFF);
  const Header sps = sequence_parameter_sets({s}).at(0);
  // Lists 0 to 2 are the intra 4x4 ones for Y, Cb and Cr, and 6 is the intra 8x8 one for Y. Lists
  // that aren't sent follow the fallback rules of the standard.
  for (int i = 0; i < 8; ++i)
    EXPECT_EQ(sps("seq_scaling_list_present_flag[" + std::to_string(i) + "]"), i == 1 || i == 2 || i == 6);
  // Here `list` counts the lists that were sent, not their numbers in the standard. Deltas below
  // 16 occur in all three, so the third has index 2; deltas from 16 on occur only in the 8x8 list,
  // and so have index 0.
  const auto sent = [&](size_t list, int side) {
    const auto delta = [&](int i) {
      return sps.all("delta_scale[" + std::to_string(i) + "]").at(i < 16 ? list : 0);
    };
    return scaling_list(delta, side);
  };
  EXPECT_EQ(sent(0, 4),
            (std::vector<uint8_t>{16, 20, 26, 32, 20, 26, 32, 38, 26, 32, 38, 44, 32, 38, 44, 50}));
  EXPECT_EQ(sent(1, 4), sent(0, 4));
  EXPECT_TRUE(std::ranges::equal(sent(2, 8), s.intra_y_8x8_scaling_list));
  EXPECT_EQ(sent(2, 8)[1], 19) << "the list for fields is not symmetric";
}

TEST(VideoTypes, InterlacedTypesCodeFields) {
  const std::vector<Header> slices = trace_headers(
      encode_clip("fields 352x480 4", "--type 5 --structure -1 --performance 0"), "Slice Header");
  // Four frames give eight slices, one for each field.
  EXPECT_EQ(slices.size(), 8u);
  for (const Header& slice : slices) EXPECT_EQ(slice("field_pic_flag"), 1);
}

TEST(VideoTypes, LongGopFormatsChooseTheirParameterSetByPictureType) {
  const std::string stream = encode_clip("still 1280x720 8 420 50:1", "--type 81");
  std::set<int64_t> sent;
  for (const Header& pps : trace_headers(stream, "Picture Parameter Set"))
    sent.insert(pps("pic_parameter_set_id"));
  EXPECT_EQ(sent, (std::set<int64_t>{0, 1, 2, 3}));
  constexpr int64_t kP = 0, kB = 1, kI = 2;
  std::map<std::pair<int64_t, bool>, std::set<int64_t>> used;  // by type, and whether it is a reference
  // Slice types 5 to 9 mean the same as 0 to 4, but promise that the whole picture has that type.
  for (const Header& slice : trace_headers(stream, "Slice Header"))
    used[{slice("slice_type") % 5, slice("nal_ref_idc") != 0}].insert(slice("pic_parameter_set_id"));
  EXPECT_EQ(used,
            (decltype(used){{{kI, true}, {0}}, {{kB, true}, {1}}, {{kB, false}, {2}}, {{kP, true}, {3}}}));
}

TEST(VideoTypes, IntraFormatsHavePicturesOfOneSize) {
  const std::vector<TracedUnit> units = trace_units(encode_clip("motion 1920x1080 3 422p10", "--type 19"));
  ASSERT_EQ(units.size(), 3u);
  EXPECT_EQ(units[1].size, units[2].size);
  // The size may be off by a fiftieth, but the two pictures above must match to the byte.
  EXPECT_NEAR(units[1].size, 559'104, 559'104 / 50);
}

}  // namespace

// Parameter sets and SEI messages as an independent decoder reads them, and the sizes that formats ask for.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "api/watched_session.h"
#include "stream/clips.h"
#include "stream/closed_loop.h"
#include "stream/header_trace.h"
#include "stream/reader/parsed_stream.h"

namespace {

constexpr int kIdrSlice = 5, kSei = 6, kSps = 7, kPps = 8, kDelimiter = 9, kFiller = 12;

// Options of h264enc for settings like "a=1 b=2".
std::string set(const std::string& fields) {
  // Each space opens another option, so "a=1 b=2" gives " --set a=1 --set b=2". Two spaces in a
  // row or one at the end would leave an option without a value.
  std::string options = " --set ";
  for (const char c : fields) {
    options += c;
    if (c == ' ') options += "--set ";
  }
  return options;
}

const std::string kRegularGop = set(
    "idr_interval=6 idr_frequency=2 min_idr_interval=1 vcsd_mode=0 adaptive_b_frames=0 reordering_delay=3");

bool is_intra(const TracedUnit& unit) {
  // Slice types 5 to 9 repeat 0 to 4 and add that all slices of the picture agree, so 2 and 7 both
  // mean I.
  return unit["slice_type"] % 5 == 2;
}

TEST(HeaderTrace, ShowsTheSettings) {
  struct Case {
    std::string options;
    std::map<std::string, int64_t> expected;  // in the first access unit
  };
  // The expected numbers follow from the syntax. A width of 90 needs six macroblocks, or 96
  // samples, of which three units of two are cropped; 76 lines need 80, less two such units. The
  // rate is (1999 + 1) << (6 + 2) = 512,000, and the buffer (7999 + 1) << (4 + 3) = 1,024,000
  // bits, from 128,000 bytes. Half of that arrives in one second, 90,000 ticks of the 90 kHz
  // clock.
  const Case kCases[] = {
      {"--type 0", {{"profile_idc", 66}, {"entropy_coding_mode_flag", 0}}},
      // 1seg in another profile than its own keeps no rules of other profiles.
      {"--type 16" + set("profile_id=3"), {{"constraint_set1_flag", 0}, {"constraint_set2_flag", 0}}},
      {"--type 16", {{"constraint_set1_flag", 1}, {"constraint_set2_flag", 1}}},
      {"--type 2", {{"profile_idc", 77}, {"entropy_coding_mode_flag", 1}}},
      {set("level_id=31 num_reference_frames=5 log2_max_frame_num=7 log2_max_poc=9 pic_init_qp=31 "
           "cb_offset=-3 "
           "cr_offset=4 air_flag=1 adaptive_deblocking=0 deblocking_alphaC0_offset=2 "
           "deblocking_beta_offset=-5"),
       {{"profile_idc", 100},
        {"level_idc", 31},
        {"max_num_ref_frames", 5},
        {"log2_max_frame_num_minus4", 3},
        {"log2_max_pic_order_cnt_lsb_minus4", 5},
        {"pic_width_in_mbs_minus1", 5},
        {"frame_crop_right_offset", 3},
        {"frame_crop_bottom_offset", 2},
        {"pic_init_qp_minus26", 5},
        {"chroma_qp_index_offset", -3},
        {"second_chroma_qp_index_offset", 4},
        {"constrained_intra_pred_flag", 1},
        {"slice_alpha_c0_offset_div2", 2},
        {"slice_beta_offset_div2", -5}}},
      {set("sar_width=19 sar_height=7 video_format=2 colour_primaries=1 transfer_characteristics=6 "
           "matrix_coefficients=7 use_deblocking_filter=0 write_au_delimiters=1"),
       {{"aspect_ratio_idc", 255},
        {"sar_width", 19},
        {"sar_height", 7},
        {"video_format", 2},
        {"colour_primaries", 1},
        {"transfer_characteristics", 6},
        {"matrix_coefficients", 7},
        {"num_units_in_tick", 1},
        {"time_scale", 50},
        {"disable_deblocking_filter_idc", 1},
        {"nal_unit_type", kDelimiter}}},
      // 512,000 bits a second; the buffer of 1,024,000 bits is half full after one second.
      {"--bitrate 512000" +
           set("bit_rate_mode=0 bit_rate_scale=2 cpb_size_scale=3 bit_rate_buffer_size=128000 "
               "vbv_buffer_fullness=50"),
       {{"cbr_flag", 1},
        {"bit_rate_scale", 2},
        {"bit_rate_value_minus1", 1999},
        {"cpb_size_scale", 3},
        {"cpb_size_value_minus1", 7999},
        {"initial_cpb_removal_delay", 90000}}},
      {"--bitrate 512000" +
           set("bit_rate_mode=0 bit_rate_buffer_size=1024000 vbv_buffer_units=2 vbv_buffer_fullness=45000"),
       {{"initial_cpb_removal_delay", 45000}}},
      {"--structure 1" + set("level_id=30 field_order=1"),
       {{"frame_mbs_only_flag", 0}, {"field_pic_flag", 1}, {"bottom_field_flag", 1}, {"pic_struct", 2}}},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.options);
    const TracedUnit first = trace_units(encode_clip("motion 90x76 2", test.options)).at(0);
    for (const auto& [name, value] : test.expected) {
      ASSERT_TRUE(first.has(name)) << name;
      EXPECT_EQ(first[name], value) << name;
    }
  }
}

TEST(HeaderTrace, TellsTheDelaysOfBothBuffers) {
  const int both = H264OUT_VUI_CUSTOM | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD | H264OUT_VUI_VCL_HRD;
  const TracedUnit first =
      trace_units(
          encode_clip("motion 90x76 2", "--bitrate 512000" + set("vui_presentation=" + std::to_string(both))))
          .at(0);
  EXPECT_EQ(first.all("initial_cpb_removal_delay").size(), 2u);
}

// Two ticks a frame: pictures are decoded one after another, and shown at the times that they name.
TEST(HeaderTrace, DelaysAndTimeCodesRun) {
  for (const char* const kind : {"1", "2"}) {
    // The first frame lies seven frames before one hour at 25 frames a second, so the time code
    // rolls over in hours, minutes and seconds within the clip.
    constexpr int kFrames = 20, kFirstFrame = 25 * 3600 - 7;
    const std::vector<TracedUnit> units = trace_units(
        encode_clip("motion 64x64 20", "--bitrate 200k" + kRegularGop +
                                           set("write_timestamps=" + std::string(kind) +
                                               " timestamp_offset=" + std::to_string(kFirstFrame))));
    ASSERT_EQ(units.size(), kFrames);
    std::vector<int64_t> frames;
    int64_t period_begin = 0;
    for (int i = 0; i < kFrames; ++i) {
      const TracedUnit& unit = units[i];
      // The delay of a picture that begins a period still counts from the previous one, so
      // period_begin moves only after it is used.
      const int64_t removal = period_begin + unit["cpb_removal_delay"];
      EXPECT_EQ(removal, 2 * i);
      if (unit.has("initial_cpb_removal_delay")) period_begin = removal;
      // Hours and minutes count as 0 where they are left out, while seconds must be there. The
      // first frame is number 89993, or 3599 seconds and 18 frames, and gives 25 * 3599 + 18 -
      // 89993 = 0.
      const int64_t seconds = (unit("hours_value") * 60 + unit("minutes_value")) * 60 + unit["seconds_value"];
      frames.push_back(25 * seconds + unit["n_frames"] - kFirstFrame);
      // The first picture's output delay is the constant head start that reordering needs; from
      // there each frame in display order is shown two ticks after the one before.
      EXPECT_EQ(removal + unit["dpb_output_delay"], units[0]["dpb_output_delay"] + 2 * frames.back());
    }
    // Otherwise one buffering period spans the clip, and the delays were never seen to restart.
    EXPECT_GT(period_begin, 0);
    EXPECT_FALSE(std::ranges::is_sorted(frames)) << "no B pictures";
    std::ranges::sort(frames);
    for (int i = 0; i < kFrames; ++i) EXPECT_EQ(frames[i], i);
  }
}

// The long-GOP camera formats have 17 bits for it, which their own buffers don't exceed.
TEST(HeaderTrace, InitialDelayOfALargeBufferIsWhole) {
  const std::string options = "--type " + std::to_string(H264OUT_TYPE_LONG_G_6);
  const auto first = [&](const std::string& more) {
    return trace_units(encode_clip("ramp 1280x720 1 420 50:1", options + more)).at(0);
  };
  // The element holds the length minus one, so 16 means 17 bits, with 131,071 as the largest
  // value. The 180,000 expected below fit only if the length grows with the buffer.
  EXPECT_EQ(first("")["initial_cpb_removal_delay_length_minus1"], 16);
  // Nine tenths of 20 Mbit arrive in two seconds.
  EXPECT_NEAR(first(set("bit_rate_buffer_size=2500000"))["initial_cpb_removal_delay"], 180000, 10);
}

// Points to start at are I pictures only, and each of them begins a buffering period.
TEST(HeaderTrace, ParameterSetsAreRepeatedAsAsked) {
  // The first number is for sequence and the second for picture parameter sets: 0 asks for them at
  // IDR pictures only, 1 at every intra picture, and 2, for picture parameter sets, at every
  // picture.
  for (const auto& [sps, pps] : {std::pair{0, 0}, {1, 1}, {0, 2}}) {
    const std::string options =
        "--bitrate 200k" + kRegularGop +
        set("write_seq_par_set=" + std::to_string(sps) + " write_pic_par_set=" + std::to_string(pps));
    SCOPED_TRACE(options);
    int other_intra = 0;
    for (const TracedUnit& unit : trace_units(encode_clip("motion 64x64 20", options))) {
      const bool idr = unit.count_of(kIdrSlice) > 0, intra = is_intra(unit);
      other_intra += intra && !idr;
      // The counts are compared with 0 or 1, so a set that is written twice in a unit fails like a
      // missing one.
      EXPECT_EQ(unit.count_of(kSps), idr || (intra && sps == 1));
      EXPECT_EQ(unit.count_of(kPps), idr || (intra && pps == 1) || pps == 2);
      // An intra picture that is not an IDR picture counts as a point to start at only where
      // picture parameter sets are asked for beyond IDR pictures, so with 0 it gets neither
      // message.
      EXPECT_EQ(unit.has("recovery_frame_cnt"), intra && !idr && pps > 0);
      EXPECT_EQ(unit.has("initial_cpb_removal_delay"), idr || (intra && pps > 0));
    }
    // Without such a picture, the cases above that tell intra from IDR would pass untested.
    EXPECT_GT(other_intra, 0);
  }
}

// Decoders believe the order counts of a frame's fields more than its pic_struct (Table D-1).
TEST(HeaderTrace, OrderCountsFollowTheFieldOrder) {
  for (const char* order : {"field_order=1", "video_pulldown_flag=1"}) {
    CodedClip coded;
    ASSERT_TRUE(
        closes_loop("torn 176x160 10 420 30000:1001",
                    "--qp 36 --structure 2" + kRegularGop + set("level_id=30 poc_flag=1") + set(order),
                    {{"pic_struct", 4}}, &coded));
    // pic_struct 3 and 5 begin with the top field, 4 and 6 with the bottom one. The bottom field's
    // order count must be one higher in the odd cases and equal in the even ones.
    for (const TracedUnit& unit : trace_units(coded.stream))
      EXPECT_EQ(unit["delta_pic_order_cnt_bottom"], unit["pic_struct"] % 2) << order;
  }
}

// A wider search waits for the parameter sets that announce it.
TEST(HeaderTrace, VectorsKeepWhatIsAnnounced) {
  EncoderSettings settings = quick_settings();
  settings.reordering_delay = 1;
  settings.idr_interval = 8;
  settings.vcsd_mode = settings.search_range = settings.out_of_pic_mvs = 0;
  RecordingStream recording;
  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &recording, 0, nullptr), H264OUT_OK);
  settings.search_range = 63;
  settings.me_subpel_mode = settings.out_of_pic_mvs = 1;
  for (int i = 0; i < 16; ++i) {
    // The update comes at picture 2, but the next IDR picture is picture 8, and only its parameter
    // sets may announce the wider range.
    if (i == 2) {
      ASSERT_EQ(h264OutVideoUpdateSettings(encoder.get(), &settings), H264OUT_OK);
    }
    ASSERT_EQ(SmallPicture(0, i).put(encoder.get()), H264OUT_OK);
  }
  ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  const std::string stream(recording.bytes.begin(), recording.bytes.end());
  const std::vector<TracedUnit> units = trace_units(stream);
  const auto pictures = h264out::test::parse_stream(stream);
  for (const int idr : {0, 8}) {
    const bool changed = idr != 0;
    EXPECT_EQ(units.at(idr)["log2_max_mv_length_horizontal"], changed ? 8 : 0);
    EXPECT_EQ(units.at(idr)["motion_vectors_over_pic_boundaries_flag"], changed);
    // While all vectors are zero, so are their predictors and differences, so one difference other
    // than zero proves movement.
    const auto moves = [](const auto& mb) { return mb.mvd[0][0][0] != 0; };
    // The last picture of each group is looked at: picture 7 was put after the update, yet must
    // not use the wider search, and picture 15 must.
    EXPECT_EQ(std::ranges::any_of(pictures.at(idr + 7).mbs, moves), changed);
  }
}

// The samples and what is said of them change at the same picture: also where the host asks for an IDR
// picture that it would not get otherwise, and where B pictures may come before an intra picture.
TEST(HeaderTrace, AnotherRangeBeginsWithAnIdrPicture) {
  SmallPicture black(0, 0);
  // 16 is black in the limited range and becomes 0 in the full one, so a sample's value tells
  // which range it was coded in.
  std::fill_n(black.samples.begin(), SmallPicture::kWidth * SmallPicture::kHeight, 16);
  struct Case {
    size_t limited_frames;
    uint32_t options;
    int32_t reordering_delay, leading_b_frames;
  };
  for (const Case& c : {Case{3, 0, 1, 0}, {3, H264OUT_FRAME_REQUEST_IDR, 1, 0}, {1, 0, 4, 1}, {7, 0, 4, 1}}) {
    SCOPED_TRACE(testing::Message() << c.limited_frames << " frames, B pictures " << c.leading_b_frames);
    EncoderSettings settings = quick_settings();
    settings.reordering_delay = c.reordering_delay;
    settings.leading_b_frames = c.leading_b_frames;
    settings.min_idr_interval = 10;
    WatchedSession session(settings);
    settings.convert_pixel_range = H264OUT_RANGE_LIMITED_TO_FULL;
    for (size_t i = 0; i < 10; ++i) {
      // The update goes before the picture, so that picture limited_frames, counted from 0, is the
      // first in the full range.
      if (i == c.limited_frames) session.update(settings);
      session.put(black, nullptr, i == c.limited_frames ? c.options : 0);
    }
    session.done();
    const auto units = trace_units({session.stream.bytes.begin(), session.stream.bytes.end()});
    const auto is_full = [](const TracedUnit& unit) { return unit("video_full_range_flag") == 1; };
    // The position in coding order equals the one in display order, since no picture may be
    // reordered across the IDR picture.
    EXPECT_EQ(std::ranges::find_if(units, is_full) - units.begin(), c.limited_frames);
    const std::vector<uint8_t> shown = session.reconstructions();
    for (size_t i = 0; i < 10; ++i)
      EXPECT_NEAR(shown[i * SmallPicture::kSize], i < c.limited_frames ? 16 : 0, 2) << i;
  }
}

TEST(HeaderTrace, ShowsTheOtherMessages) {
  const TracedUnit packed =
      trace_units(encode_clip("motion 64x64 2", set("frame_packing_arrangement_mode=4 write_single_sei=1 "
                                                    "stream_creation_product_info=1 write_settings_info=0")))
          .at(0);
  // A buffering period, picture timing, unregistered user data and the frame packing arrangement,
  // in this order.
  EXPECT_EQ(packed.all("last_payload_type_byte"), (std::vector<int64_t>{0, 1, 5, 45}));
  EXPECT_EQ(packed.count_of(kSei), 4);
  // The decoder only shows the bytes of frame packing: id 0, not cancelled, type 3, left view first.
  EXPECT_EQ(packed.all("payload_byte"), (std::vector<int64_t>{0x81, 0x81, 0, 0, 0, 0x01, 0x20}));

  const TracedUnit disc =
      trace_units(
          encode_clip("motion 720x576 2", "--performance 0 --type " + std::to_string(H264OUT_TYPE_HD_DVD)))
          .at(0);
  EXPECT_EQ(disc["pan_scan_rect_id"], 0x44564432);
}

// Each frame brings a registered and an unregistered item; the first also one for its IDR picture.
TEST(HeaderTrace, UserDataComesBackIntact) {
  using Bytes = std::vector<uint8_t>;
  // 16 bytes are the UUID alone. Payload sizes are written in steps of 255, so 255 and 510 are
  // cases whose last step is 0. Runs of zeros need emulation prevention bytes, which must vanish
  // again in reading.
  const Bytes kItems[] = {Bytes(16, 0), Bytes(255, 0xFF), Bytes(510, 0), Bytes(65536, 0), Bytes(65536, 0xFF)};
  // The registered item has 0, 0, 1 and 0, 0, 3 inside, which may not stand in the stream
  // unescaped.
  const Bytes kRegistered = {0xB5, 0, 0, 0, 0, 1, 0, 0, 3}, kForIdr(20, 3);
  const auto item = [](uint32_t type, const Bytes& data, HostUserDataItem* next) {
    return HostUserDataItem{type, static_cast<uint32_t>(data.size()), data.data(), 0, next, 0};
  };
  EncoderSettings settings = quick_settings();
  settings.reordering_delay = 1;
  // A message of the encoder's own would mix with the bytes that are collected below.
  settings.stream_creation_product_info = 0;
  RecordingStream stream;
  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  const SmallPicture picture(0, 0);
  for (const Bytes& data : kItems) {
    HostUserDataItem registered = item(H264OUT_USER_DATA_REGISTERED, kRegistered, nullptr);
    // The chain runs from the own item to the registered one, while the stream is expected to hold
    // the registered one first.
    HostUserDataItem own = item(H264OUT_USER_DATA_UNREGISTERED, data, &registered);
    HostUserDataItem for_idr = item(H264OUT_USER_DATA_UNREGISTERED, kForIdr, nullptr);
    const bool first = &data == kItems;
    // The array starts with the IDR item, and !first skips it for the later pictures, which don't
    // set its flag.
    void* records[] = {&for_idr, &own};
    ASSERT_EQ(h264OutVideoPutFrame(encoder.get(), picture.samples.data(), 0, picture.kWidth, picture.kHeight,
                                   H264OUT_FOURCC_I420,
                                   H264OUT_FRAME_USER_DATA | (first ? H264OUT_FRAME_IDR_USER_DATA : 0),
                                   records + !first),
              H264OUT_OK);
  }
  ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  const std::vector<TracedUnit> units = trace_units({stream.bytes.begin(), stream.bytes.end()});
  ASSERT_EQ(units.size(), std::size(kItems));
  for (size_t i = 0; i < units.size(); ++i) {
    Bytes expected = i == 0 ? kForIdr : Bytes{}, found;
    for (const Bytes* part : {&kRegistered, &kItems[i]})
      expected.insert(expected.end(), part->begin(), part->end());
    for (const auto& [name, value] : units[i].elements)
      if (name.starts_with("itu_t_t35") || name.starts_with("uuid") ||
          name.starts_with("user_data_payload_byte"))
        found.push_back(static_cast<uint8_t>(value));
    EXPECT_TRUE(found == expected) << "frame " << i << ": " << found.size() << " bytes for "
                                   << expected.size();
  }
}

// The size must not depend on how much there is to code.
TEST(StreamSizes, CameraFormatsHaveOneSize) {
  const std::pair<int, std::string> kFormats[] = {{H264OUT_TYPE_P2_INTRA_50, " 1440x1080 1"},
                                                  {H264OUT_TYPE_P2_INTRA_100, " 1920x1080 1"}};
  for (const auto& [type, frames] : kFormats) {
    std::vector<size_t> sizes;
    for (const char* clip : {"noise", "fade"}) {
      const std::string stream = encode_clip(clip + frames, "--performance 0 --type " + std::to_string(type));
      // The explicit length keeps the zeros in the string. 0x68 is the header of a unit of type 8,
      // a picture parameter set, after a start code of four bytes.
      EXPECT_EQ(stream.substr(256, 5), std::string("\0\0\0\1\x68", 5))
          << "the place of the picture parameter set";
      sizes.push_back(stream.size());
    }
    EXPECT_EQ(sizes[0], sizes[1]) << type;
  }
}

// Only CABAC slices may end with cabac_zero_words (clause 7.3.2.10).
TEST(StreamSizes, CavlcUnitsAreAlignedWithZeros) {
  const std::string stream =
      encode_clip("fade 2048x1080 3 422p10", "--type " + std::to_string(H264OUT_TYPE_AVC_INTRA_2K));
  size_t end = 0;
  for (const TracedUnit& unit : trace_units(stream)) {
    end += unit.size;
    EXPECT_EQ(unit.size % 4, 0u);
    // A cabac_zero_word is 0, 0 and then the 3 that escapes it.
    EXPECT_NE(stream.substr(end - 3, 3), std::string("\0\0\3", 3));
  }
}

TEST(StreamSizes, ConstantRateIsFilledUp) {
  const std::vector<TracedUnit> units = trace_units(
      encode_clip("fade 32x32 12", "--bitrate 500k" + set("bit_rate_mode=0 bit_rate_buffer_size=12500")));
  // 500,000 bits a second are 2500 bytes for each of 25 frames, far more than a fade of 32x32
  // needs, so the rest must be filler.
  EXPECT_GT(units.back().count_of(kFiller), 0);
  EXPECT_NEAR(units.back().size, 500e3 / 8 / 25, 8);
}

// The same large levels in every block: more bins than so few bytes may hold (clause 7.4.2.10).
TEST(StreamSizes, CabacZeroWordsKeepTheLimitOfBins) {
  EncoderSettings settings = quick_settings();
  settings.entropy_coding_mode = 1;
  settings.quant_pI = 10;
  SmallPicture picture(0, 0);
  // Adding the row shifts the pattern by one sample from line to line, which makes a checkerboard
  // of 128 - 16 and 128 + 16 instead of stripes.
  for (int i = 0; i < picture.kWidth * picture.kHeight; ++i)
    picture.samples[i] = (i + i / picture.kWidth) % 2 ? 112 : 144;
  RecordingStream recording;
  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &recording, 0, nullptr), H264OUT_OK);
  ASSERT_EQ(picture.put(encoder.get()), H264OUT_OK);
  ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
  const std::string stream(recording.bytes.begin(), recording.bytes.end());
  EXPECT_TRUE(stream.ends_with(std::string("\0\0\3\0\0\3", 6)));
  EXPECT_EQ(trace_units(stream).size(), 1u);
}

}  // namespace

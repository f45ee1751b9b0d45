/*
 * Tests the conversion between the host's EncoderSettings and the encoder's own InternalSettings
 * in both directions, with the frame rate and class code helpers beside it. host_record supplies a
 * well-filled record, so that a value lost on the way shows. The last test sends damaged records
 * through to_internal_settings, clamp_settings and derive_coding_params in that order, and what
 * the clamp accepts must give parameters fit for coding.
 */
#include "settings/convert.h"

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <random>
#include <string_view>

#include "settings/clamp.h"
#include "settings/coding_params.h"

namespace h264out {
namespace {

// Puts 1 into every int32_t that stands alone, then gives chosen fields values of their own.
// Arrays and doubles stay zero unless set below.
EncoderSettings host_record() {
  EncoderSettings host{};
  const auto put_one = [&](std::string_view type, int count, size_t offset) {
    const int32_t one = 1;
    // The field list hands over the type as text, so this compares spellings; a double must not
    // receive the four bytes of an integer.
    if (type == "int32_t" && count == 1)
      std::memcpy(reinterpret_cast<char*>(&host) + offset, &one, sizeof one);
  };
#define FIELD(name, type, count, offset) put_one(#type, count, offset);
  H264OUT_ENCODER_SETTINGS_FIELDS(FIELD)
#undef FIELD
  host.profile_id = H264OUT_PROFILE_HIGH_422;
  host.level_id = H264OUT_LEVEL_AUTO;
  host.interlace_mode = H264OUT_MBAFF;
  host.width = 1280;
  host.height = 720;
  host.frame_rate = 50;
  host.time_scale = 50;
  host.num_units_in_tick = 1;
  host.reordering_delay = 3;
  host.bit_rate_mode = H264OUT_RATE_CBR;
  host.bit_rate_buffer_size = 1'000'000;
  host.vbv_buffer_units = H264OUT_BUFFER_PERCENT;
  host.vbv_buffer_fullness = 90;
  host.vbv_buffer_fullness_trg = 5;
  host.hrd_maintain = 1;
  host.vui_presentation = H264OUT_VUI_VCL_HRD;
  host.chroma_format = H264OUT_CHROMA_422;
  host.max_l0_active = 3;
  host.pic_init_qp = 20;
  host.rd_optimization = 1;
  host.fast_rd_optimization = 2;
  host.inter_search_shape = 1;
  host.use_deblocking_filter = 1;
  host.field_order = 1;
  host.timestamp_offset = 7;
  host.video_pulldown_flag = 5;
  host.use_scaling_matrix = 1;
  host.scaling_list_present[6] = 1;
  std::memset(host.inter_cb_4x4_scaling_list, 21, 16);
  std::memset(host.inter_y_8x8_scaling_list, 22, 64);
  return host;
}

TEST(Convert, TranslatesWhatTheEncoderKeepsOtherwise) {
  const InternalSettings own = to_internal_settings(host_record());
  EXPECT_EQ(own.Profile, 122);
  EXPECT_EQ(own.TransformType, 1);
  EXPECT_EQ(own.ChromaFormat, 2);
  // A reordering delay of 3 frames means 2 B frames; likewise 3 active references become
  // MaxL0Active 2 below.
  EXPECT_EQ(own.BFramesCount, 2);
  EXPECT_EQ(own.RCMode, kConstantRate);
  // The size grows by 8, from bytes to bits. The percentages are counted from the other end: 100 -
  // 90 is 10, and 100 - 5 is 95.
  EXPECT_EQ(own.CpbSize, 8'000'000);
  EXPECT_EQ(own.CpbFullness, 10);
  EXPECT_EQ(own.CpbFullnessTarget, 95);
  EXPECT_EQ(own.UseVclHRD, 1);
  EXPECT_EQ(own.UseNalHRD, 0);
  EXPECT_EQ(own.MaxL0Active, 2);
  EXPECT_EQ(own.PicInitQpMinus26, -6);
  EXPECT_EQ(own.RDOMode, 2);
  EXPECT_EQ(own.SubBlockMode, 2);
  EXPECT_EQ(own.DeblockMode, 0);
  EXPECT_EQ(own.TopFieldFirst, 0);
  // The offset of 7 frames doubles to 14 fields. With pulldown the same 7 frames take 6 and 4
  // fields by turns, so 4 * 6 + 3 * 4 is 36.
  EXPECT_EQ(own.PicNumOffset, 14);
  EXPECT_EQ(own.PulldownFieldOffset, 36) << "7 frames of 4 and 6 fields";
  EXPECT_EQ(own.ScalingList4x4[4][15], 21);
  EXPECT_EQ(own.ScalingList8x8[1][63], 22);
}

TEST(Convert, WayBackGivesTheHostsRecord) {
  EncoderSettings host = host_record();
  host.convert_pixel_range = H264OUT_RANGE_LIMITED_TO_FULL;
  const InternalSettings own = to_internal_settings(host);
  const EncoderSettings back = to_encoder_settings(own, {host.width, host.height});
  for (int32_t EncoderSettings::*field :
       {&EncoderSettings::bit_depth_luma, &EncoderSettings::bit_depth_chroma,
        &EncoderSettings::aux_format_idc, &EncoderSettings::bit_depth_aux, &EncoderSettings::alpha_incr_flag,
        &EncoderSettings::alpha_opaque_value, &EncoderSettings::alpha_transparent_value,
        &EncoderSettings::calc_quality, &EncoderSettings::smooth_factor, &EncoderSettings::slice_mode}) {
    host.*field = 0;  // has no way back
  }
  // Compares the records byte by byte, so a new int32_t field fails here until it is converted
  // both ways or listed above.
  EXPECT_EQ(std::memcmp(&back, &host, sizeof host), 0);
}

// An update converts settings back before they are brought into range.
TEST(Convert, WayBackKeepsExtremesApart) {
  // 100 - INT32_MIN, INT32_MAX + 1 and INT32_MAX + 26 lie beyond int32_t. The conversion must stop
  // at INT32_MAX, because a wrapped result could pass for an ordinary value.
  InternalSettings own;
  own.CpbFullnessUnits = H264OUT_BUFFER_PERCENT;
  own.CpbFullness = own.CpbFullnessTarget = INT32_MIN;
  own.BFramesCount = own.PicInitQpMinus26 = INT32_MAX;
  const EncoderSettings host = to_encoder_settings(own, {});
  for (const int32_t value :
       {host.vbv_buffer_fullness, host.vbv_buffer_fullness_trg, host.reordering_delay, host.pic_init_qp})
    EXPECT_EQ(value, INT32_MAX);
}

TEST(Convert, FrameRateAndTimingAgree) {
  struct Case {
    double rate;
    int32_t scale, units;
    double exact;
    int32_t new_scale, new_units;
    int32_t type = H264OUT_TYPE_HIGH;
  };
  // A rate close to an NTSC one becomes exact, as 29.97 does. Missing timing is derived from
  // 27,000,000: times 1,001 / 60,000 that is 450,450 units, while 2.5 uses a quarter of the scale.
  // A missing rate comes from the timing, 50 / 2, or becomes 25 if that is missing too. For 1e-12
  // the units stop at INT32_MAX.
  const Case cases[] = {
      {29.97, 30'000, 1'001, 30'000.0 / 1'001, 30'000, 1'001},
      {59.94, 0, 0, 60'000.0 / 1'001, 27'000'000, 450'450},
      {2.5, 0, 0, 2.5, 6'750'000, 2'700'000},
      {0, 0, 0, 25, 25, 1},
      {0, 50, 2, 25, 50, 2},
      {25, 0, 1, 25, 27'000'000, 1'080'000},
      {12, 25, 1, 12'000.0 / 1'001, 12'000, 1'001, H264OUT_TYPE_1SEG},
      {1e-12, 25, 1, 1e-12, 1, INT32_MAX},
  };
  for (const Case& c : cases) {
    EncoderSettings host{};
    host.video_type = c.type;
    host.frame_rate = c.rate;
    host.time_scale = c.scale;
    host.num_units_in_tick = c.units;
    normalise_frame_rate(host);
    const double rate = host.frame_rate;
    EXPECT_DOUBLE_EQ(rate, c.exact);
    EXPECT_EQ(int32_t{host.time_scale}, c.new_scale) << c.rate;
    EXPECT_EQ(int32_t{host.num_units_in_tick}, c.new_units) << c.rate;
  }
}

TEST(Convert, ClassCodesOfCameraFormats) {
  const auto code = [](int32_t type, double rate, int32_t width, int32_t height, int32_t structure,
                       int32_t chroma) {
    EncoderSettings host{};
    host.video_type = type;
    host.frame_rate = rate;
    host.width = width;
    host.height = height;
    host.interlace_mode = structure;
    host.chroma_format = chroma;
    return format_class_code(host);
  };
  // One type has several codes, depending on size, rate and structure; the plain High type in the
  // last line has none and gives 0.
  EXPECT_EQ(code(H264OUT_TYPE_P2_INTRA_100, 29.97, 1920, 1080, H264OUT_PROGRESSIVE, 3), 35);
  EXPECT_EQ(code(H264OUT_TYPE_P2_INTRA_100, 50, 1280, 720, H264OUT_PROGRESSIVE, 3), 41);
  EXPECT_EQ(code(H264OUT_TYPE_P2_INTRA_200, 25, 1920, 1080, H264OUT_MBAFF, 3), 66);
  EXPECT_EQ(code(H264OUT_TYPE_LONG_G_50, 59.94, 1920, 1080, H264OUT_PROGRESSIVE, 3), 133);
  EXPECT_EQ(code(H264OUT_TYPE_LONG_G_6, 25, 1920, 1080, H264OUT_INTERLACED, 2), 162);
  EXPECT_EQ(code(H264OUT_TYPE_AVC_INTRA_4K, 50, 3840, 2160, H264OUT_PROGRESSIVE, 3), 151);
  EXPECT_EQ(code(H264OUT_TYPE_HIGH, 25, 1920, 1080, H264OUT_PROGRESSIVE, 2), 0);
}

// Records that nobody checked reach the conversion when settings are updated or parameter sets asked for.
TEST(Convert, AnyRecordIsRefusedOrCodable) {
  std::mt19937 random(1);
  const int32_t extremes[] = {0, 1, -1, 2, 16, 100, INT32_MAX, INT32_MIN};
  const double rates[] = {0, -1, 25, 1e-300, 1e300, std::numeric_limits<double>::quiet_NaN(), INFINITY};
  int codable = 0;
  for (int round = 0; round < 20'000; ++round) {
    EncoderSettings host = host_record();
    const uint32_t changes = random() % 40;
    for (uint32_t i = 0; i < changes; ++i) {
      const int32_t value = random() % 4 == 0 ? static_cast<int32_t>(random()) : extremes[random() % 8];
      // Overwrites one aligned word anywhere in the record, which may be half of a double.
      std::memcpy(reinterpret_cast<char*>(&host) + random() % (sizeof host / 4) * 4, &value, 4);
    }
    host.video_type = static_cast<int32_t>(random() % 107);
    if (random() % 4 == 0) host.frame_rate = rates[random() % 7];
    if (random() % 4 == 0) host.time_scale = extremes[random() % 8];

    InternalSettings own = to_internal_settings(host);
    const FrameInfo frame = {host.width, host.height};
    if (!clamp_settings(own, frame)) continue;
    ++codable;
    const auto params = derive_coding_params(own, frame, {}, std::pmr::get_default_resource());
    const VuiParams& vui = params->seq.vui;
    ASSERT_GE(params->seq.bit_depth_luma_minus8, 0);
    ASSERT_GT(vui.num_units_in_tick, 0u);
    ASSERT_GT(vui.time_scale, 0u);
    ASSERT_LE(vui.max_num_reorder_frames, vui.max_dec_frame_buffering);
    // host_record turns scaling matrices on but leaves the lists it does not fill at zero; those
    // zeros must not reach the parameter sets.
    for (const auto& list : params->pic_params[0].scaling.list4x4) ASSERT_EQ(std::ranges::count(list, 0), 0);
  }
  // Keeps the test from passing by refusing nearly everything.
  EXPECT_GT(codable, 2'000);
}

}  // namespace
}  // namespace h264out

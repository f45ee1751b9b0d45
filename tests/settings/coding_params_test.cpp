/*
 * Checks what is derived from settled settings: picture geometry, sequence and picture parameter
 * sets, VUI timing and buffer data, scaling lists and the lambda table. The usual path is
 * derive(), which edits defaults, clamps them for a frame and returns shared, constant
 * CodingParams; the HRD test skips clamping and calls derive_sequence_params itself. The last
 * tests cover changes during encoding, where with_tools builds a new object beside the old one and
 * take_update copies just part of the settings.
 */
#include "settings/coding_params.h"

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <cmath>
#include <functional>
#include <memory>
#include <utility>

#include "settings/clamp.h"
#include "settings/sequence_params.h"

namespace h264out {
namespace {

using Params = std::shared_ptr<const CodingParams>;

// Clamping has to come first, as the derivation is given settings that already fit the frame and
// level. Results are constant, so a test that needs a variant derives another object.
Params derive(const std::function<void(InternalSettings&)>& edit, const FrameInfo& frame = {1920, 1080}) {
  InternalSettings settings;
  edit(settings);
  EXPECT_TRUE(clamp_settings(settings, frame));
  return derive_coding_params(settings, frame, {}, std::pmr::get_default_resource());
}

TEST(CodingParams, GeometryOfFramesAndFields) {
  const Params frames = derive([](auto&) {});
  // 1080 lines round up to 68 macroblock rows, 1088 lines. The stride adds 64 to the width of
  // 1920, and the allocation adds 64 lines to the height; chroma has half the stride.
  EXPECT_EQ(frames->luma.aligned_height, 1088);
  EXPECT_EQ(frames->luma.stride, 1984);
  EXPECT_EQ(frames->luma.alloc_size, (64 + 1088) * 1984);
  EXPECT_EQ(frames->chroma.stride, 992);
  EXPECT_EQ(frames->mb_map.width * frames->mb_map.height, 120 * 68);
  // Cropping removes 8 padded lines in units of 2 for 4:2:0 frames, hence 4. With field coding the
  // unit is 4 lines, hence 2, and for 4:2:2 frames it is 1, hence 8.
  EXPECT_EQ(frames->seq.frame_crop_bottom_offset, 4);
  EXPECT_EQ(frames->seq.pic_height_in_map_units_minus1, 67);

  const Params fields = derive([](auto& s) { s.InterlaceMode = kFieldCoding; });
  // Field coding doubles the extra lines from 64 to 128. Map units then cover two macroblock rows,
  // so 68 rows become 34 units, written as 33.
  EXPECT_EQ(fields->luma.alloc_size, (128 + 1088) * 1984);
  EXPECT_EQ(fields->seq.frame_crop_bottom_offset, 2);
  EXPECT_EQ(fields->seq.pic_height_in_map_units_minus1, 33);

  const Params wide_chroma =
      derive([](auto& s) { s.Profile = kProfileHigh422, s.ChromaFormat = kChroma422; });
  EXPECT_EQ(wide_chroma->chroma.margin, 32) << "as many lines as luma";
  EXPECT_EQ(wide_chroma->seq.frame_crop_bottom_offset, 8);
  // In 4:2:2 a macroblock has 256 luma samples and two chroma blocks of 128, so 4096 bits at 8
  // bits a sample.
  EXPECT_EQ(raw_mb_bits(wide_chroma->seq), 8 * (256 + 2 * 128));
}

TEST(CodingParams, Level1bIsWrittenByProfile) {
  const FrameInfo qcif = {176, 144};
  const auto level_1b = [&](int32_t profile) {
    // The value 16 stands for level 1b in the settings. Ten frames a second of 99 macroblocks make
    // 990, under the level's limit of 1485; 25 would exceed it.
    return derive([=](auto& s) { s.Level = 16, s.Profile = profile, s.TimeScale = 10, s.NumUnitsInTick = 1; },
                  qcif);
  };
  // Main profile shares level_idc 11 with level 1.1 and tells 1b apart by constraint_set3_flag,
  // whereas High profile has a level_idc of its own, 9.
  EXPECT_EQ(level_1b(77)->seq.level_idc, 11);
  EXPECT_TRUE(level_1b(77)->seq.constraint_set3_flag);
  EXPECT_EQ(level_1b(100)->seq.level_idc, 9);
  EXPECT_FALSE(level_1b(100)->seq.constraint_set3_flag);
  EXPECT_EQ(level_1b(77)->level_row->MaxBR, 128);
}

TEST(CodingParams, SampleAspectRatio) {
  struct Case {
    // A pair of -1 leaves that ratio unset. With a picture ratio of 16:9, 1440x1080 gives (16 x
    // 1080) : (9 x 1440) = 4:3, which is index 14 of the standard's table.
    int32_t par[2], sar[2];
    int32_t extended;
    FrameInfo frame;
    int32_t idc, width, height;
  };
  // Ratios are reduced before the table lookup, so 80:66 finds 40:33 at index 5, while 41:33 is
  // not listed and is written out with index 255. ExtendedSar forces 255 even for a listed ratio.
  // A sample ratio of 0:1 gives 0:0, although a picture ratio is set as well.
  const Case cases[] = {
      {{16, 9}, {-1, -1}, 0, {1440, 1080}, 14, 4, 3},     {{16, 9}, {-1, -1}, 0, {1920, 1080}, 1, 1, 1},
      {{16, 9}, {-1, -1}, 1, {1440, 1080}, 255, 4, 3},    {{-1, -1}, {40, 33}, 0, {1920, 1080}, 5, 40, 33},
      {{-1, -1}, {41, 33}, 0, {1920, 1080}, 255, 41, 33}, {{-1, -1}, {80, 66}, 0, {1920, 1080}, 5, 40, 33},
      {{5, 1}, {0, 1}, 0, {1920, 1080}, 255, 0, 0},
  };
  for (const Case& c : cases) {
    const Params params = derive(
        [&](auto& s) {
          s.PAR_Width = c.par[0], s.PAR_Height = c.par[1], s.SAR_Width = c.sar[0], s.SAR_Height = c.sar[1];
          s.ExtendedSar = c.extended;
        },
        c.frame);
    const VuiParams& vui = params->seq.vui;
    EXPECT_EQ(vui.aspect_ratio_idc, c.idc);
    EXPECT_EQ(vui.sar_width, c.width);
    EXPECT_EQ(vui.sar_height, c.height);
  }
}

TEST(CodingParams, TimingIsOfFieldsAndReduced) {
  const auto timing = [](int32_t scale, int32_t units, int32_t type) {
    const Params params =
        derive([=](auto& s) { s.TimeScale = scale, s.NumUnitsInTick = units, s.VideoType = type; });
    return std::pair(params->seq.vui.time_scale, params->seq.vui.num_units_in_tick);
  };
  // The time scale doubles because the VUI tick counts fields. For 27,000,000 / 1,080,000 = 25
  // frames, the result reduces to 50 / 1; type 16 keeps 48000 / 2002 although both terms are even.
  EXPECT_EQ(timing(30000, 1001, 5), std::pair(60000u, 1001u));
  EXPECT_EQ(timing(27'000'000, 1'080'000, 5), std::pair(50u, 1u));
  EXPECT_EQ(timing(24000, 2002, 16), std::pair(48000u, 2002u)) << "1seg keeps its terms";
}

// Its delays count frame periods.
TEST(CodingParams, FieldTimingNeedsPicturesThatLastWholeFrames) {
  const auto acts = [](PictureCoding coding, int32_t pulldown) {
    return derive([=](auto& s) { s.FieldTiming = 1, s.InterlaceMode = coding, s.PulldownMode = pulldown; })
        ->seq.vui.field_timing;
  };
  // Pull-down modes 1, 2 and 6 switch field timing off for both frame and MBAFF coding; the other
  // modes up to 8 keep it.
  for (const PictureCoding coding : {kFrameCoding, kMbaffCoding})
    for (int32_t pulldown = 0; pulldown <= 8; ++pulldown)
      EXPECT_EQ(acts(coding, pulldown), pulldown != 1 && pulldown != 2 && pulldown != 6) << pulldown;
  EXPECT_FALSE(acts(kFieldCoding, 0));
}

TEST(CodingParams, HrdParametersHoldTheRates) {
  const auto hrd = [](int32_t type, int32_t scale) {
    // The settings are not clamped here, so the rates reach the derivation exactly as given, with
    // level 40 passed by hand.
    InternalSettings settings;
    settings.VideoType = type;
    settings.HssRate = 10'000'000;
    settings.CpbSize = 8'000'000;
    settings.BitRateScale = scale;
    settings.RCMode = kConstantRate;
    return derive_sequence_params(settings, {}, frame_geometry(settings, {}), 40).vui;
  };
  const VuiParams derived = hrd(5, 0);
  EXPECT_TRUE(derived.nal_hrd_parameters_present_flag);
  EXPECT_FALSE(derived.vcl_hrd_parameters_present_flag);
  // A rate is stored as value << (6 + scale). With scale 2 that is 10,000,000 / 256, cut to
  // 39,062, so the stored rate falls slightly short; with scale 1 it is 78,125 x 128, which is
  // exact.
  EXPECT_EQ(derived.nal_hrd.bit_rate_scale, 2);
  EXPECT_EQ(derived.nal_hrd.bit_rate_value, 39'062);
  EXPECT_EQ(derived.nal_hrd.cpb_size(), 8'000'000);
  EXPECT_EQ(hrd(5, 1).nal_hrd.bit_rate(), 10'000'000) << "exact with the scale that the host's check chose";
  EXPECT_EQ(hrd(80, 0).nal_hrd.cpb_removal_delay_length_minus1, 23);
  for (const int32_t type : {5, 80}) {
    // A copy, so clearing the flag below affects this comparison alone. Apart from that flag, both
    // sets of HRD parameters must be equal, even where the VCL set is not announced as present.
    VuiParams vui = hrd(type, 0);
    EXPECT_TRUE(vui.nal_hrd.cbr_flag);
    vui.nal_hrd.cbr_flag = false;  // the VCL NAL units alone have no constant rate
    EXPECT_EQ(vui.vcl_hrd, vui.nal_hrd);
  }
}

// Clause E.2.1: decoders need no more frames than they are told to keep.
TEST(CodingParams, ReorderingFitsTheBuffer) {
  for (int32_t pyramid : {0, 1}) {
    const Params params = derive([=](auto& s) {
      s.BFramesCount = 3, s.BFramesReference = 1, s.PyramidCoding = pyramid, s.Level = 40, s.NumRefFrames = 3;
    });
    const VuiParams& vui = params->seq.vui;
    EXPECT_TRUE(vui.bitstream_restriction_flag);
    // With the middle of three B pictures as a reference, both the following anchor and that
    // middle picture are decoded before the first B picture but shown after it, so two frames are
    // reordered.
    EXPECT_GE(vui.max_num_reorder_frames, 2);
    EXPECT_LE(vui.max_num_reorder_frames, vui.max_dec_frame_buffering);
  }
}

// A decoder holds references and the pictures that wait for their output time, or only references if there
// are no such times.
TEST(CodingParams, AnnounceTheFramesThatADecoderHolds) {
  const struct {
    const char* what;
    // The last member, extra, is the number of frames expected beyond the six references.
    int32_t b_frames, reference, pyramid, interlace, pulldown, rate_mode, extra;
  } rows[] = {
      {"no B pictures", 0, 0, 0, 0, 0, kVariableRate, 0},
      {"plain B pictures", 3, 0, 0, 0, 0, kVariableRate, 0},
      {"plain B pictures with pull-down", 2, 0, 0, 0, 1, kVariableRate, 1},
      {"a referenced B picture", 3, 1, 0, 0, 0, kConstantRate, 1},
      {"a referenced B picture, fields", 3, 1, 0, 1, 0, kVariableRate, 1},
      {"pyramid of 4", 4, 1, 1, 0, 0, kVariableRate, 2},
      {"pyramid of 7", 7, 1, 1, 0, 0, kVariableRate, 2},
      {"pyramid of 7 without output times", 7, 1, 1, 0, 0, kConstantQp, 0},
  };
  // The announced size must also fit the level: a pyramid of 7 holds 6 + 2 = 8 frames, 8 x 1620 =
  // 12,960 macroblocks. Constant QP brings no output times, so the same pyramid then adds nothing.
  for (const auto& row : rows) {
    const Params params = derive(
        [&](auto& s) {
          s.BFramesCount = row.b_frames, s.BFramesReference = row.reference, s.PyramidCoding = row.pyramid;
          s.InterlaceMode = row.interlace, s.PulldownMode = row.pulldown, s.RCMode = row.rate_mode;
          s.NumRefFrames = 6;
        },
        {720, 576});
    EXPECT_EQ(params->seq.max_num_ref_frames, 6) << row.what;
    EXPECT_EQ(params->seq.vui.max_dec_frame_buffering, 6 + row.extra) << row.what;
    const int32_t mbs = params->mb_map.area;
    EXPECT_LE((6 + row.extra) * mbs, params->level_row->MaxDpbMbs) << row.what;
  }
}

TEST(CodingParams, ScalingListsAreCompleteAsDecodersHaveThem) {
  const auto lists = [](InternalSettings& s) {
    s.Profile = kProfileHigh, s.TransformType = kBothTransforms, s.UseScalingMatrix = 1;
    // The flags cover six 4x4 lists, three intra then three inter, and two 8x8 lists. Lists 0, 4
    // and 6 are given here; the zeros put into 4 and 6 make them fall back to the defaults.
    s.ScalingListPresent = {1, 0, 0, 0, 1, 0, 1, 0};
    s.ScalingList4x4[0].fill(20);
    s.ScalingList4x4[4].fill(30);
    s.ScalingList4x4[4][0] = 0;
    s.ScalingList8x8[0].fill(40);
    s.ScalingList8x8[0][5] = 0;
  };
  const Params in_sps = derive(lists);
  const ScalingMatrix& matrix = in_sps->seq.scaling;
  EXPECT_TRUE(matrix.present);
  EXPECT_EQ(matrix.list4x4[2][7], 20) << "absent chroma lists repeat the luma list";
  // List 3 is absent and takes the default inter list, list 4 asks for that default, and list 5
  // repeats list 4, so lists 3 and 5 agree.
  EXPECT_EQ(matrix.list4x4[3], matrix.list4x4[5]);
  EXPECT_EQ(matrix.list4x4[3][1], 14) << "default inter list by rows";
  // These positions tell row order from zigzag order: by rows, index 2 is 20 and index 4 is 14,
  // while in zigzag order they would be the other way round.
  EXPECT_EQ(matrix.list4x4[3][4], 14);
  EXPECT_EQ(matrix.list4x4[3][2], 20);
  EXPECT_TRUE(matrix.use_default[4]) << "a first weight of 0 asks for the default";
  EXPECT_TRUE(matrix.use_default[6]) << "no weight may be 0";
  EXPECT_EQ(matrix.list8x8[0][0], 6);
  // The picture parameter set does not transmit the lists again, yet still carries their values.
  EXPECT_FALSE(in_sps->pic_params[0].scaling.present);
  EXPECT_EQ(in_sps->pic_params[0].scaling.list4x4, matrix.list4x4);

  const Params in_pps = derive([&](auto& s) {
    lists(s);
    s.VideoType = H264OUT_TYPE_LONG_G_12;
  });
  // An ASSERT, since the lines below index the fourth set and must not run if it is absent. For
  // this format the lists move from the sequence set to the picture sets.
  ASSERT_EQ(in_pps->pic_params.size(), 4u);
  EXPECT_EQ(in_pps->pic_params[3].pic_parameter_set_id, 3);
  EXPECT_TRUE(in_pps->pic_params[3].scaling.present);
  EXPECT_EQ(in_pps->pic_params[3].scaling.list4x4, matrix.list4x4);
  EXPECT_FALSE(in_pps->seq.scaling.present);
}

TEST(CodingParams, DefaultReferenceCounts) {
  const auto counts = [](const std::function<void(InternalSettings&)>& edit) {
    const Params params = derive([&](auto& s) {
      s.NumRefFrames = 4, s.InterlaceMode = kFieldCoding;
      edit(s);
    });
    const PicParams& pps = params->pic_params[0];
    return std::pair(pps.num_ref_idx_l0_default_active_minus1, pps.num_ref_idx_l1_default_active_minus1);
  };
  // Four reference frames are eight fields, stored as 7. A limit on list 0 leaves list 1 alone,
  // and without B pictures list 1 drops to 0, which stands for one entry.
  EXPECT_EQ(counts([](auto&) {}), std::pair(7, 7));
  EXPECT_EQ(counts([](auto& s) { s.MaxL0Active = 3; }), std::pair(3, 7));
  EXPECT_EQ(counts([](auto& s) { s.BFramesCount = 0; }), std::pair(7, 0));
}

TEST(CodingParams, LambdaDoublesEveryThreeSteps) {
  for (int qp = 0; qp < 52; ++qp) {
    // The factor stays at 100 up to QP 12 and is rounded before scaling, and the product is cut to
    // an integer: QP 12 gives 10.88, so 10, and QP 15 gives 21.76, so 21.
    const double factor = std::round(100 * std::pow(2, std::max(qp - 12, 0) / 3.0));
    EXPECT_EQ(CodingParams::lambda[qp], static_cast<int32_t>(factor * 1088 / 10000)) << qp;
  }
}

TEST(CodingParams, ToolsChangeWithoutNewParameterSets) {
  const Params params = derive([](auto& s) { s.RCMode = kConstantQp; });
  InternalSettings update = params->settings;
  EXPECT_FALSE(tools_differ(update, params->settings));
  // A quantiser is not among the tools, so this change alone is not noticed, and with_tools later
  // keeps the old value.
  update.QuantI = 11;
  EXPECT_FALSE(tools_differ(update, params->settings));
  update.SearchRange = 32;
  update.MaskingStrength[1] = 50;
  update.NumRefFrames = 2;
  EXPECT_TRUE(tools_differ(update, params->settings));

  // The new object takes the search range and masking strengths from the update but keeps the
  // reference count, on which the parameter sets already sent depend.
  const Params changed = with_tools(*params, update, std::pmr::get_default_resource());
  EXPECT_EQ(changed->settings.SearchRange, 32);
  EXPECT_EQ(changed->settings.MaskingStrength[1], 50);
  EXPECT_EQ(changed->settings.NumRefFrames, params->settings.NumRefFrames)
      << "waits for the next IDR picture";
  EXPECT_EQ(changed->settings.QuantI, params->settings.QuantI);
  EXPECT_EQ(changed->pic_params.size(), 1u);
  EXPECT_EQ(params->settings.SearchRange, 511) << "pictures in flight keep theirs";
}

TEST(Update, KeepsWhatTheHostCannotChange) {
  InternalSettings from;
  InternalSettings to;
  // These four members differ from the defaults in the source, so a take_update that copied
  // everything would be caught.
  to.Profile = kProfileHigh;
  to.Pass = kSecondPass;
  to.QuantAlt = 7;
  to.StatFile[0] = 'x';
  from.AvgBitrate = 9'000'000;
  from.TimeScale = 50;
  from.SubPelMode = kHalfSamples;
  take_update(from, to);
  EXPECT_EQ(to.AvgBitrate, 9'000'000);
  EXPECT_EQ(to.TimeScale, 50);
  EXPECT_EQ(to.SubPelMode, 1);
  EXPECT_EQ(to.Profile, 100);
  EXPECT_EQ(to.Pass, 2);
  EXPECT_EQ(to.QuantAlt, 7);
  EXPECT_EQ(to.StatFile[0], 'x');
}

}  // namespace
}  // namespace h264out

/*
 * Checks how encoder settings are forced into ranges that can be coded, and how an H.264 level is
 * chosen or, when fixed, cuts the other settings. A test edits default settings through a lambda,
 * runs them through clamp_settings until they settle, then compares members or hands the result to
 * choose_level. clamp_settings_once is called directly where the outcome of a single pass matters.
 */
#include "settings/clamp.h"

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <functional>

#include "settings/level_choice.h"

namespace h264out {
namespace {

// Level limits count 16x16 macroblocks: these frames hold 22 x 18 = 396, 45 x 36 = 1620 and, with
// 1080 lines rounded up to 1088, 120 x 68 = 8160.
const FrameInfo kCif = {352, 288};
const FrameInfo kSd = {720, 576};
const FrameInfo kHd = {1920, 1080};

using Edit = std::function<void(InternalSettings&)>;

// EXPECT_TRUE records a failed clamp but does not stop, so the settings are returned even then.
InternalSettings settled(const Edit& edit, const FrameInfo& frame = {}) {
  InternalSettings settings;
  edit(settings);
  EXPECT_TRUE(clamp_settings(settings, frame));
  return settings;
}

TEST(Clamp, DefaultsSettleInOnePass) {
  InternalSettings settings;
  // The second pass must find nothing to change, which shows that the first reached a fixed point.
  // The rate is 23,437 x 64 = 1,499,968.
  EXPECT_EQ(clamp_settings_once(settings, {}), ClampResult::kChanged);
  EXPECT_EQ(settings.HssRate, 1'499'968) << "multiples of 64 can be written";
  EXPECT_EQ(settings.CpbFullness, 60'001) << "the time that a full buffer lasts";
  EXPECT_EQ(settings.EnableIntra_8x8, 0);
  EXPECT_EQ(settings.EnableInter_8x8, 0);
  EXPECT_EQ(clamp_settings_once(settings, {}), ClampResult::kUnchanged);
}

TEST(Clamp, BoundsFollowOtherSettings) {
  struct Row {
    const char* what;
    Edit given;
    // A pointer to member lets one table check a different setting in each row.
    int32_t InternalSettings::*member;
    int32_t expected;
  };
  // Limits depend on other members, so a row may edit one setting and check another. An intra
  // period of 4 leaves room for 3 B pictures, while without a period the cap is 7. Three B
  // pictures manage with 4 bits of order count, but need 5 once one of them is a reference.
  const Row rows[] = {
      {"unknown profile", [](auto& s) { s.Profile = kProfileHigh444; }, &InternalSettings::Profile, 77},
      {"4:0:0 is not coded", [](auto& s) { s.Profile = kProfileHigh, s.ChromaFormat = kChroma400; },
       &InternalSettings::ChromaFormat, 1},
      {"4:4:4 is not coded", [](auto& s) { s.Profile = kProfileHigh422, s.ChromaFormat = kChroma444; },
       &InternalSettings::ChromaFormat, 2},
      {"Baseline", [](auto& s) { s.Profile = kProfileBaseline; }, &InternalSettings::BFramesCount, 0},
      {"B pictures fit the period", [](auto& s) { s.MaxIntraPeriod = 4, s.BFramesCount = 9; },
       &InternalSettings::BFramesCount, 3},
      {"no period", [](auto& s) { s.MaxIntraPeriod = 0, s.BFramesCount = 9; },
       &InternalSettings::BFramesCount, 7},
      {"a pyramid needs three B pictures",
       [](auto& s) { s.BFramesCount = 2, s.BFramesReference = s.PyramidCoding = 1; },
       &InternalSettings::PyramidCoding, 0},
      {"references of a pyramid",
       [](auto& s) { s.BFramesCount = 3, s.BFramesReference = s.PyramidCoding = s.NumRefFrames = 1; },
       &InternalSettings::NumRefFrames, 3},
      {"order counts over three B pictures", [](auto& s) { s.BFramesCount = 3, s.Log2MaxPOC = 4; },
       &InternalSettings::Log2MaxPOC, 4},
      {"order counts from a referenced B picture on",
       [](auto& s) { s.BFramesCount = 3, s.BFramesReference = 1, s.Log2MaxPOC = 4, s.NumRefFrames = 3; },
       &InternalSettings::Log2MaxPOC, 5},
      {"constant rate: one rate",
       [](auto& s) { s.RCMode = kConstantRate, s.AvgBitrate = 4'000'000, s.HssRate = 6'000'000; },
       &InternalSettings::HssRate, 4'000'000},
      {"constant rate needs the buffer model", [](auto& s) { s.RCMode = kConstantRate, s.UseNalHRD = 0; },
       &InternalSettings::UseNalHRD, 1},
      {"frames a second", [](auto& s) { s.TimeScale = 200, s.NumUnitsInTick = 1; },
       &InternalSettings::TimeScale, 172},
      {"a camera format with more",
       [](auto& s) { s.TimeScale = 200, s.NumUnitsInTick = 1, s.VideoType = H264OUT_TYPE_XAVC_LONG_HD_MP4; },
       &InternalSettings::TimeScale, 200},
      {"no time base", [](auto& s) { s.TimeScale = 0, s.NumUnitsInTick = -3; },
       &InternalSettings::NumUnitsInTick, 1},
      {"unknown pull-down", [](auto& s) { s.PulldownMode = -1; }, &InternalSettings::PulldownMode,
       kPulldownTriple},
      {"pull-down of fields", [](auto& s) { s.PulldownMode = 3, s.InterlaceMode = kFieldCoding; },
       &InternalSettings::PulldownMode, kNoPulldown},
      {"no search, no sub-samples", [](auto& s) { s.SearchRange = 0; }, &InternalSettings::SubPelMode,
       kWholeSamples},
      {"quantisers in disorder", [](auto& s) { s.QuantMin = 40, s.QuantMax = 30; },
       &InternalSettings::QuantMin, 30},
      {"MBAFF above level 4.1", [](auto& s) { s.InterlaceMode = kMbaffCoding, s.Level = 42; },
       &InternalSettings::InterlaceMode, kFrameCoding},
      {"intra format", [](auto& s) { s.VideoType = H264OUT_TYPE_P2_INTRA_50; }, &InternalSettings::RCMode,
       kIntraSize},
      {"intra format keeps 8x8",
       [](auto& s) { s.VideoType = H264OUT_TYPE_RP2027_INTRA_50, s.EnableIntra_8x8 = 0; },
       &InternalSettings::EnableIntra_8x8, 1},
  };
  for (const Row& row : rows) {
    EXPECT_EQ(settled(row.given, kHd).*row.member, row.expected) << row.what;
  }
}

// A picture would be padded to its smallest size, whatever that takes.
TEST(Clamp, SmallestPicturesAreNoLargerThanTheLargest) {
  // Entries are bounded one by one: a maximum of 0 pulls its minimum down to 0, 4000 stays because
  // it is below 5000, and the last entry, whose maximum is unlimited, ends at CpbSize.
  const auto limits = settled([](auto& s) {
    s.MaxFrameSize = {0, 5000, 5000, INT32_MAX};
    s.MinFrameSize = {INT32_MAX, INT32_MAX, 4000, INT32_MAX};
  });
  EXPECT_EQ(limits.MinFrameSize, (Ints<4>{0, 5000, 4000, limits.CpbSize}));
}

// Settings for progressive pictures, 25 frames a second, a constant QP and the whole search range.
InternalSettings plain(const Edit& edit = [](auto&) {}) {
  // The rate mode is set before the edit runs, so a test can still override it. No frame is passed
  // here; the picture size comes in with choose_level.
  return settled([&](InternalSettings& s) {
    s.RCMode = kConstantQp;
    edit(s);
  });
}

TEST(LevelChoice, TakesTheLowestThatHoldsEverything) {
  // Level 3.2 allows 5120 macroblocks a frame and level 4 allows 8192, so 8160 needs level 4
  // whatever the search range.
  EXPECT_EQ(choose_level(plain(), kHd), 40);
  EXPECT_EQ(choose_level(plain([](auto& s) { s.SearchRange = 128; }), kHd), 40);
  EXPECT_EQ(choose_level(plain([](auto& s) { s.InterlaceMode = kFieldCoding; }), kHd), 40);
  // 396 macroblocks at 25 frames a second make 9900 a second, above the 6000 of level 1.2 and
  // within the 11,880 of level 1.3.
  EXPECT_EQ(choose_level(plain([](auto& s) { s.SearchRange = 64; }), kCif), 13);
  EXPECT_EQ(choose_level(plain([](auto& s) { s.SearchRange = 64, s.InterlaceMode = kFieldCoding; }), kCif),
            21)
      << "lower levels have no fields";
  EXPECT_EQ(choose_level(plain([](auto& s) { s.InterlaceMode = kFieldCoding; }), kCif), 31);
  // Only 240 x 4 macroblocks, but a level limits the width to the square root of 8 x MaxFS: 202 at
  // level 3.2, 256 at level 4.
  EXPECT_EQ(choose_level(plain(), {3840, 64}), 40) << "lower levels have no such width";
  // A million macroblocks exceed level 5.2 too; the choice then ends at 52 instead of reporting
  // failure.
  EXPECT_EQ(choose_level(plain(), {16000, 16000}), 52);
}

TEST(LevelChoice, CutsSettingsToAFixedLevel) {
  // Level 3 holds 8100 macroblocks of references, and 8100 / 1620 = 5 frames. Its bit rate limit
  // of 10,000 units is multiplied by 1200 for NAL units, giving 12,000,000.
  const InternalSettings sd =
      settled([](auto& s) { s.Level = 30, s.NumRefFrames = 16, s.AvgBitrate = s.HssRate = 50'000'000; }, kSd);
  EXPECT_EQ(sd.NumRefFrames, 5);
  EXPECT_EQ(sd.SearchRange, 255);
  EXPECT_EQ(sd.HssRate, 12'000'000 >> 8 << 8);

  const InternalSettings slowed =
      settled([](auto& s) { s.Level = 40, s.TimeScale = 60, s.NumUnitsInTick = 1; }, kHd);
  // Level 4 allows 245,760 macroblocks a second, about 30 HD frames, so 60 has to come down.
  EXPECT_LE(int64_t{8160} * slowed.TimeScale / slowed.NumUnitsInTick, 245'760);

  InternalSettings too_low;
  too_low.Level = 21;
  // A frame of 1620 macroblocks exceeds the 792 of level 2.1, and clamping cannot shrink the
  // picture.
  EXPECT_EQ(clamp_settings_once(too_low, kSd), ClampResult::kImpossible);
}

// At a level with room for few references, B pictures cease to be references. Clamping must not go on for
// ever.
TEST(LevelChoice, BoundsTheReferencesOfBPictures) {
  const auto pyramid = [](int32_t level, int32_t b_frames) {
    return [=](InternalSettings& s) {
      s.Level = level, s.BFramesCount = b_frames, s.BFramesReference = s.PyramidCoding = 1;
      s.NumRefFrames = 4;
      s.AvgBitrate = 100'000;
    };
  };
  // Level 4 has room for 32,768 / 8160 = 4 whole frames: three references and one frame waiting
  // for output.
  const InternalSettings hd = settled(pyramid(40, 3), kHd);
  EXPECT_EQ(hd.NumRefFrames, 3) << "the fourth frame waits for its output";
  EXPECT_EQ(hd.PyramidCoding, 1);
  const InternalSettings long_run = settled(pyramid(40, 7), kHd);
  EXPECT_EQ(long_run.PyramidCoding, 0) << "it needs four references";
  EXPECT_EQ(long_run.BFramesReference, 1);
  EXPECT_EQ(long_run.NumRefFrames, 3);
  // 184,320 / 32,400 gives 5 frames at level 5.2, one of which is kept for output.
  const InternalSettings uhd =
      settled([](auto& s) { s.BFramesCount = 3, s.BFramesReference = 1, s.NumRefFrames = 16; }, {3840, 2160});
  EXPECT_EQ(uhd.NumRefFrames, 4) << "no level has room for more";
  // Level 1.1 holds 900 / 396 = 2 frames, too few for referenced B pictures, so both options are
  // switched off.
  const InternalSettings cif = settled(pyramid(11, 7), kCif);
  EXPECT_EQ(cif.NumRefFrames, 2);
  EXPECT_EQ(cif.BFramesReference, 0);
  EXPECT_EQ(cif.PyramidCoding, 0);
}

TEST(Clamp, RefusesFramesThatCannotBeAllocated) {
  // 46,400 x 46,400 is 2,152,960,000 samples, just above INT32_MAX, so the size has to be checked
  // without 32-bit overflow.
  for (const FrameInfo& frame : {FrameInfo{0, 16}, FrameInfo{16, -2}, FrameInfo{1, 1},
                                 FrameInfo{46'400, 46'400}, FrameInfo{INT32_MAX, INT32_MAX}}) {
    InternalSettings settings;
    EXPECT_EQ(clamp_settings_once(settings, frame), ClampResult::kImpossible) << frame.Width;
  }
}

}  // namespace
}  // namespace h264out

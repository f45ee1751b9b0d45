/*
 * Runs a simulated encoder under rate control over made-up videos and checks the rates, QPs and
 * skipped pictures that result. A video is a list with one cost for each frame, which costs()
 * builds from runs of equal frames. rate_of() and average_qp() reduce the coded pictures to
 * figures that can be compared with a budget or with another run. Tests of a second pass load the
 * statistics of a first one from memory. The last test asks RateControl directly for a single
 * decision.
 */
#include "picture/rate_control.h"

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <numeric>

#include "picture/kept_in_memory.h"
#include "picture/simulated_encoder.h"
#include "picture/stats_store.h"

namespace h264out {
namespace {

using test::CodedPicture;
using test::SimulatedEncoder;

constexpr int32_t kRate = 800'000;

InternalSettings rate_settings(RateMode mode) {
  InternalSettings settings;
  settings.RCMode = mode;
  settings.AvgBitrate = kRate;
  // At a constant rate the peak is the average itself, otherwise it is twice as much. The buffer
  // then holds one second at the peak rate.
  settings.HssRate = mode == kConstantRate ? kRate : 2 * kRate;
  settings.CpbSize = settings.HssRate;
  settings.CpbFullnessUnits = 0;
  settings.CpbFullness = 90;
  settings.MaxIntraPeriod = 31;
  settings.BFramesCount = 2;
  return settings;
}

std::shared_ptr<const CodingParams> cif(const InternalSettings& settings) {
  return coding_params(settings, 352, 288);
}

std::vector<int32_t> costs(std::initializer_list<std::pair<int, int32_t>> scenes) {
  std::vector<int32_t> result;
  // {{2, 10}, {3, 5}} becomes 10, 10, 5, 5, 5.
  for (const auto& [frames, cost] : scenes) result.insert(result.end(), frames, cost);
  return result;
}

double rate_of(const std::vector<CodedPicture>& pictures) {
  const auto add = [](int64_t sum, const CodedPicture& p) { return sum + p.bits; };
  // Reckons with 25 pictures a second: 1500 pictures of 32,000 bits each give 800,000. The list
  // must not be empty.
  return static_cast<double>(std::accumulate(pictures.begin(), pictures.end(), int64_t{0}, add)) * 25 /
         static_cast<double>(pictures.size());
}

double average_qp(const std::vector<CodedPicture>& pictures, size_t begin, size_t end) {
  double sum = 0;
  // The end is not included, and it must lie behind the beginning and within the list.
  for (size_t i = begin; i < end; ++i) sum += pictures[i].qp;
  return sum / static_cast<double>(end - begin);
}

bool is_skipped(const CodedPicture& picture) {
  return picture.skipped;
}

TEST(RateControl, KeepsTheAverageRate) {
  // The scenes last 1500 frames, or one minute, and the hardest costs six times as much as the
  // easiest.
  const auto scenes = costs({{400, 60'000}, {300, 20'000}, {400, 120'000}, {400, 50'000}});
  const auto after_black = costs({{200, 0}, {1300, 60'000}});
  const struct {
    RateMode mode;
    int32_t period, preview;  // the distance of I pictures, and whether the buffer is looked at ahead
    // A reference, because the address tells below which of the two videos a case uses. The
    // vectors above must therefore outlive the cases.
    const std::vector<int32_t>& video;
    double tolerance;
    int32_t last_fullness = 0;  // per cent of the buffer, wanted at the end
  } cases[] = {
      {kConstantRate, 31, 1, scenes, 0.03},      {kConstantRate, 31, 0, scenes, 0.03},
      {kVariableRate, 31, 1, scenes, 0.05},      {kVariableRate, 31, 0, scenes, 0.05},
      {kVariableRate, 13, 1, scenes, 0.05},      {kVariableRate, 13, 0, scenes, 0.05},
      {kVariableRate, 2, 1, scenes, 0.12},       {kVariableRate, 2, 0, scenes, 0.12},
      {kVariableRate, 31, 1, after_black, 0.05}, {kVariableRate, 13, 0, after_black, 0.05},
      {kVariableRate, 31, 1, scenes, 0.05, 100},
  };
  for (const auto& c : cases) {
    InternalSettings settings = rate_settings(c.mode);
    settings.MaxIntraPeriod = c.period;
    settings.VBVPreview = c.preview;
    settings.CpbFullnessTarget = c.last_fullness;
    const auto pictures = SimulatedEncoder(cif(settings)).code(c.video);
    EXPECT_NEAR(rate_of(pictures), kRate, c.tolerance * kRate) << &c - cases;
    if (&c.video == &scenes) {
      // The first window lies in the easy scene from 400 to 700, the second in the hard one from
      // 700 to 1100. Both begin a hundred pictures behind the cut, when the QP has had time to
      // follow. An equal QP in both would mean that rate control doesn't react to the content.
      EXPECT_LT(average_qp(pictures, 500, 700), average_qp(pictures, 800, 1100)) << &c - cases;
    }
  }
}

// Still pictures leave bits over, which must not spoil what follows.
TEST(RateControl, RecoversFromStillScenes) {
  // The still part reaches from 300 to 900. The window behind it starts at 1000 and is compared
  // with the same content before it.
  const auto video = costs({{300, 60'000}, {600, 0}, {300, 60'000}});
  for (RateMode mode : {kConstantRate, kVariableRate}) {
    const auto pictures = SimulatedEncoder(cif(rate_settings(mode))).code(video);
    EXPECT_LT(average_qp(pictures, 1000, 1200), average_qp(pictures, 100, 300) + 3) << mode;
  }
}

// White noise takes many times its budget even at the highest QP. The debt is paid back slowly.
TEST(RateControl, RecoversFromNoise) {
  constexpr int32_t kNoise = 3'200'000, kWeakNoise = 2'000'000, kCut = 550'000;
  const struct {
    std::vector<int32_t> video;
    size_t behind;  // the first usual frame behind the noise
    // The last case raises this to ten times the rate, and the buffer grows with it, so the noise
    // there can run up a much larger debt.
    int32_t peak = 2 * kRate;
  } cases[] = {{costs({{50, kNoise}, {1450, 60'000}}), 50},
               {costs({{400, 60'000}, {50, kNoise}, {1050, 60'000}}), 450},
               {costs({{125, 60'000}, {50, kWeakNoise}, {6, kCut}, {1319, 60'000}}), 181, 10 * kRate}};
  // What the usual frames need without noise, measured once the first hundred pictures are over.
  // It serves as the yardstick for all cases.
  const double usual =
      average_qp(SimulatedEncoder(cif(rate_settings(kVariableRate))).code(costs({{400, 60'000}})), 100, 400);
  for (const auto& [video, behind, peak] : cases) {
    InternalSettings settings = rate_settings(kVariableRate);
    settings.HssRate = settings.CpbSize = peak;
    const auto pictures = SimulatedEncoder(cif(settings)).code(video);
    // Over the first hundred pictures the QP may average 13 more than usual, but over the second
    // half of them only 4 more. So most of the recovery has to happen within 50 pictures, which
    // are two seconds.
    EXPECT_LT(average_qp(pictures, behind, behind + 100), usual + 13) << behind;
    EXPECT_LT(average_qp(pictures, behind + 50, behind + 100), usual + 4) << behind;
    EXPECT_NEAR(rate_of(pictures), kRate, 0.05 * kRate) << behind;
  }
}

// What noise has needed doesn't count at a constant rate.
TEST(RateControl, RecoversFromNoiseAtANewRate) {
  const auto usual = SimulatedEncoder(cif(rate_settings(kConstantRate))).code(costs({{400, 60'000}}));
  SimulatedEncoder encoder(cif(rate_settings(kVariableRate)));
  // Two seconds of noise at a variable rate come first, and the same encoder then goes on at a
  // constant rate.
  encoder.code(costs({{50, 3'200'000}}));
  encoder.change(cif(rate_settings(kConstantRate)));
  const auto pictures = encoder.code(costs({{400, 60'000}}));
  // The first 200 pictures are left out of both averages, so only a lasting effect of the noise
  // would show.
  EXPECT_LT(average_qp(pictures, 200, 400), average_qp(usual, 200, 400) + 6);
}

// Behind noise, rate control begins anew. If it did so behind hard scenes, too, each would exceed the rate.
// At 10 bits, hard scenes cost as much as noise does at 8 bits.
TEST(RateControl, TellsHardScenesFromNoise) {
  const struct {
    int32_t bit_depth, hard, easy, rate;
  } cases[] = {{8, 1'000'000, 100'000, kRate}, {10, 2'400'000, 400'000, 2 * kRate}};
  for (const auto& [bit_depth, hard, easy, rate] : cases) {
    InternalSettings settings = rate_settings(kVariableRate);
    // High 10 takes samples of 8 as well as 10 bits, so one profile serves both cases.
    settings.Profile = kProfileHigh10;
    settings.BitDepthLuma = settings.BitDepthChroma = bit_depth;
    settings.AvgBitrate = rate;
    settings.HssRate = settings.CpbSize = 2 * rate;
    const auto pictures =
        SimulatedEncoder(cif(settings))
            .code(costs({{100, hard}, {100, easy}, {100, hard}, {100, easy}, {100, hard}, {100, easy}}));
    // Each hard scene lasts four seconds. Exceeding the rate in all three of them could not stay
    // within 3 per cent over the whole video.
    EXPECT_NEAR(rate_of(pictures), rate, 0.03 * rate) << bit_depth;
  }
}

// Where the rate is out of reach, B pictures must not take the bits that P pictures save.
TEST(RateControl, GivesBPicturesTheHighestQpToo) {
  InternalSettings settings = rate_settings(kVariableRate);
  // A quarter of the rate with a QP of at most 40 can't be kept with frames of this cost, so each
  // B picture has to stand exactly at the limit.
  settings.AvgBitrate = kRate / 4;
  settings.QuantMax = 40;
  for (const CodedPicture& picture : SimulatedEncoder(cif(settings)).code(costs({{100, 120'000}}))) {
    if (picture.type == kPictureB) {
      EXPECT_EQ(picture.qp, settings.QuantMax);
    }
  }
}

// The first I picture takes many bits, which two seconds can hardly make good.
TEST(RateControl, KeepsShortVideosNearTheirRate) {
  const auto pictures = SimulatedEncoder(cif(rate_settings(kVariableRate))).code(costs({{50, 200'000}}));
  EXPECT_LT(rate_of(pictures), 1.2 * kRate);
}

TEST(RateControl, SeesHardScenesComing) {
  InternalSettings settings = rate_settings(kVariableRate);
  // The peak is only a quarter above the average, and the buffer of 400,000 bits fills in 0.4
  // seconds. Such a small reserve makes the jump from 10,000 to 300,000 hard to absorb.
  settings.HssRate = kRate * 5 / 4;
  settings.CpbSize = kRate / 2;
  const auto highest_qp = [&](int32_t preview) {
    settings.VBVPreview = preview;
    const auto pictures = SimulatedEncoder(cif(settings)).code(costs({{300, 10'000}, {100, 300'000}}));
    return std::ranges::max(pictures, {}, &CodedPicture::qp).qp;
  };
  // With the preview, bits can be saved before the jump, so the worst QP must be at least 4 lower
  // than without it.
  EXPECT_LE(highest_qp(1), highest_qp(0) - 4);
}

// This must hold whether the cost of the frames after a cut is known or not.
TEST(RateControl, SpendsNoWholeBufferOnACut) {
  for (const int32_t preview : {0, 1}) {
    InternalSettings settings = rate_settings(kConstantRate);
    settings.VBVPreview = preview;
    SimulatedEncoder encoder(cif(settings));
    encoder.cuts = true;
    const auto pictures = encoder.code(costs({{311, 60'000}}));
    for (size_t cut = 31; cut < pictures.size(); cut += 31)
      EXPECT_GT(pictures[cut].qp, pictures[cut - 3].qp - 8) << preview << " " << cut;
  }
}

TEST(RateControl, SavesOnDarkMotion) {
  const auto first_p_qp = [](int32_t brightness, int32_t cost) {
    SimulatedEncoder encoder(cif(rate_settings(kConstantRate)));
    encoder.brightness = brightness;
    return encoder.code(costs({{10, cost}}))[1].qp;
  };
  // A CIF picture has 22 x 18 = 396 macroblocks, so a cost of 100,000 is about 252 for each and
  // 99,000 is exactly 250. Above 250, the darker picture gets a QP that is 2 or 3 higher. At 250
  // the brightness makes no difference.
  EXPECT_NEAR(first_p_qp(27, 100'000), first_p_qp(28, 100'000) + 2.5, 0.5);
  EXPECT_EQ(first_p_qp(27, 99'000), first_p_qp(28, 99'000));  // 250 for a macroblock
}

TEST(RateControl, ChangesTheRateOnTheWay) {
  const auto video = costs({{620, 60'000}});
  // Picture 605, the 17th of the last of the twenty periods, by which time rate control has
  // settled.
  constexpr size_t kLateP = 19 * 31 + 16;
  SimulatedEncoder encoder(cif(rate_settings(kConstantRate)));
  // The first run only warms up the encoder. The QP to compare with is taken from the second,
  // which starts as the later runs do, with a history behind it.
  encoder.code(video);
  const int32_t qp = encoder.code(video)[kLateP].qp;
  for (const auto& [mode, rate] : {std::pair(kConstantRate, kRate / 3), std::pair(kVariableRate, kRate),
                                   std::pair(kQuantiserRatio, kRate), std::pair(kConstantRate, kRate)}) {
    InternalSettings settings = rate_settings(mode);
    settings.AvgBitrate = rate;
    settings.HssRate = settings.CpbSize = mode == kConstantRate ? rate : 2 * rate;
    encoder.change(cif(settings));
    const auto pictures = encoder.code(video);
    // There is no rate to check here, but the run still counts, because the next change has to
    // start from what it leaves behind.
    if (mode == kQuantiserRatio) continue;
    EXPECT_NEAR(rate_of(pictures), rate, (mode == kConstantRate ? 0.05 : 0.15) * rate) << mode;
    // A third of the rate costs about 10 QPs: the quantiser step doubles every 6 QPs, and log2(3)
    // x 6 is about 9.5.
    EXPECT_NEAR(pictures[kLateP].qp, qp + (rate < kRate ? 10 : 0), 4) << mode;
  }
}

// What was spent over the old budget must not starve the pictures of a new one.
TEST(RateControl, KeepsToANewBudget) {
  struct Budget {
    int32_t rate, frame_rate;
  };
  // The first change raises the rate from 100,000 to 800,000. The second keeps the rate but halves
  // the number of pictures a second, so each one may take 32,000 bits instead of 16,000.
  const std::pair<Budget, Budget> cases[] = {
      {{kRate / 8, 25}, {kRate, 25}},  // the first one is out of reach
      {{kRate, 50}, {kRate, 25}},
  };
  const auto params = [](const Budget& budget) {
    InternalSettings settings = rate_settings(kVariableRate);
    settings.AvgBitrate = budget.rate;
    settings.TimeScale = budget.frame_rate;
    settings.NumUnitsInTick = 1;
    return cif(settings);
  };
  const auto video = costs({{500, 200'000}});
  for (const auto& [before, behind] : cases) {
    SimulatedEncoder encoder(params(before));
    encoder.code(video);
    encoder.change(params(behind));
    // rate_of() counts 25 pictures a second, which fits here because both new budgets have that
    // frame rate.
    EXPECT_NEAR(rate_of(encoder.code(video)), kRate, 0.25 * kRate) << before.rate;
  }
}

TEST(RateControl, SecondPassGivesHardScenesTheirBits) {
  const auto video = costs({{600, 15'000}, {600, 150'000}});
  InternalSettings settings = rate_settings(kVariableRate);
  // A high peak and a buffer of two seconds at that peak leave room to move bits from the easy
  // half to the hard one.
  settings.HssRate = 4 * kRate;
  settings.CpbSize = 8 * kRate;
  settings.Pass = kFirstPass;
  KeptInMemory first;
  const auto once = SimulatedEncoder(cif(settings), &first).code(video);

  settings.Pass = kSecondPass;
  KeptInMemory second;
  // The bytes are complete only once the first pass has coded the whole video, and they must be
  // loaded before the second pass starts.
  ASSERT_TRUE(second.load(first.bytes));
  const auto twice = SimulatedEncoder(cif(settings), &second).code(video);
  EXPECT_NEAR(rate_of(twice), kRate, 0.02 * kRate);
  // Tells how much higher the QP is in the hard half than in the easy one, without the first
  // hundred pictures of each.
  const auto gap = [](const auto& p) { return average_qp(p, 700, 1200) - average_qp(p, 100, 600); };
  // One pass can't know about the hard half in advance. With the plan, the gap must shrink by more
  // than 3.
  EXPECT_LT(gap(twice), gap(once) - 3);
}

// A plan gives hard scenes more than their share of the rate, which is no debt when the rate changes.
TEST(RateControl, SecondPassKeepsToChangingRates) {
  const auto video = costs({{310, 100'000}, {310, 15'000}});
  InternalSettings settings = rate_settings(kVariableRate);
  // The peak stays above both of the rates that follow.
  settings.HssRate = settings.CpbSize = 8 * kRate;
  settings.Pass = kFirstPass;
  KeptInMemory first, second;
  SimulatedEncoder(cif(settings), &first).code(video);
  ASSERT_TRUE(second.load(first.bytes));

  settings.Pass = kSecondPass;
  settings.AvgBitrate = kRate / 2;
  SimulatedEncoder encoder(cif(settings), &second);
  std::vector<CodedPicture> pictures;
  // The 620 frames divide into ten parts of 62. The step must divide the length, or the iterator
  // would miss the end.
  for (auto part = video.begin(); part != video.end(); part += 62) {
    std::ranges::copy(encoder.code({part, part + 62}), std::back_inserter(pictures));
    // Switches between 400,000 and 1,200,000. Five parts run at each, so the mean is kRate, which
    // the total is checked against.
    settings.AvgBitrate = 2 * kRate - settings.AvgBitrate;
    encoder.change(cif(settings), &second);
  }
  EXPECT_NEAR(rate_of(pictures), kRate, 0.2 * kRate);
}

// Skipped pictures are the last resort of a buffer that is about to run empty.
TEST(RateControl, SkipsWhatTheHighestQpCannotFit) {
  InternalSettings settings = rate_settings(kConstantRate);
  // At 25 pictures a second this leaves 2560 bits for each, and the buffer holds one second.
  settings.AvgBitrate = settings.HssRate = settings.CpbSize = 64'000;
  const auto video = costs({{100, 5'000}, {100, 1'000'000}});
  const auto skipped = [&](int32_t pass, const KeptInMemory* before, KeptInMemory& store) {
    settings.Pass = pass;
    if (before) {
      EXPECT_TRUE(store.load(before->bytes));
    }
    const auto pictures = SimulatedEncoder(cif(settings), &store).code(video);
    // The border lies 20 pictures before the hard part, so that skips shortly ahead of it count as
    // well. Earlier ones are not allowed.
    EXPECT_EQ(std::count_if(pictures.begin(), pictures.begin() + 80, &is_skipped), 0) << pass;
    return std::count_if(pictures.begin() + 80, pictures.end(), &is_skipped);
  };
  KeptInMemory first, second;
  // This pass must run first, since the second one loads the statistics that it writes.
  EXPECT_GT(skipped(1, nullptr, first), 5);
  EXPECT_GT(skipped(2, &first, second), 5);
}

TEST(RateControl, GoesOnWhereThePlanEnds) {
  InternalSettings settings = rate_settings(kConstantRate);
  settings.Pass = kFirstPass;
  KeptInMemory first;
  // The plan covers 200 frames, but the second pass codes 1000, so 800 of them have no record.
  SimulatedEncoder(cif(settings), &first).code(costs({{200, 50'000}}));
  settings.Pass = kSecondPass;
  KeptInMemory second;
  ASSERT_TRUE(second.load(first.bytes));
  const auto pictures = SimulatedEncoder(cif(settings), &second).code(costs({{1000, 50'000}}));
  EXPECT_NEAR(rate_of(pictures), kRate, 0.03 * kRate);
}

TEST(RateControl, SkipsNoMoreRecordsThanThereAre) {
  InternalSettings settings = rate_settings(kConstantRate);
  settings.Pass = kFirstPass;
  KeptInMemory first, second;
  const auto video = costs({{20, 50'000}});
  const auto once = SimulatedEncoder(cif(settings), &first).code(video);
  ASSERT_TRUE(second.load(first.bytes));
  settings.Pass = kSecondPass;
  // The video has only 20 records, far fewer than 1000.
  settings.StatPass2Values = {1000, 5};
  // Nothing of the plan is left to use, so the second pass must spend exactly as many bits as the
  // first. Both rates come from whole bit counts and the same number of pictures, so they can be
  // compared exactly.
  EXPECT_EQ(rate_of(SimulatedEncoder(cif(settings), &second).code(video)), rate_of(once));
}

TEST(RateControl, QuantiserRatiosFollowTheContentSlowly) {
  InternalSettings settings = rate_settings(kQuantiserRatio);
  settings.UseNalHRD = 0;
  settings.QuantI = settings.QuantP = settings.QuantB = 28;
  const auto pictures = SimulatedEncoder(cif(settings)).code(costs({{100, 30'000}, {100, 500'000}}));
  // The -1 marks that no P picture has been seen yet, and the other two start at the opposite ends
  // of the QP range, so that the first P picture sets both.
  int32_t last = -1, least = 51, most = 0;
  for (const CodedPicture& picture : pictures) {
    if (picture.type != kPictureP) continue;
    if (last >= 0) {
      // Each P picture may move at most 4 away from the one before, although the cost jumps to
      // more than sixteen times as much.
      EXPECT_LE(std::abs(picture.qp - last), 4);
    }
    last = picture.qp;
    least = std::min(least, last);
    most = std::max(most, last);
  }
  // The whole range must be wider than one step allows, so the QP has to follow the content over
  // several pictures.
  EXPECT_GT(most, least + 4);
}

TEST(RateControl, IntraFormatsFillTheirPictures) {
  InternalSettings settings;
  settings.VideoType = H264OUT_TYPE_P2_INTRA_100;  // 462,848 bytes at 29.97 frames per second
  settings.TimeScale = 30000;
  settings.NumUnitsInTick = 1001;
  settings.QuantI = 20;
  const auto params = coding_params(settings, 1920, 1080);
  SimulatedEncoder encoder(params);
  const auto pictures = encoder.code(costs({{100, 1'500'000}, {100, 4'000'000}}));
  EXPECT_GE(pictures[0].qp, 20);
  for (size_t i = 0; i < pictures.size(); ++i) {
    // Each picture must leave at least 9216 bytes of its fixed size free.
    ASSERT_LE(pictures[i].bits / 8, 462'848 - 9216) << i;
    // The first 21 pictures of each scene may be smaller while the QP adapts.
    if (i % 100 > 20) {
      EXPECT_GT(pictures[i].bits / 8, 462'848 / 2) << i;
    }
  }
  // Takes bits and returns bytes: 462,848 - 400,000 = 62,848. A picture beyond the fixed size gets
  // no padding rather than a negative amount.
  EXPECT_EQ(encoder.control().padding_bytes(8 * 400'000), 62'848);
  EXPECT_EQ(encoder.control().padding_bytes(8 * 500'000), 0);
}

TEST(RateControl, ChoosesTheNextQpByTheExcess) {
  const struct {
    bool live;
    // A positive excess is what the picture has too much, a negative one what it lacks. 200 of
    // 1000 bits too much raises the QP from 30 to 32, and at 51 it still goes on to 52.
    int32_t qp, bits, excess;
    // Bits that are lacking lower the QP by one, unless the mode is live or the QP is already 0.
    // Then they are filled up: 497 becomes 504, which is 63 whole bytes, and 8 becomes 48.
    int32_t new_qp, extra_bits;
  } cases[] = {
      {false, 30, 1000, 200, 32, 0},    {true, 30, 1000, 200, 32, 0},   {false, 50, 1000, 200, 51, 0},
      {false, 51, 1000, 200, 52, 0},    {false, 20, 1000, 5000, 51, 0},  // more than the slices have
      {false, 20, 10'000, 9000, 33, 0}, {false, 30, 1000, -500, 29, 0}, {false, 0, 1000, -496, 0, 496},
      {true, 30, 1000, -496, 30, 496},  {true, 30, 1000, -8, 30, 48},  // no smaller filler
      {true, 30, 1000, -497, 30, 504},                                 // nor part of a byte
  };
  for (const auto& c : cases) {
    InternalSettings settings = quick_settings();
    settings.LiveMode = c.live;
    const auto control =
        RateControl::create(coding_params(settings), nullptr, std::pmr::get_default_resource());
    PictureSize size;
    // All bits belong to the slices, so a higher QP can act on the whole picture.
    size.slice_bits = size.total_bits = c.bits;
    SizeChecks checks;
    checks.excess = c.excess;
    // A copy, since the call replaces the QP in place and writes the extra bits into checks.
    int32_t qp = c.qp;
    control->prepare_next_pass(EncoderPicture(), qp, size, checks);
    EXPECT_EQ(qp, c.new_qp) << c.qp << " " << c.excess;
    EXPECT_EQ(checks.extra_bits, c.extra_bits) << c.qp << " " << c.excess;
  }
}

}  // namespace
}  // namespace h264out

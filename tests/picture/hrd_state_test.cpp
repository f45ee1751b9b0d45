#include "picture/hrd_state.h"

#include <gtest/gtest.h>

#include <random>

#include "inque/queue_fixture.h"

namespace h264out {
namespace {

constexpr int32_t kRate = 1'000'000, kSize = 1'000'000;  // at 25 pictures a second: 40,000 bits for each

HRD_State buffer(RateMode mode, int32_t percent_full, int32_t target_percent = 0) {
  InternalSettings settings;
  settings.RCMode = mode;
  settings.AvgBitrate = settings.HssRate = kRate;
  settings.CpbSize = kSize;
  settings.CpbFullnessUnits = 0;
  settings.CpbFullness = percent_full;
  settings.CpbFullnessTarget = target_percent;
  const HRD_State state(*coding_params(settings));
  EXPECT_EQ(state.GetCpbSize(), kSize);
  return state;
}

constexpr RemovalTime kFirst = {0, 2, true};

TEST(HrdState, TellsHowFarAPictureIsFromTheBounds) {
  const struct {
    RateMode mode;
    int64_t bits, margin;
    int64_t deficit, filler;
  } cases[] = {
      {kConstantRate, 499'900, 0, 60, 0},  // 160 bits are kept
      {kConstantRate, 499'900, 1000, 1060, 0},
      {kConstantRate, 600'000, 0, 100'160, 0},
      {kConstantRate, 10'000, 0, 0, 0},
      {kVariableRate, 600'000, 0, 100'160, 0},
      {kVariableRate, 0, 0, 0, 0},
  };
  for (const auto& c : cases) {
    HRD_State state = buffer(c.mode, 50);
    state.UpdatePicture(kFirst, c.bits, c.margin);
    EXPECT_EQ(state.GetDeficitBits(), c.deficit) << c.bits;
    EXPECT_EQ(state.GetFillerBits(), c.filler) << c.bits;
  }
}

TEST(HrdState, FillsWhatAConstantRateWouldOverflowWith) {
  const struct {
    int64_t over, filler;  // what would have arrived too much when the next picture leaves
  } cases[] = {{-161, 0}, {-100, 80}, {60, 224}, {20'000, 20'160}};
  for (const auto& c : cases) {
    HRD_State state = buffer(kConstantRate, 100);
    state.UpdatePicture(kFirst, 40'000 - c.over, 0);
    EXPECT_EQ(state.GetFillerBits(), c.filler) << c.over;
  }
}

TEST(HrdState, ReachesTheFullnessForTheEnd) {
  HRD_State state = buffer(kConstantRate, 100, 30);
  state.UpdatePicture(kFirst, 100'000, 0);
  state.AddFillerBits();
  EXPECT_NEAR(state.GetFullnessBits(), 300'000, 8);
  EXPECT_NEAR(static_cast<double>(state.GetFillerBits()), 600'000, 8);
  HRD_State variable = buffer(kVariableRate, 100, 30);
  variable.UpdatePicture(kFirst, 100'000, 0);
  variable.AddFillerBits();
  EXPECT_EQ(variable.GetFillerBits(), 0);
}

// Counts the bits of a constant rate, whatever Annex C says of times.
TEST(HrdState, HoldsWhatHasArrivedAndNotLeft) {
  std::minstd_rand random(1);
  HRD_State state = buffer(kConstantRate, 60);
  double content = 0.6 * kSize;
  uint32_t ticks = 0;
  for (int i = 0; i < 2000; ++i) {
    const bool begins_period = i % 30 == 0;
    const uint32_t duration = 2 + random() % 2;  // with pull-down
    const int64_t bits = std::min<int64_t>(random() % 100'000, static_cast<int64_t>(content) - 200);
    if (begins_period) {
      EXPECT_NEAR(state.GetInitialCpbRemovalDelay(ticks), content / kRate * 90000, 1);
    }
    state.UpdatePicture({ticks, duration, begins_period}, bits, 0);
    EXPECT_EQ(state.GetDeficitBits(), 0);
    content -= static_cast<double>(bits + state.GetFillerBits());
    ASSERT_NEAR(state.GetFullnessBits(), content, 2) << i;
    content += kRate / 50.0 * duration;
    ASSERT_LE(content, kSize) << i;
    ticks = (begins_period ? 0 : ticks) + duration;
  }
}

TEST(HrdState, StaysFullBetweenSmallPicturesOfAVariableRate) {
  HRD_State state = buffer(kVariableRate, 50);
  uint32_t ticks = 0;
  for (int i = 0; i < 100; ++i, ticks += 2) state.UpdatePicture({ticks, 2, i == 0}, 1000, 0);
  EXPECT_NEAR(state.GetFullnessBits(), kSize - 1000, 20);
  EXPECT_EQ(state.GetFillerBits(), 0);
  state.UpdatePicture({ticks, 2, false}, 900'000, 0);
  EXPECT_EQ(state.GetDeficitBits(), 0);
}

TEST(HrdState, GoesOnWithAnotherRate) {
  HRD_State before = buffer(kConstantRate, 50);
  before.UpdatePicture(kFirst, 100'000, 0);
  HRD_State after = buffer(kConstantRate, 90);
  after.TakeOverFrom(before);
  EXPECT_EQ(after.GetInitialCpbRemovalDelay(2), before.GetInitialCpbRemovalDelay(2));
  EXPECT_EQ(after.GetFullnessBits(), before.GetFullnessBits());
}

}  // namespace
}  // namespace h264out

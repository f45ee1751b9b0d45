/*
 * Feeds made-up picture sizes to HrdState and checks the missing bits, the filler and the fullness
 * that it reports. buffer() makes a state of known size and filling, add_picture() takes one
 * picture out of it, and the figures read afterwards belong to that picture. Two ticks last as
 * long as one picture at 25 a second, so a tick brings 20,000 bits.
 */
#include "picture/hrd_state.h"

#include <gtest/gtest.h>

#include <random>

#include "input/queue_fixture.h"

namespace h264out {
namespace {

constexpr int32_t kRate = 1'000'000, kSize = 1'000'000;  // at 25 pictures a second: 40,000 bits for each

HrdState buffer(RateMode mode, int32_t percent_full, int32_t target_percent = 0) {
  InternalSettings settings;
  settings.RCMode = mode;
  settings.AvgBitrate = settings.HssRate = kRate;
  settings.CpbSize = kSize;
  settings.CpbFullnessUnits = 0;
  settings.CpbFullness = percent_full;
  settings.CpbFullnessTarget = target_percent;
  const HrdState state(*coding_params(settings));
  // The numbers in the tests hold for exactly this size, so a rounded one must show up here.
  EXPECT_EQ(state.cpb_size(), kSize);
  return state;
}

// Removed at tick 0, lasting two ticks and beginning a period.
constexpr RemovalTime kFirst = {0, 2, true};

TEST(HrdState, TellsHowFarAPictureIsFromTheBounds) {
  const struct {
    RateMode mode;
    int64_t bits, margin;
    // Half of the buffer is 500,000 bits. Taking 499,900 leaves 100, which is 60 short of the 160
    // kept, and a margin of 1000 raises that to 1060.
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
    HrdState state = buffer(c.mode, 50);
    state.add_picture(kFirst, c.bits, c.margin);
    EXPECT_EQ(state.deficit_bits(), c.deficit) << c.bits;
    EXPECT_EQ(state.filler_bits(), c.filler) << c.bits;
  }
}

TEST(HrdState, FillsWhatAConstantRateWouldOverflowWith) {
  const struct {
    int64_t over, filler;  // what would have arrived too much when the next picture leaves
  } cases[] = {{-161, 0}, {-100, 80}, {60, 224}, {20'000, 20'160}};
  for (const auto& c : cases) {
    HrdState state = buffer(kConstantRate, 100);
    // The buffer starts full and gains 40,000 bits before the next removal, so a picture that is
    // smaller by c.over leaves that much too much. Filler covers this and the 160 bits kept, in
    // whole bytes: 60 + 160 = 220 becomes 224. At -161 nothing is left to fill.
    state.add_picture(kFirst, 40'000 - c.over, 0);
    EXPECT_EQ(state.filler_bits(), c.filler) << c.over;
  }
}

TEST(HrdState, ReachesTheFullnessForTheEnd) {
  HrdState state = buffer(kConstantRate, 100, 30);
  state.add_picture(kFirst, 100'000, 0);
  // The picture leaves 900,000 bits and the target is 300,000, so about 600,000 bits of filler are
  // due. At a variable rate none is needed.
  state.add_final_filler();
  EXPECT_NEAR(state.fullness_bits(), 300'000, 8);
  EXPECT_NEAR(static_cast<double>(state.filler_bits()), 600'000, 8);
  HrdState variable = buffer(kVariableRate, 100, 30);
  variable.add_picture(kFirst, 100'000, 0);
  variable.add_final_filler();
  EXPECT_EQ(variable.filler_bits(), 0);
}

// Counts the bits of a constant rate, whatever Annex C says of times.
TEST(HrdState, HoldsWhatHasArrivedAndNotLeft) {
  std::minstd_rand random(1);
  HrdState state = buffer(kConstantRate, 60);
  double content = 0.6 * kSize;
  uint32_t ticks = 0;
  for (int i = 0; i < 2000; ++i) {
    const bool begins_period = i % 30 == 0;
    const uint32_t duration = 2 + random() % 2;  // with pull-down
    // Stays 200 bits below the content, more than the 160 kept, so that no picture causes a
    // deficit.
    const int64_t bits = std::min<int64_t>(random() % 100'000, static_cast<int64_t>(content) - 200);
    if (begins_period) {
      // The delay counts in units of 90 kHz: 600,000 bits at 1,000,000 a second take 0.6 seconds,
      // or 54,000 units.
      EXPECT_NEAR(state.initial_cpb_removal_delay(ticks), content / kRate * 90000, 1);
    }
    state.add_picture({ticks, duration, begins_period}, bits, 0);
    EXPECT_EQ(state.deficit_bits(), 0);
    // Filler leaves the buffer together with its picture.
    content -= static_cast<double>(bits + state.filler_bits());
    ASSERT_NEAR(state.fullness_bits(), content, 2) << i;
    content += kRate / 50.0 * duration;
    ASSERT_LE(content, kSize) << i;
    // A picture that begins a period is itself timed from the period before, so the count restarts
    // only behind it.
    ticks = (begins_period ? 0 : ticks) + duration;
  }
}

TEST(HrdState, StaysFullBetweenSmallPicturesOfAVariableRate) {
  HrdState state = buffer(kVariableRate, 50);
  uint32_t ticks = 0;
  for (int i = 0; i < 100; ++i, ticks += 2) state.add_picture({ticks, 2, i == 0}, 1000, 0);
  // Each picture takes 1000 bits while 40,000 could arrive, so the buffer is full again before
  // each removal. That is why 900,000 bits fit afterwards.
  EXPECT_NEAR(state.fullness_bits(), kSize - 1000, 20);
  EXPECT_EQ(state.filler_bits(), 0);
  state.add_picture({ticks, 2, false}, 900'000, 0);
  EXPECT_EQ(state.deficit_bits(), 0);
}

TEST(HrdState, GoesOnWithAnotherRate) {
  HrdState before = buffer(kConstantRate, 50);
  before.add_picture(kFirst, 100'000, 0);
  HrdState after = buffer(kConstantRate, 90);
  // The 90 per cent of the new state must give way to the 400,000 bits that the old one has left.
  after.take_over_from(before);
  EXPECT_EQ(after.initial_cpb_removal_delay(2), before.initial_cpb_removal_delay(2));
  EXPECT_EQ(after.fullness_bits(), before.fullness_bits());
}

}  // namespace
}  // namespace h264out

/*
 * Checks how a wanted bit rate is shared out among pictures, on made-up picture sizes and without
 * coding anything. A simulated stream describes each picture to begin_picture(), spends bits by
 * the targets it gets, and reports them to end_picture(), which returns the bytes of stuffing to
 * add. The rate object carries its state from picture to picture, so the order of these calls
 * matters and each simulation starts with a new object. The sizes follow fixed formulas, so
 * results repeat.
 */
#include "transrate/rate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace h264out {
namespace {

constexpr int kFrames = 1500;

SliceType type_of(int frame) {
  return frame % 50 == 0 ? kSliceI : frame % 3 == 1 ? kSliceP : kSliceB;
}
int64_t bytes_of(int frame) {
  // Indexed by slice type, in the order P, B, I.
  static constexpr double kSizes[] = {10'000, 1750, 40'000};
  // The sine moves the size between 0.7 and 1.1 of the value in the table.
  return static_cast<int64_t>(kSizes[type_of(frame)] * (0.9 + 0.2 * std::sin(frame)));
}

// Simulates a stream and returns the rate of the output, divided by the wanted one. Pictures take their
// budget, but modes and vectors keep their bits, and no picture grows.
double reached_part(double wanted_share, bool fields) {
  double input = 0, output = 0;
  for (int frame = 0; frame < kFrames; ++frame) input += static_cast<double>(bytes_of(frame));
  const double wanted = wanted_share * input;
  // From bytes for the whole stream to bits per second: 1500 frames at 25 are 60 seconds.
  TransrateRate rate(static_cast<int64_t>(8 * wanted * 25 / kFrames), 25);
  for (int i = 0; i < kFrames << fields; ++i) {
    const int frame = i >> fields;
    const int64_t bytes = bytes_of(frame) >> fields;
    const TransrateRate::Picture picture = {.type = type_of(frame),
                                            .field = fields,
                                            .second_field = fields && i % 2 == 1,
                                            .mbs = 396,
                                            .input_bytes = bytes,
                                            .header_bytes = 20};
    const PictureTargets targets = rate.begin_picture(picture);
    const int64_t own = 8 * (bytes - 20);
    // Stands in for the coder: a kept QP costs what the input did, and other pictures follow the
    // budget between a seventh of that and all of it.
    const int64_t bits = targets.keep_qp ? own : std::clamp(targets.budget_bits, own / 7, own);
    output +=
        static_cast<double>(bits) / 8 + 20 + static_cast<double>(rate.end_picture(picture, bits, 4 * 396));
  }
  return output / wanted;
}

TEST(TransrateRate, ReachesWhatIsWanted) {
  for (bool fields : {false, true})
    for (double share : {0.25, 0.5, 0.7, 0.95})
      EXPECT_NEAR(reached_part(share, fields), 1, 0.04) << share << fields;
}

TEST(TransrateRate, CountsHeaders) {
  TransrateRate rate(8 * 1000 * 25, 25);
  // The headers alone fill the 1000 bytes that a picture may have, so nothing is missing even with
  // no other bits.
  const TransrateRate::Picture picture = {
      .type = kSliceP, .mbs = 396, .input_bytes = 2000, .header_bytes = 1000};
  int64_t stuffing = 0;
  for (int i = 0; i < 100; ++i) {
    rate.begin_picture(picture);
    stuffing += rate.end_picture(picture, 0, 0);
  }
  EXPECT_EQ(stuffing, 0);
}

TEST(TransrateRate, FillsUpWhatIsTooSmall) {
  // Pictures don't grow, so twice the input rate can only be reached with stuffing.
  EXPECT_NEAR(reached_part(2, false), 1, 0.1);
}

// The HRD rate of a variable stream is the highest that it may have.
TEST(TransrateRate, BelievesLittleOfTheRateInTheHeaders) {
  constexpr int64_t kBytes = 5000;
  for (int64_t excess : {1, 3, 10, 1 << 30}) {
    TransrateRate rate(8 * kBytes * 25 / 2, 25);
    rate.set_input_bit_rate(8 * kBytes * 25 * excess);
    const PictureTargets targets = rate.begin_picture({.mbs = 396, .input_bytes = kBytes});
    // Half of the input is 20'000 bits, give or take 2000, whatever rate the headers claim.
    EXPECT_NEAR(static_cast<double>(targets.budget_bits), 8 * kBytes / 2, 8 * kBytes / 20) << excess;
  }
}

TEST(TransrateRate, NeverStuffsMoreThanAUnitHolds) {
  TransrateRate rate(20'000'000, 25);
  rate.reset(0.001);  // as the stream has it
  int64_t most = 0;
  for (int i = 0; i < 100; ++i) {
    const TransrateRate::Picture picture = {
        .type = kSliceP, .mbs = 396, .input_bytes = 100, .header_bytes = 20};
    rate.begin_picture(picture);
    most = std::max(most, rate.end_picture(picture, 640, 0));
  }
  // Equality shows that the limit is reached as well as kept.
  EXPECT_EQ(most, 14'155'776);
}

// The first picture knows nothing of the input but its size.
TEST(TransrateRate, KeepsEveryQpOfAStreamThatFits) {
  // Allows 10'000 bytes for a picture, while the largest has 2000 + 49 * 10 = 2490.
  TransrateRate rate(8 * 10'000 * 25, 25);
  for (int i = 0; i < 300; ++i) {
    const TransrateRate::Picture picture = {
        .type = type_of(i), .mbs = 396, .input_bytes = 2000 + i % 50 * 10, .header_bytes = 20};
    const PictureTargets targets = rate.begin_picture(picture);
    EXPECT_TRUE(targets.keep_qp && targets.delta_max == 0 && targets.delta_base <= 0) << i;
    rate.end_picture(picture, 8 * (picture.input_bytes - 20), 0);
  }
}

}  // namespace
}  // namespace h264out

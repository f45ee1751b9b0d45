/*
 * Feeds synthetic pictures through QueueUnderTest and checks what the look-ahead decides and
 * measures. A drawn scene that moves, fades or flashes goes in frame by frame, and the tests look
 * at the type, request or cost sums of the frames that come out. One test repeats the measurements
 * across processor levels and thread counts. The last part recomputes the intra cost in plain
 * loops, from the choice of a prediction through a Hadamard transform to a bit count, and holds
 * the kernels of every level to exactly that number.
 */
#include <h264out/video_types.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <map>
#include <random>
#include <string>
#include <thread>

#include "input/frame_analysis.h"
#include "input/lookahead_kernels.h"
#include "input/queue_fixture.h"

namespace h264out {
namespace {

constexpr int kWidth = 320, kHeight = 192;

// A picture of a scene that pans by a pixel with every frame.
TestPicture scene(int number, int time, double light = 1, double shade = 0) {
  TestPicture picture(kWidth, kHeight);
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      // x and time enter as a sum, so a later frame is the earlier one moved to the left. A higher
      // number raises one frequency and lowers the other, which makes scenes 1 and 2 unlike enough
      // for a cut. Without light and shade the values stay within 110 +- 70, clear of the clamp.
      const double u = (x + time) * 0.11 * number, v = y * 0.07 * (3 - number);
      const double value = 110 + 40 * std::sin(u + std::sin(v)) + 30 * std::sin(v * 3 - u * 0.3);
      picture.samples[static_cast<size_t>(y * kWidth + x)] =
          static_cast<uint8_t>(std::clamp(value * light + shade, 0.0, 255.0));
    }
  return picture;
}

struct Seen {
  PictureType type;
  int32_t request;
};

// What becomes of each frame, by input number.
template <class MakePicture>
std::map<int, Seen> code(InternalSettings settings, int frames, MakePicture make_picture) {
  settings.EnableSCD = 1;
  settings.MaxIntraPeriod = 0;
  QueueUnderTest test(coding_params(settings, kWidth, kHeight));
  std::map<int, Seen> seen;
  for (int i = 0; i < frames; ++i) {
    const TestPicture picture = make_picture(i);
    EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    // The flush has to come before the last round of taking, or frames held back for the
    // look-ahead would be missing from the result.
    if (i == frames - 1) test.queue->flush();
    while (SourceFrame* frame = test.queue->take_frame()) {
      seen[frame->input_number] = {frame->type, frame->type_request};
      test.queue->release_frame(frame);
    }
  }
  return seen;
}

TEST(LookAhead, FindsCutsButNoFlashes) {
  InternalSettings settings = quick_settings();
  for (const int b_frames : {0, 2}) {
    settings.BFramesCount = b_frames;
    // The scene changes for good at frame 12, but frame 20 alone is a flash, where the middle
    // value of 110 becomes 110 * 0.4 + 140 = 184.
    const auto seen = code(settings, 30, [](int i) {
      const int number = i < 12 ? 1 : 2;
      return i == 20 ? scene(number, i, 0.4, 140) : scene(number, i);
    });
    ASSERT_EQ(seen.size(), 30u);
    for (const auto& [number, frame] : seen)
      EXPECT_EQ(frame.type == kPictureI, number == 0 || number == 12) << number;
    EXPECT_EQ(seen.at(12).request, kRequestSceneCut);
  }
}

TEST(LookAhead, LeavesCutsThatFollowTooSoon) {
  InternalSettings settings = quick_settings();
  for (const int period : {12, 13}) {
    settings.MinIntraPeriod = period;
    const auto seen = code(settings, 16, [](int i) { return scene(i < 12 ? 1 : 2, i); });
    EXPECT_EQ(seen.at(12).type == kPictureI, period == 12) << period;
  }
}

TEST(LookAhead, AsksForWeightsInFades) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 1;
  settings.WeightedPred = 1;
  // The light falls from 13/14 at frame 12 to 2/14 at frame 23.
  const auto seen = code(settings, 24, [](int i) { return scene(1, i, i < 12 ? 1 : 1 - (i - 11) / 14.0); });
  for (const auto& [number, frame] : seen) {
    if (frame.type != kPictureP) {
      EXPECT_NE(frame.request, kRequestWeighted);
    } else {
      EXPECT_EQ(frame.request == kRequestWeighted, number >= 12) << number;
    }
  }
}

// The sums of the second of two frames.
AnalysisSums sums_after(const TestPicture& first, const TestPicture& second, int depth) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = settings.WeightedPred = 0;
  settings.Profile = kProfileHigh10;
  settings.BitDepthLuma = settings.BitDepthChroma = depth;
  const CscFourccFrame& size = first.request.frame;
  QueueUnderTest test(
      coding_params(settings, static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)), 1, 2);
  for (const TestPicture* picture : {&first, &second})
    EXPECT_EQ(test.queue->put_frame(picture->request), SourceQueue::kOk);
  test.queue->flush();
  // Without B pictures the frames come in input order; the first is taken just to reach the
  // second.
  test.queue->take_frame();
  return test.queue->take_frame()->sums;
}

// This must also hold where only some rows are searched. The costs of deep samples must stop at the largest
// number.
TEST(LookAhead, CountsEveryBlockOfLargeFrames) {
  // The blocks are half of the macroblocks: 20 * 12 / 2 = 120 and 120 * 66 / 2 = 3960. The 8-bit
  // cost builds on a difference of 64 in each of 256 samples; at 10 bits, light samples of 230
  // drive it to the limit of a 16-bit number.
  const struct {
    int width, height, depth, blocks, cost;
  } cases[] = {{320, 192, 8, 120, 256 * 64 - 256},
               {320, 192, 10, 120, UINT16_MAX},
               {1920, 1056, 8, 3960, 256 * 64 - 256}};
  for (const auto& c : cases) {
    TestPicture grey(c.width, c.height), light(c.width, c.height);
    std::ranges::fill(light.samples, c.depth == 8 ? 192 : 230);
    const AnalysisSums sums = sums_after(grey, light, c.depth);
    EXPECT_EQ(sums.intra_mbs + sums.inter_mbs, c.blocks);
    EXPECT_EQ(sums.inter_cost, c.blocks * c.cost);
  }
}

TEST(LookAhead, FollowsMotion) {
  // The second picture is the first one moved by 9 pixels. Its right edge shows columns that the
  // first one lacks, so not all 120 blocks can match.
  const AnalysisSums sums = sums_after(scene(1, 0), scene(1, 9), 8);
  EXPECT_GT(sums.still_mbs, 90);  // of 120: those that are found exactly
}

// What is bright, has contrast or texture masks coding errors, or shows them if the strength is negative.
TEST(LookAhead, MasksByTheMeasureAskedFor) {
  TestPicture grey(kWidth, kHeight);
  std::fill_n(grey.samples.begin(), kWidth * kHeight, uint8_t{200});
  // A flat picture has no contrast and no texture. Negative strengths invert the measure: 255 -
  // 200 = 55 for luma, 255 - 0 = 255 for contrast. Mixed ones are weighted by their size: (30 *
  // 200 + 10 * 255) / 40 = 213.75, cut to 213.
  const struct {
    int luma, contrast, complexity;
    uint32_t mean;
  } cases[] = {{100, 0, 0, 200},  {-100, 0, 0, 55}, {0, 100, 0, 0},
               {0, -100, 0, 255}, {0, 0, 100, 0},   {30, -10, 0, 213}};
  for (const auto& c : cases) {
    InternalSettings settings = quick_settings();
    settings.MaskingStrength = {c.luma, c.contrast, c.complexity};
    QueueUnderTest test(coding_params(settings, kWidth, kHeight));
    EXPECT_EQ(test.queue->put_frame(grey.request), SourceQueue::kOk);
    test.queue->flush();
    EXPECT_EQ(test.queue->take_frame()->masking_mean, c.mean) << c.luma << " " << c.contrast;
  }
}

std::string measurements(const SourceFrame& frame) {
  const AnalysisSums& sums = frame.sums;
  std::string text;
  for (const int64_t value :
       {int64_t{sums.best_cost}, int64_t{sums.intra_cost}, int64_t{sums.inter_cost_wp},
        int64_t{sums.intra_mbs}, int64_t{sums.still_mbs}, int64_t{frame.masking_mean},
        int64_t{frame.high_frequency_ratio},
        frame.activity_ratios ? static_cast<int64_t>(frame.activity_ratios[77] * 1e6) : 0})
    text += std::to_string(value) + " ";
  return text + "\n";
}

// A frame's measurements depend neither on threads nor on the processor.
TEST(LookAhead, MeasuresTheSameEverywhere) {
  for (const int depth : {8, 10})
    for (const bool intra_only : {false, true}) {
      InternalSettings settings = quick_settings();
      settings.Profile = depth == 8 ? 100 : 110;
      settings.BitDepthLuma = settings.BitDepthChroma = depth;
      settings.WeightedPred = settings.WeightedBiPred = 1;
      settings.MaskingStrength = {30, -40, 50};
      settings.FGOStrength = 50;
      if (intra_only) settings.VideoType = H264OUT_TYPE_RP2027_INTRA_50;
      std::optional<std::string> expected;
      for (const int level : {1, 5, 6, 7, 8, 0})
        for (const int workers : {0, 3}) {
          settings.CpuOpt = level;
          QueueUnderTest test(coding_params(settings, kWidth, kHeight), 1, workers);
          constexpr int kFrames = 6;
          // Frames are put and taken on two threads, so their timing varies from run to run while
          // the measurements must not.
          std::thread host([&] {
            for (int i = 0; i < kFrames; ++i)
              EXPECT_EQ(test.queue->put_frame(scene(1, 3 * i, 1 - 0.05 * i).request), SourceQueue::kOk);
            test.queue->flush();
          });
          std::string measured;
          for (int taken = 0; taken < kFrames;) {
            // The count is read before the queue is asked. If the bell rings between a failed
            // take_frame and the wait, the count is already past this value and the ring is not
            // missed.
            const uint64_t seen = test.bell.count();
            if (SourceFrame* const frame = test.queue->take_frame()) {
              // Has to come before the release, which gives the slot back.
              measured += measurements(*frame);
              test.queue->release_frame(frame);
              ++taken;
            } else {
              test.bell.wait_past(seen);
            }
          }
          host.join();
          // The first run is compared with itself and sets the text for the 11 that follow.
          EXPECT_EQ(measured, expected.value_or(measured)) << level << " " << workers;
          expected = measured;
        }
    }
}

// The lengths of the Hadamard coefficients of four 8x8 blocks.
template <class Pixel>
uint32_t expected_bits(const Pixel* block, const Pixel* prediction, const uint16_t* weights) {
  uint32_t total = 0;
  // Corners of the 8x8 blocks in a macroblock 16 samples wide; 128 is 8 lines down.
  for (const int origin : {0, 8, 128, 136}) {
    uint32_t bits = 0;
    for (int u = 0; u < 8; ++u)
      for (int v = 0; v < 8; ++v) {
        int64_t coefficient = 0;
        for (int i = 0; i < 64; ++i) {
          const int at = origin + i / 8 * 16 + i % 8;
          // The sign of a Hadamard basis function is the parity of the bits that position and
          // frequency have in common, x and y together.
          const bool negative = (std::popcount(static_cast<unsigned>(i % 8 & u)) +
                                 std::popcount(static_cast<unsigned>(i / 8 & v))) %
                                    2 !=
                                0;
          coefficient += (block[at] - prediction[at]) * (negative ? -1 : 1);
        }
        // Needs 64 bits, as 64 * 1023 times a weight near 61,000 exceeds a signed 32-bit number. A
        // coefficient of 16,320 with weight 32,768 gives 8,160, then 8,160 * 2622 >> 16 = 326,
        // which is 9 bits long and adds 18.
        const auto level =
            static_cast<uint64_t>((std::abs(coefficient) * weights[8 * u + v] >> 16) * 2622 >> 16);
        bits += 2 * static_cast<uint32_t>(std::bit_width(level));
      }
    // Rounded for each 8x8 block; rounding the total once could give another number.
    total += (bits + 2) >> 2;
  }
  return total;
}

// Predicts an 8x8 block in all three modes, the last one first: at equal cost, that is the order of
// preference. Returns the number of the best one.
template <class Pixel>
int predict(const Pixel* block, int stride, bool has_left, bool has_top, int neutral, Pixel* best) {
  const auto top = [&](int x) { return has_top ? int{block[x - stride]} : neutral; };
  const auto left = [&](int y) { return has_left ? int{block[y * stride - 1]} : neutral; };
  // The 8 rounds the mean of the 16 edge samples, where missing ones count as neutral.
  int sum = 8, best_mode = 2;
  for (int i = 0; i < 8; ++i) sum += top(i) + left(i);
  int least = INT32_MAX;
  for (const int mode : {2, 0, 1}) {
    // Mode 2 needs no neighbours and comes first, so best is filled in any case.
    if ((mode == 0 && !has_top) || (mode == 1 && !has_left)) continue;
    int sad = 0;
    const auto predicted = [&](int x, int y) { return mode == 0 ? top(x) : mode == 1 ? left(y) : sum >> 4; };
    for (int i = 0; i < 64; ++i) sad += std::abs(block[i / 8 * stride + i % 8] - predicted(i % 8, i / 8));
    if (sad >= least) continue;
    least = sad;
    best_mode = mode;
    for (int i = 0; i < 64; ++i) best[i / 8 * 16 + i % 8] = static_cast<Pixel>(predicted(i % 8, i / 8));
  }
  return best_mode;
}

template <class Pixel>
uint32_t expected_cost(const Pixel* mb, int stride, bool has_left, bool has_top, int neutral,
                       const uint16_t* weights) {
  Pixel block[256], prediction[256];
  for (int i = 0; i < 256; ++i) block[i] = mb[i / 16 * stride + i % 16];
  int cost = 4, last_mode = 2;
  for (int i = 0; i < 4; ++i) {
    const int x = i % 2 * 8, y = i / 2 * 8;
    // The right and lower blocks have neighbours inside the macroblock, even where the macroblock
    // itself has none.
    const int mode = predict(mb + y * stride + x, stride, has_left || x > 0, has_top || y > 0, neutral,
                             prediction + 16 * y + x);
    // A change of mode costs the distance between the numbers: modes 2, 0, 0, 1 add 0 + 2 + 0 + 1
    // = 3 to the initial 4.
    cost += std::abs(mode - last_mode);
    last_mode = mode;
  }
  return static_cast<uint32_t>(cost) + expected_bits(block, prediction, weights);
}

template <class Pixel>
void check_bits(int max) {
  constexpr int kStride = 20;
  std::mt19937 random(3);
  // One line more than the macroblock has, for the samples above it; the stride leaves room for
  // the column to its left.
  Pixel picture[17 * kStride];
  uint16_t weights[64];
  for (int run = 0; run < 1000; ++run) {
    // Noise of many strengths, and patterns of full contrast that add up in single coefficients.
    const int noise = max >> run % 8, columns = static_cast<int>(random() % 8),
              rows = static_cast<int>(random() % 8);
    for (int i = 0; i < 17 * kStride; ++i) {
      // High where exactly one of the two masks hits: columns = 4 with rows = 0 gives vertical
      // stripes four samples wide.
      const bool high = ((i % kStride & columns) != 0) != ((i / kStride & rows) != 0);
      picture[i] = static_cast<Pixel>(run % 3 == 0 ? high * max : random() % (noise + 1));
    }
    for (uint16_t& weight : weights) weight = static_cast<uint16_t>(6000 + random() % 55000);
    const bool has_left = random() % 4 != 0, has_top = random() % 4 != 0;
    const Pixel* const mb = picture + kStride + 1;
    const uint32_t expected = expected_cost(mb, kStride, has_left, has_top, (max + 1) / 2, weights);
    // Every level is held to the plain calculation and not to another level, so an error that all
    // of them share shows as well.
    for (int level = 0; level < kCpuLevelCount; ++level)
      ASSERT_EQ(lookahead_kernels<Pixel>(static_cast<CpuLevel>(level))
                    .intra_cost(mb, kStride, has_left, has_top, (max + 1) / 2, weights),
                expected)
          << level;
  }
}

TEST(LookAhead, EstimatesBitsOfIntraMacroblocks) {
  check_bits<uint8_t>(255);
  check_bits<uint16_t>(1023);
}

}  // namespace
}  // namespace h264out

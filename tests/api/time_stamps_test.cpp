/*
 * Checks the decoding and presentation times that TimeStamps gives to pictures in coding order.
 * Random streams test the rules for all times: decoding is never after presentation and never goes
 * back. Fixed streams then compare field pairs with frames and work out exact values for the
 * host's clock. A TimeStamps object carries state from picture to picture, so each needs its own
 * pictures in coding order, and two objects are compared by feeding both the same record.
 */
#include "api/time_stamps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "records/source_frame.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// The coding order of the B pictures between two anchors, if there are 1 to 7 of them.
using Pattern = std::vector<std::vector<int>>;
const Pattern kInOrder = {
    {0}, {0, 1}, {0, 1, 2}, {0, 1, 2, 3}, {0, 1, 2, 3, 4}, {0, 1, 2, 3, 4, 5}, {0, 1, 2, 3, 4, 5, 6}};
// Entry run - 1 is for a run of that length, and its numbers are display positions within the run.
// After anchor 0, {1, 0, 2} gives the coding order 0, 4, 2, 1, 3.
const Pattern kPyramid = {
    {0}, {0, 1}, {1, 0, 2}, {1, 0, 2, 3}, {1, 0, 3, 2, 4}, {1, 0, 4, 2, 3, 5}, {3, 1, 0, 2, 5, 4, 6}};
const Pattern kReferences = {
    {0}, {0, 1}, {1, 0, 2}, {1, 0, 2, 3}, {2, 0, 1, 3, 4}, {2, 0, 1, 3, 4, 5}, {2, 0, 1, 4, 3, 5, 6}};

// Fields for which a frame is displayed, by its place in display order: mode 1 gives 2, 3, 2, 3
// and mode 5 gives 6, 4, 6, 4. Modes 0, 3 and 6 take the default.
int32_t fields_shown(int32_t pulldown_mode, int frame) {
  switch (pulldown_mode) {
    case 1:
      return 2 + frame % 2;
    case 2:
      return 3 - frame % 2;
    case 4:
      return 4 + 2 * (frame % 2);
    case 5:
      return 6 - 2 * (frame % 2);
    case 7:
      return 4;
    case 8:
      return 6;
    default:
      return 2;
  }
}

// Frames in coding order, with runs of B pictures that scene cuts shorten at random.
std::vector<int> coding_order(int frames, int b_pictures, const Pattern& pattern, std::mt19937& random) {
  std::vector<int> order = {0};
  for (int anchor = 0; anchor + 1 < frames;) {
    int run = random() % 4 == 0 ? static_cast<int>(random() % (b_pictures + 1)) : b_pictures;
    // The last anchor must be an existing frame. The loop's condition keeps this limit from going
    // below zero, and at zero the next frame is an anchor itself.
    run = std::min(run, frames - anchor - 2);
    order.push_back(anchor + run + 1);
    if (run > 0)
      for (const int b : pattern[run - 1]) order.push_back(anchor + 1 + b);
    anchor += run + 1;
  }
  return order;
}

// This holds with and without the host's times, and however long the gaps between them are. Times without a
// gap change no distance, at least without pull-down.
TEST(TimeStamps, NeverLateAndNeverBack) {
  struct Case {
    int32_t references, pyramid;
    const Pattern& pattern;
  };
  constexpr int64_t kHostStart = 1'000'000'000;
  constexpr int64_t kFrameTicks = 27'000'000 / 25;
  constexpr int32_t kOffset = 36'000 * 50;  // the first frame is shown at ten o'clock
  // The fixed seed makes a failure repeatable. All cases draw from this one generator, so a change
  // to one case also changes the streams of those after it.
  std::mt19937 random(1);
  for (const Case& c : {Case{0, 0, kInOrder}, Case{1, 0, kReferences}, Case{1, 1, kPyramid}}) {
    for (int32_t mode = 0; mode <= 8; ++mode) {
      for (int32_t b_pictures = 0; b_pictures <= 7; ++b_pictures) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << b_pictures << " B");
        InternalSettings settings;
        settings.BFramesCount = b_pictures;
        settings.BFramesReference = c.references;
        settings.PyramidCoding = c.pyramid;
        settings.PulldownMode = mode;
        settings.PulldownFieldOffset = kOffset;
        // The same pictures go to all three: without host times, with host times at even
        // distances, and with irregular ones.
        TimeStamps own(settings), even(settings), with_gaps(settings);

        constexpr int kFrames = 60;
        std::vector<int32_t> shown = {kOffset};
        std::vector<int64_t> host_times = {kHostStart};
        for (int i = 1; i < kFrames; ++i) {
          // Built in display order, so that frame 3 in mode 1 starts 2 + 3 + 2 = 7 fields after
          // the first.
          shown.push_back(shown.back() + fields_shown(mode, i - 1));
          host_times.push_back(host_times.back() + 1 +
                               random() % (random() % 8 == 0 ? 9'000'000 : 1'000'000));
        }
        PictureTime last, last_with_gaps;
        int newest = -1;
        OutputRecord record;
        record.settings = &settings;
        record.decoding_count = kOffset;
        // The gap stays as short as the order of the pictures asks for.
        const int64_t longest = (b_pictures + 1) * kFrameTicks * (pulldown_triples_frames(mode) ? 6 : 4);
        for (const int frame : coding_order(kFrames, b_pictures, c.pattern, random)) {
          // Coded streams also have P pictures that are shown before an earlier one.
          record.picture_type = frame > newest || random() % 8 == 0 ? kPictureP : kPictureB;
          newest = std::max(newest, frame);
          // This counts two fields for every frame whatever the mode, while presentation_count
          // includes the fields that pull-down adds.
          record.display_count = 2 * frame;
          record.presentation_count = shown[frame];
          const PictureTime time = own.next(record, nullptr);
          ASSERT_LE(time.decoding, time.presentation);
          ASSERT_GE(time.decoding, last.decoding);
          // With 2 B pictures and the factor 4 the limit is 3 * 1'080'000 * 4 = 12'960'000 ticks,
          // or 0.48 seconds.
          ASSERT_LE(time.presentation - time.decoding, longest);

          FrameTimeStamp host{kHostStart + time.presentation, {}, H264OUT_TIME_27MHZ};
          if (mode == 0) {
            ASSERT_EQ(even.next(record, &host).decoding, kHostStart + time.decoding) << frame;
          }

          host.time = host_times[frame];
          const PictureTime gap = with_gaps.next(record, &host);
          ASSERT_EQ(gap.presentation, host.time);
          ASSERT_LE(gap.decoding, gap.presentation) << frame;
          ASSERT_GE(gap.decoding, last_with_gaps.decoding) << frame;
          last = time;
          last_with_gaps = gap;
          // Grows in coding order, by the fields of the frame just coded, whereas shown grows in
          // display order.
          record.decoding_count += fields_shown(mode, frame);
        }
      }
    }
  }
}

// Both fields of a pair are decoded when a frame in their place would be.
TEST(TimeStamps, AreTheSameForFieldPairsAndFrames) {
  InternalSettings frame_settings;
  frame_settings.BFramesCount = 1;
  InternalSettings field_settings = frame_settings;
  field_settings.InterlaceMode = kFieldCoding;
  TimeStamps of_frames(frame_settings), of_fields(field_settings);
  OutputRecord record;
  for (const int frame : {0, 2, 1, 4, 3, 5, 7, 6}) {
    record.picture_type = frame == 1 || frame == 3 || frame == 6 ? kPictureB : kPictureP;
    record.presentation_count = 2 * frame;
    record.settings = &frame_settings;
    // The frame has to be stamped first, because the loop below raises the counts of the shared
    // record.
    const PictureTime expected = of_frames.next(record, nullptr);
    record.settings = &field_settings;
    for (int field = 0; field < 2; ++field) {
      const PictureTime time = of_fields.next(record, nullptr);
      EXPECT_EQ(time.decoding, expected.decoding) << frame << ", field " << field;
      EXPECT_EQ(time.presentation, expected.presentation) << frame << ", field " << field;
      ++record.presentation_count;
      ++record.decoding_count;
    }
  }
}

TEST(TimeStamps, FollowTheHostsClock) {
  InternalSettings settings;
  settings.TimeScale = 30000;
  settings.NumUnitsInTick = 1001;
  settings.BFramesCount = 1;
  TimeStamps stamps(settings);
  OutputRecord record;
  record.settings = &settings;
  record.picture_type = kPictureP;
  stamps.next(record, nullptr);
  record.display_count = 2;
  record.presentation_count = 4;
  const PictureTime time = stamps.next(record, nullptr);
  // A frame lasts 27'000'000 * 1001 / 30000 = 900'900 ticks, and a count of 4 fields is two
  // frames.
  EXPECT_EQ(time.presentation, 2 * 900'900);
  EXPECT_EQ(time.decoding, 0);

  // 10 MHz become 27 MHz, and the picture keeps its distance from decoding to display.
  record.display_count = 4;
  record.presentation_count = 8;
  const FrameTimeStamp host_time{10'000'000, {}, H264OUT_TIME_10MHZ};
  const PictureTime moved = stamps.next(record, &host_time);
  EXPECT_EQ(moved.presentation, 27'000'000);
  EXPECT_EQ(moved.decoding, 27'000'000 - 3 * 900'900);

  const FrameTimeStamp late{2'000'000'000'000'000'003, {}, H264OUT_TIME_10MHZ};
  // Times 27 first, this would overflow 64 bits. Tens and remainder apart fit:
  // 200'000'000'000'000'000 * 27, plus 3 * 27 / 10 = 8 rounded down.
  EXPECT_EQ(stamps.next(record, &late).presentation, 5'400'000'000'000'000'008);
}

}  // namespace
}  // namespace h264out

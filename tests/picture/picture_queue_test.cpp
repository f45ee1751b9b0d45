/*
 * Sends source frames, and in two tests pictures of a given stream, through a PictureQueue and
 * checks their numbers, removal times and output delays. pictures() serves the tests that only
 * compare lists: it puts frames one by one, drains the queue after each and flushes at the end.
 * The tests with given pictures drive the queue themselves, because the order of coded and placed
 * pictures matters there. Both kinds share one numbering and one clock, so that one can follow the
 * other.
 */
#include "picture/picture_queue.h"

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <functional>
#include <string>

#include "input/queue_fixture.h"
#include "picture/hrd_state.h"

namespace h264out {
namespace {

constexpr int32_t kHeight = 320;  // enough for the slices of every format

// Codes `frames` frames, every third an IDR frame, and describes each picture.
std::vector<std::string> pictures(const std::function<void(InternalSettings&)>& change, int frames,
                                  const std::function<std::string(const EncoderPicture&)>& describe) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  settings.MaxIntraPeriod = 3;
  // Comes after the defaults, so that a test can replace them, and before the parameters are
  // derived from the settings.
  change(settings);
  const auto params = coding_params(settings, 64, kHeight);
  QueueUnderTest source(params);
  PictureQueue queue(params, *source.queue, 2, std::pmr::get_default_resource());
  TestPicture frame(64, kHeight);
  std::vector<std::string> result;
  // One source frame may give two fields or, with B frames, nothing yet, so this takes whatever is
  // ready. The picture is described before it goes back to the queue.
  const auto take = [&] {
    while (queue.peek()) {
      EncoderPicture* picture = queue.next_picture();
      result.push_back(describe(*picture));
      queue.release_picture(picture);
    }
  };
  for (int i = 0; i < frames; ++i) {
    EXPECT_EQ(source.queue->put_frame(frame.request), SourceQueue::kOk);
    take();
  }
  source.queue->flush();
  take();
  return result;
}

std::string type_of(const EncoderPicture& picture) {
  return (picture.is(kPicIdr) ? "D" : std::string(1, "IPBb"[picture.type])) + (picture.is(kPicFrame) ? ""
                                                                               : picture.is_bottom() ? "v"
                                                                                                     : "^");
}

TEST(PictureQueue, NumbersFrames) {
  const auto numbers = [](const EncoderPicture& p) {
    return type_of(p) + " poc " + std::to_string(p.poc) + " frame " + std::to_string(p.frame_num) + " idr " +
           std::to_string(p.idr_pic_id);
  };
  // With a period of three, the fourth frame starts over at poc 0 and frame 0, and its idr_pic_id
  // differs from that of the IDR frame before.
  EXPECT_EQ(pictures([](auto&) {}, 4, numbers),
            (std::vector<std::string>{"D poc 0 frame 0 idr 0", "P poc 2 frame 1 idr 0",
                                      "P poc 4 frame 2 idr 0", "D poc 0 frame 0 idr 1"}));
  const auto bottom_first = [](auto& s) { s.InterlaceMode = kFieldCoding, s.TopFieldFirst = 0; };
  // The field coded first gets the lower poc, here the bottom one. Both fields of a frame have the
  // same frame number, and only the first field of the IDR frame is an IDR picture.
  EXPECT_EQ(pictures(bottom_first, 2, numbers),
            (std::vector<std::string>{"Dv poc 0 frame 0 idr 0", "P^ poc 1 frame 0 idr 0",
                                      "Pv poc 2 frame 1 idr 0", "P^ poc 3 frame 1 idr 0"}));
}

TEST(PictureQueue, CountsRemovalTimesFromTheLastPeriod) {
  const auto times = [](const EncoderPicture& p) {
    return type_of(p) + std::to_string(p.ticks_since_bp) + "+" + std::to_string(p.duration_ticks);
  };
  const auto delayed = [](auto& s) { s.CpbRemovalDelay = 5; };
  // The delay of 5 applies to the first picture alone. The second IDR frame is removed three
  // frames of two ticks behind the first, which gives D6, and then the count starts anew.
  EXPECT_EQ(pictures(delayed, 7, times),
            (std::vector<std::string>{"D5+2", "P2+2", "P4+2", "D6+2", "P2+2", "P4+2", "D6+2"}));
  const auto fields = [](auto& s) { s.InterlaceMode = kFieldCoding; };
  // A field lasts one tick, so six fields make up a period and the next IDR field stands at 6.
  EXPECT_EQ(pictures(fields, 4, times), (std::vector<std::string>{"D^0+1", "Pv1+1", "P^2+1", "Pv3+1", "P^4+1",
                                                                  "Pv5+1", "D^6+1", "Pv1+1"}));
}

// Discs allow the first picture to wait for four ticks only.
TEST(PictureQueue, RemovesBFramesEarlyThatWouldBeShownLate) {
  // Prints the input number, the time of removal, the time of display and the time at which the
  // next picture would regularly be removed.
  const auto times = [](const EncoderPicture& p) {
    return std::to_string(p.source->input_number) + ": " + std::to_string(p.ticks_since_bp) + "-" +
           std::to_string(p.ticks_since_bp + p.output_delay) + " next " +
           std::to_string(p.ticks_since_bp + RemovalTime::of(p).duration);
  };
  const auto disc = [](int32_t pulldown, int32_t b_frames) {
    return [=](InternalSettings& s) {
      s.VideoType = H264OUT_TYPE_BLU_RAY;
      s.MaxIntraPeriod = 30;
      s.PulldownMode = pulldown;
      s.BFramesCount = b_frames;
      s.BFramesReference = b_frames == 3;
    };
  };
  // Frame 3 lets the next picture leave at 10, but frame 1 must be shown at 8, four ticks after
  // frame 0 appears at 4. It is therefore removed at 8, and its own next time stays at 16 as if it
  // had left at 10. Frame 2 is likewise taken at 14 instead of 16.
  EXPECT_EQ(pictures(disc(4, 2), 4, times), (std::vector<std::string>{"0: 0-4 next 4", "3: 4-18 next 10",
                                                                      "1: 8-8 next 16", "2: 14-14 next 20"}));
  // If four ticks are not enough, pictures must still be displayed in their order.
  EXPECT_EQ(pictures(disc(7, 3), 5, times),
            (std::vector<std::string>{"0: 0-4 next 4", "4: 4-20 next 8", "2: 8-12 next 12",
                                      "1: 10-10 next 16", "3: 16-16 next 20"}));
}

// This must hold for pictures that the encoder codes, for given ones, and for those whose headers can't be
// changed.
TEST(PictureQueue, TellsIdrPicturesInARowApart) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  // Makes each frame an IDR frame, so the ids of neighbours have to differ every time.
  settings.MaxIntraPeriod = 1;
  const auto params = coding_params(settings, 64, kHeight);
  QueueUnderTest source(params);
  PictureQueue queue(params, *source.queue, 2, std::pmr::get_default_resource());
  TestPicture frame(64, kHeight);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(source.queue->put_frame(frame.request), SourceQueue::kOk);
  source.queue->flush();
  const auto id_of_frame = [&] {
    // An empty queue gives an id that no expectation matches, so the test fails without using a
    // null pointer.
    if (queue.peek() == nullptr) return UINT32_MAX;
    EncoderPicture* const picture = queue.next_picture();
    EXPECT_TRUE(picture->is(kPicIdr));
    const uint32_t id = picture->idr_pic_id;
    queue.release_picture(picture);
    return id;
  };
  EXPECT_EQ(id_of_frame(), 0u);
  // The given picture has the id of the coded one before it, so it is moved on to 1.
  EXPECT_EQ(queue.place_stream_picture({.idr = true, .idr_pic_id = 0}).idr_pic_id, 1u);
  // Fixed headers keep their id, even though the picture before has the same one.
  EXPECT_EQ(queue.place_stream_picture({.idr = true, .idr_pic_id = 1, .fixed_headers = true}).idr_pic_id, 1u);
  // The next coded frame can still choose, and avoids the 1 that was placed last.
  EXPECT_EQ(id_of_frame(), 2u);
}

// The stream has needed a longer output delay than the frame.
TEST(PictureQueue, ShowsFramesBehindAStream) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  const auto params = coding_params(settings, 64, kHeight);
  QueueUnderTest source(params);
  PictureQueue queue(params, *source.queue, 1, std::pmr::get_default_resource());
  queue.begin_stream();
  EXPECT_EQ(queue.place_stream_picture({.idr = true, .output_delay = 8}).output_delay, 8u);
  EXPECT_EQ(queue.place_stream_picture({.display = 2, .output_delay = 8}).output_delay, 8u);
  // Must come before the frame is put, so that the frame is timed behind the two pictures of the
  // stream, at tick 4.
  source.queue->skip_ticks(queue.end_stream());
  const TestPicture frame(64, kHeight);
  EXPECT_EQ(source.queue->put_frame(frame.request), SourceQueue::kOk);
  source.queue->flush();
  ASSERT_NE(queue.peek(), nullptr);
  const EncoderPicture& picture = *queue.next_picture();
  EXPECT_EQ(picture.tick_position, 4u);
  // The stream showed its pictures 8 ticks after their removal. The frame keeps this distance and
  // appears at 12, so the display goes on without a jump.
  EXPECT_EQ(picture.ticks_since_bp + picture.output_delay, 8 + 4u);

  queue.begin_stream();
  // Only one field is placed, yet the stream takes up the two ticks of a whole frame.
  queue.place_stream_picture({.field = true, .idr = true});
  EXPECT_EQ(queue.end_stream(), 2u) << "the second field is lost";
}

TEST(PictureQueue, CameraFormatsCycleThroughThreeIds) {
  std::string ids;
  // These pictures all carry an id, and the digits are gathered in ids, so the descriptions
  // themselves can stay empty.
  pictures([](auto& s) { s.VideoType = H264OUT_TYPE_P2_INTRA_50; }, 7,
           [&](const EncoderPicture& p) {
             ids += std::to_string(p.idr_pic_id);
             return "";
           });
  EXPECT_EQ(ids, "3453453");
}

}  // namespace
}  // namespace h264out

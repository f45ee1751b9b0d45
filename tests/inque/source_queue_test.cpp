/*
 * Checks an input queue for two things: the coding order that it gives to groups of frames, and
 * that under random settings no frame is lost and none is shown late. The first test puts and
 * takes on one thread; the second gives the host a thread of its own, while the main thread holds
 * several frames at a time and sleeps on the bell when there is nothing to do.
 */
#include "inque/source_queue.h"

#include <random>
#include <string>
#include <thread>

#include "inque/queue_fixture.h"

namespace h264out {
namespace {

// "4P 2b 1B 3B" for input numbers and types in coding order; IDR frames have a D, referenced B frames a b.
std::string describe(const SourceFrame& frame) {
  // An IDR frame has a picture type as well, so it is tested first. The types index the string,
  // which fixes I, P and B as 0, 1 and 2.
  const char type = frame.idr ? 'D' : frame.type == kPictureB && frame.reference ? 'b' : "IPB"[frame.type];
  return std::to_string(frame.input_number) + type + " ";
}

// Empties the queue after each put, so the string shows the order in which frames become ready.
// Ended() is asked after the last release, when nothing is left inside.
std::string coded_order(const InternalSettings& settings, int frames) {
  QueueUnderTest test(coding_params(settings));
  std::string order;
  const auto take = [&] {
    while (SourceFrame* frame = test.queue->GetFrame()) {
      order += describe(*frame);
      test.queue->ReleaseFrame(frame);
    }
  };
  TestPicture picture;
  for (int i = 0; i < frames; ++i) {
    EXPECT_EQ(test.queue->PutFrame(picture.request), src_queue_c::kOk);
    take();
  }
  test.queue->Flush();
  take();
  EXPECT_TRUE(test.queue->Ended());
  return order;
}

TEST(SourceQueue, BringsGroupsIntoCodingOrder) {
  struct Case {
    int b_frames, references, pyramid, leading, frames;
    const char* order;
  };
  // In a full group the P frame leaves before the B frames that it closes: 3P comes ahead of 1B
  // and 2B. A referenced B frame precedes those that can use it, so 2b stands before 1B and 3B.
  const Case cases[] = {
      {0, 0, 0, 0, 3, "0D 1P 2P "},
      {2, 0, 0, 0, 8, "0D 3P 1B 2B 6P 4B 5B 7P "},
      {2, 0, 0, 0, 3, "0D 2P 1B "},
      {3, 1, 0, 0, 5, "0D 4P 2b 1B 3B "},
      {7, 1, 1, 0, 9, "0D 8P 4b 2b 1B 3B 6b 5B 7B "},
      {7, 1, 0, 0, 9, "0D 8P 3b 1B 2B 5b 4B 6B 7B "},
      {2, 0, 0, 1, 1, "-2D "},
      {2, 0, 0, 1, 5, "0D -2B -1B 2P 1B "},
  };
  for (const Case& c : cases) {
    InternalSettings settings = quick_settings();
    settings.BFramesCount = c.b_frames;
    settings.BFramesReference = c.references;
    settings.PyramidCoding = c.pyramid;
    settings.LeadingBFrames = c.leading;
    settings.MaxIntraPeriod = 30;
    EXPECT_EQ(coded_order(settings, c.frames), c.order) << c.frames << " frames, " << c.b_frames;
  }
}

// Whatever the settings, every frame comes out once, with a place in time that a decoder can keep, and the
// producer never waits for ever.
TEST(SourceQueue, NeitherLosesFramesNorHangs) {
  std::mt19937 random(1);
  const auto pick = [&](int below) { return static_cast<int32_t>(random() % below); };
  for (int run = 0; run < 400; ++run) {
    InternalSettings settings = quick_settings();
    settings.BFramesCount = pick(8);
    settings.BFramesReference = pick(2);
    settings.PyramidCoding = pick(2);
    settings.AdaptiveB = pick(2);
    settings.LeadingBFrames = pick(3) == 0;
    settings.EnableSCD = pick(2);
    settings.MaxIntraPeriod = pick(3) == 0 ? 0 : 8 + pick(30);
    settings.IDRPeriod = pick(4);
    settings.FixedIntraGrid = pick(2);
    settings.InterlaceMode = pick(3);
    settings.PulldownMode = pick(9);
    settings.TopFieldFirst = pick(2);
    settings.EncodingBuffering = settings.Buffering = pick(4) == 0;
    settings.TimeScale = 8 * settings.NumUnitsInTick;
    const int32_t in_flight = 1 + pick(4);
    const int groups = 1 + pick(3), frames = pick(60);
    SCOPED_TRACE("run " + std::to_string(run));

    QueueUnderTest test(coding_params(settings), in_flight);
    src_queue_c& queue = *test.queue;
    // The seed is drawn while the lambda is made, on the main thread, so the two threads do not
    // share a generator.
    std::thread host([&, seed = random()] {
      std::mt19937 wishes(seed);
      TestPicture scenes[] = {TestPicture(64, 48, 1), TestPicture(64, 48, 2)};
      for (int group = 0; group < groups; ++group) {
        for (int i = 0; i < frames; ++i) {
          // One picture in eight is from the other scene, which puts scene changes at random
          // places.
          TestPicture& picture = scenes[wishes() % 8 == 0];
          const uint32_t wish = wishes() % 16;
          static constexpr TypeRequest kWishes[] = {kRequestIntra, kRequestIdr, kRequestIdrUnlessNear};
          picture.request.type_request = wish < 3 ? kWishes[wish] : kRequestNone;
          picture.request.pic_struct = static_cast<uint8_t>(wishes() % 9);
          EXPECT_EQ(queue.PutFrame(picture.request), src_queue_c::kOk);
        }
        queue.Flush();
      }
    });

    // As the loop does: frames go back when as many are in flight as there may be, or the input has ended.
    std::vector<SourceFrame*> taken;
    int out = 0;
    uint32_t coded_tick = 0;
    std::optional<int32_t> delay;
    while (out < groups * frames) {
      // Has to come before GetFrame(): a ring between an empty answer and the wait then changes
      // the count and is not slept through.
      const uint64_t seen = test.bell.count();
      SourceFrame* frame = nullptr;
      if (taken.size() < static_cast<size_t>(in_flight)) frame = queue.GetFrame();
      if (frame) {
        EXPECT_EQ(frame->idr, frame->display_index == 0);
        // A frame coded at tick 4 with an output delay of 0 and a tick of its own of 2 is shown 2
        // ticks late; all the others must have the same lag. The cast makes the wrapped unsigned
        // difference signed.
        const auto shown = static_cast<int32_t>(
            coded_tick + static_cast<uint32_t>(frame->timing.output_delay) - frame->timing.tick);
        EXPECT_EQ(shown, delay.value_or(shown)) << "frame " << frame->input_number << " is shown late";
        delay = shown;
        coded_tick += frame->field_count;
        taken.push_back(frame);
      } else if (taken.size() == static_cast<size_t>(in_flight) || (!taken.empty() && queue.Ended())) {
        queue.ReleaseFrame(taken.front());
        taken.erase(taken.begin());
        ++out;
      } else {
        test.bell.wait_past(seen);
      }
    }
    // The host may still be in its last Flush() when all frames are back, and it uses the queue
    // until then.
    host.join();
  }
}

}  // namespace
}  // namespace h264out

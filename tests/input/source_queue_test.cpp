/*
 * Drives an input queue from both ends and checks what leaves it: coding order, timing,
 * look-ahead, attached data, and the behaviour on abort and on lack of memory. A test puts
 * requests in, calls flush() to end a group, and takes frames until it gets a null pointer, giving
 * them back with release_frame(). Where the host has a thread of its own, the two sides share the
 * queue, and a consumer that finds nothing sleeps on the bell.
 */
#include "input/source_queue.h"

#include <atomic>
#include <latch>
#include <random>
#include <string>
#include <thread>

#include "api/watchdog.h"
#include "input/queue_fixture.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// "4P 2b 1B 3B" for input numbers and types in coding order; IDR frames have a D, referenced B frames a b.
std::string describe(const SourceFrame& frame) {
  // The IDR test comes first, or an IDR frame would print as its picture type. The lookup needs I,
  // P and B to be numbered 0, 1 and 2.
  const char type = frame.idr ? 'D' : frame.type == kPictureB && frame.reference ? 'b' : "IPB"[frame.type];
  return std::to_string(frame.input_number) + type + " ";
}

// Takes whatever is ready after each put, so a frame that comes late was held back by the queue
// and not by the caller. The flush settles the last, perhaps short, group.
std::string coded_order(const InternalSettings& settings, int frames) {
  QueueUnderTest test(coding_params(settings));
  std::string order;
  const auto take = [&] {
    while (SourceFrame* frame = test.queue->take_frame()) {
      order += describe(*frame);
      test.queue->release_frame(frame);
    }
  };
  TestPicture picture;
  for (int i = 0; i < frames; ++i) {
    EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    take();
  }
  test.queue->flush();
  take();
  EXPECT_TRUE(test.queue->ended());
  return order;
}

TEST(SourceQueue, BringsGroupsIntoCodingOrder) {
  struct Case {
    int b_frames, references, pyramid, leading, frames;
    const char* order;
  };
  // A group cut short by the flush ends in a P frame: of three inputs with two B frames, 2 becomes
  // the P and 1 the B. Of seven B frames the pyramid refers to 4, 2 and 6; without it 3 and 5 are
  // referenced. Leading B frames shift the numbers, so five inputs are -2 to 2 with the IDR at 0,
  // while a lone input is an IDR numbered -2.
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

// Streaming segments begin at multiples of the period, whatever else begins with an intra frame.
TEST(SourceQueue, KeepsTheGridOfIntraFrames) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  settings.MaxIntraPeriod = 4;
  settings.FixedIntraGrid = 1;
  QueueUnderTest test(coding_params(settings));
  TestPicture picture;
  std::string order;
  for (int i = 0; i < 9; ++i) {
    // Frame 2 asks for an intra frame off the grid. The next ones still fall on 4 and 8, where a
    // period counted from frame 2 would give 6.
    picture.request.type_request = i == 2 ? kRequestIntra : kRequestNone;
    EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    if (i == 8) test.queue->flush();
    while (SourceFrame* frame = test.queue->take_frame()) {
      order += describe(*frame);
      test.queue->release_frame(frame);
    }
  }
  EXPECT_EQ(order, "0D 1P 2D 3P 4D 5P 6P 7P 8D ");
}

// Whatever the settings, every frame comes out once, with a place in time that a decoder can keep, and the
// producer never waits for ever.
TEST(SourceQueue, NeitherLosesFramesNorHangs) {
  std::mt19937 random(1);
  const auto pick = [&](int below) { return static_cast<int32_t>(random() % below); };
  Watchdog watchdog("the input queue");
  for (int run = 0; run < 400; ++run) {
    watchdog.moved();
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
    // With 0 frames the host just flushes, and the loop below ends before its first pass.
    const int groups = 1 + pick(3), frames = pick(60);
    SCOPED_TRACE("run " + std::to_string(run));

    QueueUnderTest test(coding_params(settings, 64, 96), in_flight, pick(3));
    SourceQueue& queue = *test.queue;
    // The capture is evaluated before the thread starts, so the generator is used by the main
    // thread alone.
    std::thread host([&, seed = random()] {
      std::mt19937 wishes(seed);
      TestPicture scenes[] = {TestPicture(64, 96, 1), TestPicture(64, 96, 2)};
      InternalSettings range = settings;
      for (int group = 0; group < groups; ++group) {
        for (int i = 0; i < frames; ++i) {
          TestPicture& picture = scenes[wishes() % 8 == 0];
          const uint32_t wish = wishes() % 16;
          static constexpr TypeRequest kWishes[] = {kRequestIntra, kRequestIdr, kRequestIdrUnlessNear};
          picture.request.type_request = wish < 3 ? kWishes[wish] : kRequestNone;
          picture.request.pic_struct = static_cast<uint8_t>(wishes() % 9);
          if (wishes() % 16 == 0) {
            range.VideoFullRange ^= 1;
            queue.update(*coding_params(range, 64, 96));
          }
          EXPECT_EQ(queue.put_frame(picture.request), SourceQueue::kOk);
        }
        queue.flush();
      }
    });

    // Frames are given back as the encoding loop does it: when there are as many in flight as are allowed, or
    // when the input has ended.
    std::vector<SourceFrame*> taken;
    int out = 0;
    int32_t idr = 0;
    uint32_t coded_tick = 0;
    std::optional<int32_t> delay;
    while (out < groups * frames) {
      // Read before the queue is asked: if a frame becomes ready after take_frame() came back
      // empty, the count has moved on and wait_past() does not sleep. Read later, that ring could
      // be missed.
      const uint64_t seen = test.bell.count();
      SourceFrame* frame = nullptr;
      if (taken.size() < static_cast<size_t>(in_flight)) frame = queue.take_frame();
      if (frame) {
        EXPECT_EQ(frame->idr, frame->display_index == 0);
        if (frame->idr) idr = frame->input_number;
        EXPECT_EQ(frame->display_index, frame->input_number - idr);
        // The fields coded so far plus the output delay give the moment of display, whose distance
        // from the frame's own tick must stay constant, across flushes too. With two fields a
        // frame, 0D 3P 1B are coded at 0, 2 and 4; for ticks 0, 6 and 2, output delays of 2, 6 and
        // 0 all give a distance of 2. The first frame sets the distance for the rest.
        const auto shown = static_cast<int32_t>(
            coded_tick + static_cast<uint32_t>(frame->timing.output_delay) - frame->timing.tick);
        EXPECT_EQ(shown, delay.value_or(shown)) << "frame " << frame->input_number << " is shown late";
        delay = shown;
        coded_tick += frame->field_count;
        taken.push_back(frame);
      } else if (taken.size() == static_cast<size_t>(in_flight) || (!taken.empty() && queue.ended())) {
        queue.release_frame(taken.front());
        taken.erase(taken.begin());
        // Counts releases and not takes, so the loop cannot end while a frame is still held.
        ++out;
      } else {
        test.bell.wait_past(seen);
      }
    }
    // The last frame can be released while the host is still inside flush(), so the queue must
    // outlive the thread.
    host.join();
  }
}

// Each field that is shown has another parity than the one before it.
TEST(SourceQueue, GoesOnWithPullDownBehindAFlush) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  for (const int32_t mode : {kPulldownTwoThree, kPulldownThreeTwo}) {
    settings.PulldownMode = mode;
    QueueUnderTest test(coding_params(settings));
    const TestPicture picture;
    bool top = true;
    for (const int frames : {1, 2, 3, 4}) {
      for (int i = 0; i < frames; ++i) EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
      test.queue->flush();
      while (SourceFrame* frame = test.queue->take_frame()) {
        const uint8_t shown = frame->pic_struct;
        EXPECT_EQ(shown == kShowTopBottom || shown == kShowTopBottomTop, top) << frame->input_number;
        // An even number of fields keeps the parity for the next frame, an odd one turns it: three
        // fields from the top end on the top, so the next frame must start at the bottom.
        top = top == (frame->field_count % 2 == 0);
        test.queue->release_frame(frame);
      }
    }
  }
}

// What a frame's QP may depend on is the same for a host that is always ahead and for one that waits.
TEST(SourceQueue, LooksAheadByAFixedNumberOfFrames) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 2;
  settings.EncodingBuffering = settings.Buffering = 1;
  settings.TimeScale = 6 * settings.NumUnitsInTick;
  const auto params = coding_params(settings);
  std::string known[2];
  for (const bool slow_host : {false, true}) {
    QueueUnderTest test(params);
    TestPicture picture;
    const auto take = [&] {
      while (SourceFrame* frame = test.queue->take_frame()) {
        known[slow_host] += describe(*frame) + (frame->more_follow ? "+" : "-");
        for (const SourceFrameInfo& next : frame->following)
          known[slow_host] += std::to_string(next.input_number);
        test.queue->release_frame(frame);
      }
    };
    for (int i = 0; i < 10; ++i) {
      ASSERT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
      if (slow_host) take();
    }
    test.queue->flush();
    take();
  }
  EXPECT_EQ(known[0], known[1]);
  // The first frames each know the next six in coding order: 3 1 2 6 4 5 behind 0D, then 1 2 6 4 5
  // 9 behind 3P. Ten inputs keep every number to one digit, so no separator is needed.
  EXPECT_EQ(known[0].substr(0, 23),
            "0D +312645"
            "3P +126459"
            "1B ");
}

TEST(SourceQueue, HoldsTheLookAheadBack) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  settings.EncodingBuffering = settings.Buffering = 2;
  settings.TimeScale = 6 * settings.NumUnitsInTick;
  QueueUnderTest test(coding_params(settings));
  const TestPicture picture;
  // Frame 0 leaves when twelve frames stand behind it. Both buffer settings are twice those of the
  // test above, and so is its look-ahead of six.
  for (int given = 1; given <= 13; ++given) {
    ASSERT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    EXPECT_EQ(test.queue->take_frame() != nullptr, given == 13) << given;
  }
}

TEST(SourceQueue, AbortWakesAndRefusesTheHost) {
  QueueUnderTest test(coding_params(quick_settings()));
  TestPicture picture;
  // Nobody takes frames, so the host goes on until the queue makes it wait or refuses it. If the
  // abort did not end that wait, join() would hang.
  std::thread host([&] {
    while (test.queue->put_frame(picture.request) == SourceQueue::kOk) {
    }
  });
  test.queue->abort();
  host.join();
  EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kFailed);
  EXPECT_EQ(test.queue->take_frame(), nullptr);
}

// A host that waits for its pictures finds each of them coded when put_frame() returns.
TEST(SourceQueue, SynchronousHostsWaitForTheirFrames) {
  InternalSettings settings = quick_settings();
  // With B frames a picture could need a later input before it is coded, which the host cannot
  // send while it waits.
  settings.DetachThreads = settings.BFramesCount = 0;
  QueueUnderTest test(coding_params(settings));
  std::atomic<int> coded = 0;
  std::thread loop([&] {
    while (coded < 20) {
      const uint64_t seen = test.bell.count();
      if (SourceFrame* frame = test.queue->take_frame()) {
        // Counted before the release, because the release may let put_frame() return, and the host
        // then compares the count at once.
        ++coded;
        test.queue->release_frame(frame);
      } else {
        test.bell.wait_past(seen);
      }
    }
  });
  TestPicture picture;
  for (int i = 1; i <= 20; ++i) {
    EXPECT_EQ(test.queue->put_frame(picture.request), SourceQueue::kOk);
    EXPECT_EQ(coded, i);
  }
  loop.join();
}

// An access unit that is already coded travels with its frame, which needs no picture, and keeps its place
// among frames that wait for a decision.
TEST(SourceQueue, CarriesGivenAccessUnits) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  settings.EnableSCD = 1;
  QueueUnderTest test(coding_params(settings));
  const TestPicture picture;
  std::string order;
  for (int i = 0; i < 6; ++i) {
    // The buffer dies with this pass, while its frame may come out in a later one, so the queue
    // needs its own copy. The fill value ties each unit to its input number.
    std::vector<uint8_t> unit(100'000, static_cast<uint8_t>(i));
    EncodeRequest given;
    given.given_access_unit = unit.data();
    given.given_size = static_cast<uint32_t>(unit.size());
    EXPECT_EQ(test.queue->put_frame(i == 2 || i == 3 ? given : picture.request), SourceQueue::kOk);
    if (i == 5) test.queue->flush();
    while (SourceFrame* frame = test.queue->take_frame()) {
      order += std::to_string(frame->input_number);
      if (!frame->given_access_unit.empty()) {
        EXPECT_EQ(frame->given_access_unit, std::pmr::vector<uint8_t>(100'000, frame->input_number));
        order += "g";
      }
      test.queue->release_frame(frame);
    }
  }
  EXPECT_EQ(order, "012g3g45");
}

// A memory resource that fails once, or from some moment on, and counts what is not given back.
class ScarceMemory final : public std::pmr::memory_resource {
 public:
  explicit ScarceMemory(int fails_at = INT32_MAX) : left_(fails_at) {}
  bool has_failed() const { return left_ < 0; }
  std::atomic<bool> empty = false;
  std::atomic<size_t> in_use = 0;

 private:
  void* do_allocate(size_t size, size_t alignment) override {
    // With left_ at 2, two allocations pass, the third finds 0 and throws, and later ones pass
    // again because the count is then negative. While empty is set nothing passes and left_ does
    // not move.
    if (empty || left_-- == 0) throw OutOfMemory();
    in_use += size;
    return std::pmr::new_delete_resource()->allocate(size, alignment);
  }
  void do_deallocate(void* block, size_t size, size_t alignment) override {
    in_use -= size;
    std::pmr::new_delete_resource()->deallocate(block, size, alignment);
  }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  std::atomic<int> left_;
};

// Whatever allocation fails, the queue cannot be built, or a frame is refused, or it is coded a little worse.
TEST(SourceQueue, SurvivesWithoutMemory) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 2;
  settings.EnableSCD = 1;
  settings.MaskingStrength = {50, 50, 50};
  const auto params = coding_params(settings);
  TestPicture picture;
  HostUserDataItem item{H264OUT_USER_DATA_REGISTERED, 3, "one", 0, nullptr, 0};
  picture.request.user_data = &item;
  bool failed = true;
  // Each pass fails one allocation further on, until a pass gets by with n of them and
  // has_failed() stays false. The parameters are built outside, so their allocations do not count.
  for (int n = 0; failed; ++n) {
    ScarceMemory memory(n);
    try {
      QueueUnderTest test(params, 1, 0, &memory);
      int accepted = 0, coded = 0;
      for (int i = 0; i < 12; ++i) {
        accepted += test.queue->put_frame(picture.request) == SourceQueue::kOk;
        if (i == 11) test.queue->flush();
        for (; SourceFrame* frame = test.queue->take_frame(); ++coded) test.queue->release_frame(frame);
      }
      EXPECT_GE(accepted, 11);
      EXPECT_EQ(coded, accepted);
    } catch (const std::bad_alloc&) {
    }
    // Checked once the queue is gone, also when its constructor threw half way.
    EXPECT_EQ(memory.in_use, 0u);
    failed = memory.has_failed();
  }
}

TEST(SourceQueue, SaysThatTheLookAheadHasLostFrames) {
  InternalSettings settings = quick_settings();
  settings.EnableSCD = settings.EncodingBuffering = settings.Buffering = 1;
  settings.TimeScale = 60 * settings.NumUnitsInTick;
  const auto params = coding_params(settings, 128, 96);
  ScarceMemory memory;
  QueueUnderTest test(params, 1, 1, &memory);
  std::latch put(1);
  ForkJoin blocker(test.pool);  // keeps the worker from looking ahead before memory runs out
  blocker.fork([&] { put.wait(); });
  // Where a cut may be, frames are also compared with the second one before them, which takes memory. The
  // first frames make what all comparisons need.
  const TestPicture scenes[] = {TestPicture(128, 96, 1), TestPicture(128, 96, 0)};
  // One scene is textured and the other has a single colour, so each pair of neighbours looks like
  // a possible cut.
  const auto put_frames = [&](int count) {
    for (int i = 0; i < count; ++i) EXPECT_EQ(test.queue->put_frame(scenes[i % 2].request), SourceQueue::kOk);
  };
  put_frames(3);
  test.queue->flush();
  while (SourceFrame* const frame = test.queue->take_frame()) test.queue->release_frame(frame);
  put_frames(20);
  memory.empty = true;

  for (int i = 0; i < 2; ++i) EXPECT_THROW(test.queue->flush(), std::bad_alloc);
  // Frees the worker before an ASSERT can leave the test. The checks up to here are EXPECTs, which
  // carry on after a failure.
  put.count_down();
  ASSERT_FALSE(HasFailure());
  EXPECT_EQ(test.queue->put_frame(scenes[0].request), SourceQueue::kFailed);
  EXPECT_EQ(test.queue->take_frame(), nullptr);
}

}  // namespace
}  // namespace h264out

/*
 * Tests Semaphore, Event and Bell with real threads. The races are repeated many times, as a
 * single round would seldom hit the critical moment, and a lost wake-up shows as a test that
 * hangs. The jthreads join when they leave their scope, so what they refer to has to be declared
 * before them or outlive them in another way.
 */
#include "runtime/sync.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

namespace h264out {
namespace {

TEST(Semaphore, LosesReleasesAboveItsMaximum) {
  Semaphore places(1, 2);
  for (int i = 0; i < 5; ++i) places.release();
  places.acquire();
  // The count starts at 1 and stops at 2 after five releases: two places can be taken, and the
  // third attempt fails.
  EXPECT_TRUE(places.try_acquire());
  EXPECT_FALSE(places.try_acquire());
}

TEST(Semaphore, LetsNoMoreThreadsInThanItHasPlaces) {
  Semaphore places(2, 2);
  std::atomic<int> inside = 0, most = 0;
  const auto visit = [&] {
    for (int i = 0; i < 1000; ++i) {
      places.acquire();
      const int now = ++inside;
      if (now > most) most = now;
      --inside;
      places.release();
    }
  };
  { const std::jthread a(visit), b(visit), c(visit), d(visit); }
  EXPECT_LE(most, 2);
}

// Whoever has been woken may free the event while the other thread is still inside set().
TEST(Event, MayDieAsSoonAsItHasHappened) {
  for (int i = 0; i < 300; ++i) {
    auto event = std::make_unique<Event>();
    const std::jthread setter([&event = *event] { event.set(); });
    event->wait();
    event.reset();  // frees it
  }
}

TEST(Event, HoldsUntilItIsReset) {
  Event event(true);
  event.wait();
  // A second wait passes too, since waiting doesn't use up the event.
  event.wait();
  event.reset();
  const std::jthread setter([&] { event.set(); });
  event.wait();
}

TEST(Bell, MissesNothingThatHappensWhileItsThreadLooks) {
  constexpr int kRings = 20000;
  Bell bell;
  std::atomic<int> done = 0;
  const std::jthread ringer([&] {
    for (int i = 0; i < kRings; ++i) {
      ++done;
      bell.ring();
    }
  });
  for (;;) {
    // The count has to be read before `done`. A ring after this line then ends wait_past() at
    // once; in the opposite order the last ring could slip in between and the loop would sleep
    // forever.
    const uint64_t seen = bell.count();
    if (done == kRings) break;
    bell.wait_past(seen);
  }
}

}  // namespace
}  // namespace h264out

/*
 * One thread raises a counter and then rings, 20000 times. The other must take the bell's count
 * before it reads the counter: a ring in between then ends its wait at once instead of being lost.
 */
#include "runtime/bell.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace h264out {
namespace {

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
    const uint64_t seen = bell.count();
    if (done == kRings) break;
    bell.wait_past(seen);
  }
}

}  // namespace
}  // namespace h264out

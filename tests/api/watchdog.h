#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <thread>

// Ends the test program with a message when nothing has moved for a while: a test that hangs would say
// nothing.
class Watchdog {
 public:
  explicit Watchdog(std::string what) : what_(std::move(what)), thread_([this] { watch(); }) {}
  ~Watchdog() {
    {
      const std::lock_guard lock(mutex_);
      ended_ = true;
    }
    changed_.notify_one();
    thread_.join();
  }

  void moved() { ++moves_; }

 private:
  void watch() {
    constexpr std::chrono::seconds kPatience{60};
    std::unique_lock lock(mutex_);
    uint64_t seen = 0;
    while (!changed_.wait_for(lock, kPatience, [this] { return ended_; })) {
      const uint64_t moves = moves_;
      if (moves == seen) {
        std::fprintf(stderr, "Nothing has moved for %d seconds: %s\n", static_cast<int>(kPatience.count()),
                     what_.c_str());
        std::abort();
      }
      seen = moves;
    }
  }

  const std::string what_;
  std::atomic<uint64_t> moves_ = 1;
  std::mutex mutex_;
  std::condition_variable changed_;
  bool ended_ = false;
  std::thread thread_;  // last: it uses the others
};

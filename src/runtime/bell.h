#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace h264out {

// Wakes a thread that has many things to wait for. The thread reads the count, looks at everything, and
// sleeps only if nobody has rung since:
//
//   const uint64_t seen = bell.count();
//   if (!look_at_everything()) bell.wait_past(seen);
//
// Any thread may ring. The thread that has been woken may destroy the bell at once.
class Bell {
 public:
  uint64_t count() const;
  void ring();
  void wait_past(uint64_t seen);

 private:
  mutable std::mutex mutex_;
  std::condition_variable rung_;
  uint64_t count_ = 0;
};

}  // namespace h264out

#include "runtime/bell.h"

namespace h264out {

uint64_t Bell::count() const {
  const std::lock_guard lock(mutex_);
  return count_;
}

// Notifies with the mutex held: the thread that wakes up may destroy the bell, and can do so only after the
// mutex has been given back.
void Bell::ring() {
  const std::lock_guard lock(mutex_);
  ++count_;
  rung_.notify_all();
}

void Bell::wait_past(uint64_t seen) {
  std::unique_lock lock(mutex_);
  rung_.wait(lock, [&] { return count_ != seen; });
}

}  // namespace h264out

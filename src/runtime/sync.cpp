#include "runtime/sync.h"

namespace h264out {

// Everybody notifies with the mutex held: the thread that wakes up may destroy the object, and can do so only
// after the mutex has been given back.

void Event::set() {
  const std::lock_guard lock(mutex_);
  set_ = true;
  changed_.notify_all();
}

void Event::reset() {
  const std::lock_guard lock(mutex_);
  set_ = false;
}

void Event::wait() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return set_; });
}

void Semaphore::acquire() {
  std::unique_lock lock(mutex_);
  released_.wait(lock, [this] { return count_ > 0; });
  --count_;
}

bool Semaphore::try_acquire() {
  const std::lock_guard lock(mutex_);
  if (count_ == 0) return false;
  --count_;
  return true;
}

void Semaphore::release() {
  const std::lock_guard lock(mutex_);
  if (count_ == maximum_) return;
  ++count_;
  released_.notify_one();
}

uint64_t Bell::count() const {
  const std::lock_guard lock(mutex_);
  return count_;
}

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

#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

// What threads sleep on. Any thread may call any function, and a thread that has been woken may destroy the
// object at once. Whoever stops or fails wakes the sleepers by the same call as always; they look at what
// happened themselves.
namespace h264out {

// Something that has happened, until it is reset.
class Event {
 public:
  explicit Event(bool set = false) : set_(set) {}

  void set();
  void reset();
  void wait();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool set_;
};

// Counts free places up to a maximum. Releases above it are lost.
class Semaphore {
 public:
  Semaphore(int32_t count, int32_t maximum) : count_(count), maximum_(maximum) {}

  void acquire();
  bool try_acquire();  // false when it would have to wait
  void release();

 private:
  std::mutex mutex_;
  std::condition_variable released_;
  int32_t count_;
  const int32_t maximum_;
};

// Wakes one thread that looks after many things. It reads the count, looks at everything, and sleeps only if
// nobody has rung since:
//
//   const uint64_t seen = bell.count();
//   if (!look_at_everything()) bell.wait_past(seen);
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

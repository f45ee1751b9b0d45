#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <memory_resource>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "runtime/bell.h"

namespace h264out {

class ForkJoin;

// The only maker of threads. Work reaches it through ForkJoin groups, from any thread. The queue has no
// limit: a task that did not fit would have to run where it was forked, and could wait there for one that is
// queued behind it.
//
// Workers start with the default floating-point mode and on all processors of the encoder, whatever the
// host's thread has set, and leave the host's signals to the host.
class SharedThreadPool {
 public:
  // Without workers every task runs on the thread that forks it, before fork() returns. With `guest_works`, a
  // thread in wait_as_guest() runs tasks, too. Throws std::bad_alloc, or std::system_error when a thread
  // cannot be started.
  SharedThreadPool(int workers, std::pmr::memory_resource* memory, bool guest_works = false);
  ~SharedThreadPool();  // after the last group
  SharedThreadPool(const SharedThreadPool&) = delete;
  SharedThreadPool& operator=(const SharedThreadPool&) = delete;

  int worker_count() const { return static_cast<int>(threads_.size()); }
  // Returns how many threads may run tasks at the same time: the workers, one that calls help(), and the
  // guest.
  int thread_count() const { return threads_.empty() ? 1 : worker_count() + 1 + guest_works_; }

  // Returns when `done()` holds. For a thread from outside that has nothing else to do until then; only one
  // may be here at a time, and not from inside a task. Whoever changes what `done` looks at calls
  // look_again() afterwards.
  template <class Done>
  void wait_as_guest(const Done& done) {
    for (;;) {
      const uint64_t seen = guest_bell_.count();
      if (done()) return;
      if (!guest_works_ || !run_first([](const Task&) { return true; })) guest_bell_.wait_past(seen);
    }
  }
  void look_again() { guest_bell_.ring(); }

 private:
  friend class ForkJoin;

  struct Task {
    std::function<void()> work;
    ForkJoin* group;
    const void* key;
  };
  class End;
  // A worker without work. Each has a condition variable of its own: before glibc 2.41, notify_one() can get
  // lost among several threads that wait on one (glibc bug 25847), and the task would never start.
  struct Sleeper {
    std::condition_variable woken;
    bool wanted = false;
  };

  SharedThreadPool(std::pmr::memory_resource* memory, bool guest_works)
      : queue_(memory), sleepers_(memory), guest_works_(guest_works), threads_(memory) {}
  void work();
  Sleeper* want_sleeper();  // with the mutex held; null: all are awake. The caller notifies it.
  Task take(std::pmr::deque<Task>::iterator position);
  void run(Task task);
  // Runs the first queued task that suits. Returns false if there is none.
  template <class Suits>
  bool run_first(const Suits& suits) {
    std::unique_lock lock(mutex_);
    const auto first = std::ranges::find_if(queue_, suits);
    if (first == queue_.end()) return false;
    Task task = take(first);
    lock.unlock();
    run(std::move(task));
    return true;
  }

  std::mutex mutex_;  // also guards the members of every group
  std::pmr::deque<Task> queue_;
  std::pmr::vector<Sleeper*> sleepers_;  // has room for all workers
  bool stopping_ = false;
  const bool guest_works_;
  Bell guest_bell_;
  std::pmr::vector<std::thread> threads_;
};

// Tasks that one thread forks and then waits for together. The group ends all of its tasks before it dies, so
// what they use must be declared before it.
class ForkJoin {
 public:
  // `bell` is rung whenever the last task has ended, and outlives the group.
  explicit ForkJoin(SharedThreadPool& pool, Bell* bell = nullptr);
  ~ForkJoin();
  ForkJoin(const ForkJoin&) = delete;
  ForkJoin& operator=(const ForkJoin&) = delete;

  // A worker prefers tasks with the key of its last one: the address of the data that they share, or null. A
  // task that captures no more than two pointers needs no memory of its own. Throws std::bad_alloc; then the
  // task has not been taken.
  void fork(std::function<void()> work, const void* key = nullptr);

  // True when no task is queued or running: join() will not block.
  bool ended() const;

  // Returns when every task has ended, and throws the first exception that left one of them. Until then the
  // calling thread, whether it is the pool's or not, runs queued tasks of this group and no others.
  void join();

  // Runs one queued task of this group, or of a group that was made inside one of its tasks. False: there is
  // none. For a thread that is not inside a task itself: such tasks may wait for each other.
  bool help();

 private:
  friend class SharedThreadPool;
  void wait();

  SharedThreadPool& pool_;
  Bell* const bell_;
  const ForkJoin* const outermost_;  // this group, or the first of those whose tasks have led to it
  std::condition_variable ended_;
  std::atomic<int> running_ = 0;  // queued ones included; changes with the mutex held
  std::exception_ptr failure_;
};

}  // namespace h264out

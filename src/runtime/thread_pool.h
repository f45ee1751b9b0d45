#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <memory_resource>
#include <mutex>
#include <thread>
#include <vector>

#include "runtime/sync.h"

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
  // Without workers every task runs on the thread that forks it, before fork() returns. Throws
  // std::bad_alloc, or std::system_error when a thread cannot be started.
  SharedThreadPool(int workers, std::pmr::memory_resource* memory, bool visitor_helps = false);
  ~SharedThreadPool();  // after the last group
  SharedThreadPool(const SharedThreadPool&) = delete;
  SharedThreadPool& operator=(const SharedThreadPool&) = delete;

  int worker_count() const { return static_cast<int>(threads_.size()); }
  // How many tasks may run at the same time: threads that wait can run some, too.
  int helper_count() const { return threads_.empty() ? 0 : worker_count() + 1 + visitor_helps_; }

  // Returns when `done` holds. Until then, if the pool was made with `visitor_helps`, the calling thread runs
  // tasks as a worker does. It must not be inside a task, and only one thread may do so at a time. `done` is
  // called with the pool's mutex held; whoever changes what it looks at calls look_again() afterwards.
  void work_until(const std::function<bool()>& done);
  void look_again();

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

  explicit SharedThreadPool(std::pmr::memory_resource* memory)
      : queue_(memory), sleepers_(memory), threads_(memory) {}
  void work(const std::function<bool()>& done, bool visits);
  Sleeper* want_sleeper();  // with the mutex held; null: all are awake. The caller notifies it.
  Task take(std::pmr::deque<Task>::iterator position);
  void run(Task task);

  std::mutex mutex_;  // also guards the members of every group
  std::pmr::deque<Task> queue_;
  std::pmr::vector<Sleeper*> sleepers_;  // has room for all workers and a visitor
  Sleeper* visitor_ = nullptr;           // in work_until(); only looked at while it sleeps
  bool visitor_helps_ = false;
  bool stopping_ = false;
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

#include "runtime/thread_pool.h"

#include <algorithm>
#include <cfenv>
#include <csignal>
#include <utility>

#include "runtime/cpu.h"

namespace h264out {
namespace {

// A new thread inherits the signal mask of its maker. The host's signals must not be delivered to ours;
// faults of the code itself must, so that a crash handler of the host sees them.
class SignalsBlocked {
 public:
  SignalsBlocked() {
    sigset_t signals;
    sigfillset(&signals);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP}) sigdelset(&signals, fault);
    pthread_sigmask(SIG_BLOCK, &signals, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

// Tasks that are waited for usually end within some 40 us, and waking up takes longer.
constexpr int kLooksBeforeSleep = 2000;

// The group whose task this thread is running, or null.
thread_local const ForkJoin* current_group = nullptr;

}  // namespace

// Reports the end of a task, however it ends.
class SharedThreadPool::End {
 public:
  End(SharedThreadPool& pool, ForkJoin& group) : pool_(pool), group_(group) {}
  ~End() {
    // The bell too is rung under the mutex: whoever sees the group ended may destroy both.
    const std::lock_guard lock(pool_.mutex_);
    if (failure && !group_.failure_) group_.failure_ = std::move(failure);
    if (--group_.running_ > 0) return;
    group_.ended_.notify_all();
    if (group_.bell_ != nullptr) group_.bell_->ring();
  }

  std::exception_ptr failure;

 private:
  SharedThreadPool& pool_;
  ForkJoin& group_;
};

SharedThreadPool::SharedThreadPool(int workers, std::pmr::memory_resource* memory, bool guest_works)
    : SharedThreadPool(memory, guest_works) {
  const SignalsBlocked blocked;
  const cpu_set_t processors = usable_processors();
  sleepers_.reserve(workers);
  threads_.reserve(workers);
  for (int i = 0; i < workers; ++i)
    threads_.emplace_back([this, processors] {
      run_on(processors);
      work();
    });
}

SharedThreadPool::~SharedThreadPool() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
    while (!sleepers_.empty()) want_sleeper()->woken.notify_one();
  }
  for (std::thread& thread : threads_) thread.join();
}

void SharedThreadPool::work() {
  std::fesetenv(FE_DFL_ENV);  // like the signal mask, the mode is inherited
  const void* last_key = nullptr;
  Sleeper sleeper;
  std::unique_lock lock(mutex_);
  for (;;) {
    while (queue_.empty()) {
      if (stopping_) return;
      sleeper.wanted = false;
      sleepers_.push_back(&sleeper);
      sleeper.woken.wait(lock, [&] { return sleeper.wanted; });
    }
    auto next = queue_.begin();
    if (last_key != nullptr) {
      const auto same = std::ranges::find(queue_, last_key, &Task::key);
      if (same != queue_.end()) next = same;
    }
    Task task = take(next);
    last_key = task.key;
    lock.unlock();
    run(std::move(task));
    lock.lock();
  }
}

// Chooses the worker that has slept the shortest time, because the caches of its processor are the warmest.
SharedThreadPool::Sleeper* SharedThreadPool::want_sleeper() {
  if (sleepers_.empty()) return nullptr;
  Sleeper* const sleeper = sleepers_.back();
  sleepers_.pop_back();
  sleeper->wanted = true;
  return sleeper;
}

SharedThreadPool::Task SharedThreadPool::take(std::pmr::deque<Task>::iterator position) {
  Task task = std::move(*position);
  queue_.erase(position);
  return task;
}

void SharedThreadPool::run(Task task) {
  End end(*this, *task.group);
  const ForkJoin* const group_before = std::exchange(current_group, task.group);
  const std::function<void()> work = std::move(task.work);  // what it holds is gone when the end is reported
  try {
    work();
  } catch (...) {
    end.failure = std::current_exception();
  }
  current_group = group_before;
}

ForkJoin::ForkJoin(SharedThreadPool& pool, Bell* bell)
    : pool_(pool),
      bell_(bell),
      outermost_(current_group && &current_group->pool_ == &pool ? current_group->outermost_ : this) {}

ForkJoin::~ForkJoin() {
  wait();
}

void ForkJoin::fork(std::function<void()> work, const void* key) {
  SharedThreadPool::Task task{std::move(work), this, key};
  if (pool_.worker_count() == 0) {
    {
      const std::lock_guard lock(pool_.mutex_);
      ++running_;
    }
    pool_.run(std::move(task));
    return;
  }
  std::unique_lock lock(pool_.mutex_);
  pool_.queue_.push_back(std::move(task));
  ++running_;
  SharedThreadPool::Sleeper* const sleeper = pool_.want_sleeper();
  lock.unlock();
  if (sleeper != nullptr) {
    sleeper->woken.notify_one();  // it lives as long as the pool
    return;
  }
  // Every worker is busy. Whoever waits for the outermost group can help(), and so can the guest.
  if (outermost_ != this && outermost_->bell_ != nullptr) outermost_->bell_->ring();
  if (pool_.guest_works_) pool_.guest_bell_.ring();
}

bool ForkJoin::ended() const {
  const std::lock_guard lock(pool_.mutex_);
  return running_ == 0;
}

void ForkJoin::join() {
  wait();
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}

bool ForkJoin::help() {
  return pool_.run_first([this](const auto& task) { return task.group->outermost_ == this; });
}

void ForkJoin::wait() {
  while (pool_.run_first([this](const auto& task) { return task.group == this; })) {
  }
  for (int looks = 0; looks < kLooksBeforeSleep && running_ != 0; ++looks) __builtin_ia32_pause();
  std::unique_lock lock(pool_.mutex_);
  ended_.wait(lock, [this] { return running_ == 0; });
}

}  // namespace h264out

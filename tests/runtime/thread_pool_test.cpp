/*
 * Runs groups of tasks on a SharedThreadPool and checks that they end, which thread ran them, in
 * what order, and in what state the workers start. Tasks are forked into a ForkJoin group; join(),
 * help() and wait_as_guest() lend the calling thread to the pool, each with its own choice of
 * tasks. Tests that need a certain order first occupy the only worker, queue tasks behind it and
 * then let it go. Where the worker itself has to run a task, the test polls ended() instead of
 * joining, since join() could run the task on the test's thread.
 */
#include "runtime/thread_pool.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cfenv>
#include <csignal>
#include <latch>
#include <stdexcept>
#include <thread>

#include "runtime/cpu.h"
#include "runtime/grudging_host.h"
#include "runtime/memory.h"

namespace h264out {
namespace {

class ThreadPoolTest : public testing::Test {
 protected:
  HostMemory memory_{GrudgingHost::malloc, GrudgingHost::free};
};

class AnyPoolTest : public ThreadPoolTest, public testing::WithParamInterface<int> {
 protected:
  SharedThreadPool pool_{GetParam(), &memory_};
};
// With 0 workers the test's own thread has to get the tasks done, even in tests that don't call
// join().
INSTANTIATE_TEST_SUITE_P(Workers, AnyPoolTest, testing::Values(0, 1, 4), testing::PrintToStringParamName());

// Every worker is soon inside a task that waits for others: they must still end.
int count_leaves(SharedThreadPool& pool, int depth) {
  if (depth == 0) return 1;
  std::atomic<int> leaves = 0;
  ForkJoin group(pool);
  for (int i = 0; i < 5; ++i) {
    group.fork([&pool, &leaves, depth] { leaves += count_leaves(pool, depth - 1); }, &leaves);
  }
  // The tasks refer to `leaves` on this stack frame, so the function must not return before all of
  // them have ended.
  group.join();
  return leaves;
}

TEST_P(AnyPoolTest, EndsTasksThatWaitForTasks) {
  std::atomic<int> leaves = 0;
  ForkJoin pictures(pool_);
  for (int i = 0; i < 8; ++i) pictures.fork([&] { leaves += count_leaves(pool_, 5); });
  pictures.join();
  // Each of the 8 tasks splits into 5 at 5 levels, and 5 to the power of 5 is 3125.
  EXPECT_EQ(leaves, 8 * 3125);
}

TEST_P(AnyPoolTest, ReportsAFailureAfterEveryTaskHasEnded) {
  std::atomic<int> ended = 0;
  ForkJoin group(pool_);
  for (int i = 0; i < 20; ++i) {
    group.fork([&, i] {
      ++ended;
      if (i == 3) throw std::runtime_error("third");
    });
  }
  // The exception of task 3 comes out of join(), but only when the other 19 tasks have ended too:
  // they use `ended` and the captures of this frame.
  EXPECT_THROW(group.join(), std::runtime_error);
  EXPECT_EQ(ended, 20);

  // The group can be used again, and the old exception must not come out a second time.
  group.fork([&] { ++ended; });
  group.join();
  EXPECT_EQ(ended, 21);
}

TEST_P(AnyPoolTest, RingsWhenAGroupHasEnded) {
  for (int i = 0; i < 2000; ++i) {
    Bell bell;
    ForkJoin group(pool_, &bell);
    group.fork([] {});
    group.fork([] {});
    for (;;) {
      // Read before ended() is asked, so that a ring between the two lines still ends the wait.
      // The group and the bell are destroyed as soon as ended() is true, which makes 2000 chances
      // for a late access to show.
      const uint64_t seen = bell.count();
      if (group.ended()) break;
      bell.wait_past(seen);
    }
  }
}

// Keeps a thread on one processor; 0 is the calling one.
class Pinned {
 public:
  explicit Pinned(pid_t thread) : thread_(thread) {
    sched_getaffinity(thread, sizeof before_, &before_);
    cpu_set_t one;
    CPU_ZERO(&one);
    // This is the processor of the calling thread, even if another thread is being pinned.
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(thread, sizeof one, &one);
  }
  ~Pinned() { sched_setaffinity(thread_, sizeof before_, &before_); }

 private:
  const pid_t thread_;
  cpu_set_t before_;
};

// A host that pins its first thread, or the one that feeds the encoder, doesn't mean the encoder.
TEST_F(ThreadPoolTest, RunsOnAllProcessorsWhicheverThreadIsPinned) {
  cpu_set_t all;
  ASSERT_EQ(sched_getaffinity(0, sizeof all, &all), 0);
  // A thread of its own makes the calling thread differ from the first thread of the process,
  // whose thread id on Linux is getpid().
  std::thread([&] {
    {
      const Pinned own(0), first(getpid());
      EXPECT_LE(processor_count(), 2);
    }
    // Both masks have been restored by now, so a count kept from the pinned moment would be wrong
    // here.
    EXPECT_EQ(processor_count(), CPU_COUNT(&all)) << "of a later encoder";
    for (const pid_t pinned_thread : {0, getpid()}) {
      const Pinned pinned(pinned_thread);
      SharedThreadPool pool(1, &memory_);
      cpu_set_t workers;
      std::latch looked(1);  // join() might run the task on this thread
      ForkJoin group(pool);
      group.fork([&] {
        sched_getaffinity(0, sizeof workers, &workers);
        looked.count_down();
      });
      looked.wait();
      EXPECT_TRUE(CPU_EQUAL(&workers, &all)) << pinned_thread;
    }
  }).join();
}

// Keeps the only worker of a pool busy until it is let go.
class Blocker {
 public:
  // Returns only when the worker is inside the task, so whatever is forked afterwards has to
  // queue. The worker stays there until release() is called.
  explicit Blocker(SharedThreadPool& pool, const void* key = nullptr) : group_(pool) {
    group_.fork(
        [this] {
          started_.count_down();
          released_.wait();
        },
        key);
    started_.wait();
  }
  // To be called once: the latch starts at 1 and must not be counted below 0.
  void release() { released_.count_down(); }

 private:
  // The latches stand before the group so that they exist before its task starts and are destroyed
  // after the group.
  std::latch started_{1}, released_{1};
  ForkJoin group_;
};

TEST_F(ThreadPoolTest, AWaitingThreadRunsTasksOfItsGroupOnly) {
  SharedThreadPool pool(1, &memory_);
  Blocker blocker(pool);
  std::thread::id other_ran_on, own_ran_on;
  ForkJoin other(pool), own(pool);
  other.fork([&] { other_ran_on = std::this_thread::get_id(); });
  own.fork([&] { own_ran_on = std::this_thread::get_id(); });

  // The worker is blocked, so this thread has to run the task itself. It must pass over the task
  // of `other`, although that was queued first.
  own.join();
  EXPECT_EQ(own_ran_on, std::this_thread::get_id());
  EXPECT_FALSE(other.ended());
  blocker.release();
  while (!other.ended()) std::this_thread::yield();
  EXPECT_NE(other_ran_on, std::this_thread::get_id());
}

// The only worker is inside a task of `own`, and waits for a part of it that only the helper can do.
TEST_F(ThreadPoolTest, AHelperRunsTasksOfTheGroupAndOfItsTasksOnly) {
  SharedThreadPool pool(1, &memory_);
  std::latch started(1), other_queued(1), part_queued(1), part_done(1);
  std::thread::id other_ran_on;
  ForkJoin own(pool), other(pool);
  own.fork([&] {
    started.count_down();
    other_queued.wait();
    ForkJoin parts(pool);
    parts.fork([&] { part_done.count_down(); });
    part_queued.count_down();
    part_done.wait();
  });
  started.wait();
  other.fork([&] { other_ran_on = std::this_thread::get_id(); });
  other_queued.count_down();
  part_queued.wait();

  // The task of `other` is older in the queue than the part, yet help() has to pick the part,
  // which belongs to a task of `own`. Without it the worker would wait for part_done forever.
  EXPECT_TRUE(own.help());
  while (!own.ended() || !other.ended()) std::this_thread::yield();
  EXPECT_NE(other_ran_on, std::this_thread::get_id());
  // Nothing is left to run, and help() says so instead of waiting.
  EXPECT_FALSE(own.help());
}

TEST_F(ThreadPoolTest, AGuestRunsTasksWhileItWaits) {
  SharedThreadPool pool(1, &memory_, true);
  Blocker blocker(pool);
  std::thread::id ran_on;
  ForkJoin group(pool);
  group.fork([&] { ran_on = std::this_thread::get_id(); });
  pool.wait_as_guest([&] { return group.ended(); });
  EXPECT_EQ(ran_on, std::this_thread::get_id());

  // A task that comes later wakes it, and so does the end of what it waits for.
  std::atomic<int> steps = 0;
  // The guest runs the new task, as the worker is still blocked, and `steps` becomes 1. This
  // thread then makes it 2. The pool can't notice a change of a plain variable, so look_again()
  // must follow it to have the condition checked once more.
  std::thread other([&] {
    group.fork([&] { ++steps; });
    while (steps == 0) std::this_thread::yield();
    ++steps;
    pool.look_again();
  });
  pool.wait_as_guest([&] { return steps == 2; });
  other.join();
  blocker.release();
}

TEST_F(ThreadPoolTest, AWorkerStaysWithTheDataOfItsLastTask) {
  SharedThreadPool pool(1, &memory_);
  // Only the addresses count, as keys that tell which data a task works on.
  const char slices[2] = {};
  std::string order;
  ForkJoin group(pool);
  Blocker blocker(pool, &slices[0]);
  group.fork([&] { order += 'a'; });
  group.fork([&] { order += 'b'; }, &slices[1]);
  group.fork([&] { order += 'c'; }, &slices[0]);
  group.fork([&] { order += 'd'; }, &slices[0]);
  group.fork([&] { order += 'e'; }, &slices[1]);
  blocker.release();
  while (!group.ended()) std::this_thread::yield();
  // The worker comes from a task on slices[0], so it takes c and d first. With none of these left
  // it goes back to the oldest task, a, then b, and e with the same key as b. One worker runs them
  // all, so the string needs no lock.
  EXPECT_EQ(order, "cdabe");
}

TEST_F(ThreadPoolTest, WorkersTakeNeitherModeNorSignalsFromTheHost) {
  // A new thread inherits the rounding mode and the signal mask of its creator, so the pool is
  // made while the mode is an unusual one.
  std::fesetround(FE_UPWARD);
  SharedThreadPool pool(1, &memory_);
  std::fesetround(FE_TONEAREST);

  int rounding = -1;
  sigset_t blocked;
  ForkJoin group(pool);
  group.fork([&] {
    rounding = std::fegetround();
    // With a null set the call changes nothing and only reads the mask.
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  });
  while (!group.ended()) std::this_thread::yield();
  EXPECT_EQ(rounding, FE_TONEAREST);
  // A signal sent to the process is then handled by a thread of the host. SIGSEGV stays open
  // because a fault is delivered to the very thread that caused it.
  EXPECT_TRUE(sigismember(&blocked, SIGTERM));
  EXPECT_FALSE(sigismember(&blocked, SIGSEGV));

  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  EXPECT_FALSE(sigismember(&blocked, SIGTERM));
}

}  // namespace
}  // namespace h264out

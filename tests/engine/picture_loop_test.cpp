/*
 * Runs PictureLoop with a fake encoder whose work is only sleeping for a random time, and checks
 * that the result doesn't depend on that time. FakeEncoder keeps the state of a picture in a slot
 * from fetch to deliver, and checks on the way that the loop calls its steps in a valid order.
 * Each QP depends on the pictures judged before it, so judging in another order changes the text
 * in stream. The test runs the same pictures with twelve timings for each number of slots and
 * compares the texts.
 */
#include "engine/picture_loop.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <string>
#include <thread>
#include <utility>

#include "api/watchdog.h"
#include "runtime/thread_pool.h"

namespace h264out {
namespace {

using namespace std::chrono_literals;

// An encoder without pixels: every picture's "QP" follows from the sizes of the pictures that were judged
// before, as rate control's does, its work takes random time, and some pictures are refused once or twice.
class FakeEncoder final : public LoopServices {
 public:
  FakeEncoder(int slots, int pictures, uint32_t timing_seed)
      : pool_(4, std::pmr::get_default_resource()),
        slots_(static_cast<size_t>(slots)),
        pictures_(pictures),
        timing_(timing_seed) {
    // The groups use both the pool and the bell. These are declared before slots_, so they are
    // destroyed after it.
    for (Slot& slot : slots_) {
      slot.analysis = std::make_unique<ForkJoin>(pool_, &bell);
      slot.filter = std::make_unique<ForkJoin>(pool_, &bell);
      slot.entropy = std::make_unique<ForkJoin>(pool_, &bell);
    }
  }

  Fetched fetch(int i) override {
    if (next_ == pictures_) return Fetched::kNothing;
    if (timing_() % 4 == 0) {  // the host is slow
      // The loop may sleep after hearing that there is nothing, so the bell has to promise that
      // asking again is worthwhile.
      bell.ring();
      return Fetched::kNothing;
    }
    // Pictures 22 and 45 may not enter before the ones ahead of them are delivered.
    if (next_ % 23 == 22 && delivered_ < next_) return Fetched::kDrainFirst;
    at(i).number = next_++;
    at(i).passes = 0;
    at(i).prepared = false;
    at(i).effort = 0;
    return given(at(i).number) ? Fetched::kGivenPicture : Fetched::kPicture;
  }
  bool input_ended() override { return next_ == pictures_; }
  // The host stops at the worst moment: just after the loop has asked.
  bool stopping() override {
    // After the drain, the first call sets stopped_ but still answers no, and rings; the next call
    // answers yes. A loop that missed this ring would sleep forever.
    if (!drained_ || std::exchange(stopped_, true)) return stopped_;
    bell.ring();
    return false;
  }

  void prepare(int i) override {
    EXPECT_FALSE(at(i).prepared);
    at(i).prepared = true;
    EXPECT_EQ(next_to_store(), at(i).number) << "references are missing";
  }
  void choose_qp(int i) override {
    // The QP depends on the sizes judged so far, so no analysis may still be running in any slot.
    for (const Slot& slot : slots_) EXPECT_TRUE(slot.analysis->ended()) << "its size is not known";
    at(i).qp = (judged_sum_ + at(i).effort) % 40;
    // A new QP starts the count of passes again, but effort stays. Work that was begun too early
    // and thrown away therefore changes the next QP and with it the stream.
    at(i).passes = 0;
  }
  void start_analysis(int i) override { fork(*at(i).analysis); }
  bool analysed(int i) override { return at(i).analysis->ended(); }
  Verdict judge_estimate(int i) override {
    ++at(i).passes;
    ++at(i).effort;
    return verdict(i, 11, 1);
  }
  void start_coding(int i) override {
    fork(*at(i).filter);
    fork(*at(i).entropy);
  }
  bool reconstructed(int i) override { return at(i).filter->ended(); }
  bool written(int i) override { return at(i).entropy->ended(); }
  void store(int i) override {
    EXPECT_EQ(next_to_store(), at(i).number);
    stored_ = at(i).number + 1;
  }
  Verdict judge_size(int i) override {
    ++at(i).passes;
    const Verdict v = verdict(i, 7, 2);
    if (v == Verdict::kAccept)
      judged_sum_ = judged_sum_ * 31 + static_cast<uint32_t>(at(i).qp * 100 + at(i).number);
    return v;
  }
  void cancel(int i) override {
    // Waits for the work of the slot to end, because the slot's groups will be used again.
    at(i).analysis->join();
    at(i).filter->join();
    at(i).entropy->join();
  }
  void forget_plans() override {}
  void deliver(int i) override {
    EXPECT_EQ(delivered_, at(i).number);
    ++delivered_;
    stream += std::to_string(at(i).number) + ":" + std::to_string(at(i).qp) + " ";
  }
  void drained() override {
    EXPECT_EQ(delivered_, pictures_);
    if (!std::exchange(drained_, true)) bell.ring();
  }
  bool help() override {
    return std::ranges::any_of(slots_,
                               [](Slot& slot) { return slot.analysis->help() || slot.filter->help(); });
  }

  Bell bell;
  std::string stream;

 private:
  struct Slot {
    int number = 0;
    uint32_t qp = 0;
    int passes = 0;
    uint32_t effort = 0;  // passes leave traces, also those that were in vain
    bool prepared = false;
    std::unique_ptr<ForkJoin> analysis, filter, entropy;
  };

  static bool given(int number) { return number % 6 == 1; }
  // Given pictures are never stored, so the count steps over them: after picture 0 comes 2, since
  // 1 is given. Two given pictures never follow each other, so one step is enough.
  int next_to_store() const { return stored_ + (given(stored_) ? 1 : 0); }
  Slot& at(int i) { return slots_[static_cast<size_t>(i)]; }
  void fork(ForkJoin& group) {
    // The time is drawn here and not inside the task, because the generator isn't protected
    // against use by several threads.
    const auto time = std::chrono::microseconds(timing_() % 200);
    group.fork([time] { std::this_thread::sleep_for(time); });
  }
  Verdict verdict(int i, int every, int passes) {
    // With every = 11, pictures 10, 21 and so on are refused until they have had more than the
    // given number of passes. Each refusal raises the QP by 3, which leaves a trace in the stream.
    if (at(i).number % every != every - 1 || at(i).passes > passes) return Verdict::kAccept;
    at(i).qp += 3;
    return Verdict::kCodeAgain;
  }

  SharedThreadPool pool_;
  std::vector<Slot> slots_;
  const int pictures_;
  std::minstd_rand timing_;
  int next_ = 0, stored_ = 0, delivered_ = 0;
  uint32_t judged_sum_ = 0;
  bool drained_ = false, stopped_ = false;
};

TEST(PictureLoop, TimingDoesNotChangeTheStream) {
  // A lost wake-up would make the loop hang rather than fail, which the watchdog is there to
  // catch.
  const Watchdog watchdog("the loop");
  for (int slots = 1; slots <= 4; ++slots) {
    std::string first;
    for (uint32_t seed = 1; seed <= 12; ++seed) {
      FakeEncoder encoder(slots, 60, seed);
      PictureLoop loop(encoder, encoder.bell, slots, std::pmr::get_default_resource());
      loop.run();
      // Streams are compared only between runs with the same number of slots.
      if (seed == 1) first = encoder.stream;
      ASSERT_EQ(encoder.stream, first) << slots << " slots, seed " << seed;
    }
  }
}

}  // namespace
}  // namespace h264out

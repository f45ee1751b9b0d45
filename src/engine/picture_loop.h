#pragma once

#include <memory_resource>
#include <vector>

#include "runtime/bell.h"

namespace h264out {

// The steps that PictureLoop takes with a picture. Each slot holds one picture from fetch() to deliver().
// Functions that start something return at once, and ring the bell when it has ended.
class LoopServices {
 public:
  enum class Fetched {
    kNothing,  // no frame is ready
    kPicture,
    kGivenPicture,  // a coded access unit in place of a picture: it only has to be delivered
    kDrainFirst,    // the next picture waits until every earlier one has left
  };
  enum class Verdict { kAccept, kCodeAgain };

  virtual Fetched fetch(int slot) = 0;
  // Returns true when every frame has been fetched, and the host has said that there are no more.
  virtual bool input_ended() = 0;
  virtual bool stopping() = 0;

  // Both are called in coding order, when all earlier pictures are reconstructed and stored.
  virtual void prepare(int slot) = 0;  // references; once for each picture
  virtual void choose_qp(int slot) = 0;

  virtual void start_analysis(int slot) = 0;
  virtual bool analysed(int slot) = 0;
  virtual Verdict judge_estimate(int slot) = 0;  // kCodeAgain: at another QP, which it has set

  virtual void start_coding(int slot) = 0;  // what the analysis has left of the loop filter and of writing
  virtual bool reconstructed(int slot) = 0;
  virtual bool written(int slot) = 0;
  virtual void store(int slot) = 0;  // as a reference for later pictures; once for each picture

  virtual Verdict judge_size(int slot) = 0;  // puts the access unit together; of the oldest picture only
  virtual void cancel(int slot) = 0;   // waits for the slot's work; its picture is going to be coded again
  virtual void forget_plans() = 0;     // for all pictures in flight: they start over
  virtual void deliver(int slot) = 0;  // frees the slot
  virtual void drained() = 0;          // the input has ended and every picture is delivered

  // Does a part of the work that the loop waits for. False: there is nothing to help with.
  virtual bool help() = 0;

 protected:
  ~LoopServices() = default;
};

// Moves pictures through the encoder. It looks at every picture in flight and does what can be done. When
// nothing could be done, it helps with the work that it waits for, and sleeps if there is none. Three
// conditions say what may happen:
//
//   - a picture may be analysed when it is the oldest in flight or its predecessor is reconstructed;
//   - the oldest picture's real size is judged when the newest has its QP, and the ring is full or the input
//     has ended;
//   - it is delivered or coded again after that, when the newest is reconstructed, and the ring is full or
//     the input has ended.
//
// A picture whose estimated size is refused is analysed again at once. While a picture waits for the ring to
// drain, the input counts as ended. So the QP of a picture depends on the sizes of the same earlier pictures
// in every run, however fast host and threads are.
class PictureLoop {
 public:
  PictureLoop(LoopServices& services, Bell& bell, int slots, std::pmr::memory_resource* memory);

  // Returns when the services are stopping, with every slot's work ended. Exceptions of the services pass
  // through.
  void run();

 private:
  // In the order in which a picture passes them, which comparisons rely on; it ends in one of the last two.
  enum class Stage { kFetched, kPrepared, kAnalysing, kCoding, kCoded, kRefused, kAccepted };
  struct Slot {
    Stage stage = Stage::kFetched;
    bool given = false;
    bool reconstructed = false;
    bool stored = false;
  };

  int index(int position) const { return (head_ + position) % static_cast<int>(ring_.size()); }
  Slot& at(int position) { return ring_[static_cast<size_t>(index(position))]; }
  bool full() const { return in_flight_ == static_cast<int>(ring_.size()); }
  bool may_analyse(int position) { return position == 0 || at(position - 1).reconstructed; }

  bool fetch();
  bool advance(int position);
  bool judge_head();
  bool follow_verdict();
  void code_head_again();

  LoopServices& services_;
  Bell& bell_;
  std::pmr::vector<Slot> ring_;
  int head_ = 0;  // slot of the oldest picture
  int in_flight_ = 0;
  bool ending_ = false;  // no picture follows before the ring is empty
};

}  // namespace h264out

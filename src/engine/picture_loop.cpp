#include "engine/picture_loop.h"

namespace h264out {

PictureLoop::PictureLoop(LoopServices& services, Bell& bell, int slots, std::pmr::memory_resource* memory)
    : services_(services), bell_(bell), ring_(static_cast<size_t>(slots), memory) {}

void PictureLoop::run() {
  for (;;) {
    const uint64_t seen = bell_.count();  // read first, so that nothing that happens from now on is missed
    if (services_.stopping()) break;
    bool moved = fetch();
    for (int position = 0; position < in_flight_; ++position) moved |= advance(position);
    moved |= judge_head();
    moved |= follow_verdict();
    if (!moved && !services_.help()) bell_.wait_past(seen);
  }
  for (int position = 0; position < in_flight_; ++position) services_.cancel(index(position));
}

bool PictureLoop::fetch() {
  ending_ = false;
  if (full()) return false;
  const LoopServices::Fetched fetched = services_.fetch(index(in_flight_));
  if (fetched == LoopServices::Fetched::kPicture || fetched == LoopServices::Fetched::kGivenPicture) {
    at(in_flight_) = {.given = fetched == LoopServices::Fetched::kGivenPicture};
    ++in_flight_;
    return true;
  }
  ending_ = fetched == LoopServices::Fetched::kDrainFirst || services_.input_ended();
  if (in_flight_ == 0 && services_.input_ended()) services_.drained();
  return false;
}

bool PictureLoop::advance(int position) {
  Slot& slot = at(position);
  const int i = index(position);
  switch (slot.stage) {
    case Stage::kFetched:
      if (!may_analyse(position)) return false;
      if (slot.given) {  // it waits for its turn: the next picture must not overtake the one before
        slot.stage = Stage::kAccepted;
        slot.reconstructed = true;
        return true;
      }
      services_.prepare(i);
      slot.stage = Stage::kPrepared;
      [[fallthrough]];
    case Stage::kPrepared:
      if (!may_analyse(position)) return false;
      services_.choose_qp(i);
      services_.start_analysis(i);
      slot.stage = Stage::kAnalysing;
      return true;
    case Stage::kAnalysing:
      if (!services_.analysed(i)) return false;
      if (services_.judge_estimate(i) == LoopServices::Verdict::kCodeAgain) {
        services_.start_analysis(i);
        return true;
      }
      services_.start_coding(i);
      slot.stage = Stage::kCoding;
      return true;
    case Stage::kCoding:
      if (!slot.reconstructed) {
        if (!services_.reconstructed(i)) return false;
        if (!slot.stored) services_.store(i);
        slot.reconstructed = slot.stored = true;
        return true;
      }
      if (!services_.written(i)) return false;
      slot.stage = Stage::kCoded;
      return true;
    case Stage::kCoded:
    case Stage::kRefused:
    case Stage::kAccepted:
      return false;
  }
  return false;
}

bool PictureLoop::judge_head() {
  if (in_flight_ == 0 || at(0).stage != Stage::kCoded || !(full() || ending_)) return false;
  if (at(in_flight_ - 1).stage < Stage::kAnalysing) return false;
  const bool accepted = services_.judge_size(index(0)) == LoopServices::Verdict::kAccept;
  at(0).stage = accepted ? Stage::kAccepted : Stage::kRefused;
  return true;
}

// A refused picture, too, waits until the newest one is reconstructed. Otherwise, what the cancelled pass
// leaves behind in the pictures and their references would depend on how far it had come, and so would the
// stream.
bool PictureLoop::follow_verdict() {
  if (in_flight_ == 0 || at(0).stage < Stage::kRefused || !(full() || ending_)) return false;
  if (!at(in_flight_ - 1).reconstructed) return false;
  if (at(0).stage == Stage::kRefused) {
    code_head_again();
  } else {
    services_.deliver(index(0));
    head_ = index(1);
    --in_flight_;
  }
  return true;
}

// The oldest picture is coded again at the QP that judge_size() has set. Those behind it start over, because
// they refer to it and their QPs follow from its size.
void PictureLoop::code_head_again() {
  for (int position = 0; position < in_flight_; ++position) {
    Slot& slot = at(position);
    services_.cancel(index(position));
    slot.reconstructed = false;
    slot.stage = slot.given ? Stage::kFetched : Stage::kPrepared;
  }
  services_.forget_plans();
  services_.start_analysis(index(0));
  at(0).stage = Stage::kAnalysing;
}

}  // namespace h264out

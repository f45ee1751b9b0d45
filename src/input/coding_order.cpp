#include "input/coding_order.h"

#include <algorithm>
#include <array>

#include "settings/b_frame_order.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// Takes back what the analysis found with weighted prediction: pictures of this frame's type are coded
// without weights.
void do_without_weights(QueuedFrame& frame) {
  for (MbCosts& mb : frame.mb_costs) mb.weighted = mb.plain;
  AnalysisSums& sums = frame.sums;
  sums.inter_cost_wp = sums.inter_cost;
  sums.mixed_cost_wp = sums.mixed_cost;
  if (frame.type_request != kRequestWeighted) return;
  frame.type_request = kRequestNone;
  sums.best_cost = std::min(sums.intra_cost, sums.inter_cost);
}

}  // namespace

// A B frame is compared with both anchors around its group and, where B frames are references, with those of
// the group. Without such references, only the anchor behind the group has to be kept: the frame was compared
// with the one in front before its type was decided.
size_t look_ahead_references(const InternalSettings& settings) {
  static constexpr uint8_t kInPyramid[] = {3, 1, 1, 2, 2, 3, 3, 4};
  static constexpr uint8_t kFew[] = {1, 1, 1, 2, 2, 2, 2, 3};
  if (settings.BFramesReference == 0) return 1;
  return 1 + (settings.PyramidCoding != 0 ? kInPyramid : kFew)[settings.BFramesCount];
}

CodingOrder::CodingOrder(const InternalSettings& settings, FrameAnalysis& analysis,
                         std::pmr::memory_resource* memory)
    : settings_(settings),
      analysis_(analysis),
      output_delay_(initial_output_delay(settings)),
      held_(memory),
      references_(memory),
      most_references_(look_ahead_references(settings)) {
  held_.reserve(kMostBFrames + 1);
  references_.reserve(most_references_);
}

void CodingOrder::measure(QueuedFrame& frame) {
  const bool weights = settings_.WeightedPred != 0 || settings_.WeightedBiPred != 0;
  const QueuedFrame* const reference = nearest_reference(frame, false);
  // The scene window has compared the frame with this reference already.
  if (reference && frame.only_reference == reference->input_number) {
    frame.raise_type_request(frame.suggestion);
    return;
  }
  frame.forget_analyses();
  frame.raise_type_request(analysis_.analyse(frame, reference, weights));
}

void CodingOrder::put(QueuedFrame& frame, std::pmr::vector<QueuedFrame*>& ready) {
  if (frame.type == kPictureB) {
    held_.push_back(&frame);
    return;
  }
  if (frame.idr) {
    for (QueuedFrame* held : held_) held->display_index = held->input_number - frame.input_number;
    forget_references();
  }
  settle_anchor(frame);
  frame.reference = true;
  append(frame, ready);
  if (settings_.BFramesReference != 0) order_held();

  for (QueuedFrame* held : held_) {
    // Before its type was decided, the frame was compared with the anchor in front of the group. Now there
    // may be a nearer reference in front of it.
    const bool measure_backwards = settings_.BFramesReference != 0 && settings_.BFramesCount > 2 &&
                                   ((held->level == 0 && held != held_.front()) ||
                                    (held->level == 1 && settings_.BFramesCount == kMostBFrames));
    if (measure_backwards) measure_b_frame(*held, nearest_reference(*held, false));
    measure_b_frame(*held, nearest_reference(*held, true));
    append(*held, ready);
  }
  held_.clear();
}

QueuedFrame* CodingOrder::take_last_held() {
  if (held_.empty()) return nullptr;
  QueuedFrame* last = held_.back();
  held_.pop_back();
  return last;
}

void CodingOrder::forget_references() {
  for (QueuedFrame* reference : references_) --reference->pins;
  references_.clear();
}

void CodingOrder::order_held() {
  if (held_.empty()) return;
  std::array<QueuedFrame*, kMostBFrames> displayed;
  std::ranges::copy(held_, displayed.begin());
  auto held = held_.begin();
  for (const BFramePlace place : b_frame_order(settings_, held_.size())) {
    *held = displayed[place.position];
    (*held)->level = place.level;
    (*held)->reference = place.level > 0;
    ++held;
  }
}

void CodingOrder::append(QueuedFrame& frame, std::pmr::vector<QueuedFrame*>& ready) {
  const auto early = static_cast<int32_t>(frame.timing.tick - coded_tick_);
  frame.timing.output_delay = early + output_delay_;
  coded_tick_ += frame.field_count;
  if (frame.reference && !frame.is_given()) add_reference(frame);
  ready.push_back(&frame);
}

void CodingOrder::settle_anchor(QueuedFrame& frame) const {
  if (frame.type != kPictureP) return;
  if (settings_.WeightedPred == 0) {
    do_without_weights(frame);
  } else if (frame.type_request == kRequestIntraCheaper && weights_lower_cost(frame.sums)) {
    frame.type_request = kRequestWeighted;
  }
}

// Compares a B frame with one more reference, and keeps the lowest costs of all comparisons.
void CodingOrder::measure_b_frame(QueuedFrame& frame, const QueuedFrame* reference) {
  if (!reference || frame.is_given()) return;
  const bool weights = settings_.WeightedBiPred != 0;
  if (!weights) do_without_weights(frame);

  AnalysisSums& sums = frame.sums;
  const AnalysisSums before = sums;
  TypeRequest request = analysis_.analyse(frame, reference, weights);
  if (request == kRequestIntraCheaper) request = kRequestNone;

  if (frame.type_request == kRequestIntraCheaper) frame.drop_soft_type_request();
  if (sums.best_cost < before.best_cost) {
    frame.drop_soft_type_request();
    frame.raise_type_request(request);
  }
  sums.best_cost = std::min(sums.best_cost, before.best_cost);
  sums.inter_cost = std::min(sums.inter_cost, before.inter_cost);
  sums.inter_cost_wp = std::min(sums.inter_cost_wp, before.inter_cost_wp);
  sums.mixed_cost = std::min(sums.mixed_cost, before.mixed_cost);
  sums.mixed_cost_wp = std::min(sums.mixed_cost_wp, before.mixed_cost_wp);
  if (weights && weights_lower_cost(sums)) {
    frame.drop_soft_type_request();
    frame.raise_type_request(kRequestWeighted);
  }
}

void CodingOrder::add_reference(QueuedFrame& frame) {
  if (references_.size() == most_references_) {
    --references_.front()->pins;
    references_.erase(references_.begin());
  }
  references_.push_back(&frame);
  ++frame.pins;
}

const QueuedFrame* CodingOrder::nearest_reference(const QueuedFrame& frame, bool later) const {
  const QueuedFrame* nearest = nullptr;
  for (const QueuedFrame* reference : references_) {
    if (reference->type == kPictureB && reference->level <= frame.level) continue;
    if ((reference->input_number > frame.input_number) != later) continue;
    if (!nearest || (reference->input_number < nearest->input_number) == later) nearest = reference;
  }
  return nearest;
}

}  // namespace h264out

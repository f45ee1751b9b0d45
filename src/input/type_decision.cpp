#include "input/type_decision.h"

namespace h264out {

void TypeDecision::restart() {
  last_intra_ = -settings_.MaxIntraPeriod;
  last_anchor_ = last_idr_ = 0;
  intra_since_idr_ = settings_.IDRPeriod;
}

void TypeDecision::decide(QueuedFrame& frame) {
  if (const bool idr = needs_idr(frame); idr || needs_intra(frame)) {
    make_intra(frame, idr);
  } else if (needs_anchor(frame)) {
    frame.type = kPictureP;
    last_anchor_ = frame.input_number;
  } else {
    frame.type = kPictureB;
  }
  frame.display_index = frame.input_number - last_idr_;
}

void TypeDecision::make_anchor(QueuedFrame& frame, bool input_ends) {
  // With leading B frames, the last frames of the input may have been held for an intra frame that would have
  // been shown behind them. Since it will not come, the last of them takes its place.
  const int32_t distance = frame.input_number - last_intra_;
  const bool waits_for_intra = distance >= settings_.MaxIntraPeriod - settings_.BFramesCount;
  if (input_ends && settings_.LeadingBFrames != 0 && waits_for_intra) {
    make_intra(frame, false);
    frame.display_index = frame.input_number - last_idr_;
  } else {
    frame.type = kPictureP;
  }
}

bool TypeDecision::needs_idr(const QueuedFrame& frame) const {
  const int32_t distance = frame.input_number - last_intra_;
  return frame.type_request == kRequestIdr ||
         (frame.type_request == kRequestIdrUnlessNear && distance >= settings_.MinIntraPeriod);
}

bool TypeDecision::needs_intra(const QueuedFrame& frame) const {
  const int32_t period = settings_.MaxIntraPeriod;
  const int32_t distance = frame.input_number - last_intra_;
  const int32_t left = period - distance;
  if (left == 0 || frame.type_request == kRequestIntra) return true;
  if (frame.type_request == kRequestSceneCut && distance >= settings_.MinIntraPeriod) return true;
  if (period == 0) return false;
  if (settings_.FixedIntraGrid != 0 && frame.input_number % period == 0) return true;
  // A chapter point, which begins with an intra frame, follows soon after the next regular one. Then one
  // intra frame halfway between the last one and the chapter replaces the regular one.
  const int32_t chapter = frame.chapter_distance;
  return left < chapter && chapter <= distance;
}

bool TypeDecision::needs_anchor(const QueuedFrame& frame) const {
  const int32_t since_anchor = frame.input_number - last_anchor_;
  if (since_anchor > settings_.BFramesCount) return true;
  // With leading B frames, the first frames of the stream are shown before the first IDR frame, and wait for
  // it.
  if (settings_.AdaptiveB == 0 || since_anchor < 0) return false;
  if (frame.type_request == kRequestIntraCheaper) return true;
  const bool weights_for_p_only = settings_.WeightedPred != 0 && settings_.WeightedBiPred == 0;
  return frame.type_request == kRequestWeighted && weights_for_p_only && since_anchor > 1 &&
         frame.input_number - last_intra_ > 1;
}

void TypeDecision::make_intra(QueuedFrame& frame, bool idr) {
  frame.type = kPictureI;
  frame.idr = idr || intra_since_idr_ == settings_.IDRPeriod;
  intra_since_idr_ = frame.idr ? 1 : intra_since_idr_ + 1;
  last_intra_ = last_anchor_ = frame.input_number;
  if (frame.idr) last_idr_ = frame.input_number;

  AnalysisSums& sums = frame.sums;
  sums.best_cost = sums.intra_cost;
  sums.intra_mbs += sums.inter_mbs;
  sums.inter_mbs = 0;
}

}  // namespace h264out

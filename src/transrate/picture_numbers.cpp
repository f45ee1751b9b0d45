#include "transrate/picture_numbers.h"

#include <algorithm>
#include <utility>

namespace h264out {
namespace {

constexpr int32_t kFrame = 2;  // fields
// Decoders hold no more frames back than this (A.3.1).
constexpr int32_t kMostHeldBack = 16 * kFrame;
// Where pictures are lost, the later ones keep their distance. Larger gaps than this come from damaged order
// counts.
constexpr int32_t kLongestGap = 500;

}  // namespace

int32_t PictureNumbers::next(const Picture& picture) {
  if (picture.second_field) {
    ++coded_;
    return last_ + 1;
  }
  coded_ += coded_ & 1;  // a field that has stayed alone counts as a frame
  // Order counts of most streams rise by 2 for each frame, those of others by 1. The latter are known by odd
  // counts.
  if ((picture.order_count & 1) != 0) shift_ = 1;
  constexpr int32_t kFarthest = 1 << 28;
  const int32_t order_count = std::clamp(picture.order_count, -kFarthest, kFarthest);
  if (picture.idr || !begun_) {
    begin(order_count);
  } else if (leading_ && order_count < first_count_) {
    last_ = coded_;
  } else {
    // Everything before this picture is shown before it, too.
    if (std::exchange(leading_, false)) base_ = coded_ - kFrame - first_count_ * (1 << shift_);
    last_ = std::clamp(base_ + order_count * (1 << shift_), first_, coded_ + kLongestGap);
    if (last_ < coded_ - kMostHeldBack) begin(order_count);  // another stream has been joined on
  }
  if (picture.restarts_counts) {
    base_ = last_;
    first_count_ = 0;
  }
  end_ = std::max(end_, last_ + kFrame);
  coded_ += picture.field ? 1 : kFrame;
  return last_;
}

void PictureNumbers::begin(int32_t order_count) {
  coded_ = std::max(coded_, end_);
  first_ = last_ = coded_;
  first_count_ = order_count;
  begun_ = leading_ = true;
}

}  // namespace h264out

#include "transrate/picture_numbers.h"

#include <algorithm>

namespace h264out {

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
  const int32_t offset = std::clamp(picture.order_count, -kFarthest, kFarthest) * (1 << shift_);
  if (picture.idr) base_ = coded_;
  if (!begun_) base_ = coded_ - offset;
  begun_ = true;
  last_ = base_ + offset;
  if (picture.restarts_counts) base_ = last_;
  coded_ += picture.field ? 1 : 2;
  return last_;
}

}  // namespace h264out

#pragma once

#include <algorithm>
#include <cstdint>

#include "transrate/picture_recoder.h"

namespace h264out {

// Decides how far macroblocks go above their QP in the input, from the bits that those before them have
// taken.
class RecodeMbFeedback {
 public:
  RecodeMbFeedback(const PictureTargets& targets, int32_t width, int32_t macroblocks)
      : targets_(targets), width_(width), total_mbs_(macroblocks) {}

  // The first macroblock of a slice keeps its QP.
  void begin_slice() {
    delta_ = targets_.delta_base;
    next_ = 0;
  }

  int32_t next() const { return next_; }  // the offset of the next macroblock

  // Must be called after each macroblock. `used` are the bits of the picture's slices so far. `row_end` says
  // that the macroblock ends a row of an I slice.
  void count(int64_t used, bool row_end) {
    if (targets_.keep_qp) return;
    ++done_mbs_;
    update(used, row_end);
    delta_sum_ += delta_;
    next_ = delta_;
  }

  int64_t delta_sum() const { return delta_sum_; }

 private:
  void update(int64_t used, bool row_end) {
    const int64_t remaining = total_mbs_ - done_mbs_, left = targets_.budget_bits - used;
    if (done_mbs_ <= width_) {
      delta_ = targets_.delta_base;
      return;
    }
    if (remaining < width_ - 1 || remaining == 0) return;
    if (left <= 0) {
      delta_ = targets_.delta_max;
      return;
    }
    const int64_t per_mb_left = (left + remaining) / remaining, per_mb_used = used / done_mbs_;
    const int64_t wanted = per_mb_used * 32 / per_mb_left + targets_.delta_base - 32;
    const int64_t distance = wanted - delta_;
    const int step = distance >= 8 ? 2 : distance >= 2 ? 1 : distance > -2 ? 0 : distance > -8 ? -1 : -2;
    delta_ = std::clamp(delta_ + step - 2 * row_end, 0, std::max(targets_.delta_max, 0));
  }

  const PictureTargets targets_;
  const int32_t width_, total_mbs_;
  int32_t done_mbs_ = 0;
  int32_t delta_ = 0;
  int32_t next_ = 0;  // delta_, but 0 at the beginning of a slice
  int64_t delta_sum_ = 0;
};

}  // namespace h264out

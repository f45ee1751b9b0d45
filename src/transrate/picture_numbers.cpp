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
  begins_ = false;
  if (picture.second_field) {
    if (!picture.in_coding_order) compare_fields(picture.order_count);
    ++coded_;
    return last_ + 1;
  }
  coded_ += coded_ & 1;  // a field that has stayed alone counts as a frame
  last_count_ = picture.order_count;
  constexpr int32_t kFarthest = 1 << 28;
  int32_t order_count = std::clamp(picture.order_count, -kFarthest, kFarthest);
  // Order counts of most streams rise by 2 for each frame, those of others by 1. The latter are known by odd
  // counts, which the others only have in second fields. A field with which a recording begins may be one.
  if ((order_count & 1) != 0 && !picture.in_coding_order) {
    if (step_ == kSurelyTwo) {
      --order_count;  // of the first field, which is lost
    } else if (step_ == kTwo && (begun_ || !picture.field)) {
      step_ = kOne;
      late_end_ = end_;
    }
  }
  if (picture.idr || !begun_) {
    begin(order_count);
  } else if (leading_ && order_count < base_count_) {
    last_ = coded_;
  } else {
    // Everything before this picture is shown before it, too.
    if (std::exchange(leading_, false)) base_ = coded_ - kFrame;
    const int32_t distance = (order_count - base_count_) * (step_ == kOne || step_ == kSurelyOne ? 2 : 1);
    last_ = std::min(base_ + distance + (distance & 1), coded_ + kLongestGap);  // in whole frames
    if (is_taken(last_) && last_ < late_end_) {  // by a picture that got its place before the step showed
      while (is_taken(last_)) last_ += kFrame;
      late_end_ = std::max(late_end_, last_ + kFrame);
    } else if (is_taken(last_) || last_ < std::max(first_, coded_ - kMostHeldBack)) {
      // Another stream has been joined on, or the IDR picture is lost with which the order counts began anew.
      begin(order_count);
    }
  }
  taken_ = (taken_ | bit_of(last_)) >> 1;  // coded_ moves on by a frame
  // Those of type 2 rise by 1 or 2 for each frame (clause 8.2.1.3), so they only count from the last one.
  if (picture.restarts_counts || picture.in_coding_order) {
    base_ = last_;
    base_count_ = picture.restarts_counts ? 0 : order_count;
  }
  if (picture.restarts_counts) last_count_ = 0;
  end_ = std::max(end_, last_ + kFrame);
  coded_ += picture.field ? 1 : kFrame;
  return last_;
}

// If the two fields of a frame have different counts, these rise by 2 for each frame. If an odd one has told
// otherwise, it belonged to a second field without a first one. Then positions go on from the last frame. But
// if frames have had one odd count for both fields, different ones are left from two frames.
void PictureNumbers::compare_fields(int32_t order_count) {
  if (order_count == last_count_) {
    if ((order_count & 1) != 0) step_ = kSurelyOne;
  } else if (step_ != kSurelyOne && std::exchange(step_, kSurelyTwo) == kOne) {
    base_ = last_;
    base_count_ = last_count_;
  }
}

void PictureNumbers::begin(int32_t order_count) {
  coded_ = std::max(coded_, end_);
  first_ = last_ = coded_;
  base_count_ = order_count;
  taken_ = 0;
  begun_ = begins_ = leading_ = true;
}

bool PictureNumbers::is_taken(int32_t position) const {
  return (taken_ & bit_of(position)) != 0;
}

// Returns the bit of a position, or 0 for one that is too far back or ahead.
uint64_t PictureNumbers::bit_of(int32_t position) const {
  const int32_t frame = (position - (coded_ - kMostHeldBack)) / kFrame;
  return frame >= 0 && frame < 64 ? uint64_t{1} << frame : 0;
}

}  // namespace h264out

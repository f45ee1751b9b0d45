#include "transrate/rate.h"

#include <algorithm>

#include "reader/nal_splitter.h"

namespace h264out {
namespace {

// Ratios of input to output size, and allowances, count in 1/128.
constexpr int64_t kUnit = 128;
constexpr int64_t kLeastRatio = kUnit / 2, kMostRatio = 16 * kUnit;

constexpr int kAssumedFrames = 16;     // frames of the default size that are added while few sizes are known
constexpr double kDriftShare = 0.73;   // of the drift allowance, where a picture has to become smaller
constexpr int32_t kFreeOffset = 18;    // limits above this also raise the QP at which a picture begins
constexpr int32_t kSavingFrames = 16;  // the output may be so many frames too small before stuffing is needed
constexpr int32_t kCorrectionTime = 50;  // frames over which a deviation is made good

}  // namespace

TransrateRate::TransrateRate(int64_t bit_rate, double frame_rate)
    : bit_rate_((bit_rate + 32) & ~int64_t{63}) {
  reset(frame_rate < 5 || frame_rate > 100 ? 25 : frame_rate);
}

void TransrateRate::reset(double frame_rate) {
  frame_rate_ = frame_rate;
  bits_per_frame_ = std::max<int64_t>(static_cast<int64_t>(static_cast<double>(bit_rate_) / frame_rate), 1);
  budget_ = bits_per_frame_;
  deviation_ = 2 * bits_per_frame_;
  delta_max_ = 0;
  drift_allowance_ = kUnit;
  frames_ = pictures_ = 0;
  std::ranges::fill(count_, 0);
  std::ranges::fill(sum_, 0);
}

void TransrateRate::note_size(const Picture& picture) {
  const int64_t bits = 8 * picture.input_bytes;
  if (picture.second_field) {
    if (frames_ > 0) {
      int64_t& size = sizes_[(frames_ - 1) % kHistory];
      size = size / 2 + bits;
    }
    return;
  }
  sizes_[frames_++ % kHistory] = picture.field ? 2 * bits : bits;
}

// How much larger the input is than the output should be. The rate in the headers may be far above the real
// one: alone it never asks for more than half of the size, or the first pictures would be ruined.
int64_t TransrateRate::ratio() const {
  const int64_t known = std::min<int64_t>(frames_, kHistory);
  const int64_t assumed = std::min<int64_t>(kHistory - known, kAssumedFrames);
  const int64_t default_size =
      input_bit_rate_ > 0 ? static_cast<int64_t>(std::min(static_cast<double>(input_bit_rate_) / frame_rate_,
                                                          2.0 * static_cast<double>(bits_per_frame_)))
                          : bits_per_frame_ + bits_per_frame_ / 64;
  int64_t sum = assumed * default_size;
  for (int64_t i = 0; i < known; ++i) sum += sizes_[i];
  return std::clamp(sum * kUnit / (known + assumed) / bits_per_frame_, kLeastRatio, kMostRatio);
}

PictureTargets TransrateRate::begin_picture(const Picture& picture) {
  note_size(picture);
  const int64_t input_bits = 8 * (picture.input_bytes - picture.header_bytes);
  if (input_bits > 0) return targets_by_size(picture, input_bits);
  budget_without_size(picture);
  return {.budget_bits = budget_,
          .delta_base = mean_delta_[picture.type],
          .delta_max = delta_max_,
          .drift_allowance = drift_allowance_};
}

PictureTargets TransrateRate::targets_by_size(const Picture& picture, int64_t input_bits) {
  // I pictures lose less than the average, and B pictures more.
  const int64_t ratio = this->ratio();
  int64_t adjustment = 0;
  int32_t base = 2;
  if (picture.type == kSliceP) {
    base = 4;
    if (input_bits > 2 * bits_per_frame_ * ratio / kUnit) adjustment = -4 * input_bits / bits_per_frame_;
  } else if (picture.type == kSliceB) {
    constexpr int64_t kMildRatio = 152;
    base = 6;
    adjustment = std::max<int64_t>(ratio - kMildRatio, 0);
  }
  const int64_t divisor = std::max<int64_t>(ratio + adjustment, 1);

  const double correction = 1 + static_cast<double>(deviation_) / (kCorrectionTime * bits_per_frame_);
  budget_ = static_cast<int64_t>(static_cast<double>(input_bits * kUnit / divisor) *
                                 std::clamp(correction, 0.5, 1.5));
  budget_ = std::max(budget_, bits_per_frame_ / 32);

  PictureTargets targets;
  targets.budget_bits = budget_;
  drift_allowance_ = kUnit;
  if (picture.type != kSliceB && budget_ < input_bits)
    drift_allowance_ = static_cast<int32_t>(static_cast<double>(budget_) / static_cast<double>(input_bits) *
                                            kUnit * kDriftShare);
  targets.drift_allowance = drift_allowance_;

  targets.delta_base = mean_delta_[picture.type];
  delta_max_ = static_cast<int32_t>(std::max<int64_t>(base + 52 - budget_ * 52 / input_bits, 0));
  if (delta_max_ > kFreeOffset) targets.delta_base = std::max(targets.delta_base, delta_max_ - kFreeOffset);
  targets.keep_qp = budget_ >= input_bits - input_bits / 64;
  if (targets.keep_qp) delta_max_ = 0;
  targets.delta_max = delta_max_;
  targets.delta_base = std::min(targets.delta_base, delta_max_);
  return targets;
}

// Sets the budget from what pictures of the type have taken so far, and what those of the other types have
// left.
void TransrateRate::budget_without_size(const Picture& picture) {
  if (picture.second_field) return;  // it has the budget of the first field
  const int type = picture.type;
  const int64_t least = bits_per_frame_ / 32;
  ++count_[type];
  int64_t rest = pictures_ * bits_per_frame_;
  for (int other = 0; other < 3; ++other)
    if (other != type) rest -= sum_[other];
  if (rest < least) {
    const int64_t first = type == kSliceI   ? 14 * bits_per_frame_
                          : type == kSliceP ? 3 * bits_per_frame_ / 4
                                            : bits_per_frame_ / 4;
    rest = sum_[type] < least ? first : least;
  }
  budget_ = (sum_[type] + rest) / count_[type];
  if (++pictures_ == 512) {
    pictures_ /= 2;
    for (int64_t& count : count_) count /= 2;
    for (int64_t& sum : sum_) sum /= 2;
  }
  budget_ = std::min(std::max(deviation_ / 16 + budget_, budget_ - budget_ / 4), 16 * bits_per_frame_);
  if (picture.field) budget_ /= 2;
}

int64_t TransrateRate::end_picture(const Picture& picture, int64_t slice_bits, int64_t delta_sum) {
  constexpr int64_t kMostDebt = int64_t{1} << 30;
  const auto mean = static_cast<int32_t>(delta_sum / std::max(picture.mbs, 1));
  deviation_ += (bits_per_frame_ >> picture.field) - 8 * picture.header_bytes - slice_bits;
  if (deviation_ < -kMostDebt) deviation_ /= 2;
  int32_t& kept = mean_delta_[picture.type];
  kept = (kept + mean) >> 1;
  sum_[picture.type] += slice_bits;
  if (deviation_ <= kSavingFrames * bits_per_frame_) return 0;
  const int64_t stuffing = deviation_ / 64;
  deviation_ -= 8 * stuffing;
  // Damaged headers may let a picture last for minutes.
  return std::min<int64_t>(stuffing, NalSplitter::kMaxUnitSize);
}

}  // namespace h264out

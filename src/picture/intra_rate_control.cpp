#include "picture/intra_rate_control.h"

#include <algorithm>
#include <cmath>

#include "bitstream/camera_user_data.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr double kRoomOfStep = 0.1;     // share of a picture's room that a step of the QP takes, roughly
constexpr double kSmallChange = 0.065;  // a change of the cost for which small_step() is used
constexpr double kOtherScene = 0.4;     // a change after which the last picture says nothing of this one
constexpr double kLeastCaution = 1.04;  // factor by which a prediction may be too low

// Returns the typical bits for a unit of cost at a QP. qp_for_bits() is the inverse.
double bits_at_qp(int32_t qp) {
  return std::exp2(qp >= 28 ? (42 - qp) / 20.0 : (32 - qp) / 6.0);
}
int32_t qp_for_bits(double bits) {
  const double steps = std::log2(bits);
  return static_cast<int32_t>(bits <= 1.6 ? 42 - 20 * steps : 32 - 6 * steps);
}

int32_t picture_bytes(const CodingParams& params) {
  const InternalSettings& s = params.settings;
  const int32_t bytes =
      video_type_picture_bytes(s.VideoType, params.luma.height, s.TimeScale / s.NumUnitsInTick);
  return bytes > 0 ? bytes : static_cast<int32_t>(int64_t{s.HssRate} / 8 * s.NumUnitsInTick / s.TimeScale);
}

}  // namespace

IntraRateControl::IntraRateControl(std::shared_ptr<const CodingParams> params)
    : CopyableRateControl(std::move(params)),
      picture_bytes_(picture_bytes(*params_)),
      last_qp_(settings().QuantI) {}

bool IntraRateControl::constant_size() const {
  return video_type_has(settings().VideoType, kTypeConstantSize);
}

int32_t IntraRateControl::decide_qp(const EncoderPicture& picture, bool) {
  cost_ = picture.source->sums.best_cost + 1.0;
  const double cheaper = (last_cost_ - cost_) / (cost_ + 1);
  const int32_t least = std::max(last_qp_ - static_cast<int32_t>((unused_ + cheaper) / kRoomOfStep + 0.5), 0);
  const int32_t qp =
      std::abs(cheaper) < kSmallChange ? small_step(cheaper, least) : large_step(cheaper, least);
  const bool is_first = last_cost_ == 0;
  return is_first ? std::max(qp, settings().QuantI) : qp;
}

// Takes the step of the QP that the last picture suggests. It is one higher if that picture left no room or
// this one costs more, and up to two lower if much was left and this one costs less.
int32_t IntraRateControl::small_step(double cheaper, int32_t least_qp) {
  step_ = next_step_;
  const bool full = unused_ + 1.5 * cheaper <= 0;
  if (full || (cheaper < -0.005 && step_ < 0) || (cheaper < 0 && step_ < -1)) ++step_;
  if (unused_ > 0.15 && cheaper > 0.005) step_ = static_cast<int32_t>(step_ - std::min(10 * unused_, 2.0));
  return std::max(std::min(last_qp_ + step_, kMaxQp), least_qp);
}

// Derives the QP from the cost alone. The last picture then limits it, unless the scene has changed: a
// picture that costs more does not get a lower QP than the last one suggests, and one that has room to spare
// does not get a higher QP than the last one had.
int32_t IntraRateControl::large_step(double cheaper, int32_t least_qp) {
  step_ = 0;
  int32_t qp = qp_for_bits(room() / (cost_ + 1) * cost_scale_);
  if (std::abs(cheaper) < kOtherScene) {
    if (cheaper < 0) qp = std::max(qp, last_qp_ + next_step_ + 1);
    if (unused_ + 1.5 * cheaper > 0) {
      if (-cheaper > unused_ && qp - last_qp_ < 2) step_ = 1;
      qp = std::clamp(qp, least_qp, last_qp_);
    } else if (last_qp_ >= qp) {
      step_ = 1;
    }
  }
  return std::clamp(qp + step_, 0, kMaxQp);
}

void IntraRateControl::reset_picture_stats(int32_t qp) {
  RateControl::reset_picture_stats(qp);
  qp_ = std::min(qp, kMaxQp);
}

int32_t IntraRateControl::check_picture_size(const EncoderPicture& picture, const PictureSize& size) const {
  constexpr int32_t kParameterSets = 512;
  const bool constant = constant_size();
  int64_t bytes = size.slice_bits / 8;
  if (constant) bytes += static_cast<int64_t>(user_data_area(*params_));
  if (picture.coding_number == 0 || (settings().WriteSPS == 1 && settings().WritePPS == kPpsWithIntra))
    bytes += constant ? kParameterSets : (size.total_bits - size.slice_bits) / 8;
  return static_cast<int32_t>(std::max<int64_t>(8 * (bytes - picture_bytes_), 0));
}

// Counts only the slices, not the room that check_picture_size() keeps for user data and parameter sets.
int64_t IntraRateControl::format_excess(const EncoderPicture&, const PictureSize& size) const {
  return std::max<int64_t>(size.slice_bits - 8 * int64_t{picture_bytes_}, 0);
}

int32_t IntraRateControl::padding_bytes(int64_t slice_bits) const {
  return constant_size() ? std::max(picture_bytes_ - static_cast<int32_t>(slice_bits / 8), 0) : 0;
}

void IntraRateControl::end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) {
  RateControl::end_picture(picture, size, committed);
  last_qp_ = qp_;
  last_cost_ = cost_;
  const bool recoded = picture.recode_count > 0;
  unused_ = !recoded ? std::max(1 - static_cast<double>(size.slice_bits) / room(), 0.0) : 0;
  if (qp_ < 1) {
    next_step_ = -1;
    cost_scale_ = 1;
    caution_ = kLeastCaution;
    return;
  }
  if (step_ < 0 && recoded)
    caution_ += 0.02;
  else if (step_ < 0 && unused_ > 0.1)
    caution_ = std::max(caution_ - 0.01, kLeastCaution);
  const double bits = std::max(sums_.residual_bits + sums_.header_bits, 1u);
  cost_scale_ = recoded ? 0.95 : std::clamp(bits_at_qp(qp_) * cost_ / bits, 0.9, 1.08);

  // The next QP is lower by as many steps as the unused room suggests. Masking spreads the QPs of
  // macroblocks, which takes some of that room.
  const double masked = qp_ >= 18 ? settings().MaskingStrength[2] * 0.0005 : 0;
  const double idle = kRoomOfStep - masked;
  int32_t finer = unused_ > idle ? static_cast<int32_t>(unused_ / (1.5 * idle) + 0.5) : 0;
  if (finer > 0 && room() < std::exp2(finer / 6.0) * bits * caution_ / std::min(cost_scale_, 1.01)) --finer;
  next_step_ = -finer;
}

}  // namespace h264out

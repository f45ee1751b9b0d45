// The part of AverageRateControl that simulates the decoder's buffer over the pictures ahead.
#include <algorithm>

#include "picture/average_rate_control.h"

namespace h264out {

// Moves the scale in small steps until the buffer stays within bounds over the pictures ahead.
double AverageRateControl::lookahead_qscale(const EncoderPicture& picture, double qscale) const {
  constexpr int kSteps = 500;
  if (settings().VBVPreview == 0 || !hrd_.is_enabled() || type_factor_[kPictureP].count < kTypicalWindow ||
      type_factor_[kPictureP].value == 0 || cost_ <= 0)
    return qscale;
  const auto& following = picture.source->following;
  const auto unmeasured =
      std::ranges::find_if(following, [](const SourceFrameInfo& next) { return next.sums.best_cost <= 0; });
  const int count = 1 + static_cast<int>(unmeasured - following.begin());
  if (count < 2) return qscale;
  bool may_rise = true, may_fall = true;
  for (int i = 0; i < kSteps && (may_rise || may_fall); ++i) {
    const double step = buffer_correction(picture, qscale, count, may_rise, may_fall);
    if (step == 1) break;
    (step > 1 ? may_fall : may_rise) = false;
    qscale *= step;
  }
  return qscale;
}

// Returns a factor for the scale, which depends on the first of `count` pictures with which the buffer leaves
// its bounds: the nearer that picture is, the stronger the correction. A buffer that runs empty is urgent, so
// the scale rises faster than it falls.
double AverageRateControl::buffer_correction(const EncoderPicture& picture, double qscale, int count,
                                             bool may_rise, bool may_fall) const {
  constexpr double kRise = 0.01, kFall = 0.0005;
  constexpr double kShareOfBits = 0.9;  // of the predicted ones, so that a scale rises only where it has to
  const auto& following = picture.source->following;
  HrdState buffer = hrd_;
  RemovalTime removal = RemovalTime::of(picture);
  RunningAverage anchor_cost;
  for (int i = 0; i < count; ++i) {
    const PictureType type = i == 0 ? picture.type : type_of(following[i - 1]);
    const double cost = i == 0 ? cost_ : following[i - 1].sums.best_cost;
    const double ratio = scale_ratio(type);
    double scale = qscale * ratio;
    if (type <= kPictureP)
      anchor_cost.add(cost, kAverageWindow);
    else if (anchor_cost.count > 0)
      scale = qscale * std::clamp(cost / anchor_cost.value, ratio, 1.5 * ratio);
    removal.begins_period |= type == kPictureI;
    const double bits = kShareOfBits * cost * typical_bits(type) / std::max(scale, 0.01);
    buffer.add_picture(removal, static_cast<int64_t>(bits), 0);
    if (type == kPictureI) removal.ticks = 0;
    removal.ticks += picture.duration_ticks;
    removal.begins_period = false;

    const double weight = static_cast<double>(count - i) / count;
    if (may_rise && is_low(picture, buffer, removal, i)) return 1 + kRise * weight;
    if (may_fall && is_high(picture, buffer, i, count)) return 1 / (1 + kFall * weight);
  }
  return 1;
}

// Returns the typical bits of a picture at scale 1, divided by its cost. B pictures count as P pictures.
double AverageRateControl::typical_bits(PictureType type) const {
  if (type != kPictureI) return type_factor_[kPictureP].value;
  const double value = type_factor_[type].value;
  return value > 0 ? value : type_factor_[kPictureP].value * scale_ratio(type);
}

// Returns true if the `i`-th picture ahead leaves too little in the buffer. A variable rate may use up the
// buffer slowly. An I picture is only made coarser for it if the next pictures inherit little of it.
bool AverageRateControl::is_low(const EncoderPicture& picture, const HrdState& buffer,
                                const RemovalTime& removal, int i) const {
  const bool intra = picture.type == kPictureI;
  if (hrd_.is_cbr()) return !intra && buffer.fullness_bits() < 0;
  const bool changes = next_request_ == kRequestIntraCheaper || intra_next_ > 0.3;
  if (intra && !(changes && still_next_ < 0.4)) return false;
  if (removal.ticks <= 4 * picture.duration_ticks) return buffer.time_before_removal() < 0;
  return buffer.time_before_removal() <
         std::min(0.1 * buffer.full_time(), hrd_.time_before_removal() + tolerated_change(picture, i));
}

// Returns true if there are bits to spare. With a variable rate, they are only spent on I pictures of which
// the next pictures inherit much.
bool AverageRateControl::is_high(const EncoderPicture& picture, const HrdState& buffer, int i,
                                 int count) const {
  if (hrd_.is_cbr()) return buffer.fullness_ratio() > 0.9;
  const bool lasts = still_next_ > 0.4 || (intra_next_ < 0.2 && next_request_ != kRequestIntraCheaper);
  return picture.type == kPictureI && lasts && i < std::min(intra_period(settings()), count / 2) &&
         buffer.time_before_removal() >
             std::max(0.9 * buffer.full_time(), hrd_.time_before_removal() - tolerated_change(picture, i));
}

// Returns by how much the content of the buffer may change up to the `i`-th picture ahead, as time.
double AverageRateControl::tolerated_change(const EncoderPicture& picture, int i) const {
  return 0.3 * (i + 1) * picture.duration_ticks / hrd_.tick_rate();
}

// Decides whether pictures are skipped. That happens where an I or P picture has the highest QP already, and
// still takes more than the buffer has, together with the B pictures behind it and the next I or P picture.
void AverageRateControl::decide_skipping(const EncoderPicture& picture, double qscale) {
  const InternalSettings& s = settings();
  if (picture.type > kPictureP) {
    skip_flag_ = skip_carry_;
    return;
  }
  skip_carry_ = false;
  const double scale = clamp_qscale(picture.type, qscale, s);
  if (!hrd_.is_enabled() || qp_from_qscale(scale, s) < s.QuantMax) return;
  const double arriving = static_cast<double>(hrd_.bit_rate()) * picture.duration_ticks / hrd_.tick_rate();
  double balance = hrd_.fullness_bits() - cost_ * type_factor_[picture.type].value / scale;
  balance += b_count_ * arriving - b_bits_ / scale;
  if (balance > 0) {
    const double next_bits = type_factor_[kPictureP].value * next_cost_ / scale_ratio(next_type_);
    balance += arriving - next_bits / clamp_qscale(next_type_, qscale, s);
  }
  skip_carry_ = balance < 0;
  skip_flag_ = skip_carry_ && end_flag_;
}

// Returns true if the last picture before an I picture or the end takes more than the buffer has, although
// its scale is near the highest one. It may take a fifth more than predicted.
bool AverageRateControl::would_overflow(double qscale) const {
  constexpr double kNearHighest = 49, kHighest = 59;
  const double scale = std::clamp(qscale, 0.0, kHighest);
  if (scale < kNearHighest) return false;
  const double bits = cost_ * type_avg_[kPictureP].value / scale;
  const double rest = hrd_.fullness_bits() - bits;
  return rest < 0 || 1.2 * bits / hrd_.tick_rate() + rest - 1.2 * bits < 0;
}

}  // namespace h264out

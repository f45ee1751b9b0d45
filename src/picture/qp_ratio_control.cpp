#include "picture/qp_ratio_control.h"

#include <algorithm>
#include <cmath>

namespace h264out {
namespace {

// Returns how many times the scale grows from one QP to the other, within limits.
double growth(int32_t from_qp, int32_t to_qp) {
  return std::clamp(std::exp2((to_qp - from_qp) / 6.0), 0.5, 5.0);
}

}  // namespace

void QpRatioControl::observe(const EncoderPicture& picture) {
  cost_ = picture.source->sums.best_cost;
  costs_.add(cost_, 0.5);
  if (qps_.weight == 0) last_p_ = first_qscale();
}

// Returns the scale that B pictures use before the first P picture. It follows from the cost of the first
// picture and the size that an average one may have.
double QpRatioControl::first_qscale() const {
  const double period = intra_period(settings()), bits_per_tick = settings().AvgBitrate / hrd_.tick_rate();
  const double cost = std::max(cost_, 1);
  const double qp = 35 - 0.25 * std::sqrt(period * bits_per_tick * 60'000 / ((period + 3) * cost));
  return qscale_from_qp(kPictureP, std::clamp(qp, 10.0, 45.0));
}

int32_t QpRatioControl::decide_qp(const EncoderPicture& picture, bool) {
  const PictureType type = picture.type;
  double qscale = type == kPictureI   ? intra_qscale()
                  : type == kPictureP ? inter_qscale()
                                      : bipredictive_qscale(type);
  if (type <= kPictureP) {
    const double bits = cost_ * bits_per_cost_[type].value / std::max(qscale, 0.01);
    qscale = hrd_.adjusted_qscale(qscale, bits, type, false);
  }
  qscale = clamp_qscale(type, qscale, settings());
  if (type == kPictureP) last_p_decided_ = qscale;
  return qp_from_qscale(qscale, settings());
}

// I pictures are up to 1.4 times finer than the pictures so far: the longer the distance between them, the
// more pictures depend on one.
double QpRatioControl::intra_qscale() const {
  const double divisor = std::clamp(0.15 * intra_period(settings()), 1.0, 1.4);
  if (qps_.weight == 0) return qscale_from_qp(kPictureB, settings().QuantP / divisor);
  return qscale_from_qp(kPictureP, qps_.value()) / divisor;
}

// A P picture of usual cost gets QuantP. That cost is 120 for each macroblock, or 160 with B pictures, which
// move the references further away. Other costs change the scale only a little, and the QP by no more than
// four from picture to picture.
double QpRatioControl::inter_qscale() const {
  constexpr double kMostGrowth = 1.5874010519681994;  // of the scale by four QPs
  const double usual = qscale_from_qp(kPictureP, settings().QuantP);
  const double usual_cost = (settings().BFramesCount != 0 ? 160.0 : 120.0) * params_->mb_map.area;
  const double qscale = usual * std::pow(std::max(costs_.value(), 10.0), 0.385) / std::pow(usual_cost, 0.4);
  const double last = last_p_decided_ > 0 ? last_p_decided_ : usual;
  return std::clamp(qscale, last / kMostGrowth, last * kMostGrowth);
}

double QpRatioControl::bipredictive_qscale(PictureType type) const {
  const double ratio = scale_ratio(type);
  return last_p_ * std::clamp(cost_ / std::max(costs_.sum, 1.0), ratio, 1.5 * ratio) /
         growth(settings().QuantP, settings().QuantB);
}

void QpRatioControl::end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) {
  RateControl::end_picture(picture, size, committed);
  const PictureType type = picture.type;
  const int32_t qp = average_qp(picture);
  const double qscale = qscale_from_qp(type, qp);
  if (type == kPictureP) last_p_ = qscale;
  const double finer = 6 * std::log2(growth(settings().QuantI, settings().QuantP)) - 1;
  qps_.add(type == kPictureI ? qp + std::max(finer, 0.0) : qp, 0.95);
  if (type <= kPictureP)
    bits_per_cost_[type].add(static_cast<double>(size.total_bits) * qscale / (cost_ + 1.0), 2);
}

}  // namespace h264out

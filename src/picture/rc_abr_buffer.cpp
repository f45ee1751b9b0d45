// How the controller looks ahead at the buffer.
#include <algorithm>

#include "picture/rc_abr.h"

namespace h264out {

// Whether the highest QP still takes more than the buffer has, with the pictures up to the next I or P.
bool ABR_RC::EmptiesBuffer(const EncPicture& picture, double qscale) const {
  const InternalSettings& s = settings();
  const double scale = clamp_qscale(picture.type, qscale, s);
  if (!hrd_.IsEnabled() || qp_from_qscale(scale, s) < s.QuantMax) return false;
  const double arriving =
      static_cast<double>(hrd_.GetBitRate()) * picture.duration_ticks / hrd_.GetTickRate();
  double rest = hrd_.GetFullnessBits() - cost_ * typical_bits_[picture.type].value / scale;
  rest += outlook_.b_pictures * arriving - outlook_.b_bits / scale;
  if (rest <= 0) return rest < 0;
  const double next_scale = clamp_qscale(outlook_.next_type, qscale, s);
  const double next_bits =
      typical_bits_[kPictureP].value * outlook_.next_cost / scale_ratio(outlook_.next_type);
  return rest + arriving - next_bits / next_scale < 0;
}

// Moves the scale in small steps until the buffer stays within bounds over the pictures ahead.
double ABR_RC::LookaheadQscale(const EncPicture& picture, double qscale) const {
  constexpr int kSteps = 500;
  if (settings().VBVPreview == 0 || !hrd_.IsEnabled() || picture.source->following.empty() ||
      typical_bits_[kPictureP].count < kTypicalWindow)
    return qscale;
  bool may_rise = true, may_fall = true;
  for (int i = 0; i < kSteps; ++i) {
    const double step = FirstCorrection(picture, qscale, may_rise, may_fall);
    if (step == 1) break;
    (step > 1 ? may_fall : may_rise) = false;
    qscale *= step;
  }
  return qscale;
}

// A factor for the scale, from the first picture ahead with which the buffer leaves its bounds.
double ABR_RC::FirstCorrection(const EncPicture& picture, double qscale, bool may_rise, bool may_fall) const {
  const auto& following = picture.source->following;
  const int count = 1 + static_cast<int>(following.size());
  HRD_State buffer = hrd_;
  RemovalTime removal = RemovalTime::of(picture);
  RunningAverage anchor_cost;
  for (int i = 0; i < count; ++i) {
    const PictureType type = i == 0 ? picture.type : type_of(following[i - 1]);
    const double cost = i == 0 ? cost_ : following[i - 1].sums.best_cost;
    if (cost <= 0) return 1;
    double scale = qscale * scale_ratio(type);
    if (type <= kPictureP)
      anchor_cost.add(cost, kWindow);
    else if (anchor_cost.count > 0)
      scale *= std::clamp(cost / anchor_cost.value / scale_ratio(type), 1.0, 1.5);
    removal.begins_period |= type == kPictureI;
    const double bits = 0.9 * cost * TypicalBits(type) / std::max(scale, 0.01);
    buffer.UpdatePicture(removal, static_cast<int64_t>(bits), 0);

    const double weight = static_cast<double>(count - i) / count;
    if (may_rise && IsLow(picture, buffer, removal, i)) return 1 + 0.01 * weight;
    if (may_fall && IsHigh(picture, buffer, i, count)) return 1 / (1 + 0.0005 * weight);

    if (type == kPictureI) removal.ticks = 0;
    removal.ticks += picture.duration_ticks;
    removal.begins_period = false;
  }
  return 1;
}

// Of a picture at scale 1, in relation to its cost.
double ABR_RC::TypicalBits(PictureType type) const {
  if (type == kPictureI && typical_bits_[type].count > 0) return typical_bits_[type].value;
  return typical_bits_[kPictureP].value * (type == kPictureI ? scale_ratio(type) : 1);
}

// Whether the `i`-th picture ahead leaves too little. A varying rate may use up the buffer slowly, but for
// the sake of I pictures only if they last.
bool ABR_RC::IsLow(const EncPicture& picture, const HRD_State& buffer, const RemovalTime& removal,
                   int i) const {
  const bool intra = picture.type == kPictureI;
  if (hrd_.GetCbrFlag()) return !intra && buffer.GetFullnessBits() < 0;
  const bool changes = outlook_.next_request == kRequestIntraCheaper || outlook_.next_intra > 0.3;
  if (intra && !(changes && outlook_.next_still < 0.4)) return false;
  if (removal.ticks <= 4 * picture.duration_ticks) return buffer.GetTimeBeforeRemoval() < 0;
  return buffer.GetTimeBeforeRemoval() <
         std::min(0.1 * buffer.GetFullTime(), hrd_.GetTimeBeforeRemoval() + Lead(picture, i));
}

// Whether bits are left over. With a varying rate, only I pictures that last take them.
bool ABR_RC::IsHigh(const EncPicture& picture, const HRD_State& buffer, int i, int count) const {
  if (hrd_.GetCbrFlag()) return buffer.GetFullnessRatio() > 0.9;
  const bool lasts = outlook_.next_still > 0.4 ||
                     (outlook_.next_intra < 0.2 && outlook_.next_request != kRequestIntraCheaper);
  return picture.type == kPictureI && lasts && i < std::min(intra_period(settings()), count / 2) &&
         buffer.GetTimeBeforeRemoval() >
             std::max(0.9 * buffer.GetFullTime(), hrd_.GetTimeBeforeRemoval() - Lead(picture, i));
}

// By how much the content may change up to the `i`-th picture ahead, as time.
double ABR_RC::Lead(const EncPicture& picture, int i) const {
  return 0.3 * (i + 1) * picture.duration_ticks / hrd_.GetTickRate();
}

}  // namespace h264out

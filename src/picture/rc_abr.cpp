#include "picture/rc_abr.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace h264out {
namespace {

constexpr int32_t kWindow = 4;  // of most averages
constexpr int32_t kTypicalWindow = 8;

int32_t intra_period(const InternalSettings& settings) {
  return settings.MaxIntraPeriod > 0 ? settings.MaxIntraPeriod : 301;
}

// I pictures of half the look-ahead.
int32_t intra_window(const InternalSettings& settings) {
  const int64_t ticks =
      int64_t{2} * settings.EncodingBuffering * settings.TimeScale / settings.NumUnitsInTick;
  return std::max(kWindow, static_cast<int32_t>(ticks / intra_period(settings) / 2));
}

// What viewers notice grows slower than the cost.
double complexity(double cost) {
  return std::pow(std::max(cost, 10.0), 0.6);
}

PictureType type_of(const SrcPictureInfo& frame) {
  return frame.type == kPictureB && frame.reference ? kPictureBRef : frame.type;
}

}  // namespace

ABR_RC::ABR_RC(std::shared_ptr<const CodingParams> params, StatsStore* stats,
               std::pmr::memory_resource* memory)
    : CopyableRateControl(std::move(params)), stats_(stats) {
  if (!stats || settings().Pass != 2) return;
  const auto [skipped, used] = settings().StatPass2Values;
  std::span<const RcStatsRecord> records = stats->records();
  records = records.subspan(std::min<size_t>(skipped, records.size()));
  if (used > 0) records = records.first(std::min<size_t>(used, records.size()));
  if (!records.empty())
    plan_ = std::allocate_shared<const TwoPassPlan>(std::pmr::polymorphic_allocator<>(memory), params_,
                                                    records, memory);
}

int32_t ABR_RC::DecideQp(const EncPicture& picture, bool replay) {
  double qscale = qscale_from_qp(kPictureP, picture.qp);
  if (!replay) {
    skip_ = false;
    qscale = plan_ && coded_ < plan_->size() ? PlannedQscale(picture) : OnePassQscale(picture);
  }
  return qp_from_qscale(clamp_qscale(picture.type, qscale, settings()), settings());
}

void ABR_RC::Observe(const EncPicture& picture) {
  cost_ = picture.source->sums.best_cost;
  if (picture.type > kPictureP) return;
  outlook_ = LookAhead(picture);
  AverageCost(picture);
}

ABR_RC::Outlook ABR_RC::LookAhead(const EncPicture& picture) const {
  const SourceFrame& frame = *picture.source;
  const double mbs = std::max(frame.sums.intra_mbs + frame.sums.inter_mbs, 1);
  Outlook ahead;
  ahead.is_last = frame.flushed;
  if (settings().VBVPreview == 0) return ahead;

  int costly = 0;
  for (const SrcPictureInfo& next : frame.following)
    costly += next.type != kPictureI && cost_ > 0 && next.sums.best_cost / 4 > cost_;
  ahead.jump = costly >= 4;

  int32_t still_b = 0;
  for (const SrcPictureInfo& next : frame.following) {
    if (next.type != kPictureB) {
      const bool intra = next.type == kPictureI;
      ahead.next_type = next.type;
      ahead.next_cost = next.sums.best_cost;
      ahead.next_request = next.type_request;
      ahead.next_intra = intra ? 1 : next.sums.intra_mbs / mbs;
      ahead.next_still = intra ? 0 : next.sums.still_mbs / mbs;
      ahead.is_last |= intra && ahead.b_pictures == 0;
      break;
    }
    still_b += next.sums.still_mbs;
    ahead.b_bits += next.sums.best_cost * typical_bits_[type_of(next)].value;
    ++ahead.b_pictures;
  }
  if (picture.type == kPictureP && still_b > 0.001 * mbs * ahead.b_pictures) {
    const double slope = static_cast<double>(frame.sums.still_mbs) * ahead.b_pictures / still_b - 1;
    ahead.b_slope = std::clamp(slope, -0.25, 0.05);
  }
  return ahead;
}

void ABR_RC::AverageCost(const EncPicture& picture) {
  const int32_t mbs = params_->mb_map.area;
  const bool scene_cut = picture.source->type_request == kRequestSceneCut, no_p_yet = p_qp_.count == 0;
  if (picture.type == kPictureP || cost_average_.value < 256.0 * mbs || (scene_cut && no_p_yet)) {
    if ((scene_cut || no_p_yet) && cost_ / mbs > 10) cost_average_ = {};
    cost_average_.add(cost_, kWindow);
  }
  // A constant rate cannot wait until the average has followed.
  if (hrd_.GetCbrFlag() && spent_ticks_ > 0 && (picture.type == kPictureP || !knows_p()) &&
      (surplus() > 0) == (cost_ > cost_average_.value))
    cost_average_.value = cost_;
}

double ABR_RC::PlannedQscale(const EncPicture& picture) const {
  const TwoPassPlan::Picture& planned = (*plan_)[coded_];
  const PictureType type = picture.type;
  const double rate = settings().AvgBitrate;
  const bool buffered = hrd_.IsEnabled();
  const double reserve = buffered ? std::min<double>(hrd_.GetCpbSize(), 1.5 * rate) : 3 * rate;
  const double fullness = buffered ? hrd_.GetFullnessRatio() : 0.5;
  const double too_much = spent_bits_ - planned.bits_before;
  double gain = 1.5;
  if (type == kPictureI && too_much > 0) gain /= plan_->pictures_to_next_intra(coded_) / 25.0 + 1;
  const double least = fullness < 0.1 ? 1 : fullness < 0.3 ? 1 - fullness : 0.3;
  double qscale = planned.qscale * std::clamp(1 + gain * too_much / reserve, least, 3 - fullness);
  qscale *= plan_->for_buffer(coded_, hrd_);
  if (type > kPictureP) qscale = std::max(qscale, last_qscale_[kPictureP] * scale_ratio(type));
  return hrd_.AdjustQscale(qscale, TwoPassPlan::predict_bits(planned, qscale), type, true,
                           picture.display_number / 2 - last_intra_number_);
}

double ABR_RC::OnePassQscale(const EncPicture& picture) {
  double qscale;
  if (picture.type > kPictureP)
    qscale = BipredictiveQscale(picture);
  else if (spent_ticks_ == 0)
    qscale = FirstQscale();
  else if (picture.type == kPictureI)
    qscale = IntraQscale(picture);
  else
    qscale = InterQscale(picture);

  if (picture.type <= kPictureP) {
    skip_b_ = EmptiesBuffer(picture, qscale);
    skip_ = skip_b_ && outlook_.is_last;
  } else {
    skip_ = skip_b_;
  }
  return qscale;
}

// From the cost and the size that an average picture may have.
double ABR_RC::FirstQscale() const {
  const int32_t period = intra_period(settings());
  double qp = settings().FirstQP;
  if (qp <= 0)
    qp = 34 - 0.25 * std::sqrt(period * bits_per_tick() * 100'000 / ((cost_ + 1.0) * (period + 3)));
  const double qscale = qscale_from_qp(kPictureP, std::clamp(qp, 10.0, 45.0));
  return settings().PulseReduction != 0 ? qscale / 0.6 : qscale;
}

double ABR_RC::IntraQscale(const EncPicture& picture) {
  const Outlook& next = outlook_;
  const bool cbr = hrd_.GetCbrFlag();
  double qscale, feedback;
  intra_weight_ = 1;
  if (!knows_p()) {
    feedback = Feedback(0.5);
    qscale = ByCost(cost_average_.value) * feedback;
  } else {
    const bool low = hrd_.IsEnabled() && hrd_.GetFullnessRatio() <= 0.25;
    feedback = Feedback(1, next.jump ? 0.95 : 0.85, cbr && !low ? 1.05 : 1.1);
    // Pictures that stay as they are profit from a good I picture for long.
    if (hrd_.IsEnabled() && (next.next_intra < 0.3 || next.next_still > 0.4) && feedback > 1.01)
      intra_weight_ = low ? 1.1 : 0.85;
    if (next.next_intra > 0.35 && next.next_still < 0.4) intra_weight_ = 1.15;
    if (next.next_request != kRequestNone && next.next_request != kRequestWeighted && next.next_still < 0.4)
      intra_weight_ = std::max(intra_weight_, 1.0);

    const bool scene_cut = picture.source->type_request == kRequestSceneCut;
    qscale = scene_cut && cbr ? ByCost(next.next_cost) : 0.9 * qscale_from_qp(kPictureI, p_qp_.value);
    qscale *= intra_weight_ * feedback;
    if (next.next_intra > 0.3 && Overspends(picture, PredictBits(kPictureI, cost_, qscale))) {
      const double ticks = spent_ticks_ + picture.duration_ticks;
      const double allowed = (spent_ratio() + 0.1) * bits_per_tick() * ticks - spent_bits_;
      qscale = PredictBits(kPictureI, cost_, 1) / allowed;
    }
  }
  if (settings().PulseReduction != 0) qscale /= 0.6;
  return Buffered(picture, qscale, cost_, 1, feedback);
}

double ABR_RC::InterQscale(const EncPicture& picture) {
  Outlook& next = outlook_;
  const bool cbr = hrd_.GetCbrFlag();
  intra_weight_ = 1;
  double qscale = ByCost(cost_average_.value);
  // Near an I picture its scale counts, too.
  const double distance = std::clamp((picture.display_number / 2 - last_intra_number_) / 250.0, 0.0, 1.0);
  qscale -= (qscale - last_qscale_[kPictureI]) * (1 - distance) / 2;

  double feedback = Feedback(0.5);
  if (next.is_last && next.b_pictures == 0) {
    feedback = Feedback(0.5, 0.95, 1.2);
    qscale = std::max(qscale, last_qscale_[kPictureP]);
  } else if (!cbr) {
    feedback = Feedback(0.5, next.jump ? 0.95 : 0.75, 1.2);
  }
  if (!next.is_last && next.b_pictures == 0 && feedback > 1.05)
    qscale *= std::min(next.next_intra + 0.95, 1.1);
  if (!cbr && next.next_intra > 0.3 && p_qp_.count != 0) qscale *= 1.1;

  // Good P pictures help B pictures that are stiller.
  if (!cbr && feedback > 1.1) next.b_slope = std::max(next.b_slope, 0.0);
  if (feedback < 0.95) next.b_slope = std::min(next.b_slope, 0.0);
  const double least = next.next_intra > 0.3 && next.jump ? 0.95 : 0.85;
  const double for_b = std::clamp(next.b_pictures / 3.0 * next.b_slope + 1, least, 1.3);
  return Buffered(picture, qscale * feedback, cost_average_.value, for_b, feedback);
}

double ABR_RC::BipredictiveQscale(const EncPicture& picture) const {
  const double ratio = scale_ratio(picture.type);
  const double last_i = last_qscale_[kPictureI], last_p = last_qscale_[kPictureP];
  double qscale = std::max(last_i, last_p);
  if (last_p > 0.001 && last_p * ratio < last_i) qscale = last_p * ratio;
  const double average = cost_average_.value;
  qscale *= average > 10 ? std::clamp(cost_ / average, ratio, 1.5 * ratio) : ratio;

  const double feedback = Feedback(0.3, outlook_.jump ? 1.0 : 0.85, 1.3);
  qscale *= feedback;
  if (!hrd_.GetCbrFlag() || cost_ > 0.9 * average) {
    const double slope = (7 - outlook_.b_pictures) / 3.0 * outlook_.b_slope;
    qscale *= std::clamp(1 - slope, feedback <= 1.05 ? 0.8 : 1.0, 1.3);
  }
  return picture.type == kPictureBRef && feedback < 1.1 ? 0.95 * qscale : qscale;
}

double ABR_RC::ByCost(double cost) const {
  const double wanted = spent_ticks_ * bits_per_tick();
  return complexity(cost) * (scaled_bits_ + 1) / (std::max(wanted - header_bits_, 0.1 * wanted) + 1);
}

double ABR_RC::Buffered(const EncPicture& picture, double qscale, double cost, double lowering,
                        double feedback) const {
  const double bits = PredictBits(picture.type, cost, qscale);
  const auto by_fullness = [&](double scale) {
    return hrd_.AdjustQscale(scale, bits, picture.type, false);
  };
  double now = by_fullness(qscale * lowering);
  if (lowering < 1 && now > qscale) {
    lowering = 1;
    now = by_fullness(qscale);
  }
  double ahead = LookaheadQscale(picture, now);
  if (lowering < 1 && ahead > now && ahead > qscale) {
    now = qscale;
    ahead = LookaheadQscale(picture, now);
  }
  if (ahead >= now) return std::min(ahead, 4 * now);

  const auto overspends = [&](double scale) {
    return Overspends(picture, PredictBits(picture.type, cost_, scale));
  };
  if (feedback >= 1.1 || overspends(now) || overspends(ahead)) return now;
  const double trend = Feedback(0.5);
  return std::max(ahead, (trend < 0.8 ? 0.7 : trend > 1 ? 0.9 : 0.8) * now);
}

double ABR_RC::PredictBits(PictureType type, double cost, double qscale) const {
  // There are few I pictures to learn from.
  const double per_cost = type == kPictureI && knows_p()
                              ? bits_per_cost_[kPictureP].value * scale_ratio(kPictureI)
                              : bits_per_cost_[type].value;
  return cost * per_cost / std::max(qscale, 0.01);
}

// Whether the share of the rate that is spent would rise by more than a tenth.
bool ABR_RC::Overspends(const EncPicture& picture, double bits) const {
  const double ticks = spent_ticks_ + picture.duration_ticks;
  return (spent_bits_ + bits) / (ticks * bits_per_tick()) > spent_ratio() + 0.1;
}

double ABR_RC::Feedback(double weight) const {
  const double rate = settings().AvgBitrate;
  const double reserve =
      hrd_.IsEnabled() ? std::min(static_cast<double>(hrd_.GetCpbSize()), 1.3 * rate) : 3 * rate;
  return 1 + weight * surplus() / reserve;
}
double ABR_RC::Feedback(double weight, double least, double most) const {
  return std::clamp(Feedback(weight), least, most * std::max(spent_ratio(), 1.0));
}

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

void ABR_RC::EndPicture(const EncPicture& picture, const PictureSize& size, bool committed) {
  const PictureType type = picture.type;
  const int32_t qp = average_qp(picture);
  const double qscale = qscale_from_qp(type, qp);
  if (committed && stats_ && settings().UpdateStatFile != 0) KeepRecord(picture, size);
  RateControl::EndPicture(picture, size, committed);
  ++coded_;

  const auto bits = static_cast<double>(size.total_bits);
  spent_bits_ += bits + static_cast<double>(hrd_.GetFillerBits());
  spent_ticks_ += picture.duration_ticks;

  const bool intra = type == kPictureI;
  const double share =
      intra ? std::clamp(intra_period(settings()) * 0.125, 1.0, 4.0) * std::min(intra_weight_, 1.0)
            : scale_ratio(type);
  const double cost = intra || !hrd_.GetCbrFlag() ? cost_ : cost_average_.value;
  // Headers don't shrink with the scale. If they counted, it would rise for ever in still scenes.
  const double scaled = sums_.residual_bits + sums_.header_bits;
  header_bits_ += bits - scaled;
  scaled_bits_ += scaled * qscale / (complexity(std::max(cost, 0.005 * cost_average_.value)) * share);

  const double per_cost = bits * qscale / (cost_ + 1.0);
  if (type <= kPictureP) bits_per_cost_[type].add(per_cost, kWindow);
  if (intra) {
    last_qscale_[kPictureI] = qscale;
    last_intra_number_ = picture.display_number / 2;
  } else if (type == kPictureP) {
    if (!picture.source->flushed) p_qp_.add(qp, kWindow, 2);
    if (!outlook_.is_last || outlook_.b_pictures != 0) last_qscale_[kPictureP] = qscale;
  }
  type_cost_[type].add(cost_, std::numeric_limits<int32_t>::max());
  if (type_cost_[type].count > 1 && cost_ > 0.1 * type_cost_[type].value)
    typical_bits_[type].add(per_cost, intra ? intra_window(settings()) : kTypicalWindow);
}

void ABR_RC::KeepRecord(const EncPicture& picture, const PictureSize& size) const {
  RcStatsRecord record;
  record.type = picture.type;
  record.request = picture.source->type_request;
  record.pic_struct = picture.pic_struct;
  record.flags = picture.flags;
  record.qp = average_qp(picture);
  record.number = picture.is_field() ? picture.display_number : picture.display_number / 2;
  record.tick_position = picture.tick_position;
  record.duration = picture.duration_ticks;
  record.ticks_since_bp = picture.ticks_since_bp;
  record.ticks_since_bp_end = picture.ticks_since_bp + picture.duration_ticks;
  record.residual_bits = sums_.residual_bits;
  record.header_bits = sums_.header_bits;
  record.other_bits = static_cast<uint32_t>(size.total_bits) - sums_.residual_bits - sums_.header_bits;
  record.intra_mbs = sums_.intra_mbs;
  record.coded_mbs = sums_.coded_mbs;
  record.empty_mbs = sums_.empty_mbs;
  // A skipped picture would have needed at least this.
  if (picture.skip_picture)
    record.residual_bits +=
        (params_->mb_map.area >> picture.is_field()) * (picture.type == kPictureP ? 2 : 1);
  stats_->add(record);
}

// What was spent counts as if it had been at the new rate.
void ABR_RC::TakeOverFrom(const RateControl& other) {
  const double old_rate = other.settings().AvgBitrate;
  const std::shared_ptr<const TwoPassPlan> plan = plan_;
  CopyableRateControl::TakeOverFrom(other);
  plan_ = plan;
  spent_bits_ *= settings().AvgBitrate / old_rate;
}

}  // namespace h264out

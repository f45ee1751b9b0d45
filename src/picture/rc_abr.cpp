#include "picture/rc_abr.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace h264out {
namespace {

// I pictures of half the look-ahead.
int32_t intra_window(const InternalSettings& settings, int32_t least) {
  // The 64-bit factor comes first so that the whole product is computed in 64 bits.
  const int64_t ticks =
      int64_t{2} * settings.EncodingBuffering * settings.TimeScale / settings.NumUnitsInTick;
  // With EncodingBuffering 10, TimeScale 50, NumUnitsInTick 1 and an intra period of 25, this is
  // 1000 / 25 / 2 = 20, unless `least` is higher.
  return std::max(least, static_cast<int32_t>(ticks / intra_period(settings) / 2));
}

// What viewers notice grows slower than the cost.
double complexity(double cost) {
  // A cost 32 times as high gives 8 times the complexity. The floor of 10 keeps empty frames from
  // giving 0.
  return std::pow(std::max(cost, 10.0), 0.6);
}

}  // namespace

ABR_RC::ABR_RC(std::shared_ptr<const CodingParams> params, StatsStore* stats,
               std::pmr::memory_resource* memory)
    : CopyableRateControl(std::move(params)), stats_(stats) {
  if (!stats || settings().Pass != 2) return;
  const auto [skipped, used] = settings().StatPass2Values;
  // Without stats_, EndPicture() stores no records. The records below are therefore read through
  // the parameter, not the member.
  if (skipped > 0 || used > 0) stats_ = nullptr;  // those of a part don't replace the others
  std::span<const RcStatsRecord> records = stats->records();
  // Both bounds are cut to what exists. Of 100 records, skipping 20 and using 50 leaves those from
  // 20 to 69; skipping 120 leaves none, so there is no plan and the one-pass path is taken.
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
  // LookAhead() compares the following frames with cost_, so cost_ must be set before.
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
  // One costly picture may be a flash or a cut; four that cost over four times as much count as a
  // lasting rise.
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
  // Compares this picture's still macroblocks with the B pictures' average: 400 here against 1000
  // in two B pictures gives 400 * 2 / 1000 - 1 = -0.2. Without B pictures the test is 0 > 0, so
  // nothing is divided by zero.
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
  // The emptier the buffer, the less the scale may fall below the plan: not at all under 0.1, to
  // 0.8 of it at a fullness of 0.2, and to 0.3 of it from 0.3 on.
  const double least = fullness < 0.1 ? 1 : fullness < 0.3 ? 1 - fullness : 0.3;
  double qscale = planned.qscale * std::clamp(1 + gain * too_much / reserve, least, 3 - fullness);
  qscale *= std::clamp(plan_error_.value(rate / 3), 0.5, 2.0);
  qscale *= plan_->for_buffer(coded_, hrd_);
  if (type > kPictureP) qscale = std::max(qscale, last_qscale_[kPictureP] * scale_ratio(type));
  return hrd_.AdjustQscale(qscale, TwoPassPlan::predict_bits(planned, qscale), type, true,
                           picture.display_number / 2 - last_intra_number_);
}

double ABR_RC::OnePassQscale(const EncPicture& picture) {
  double qscale;
  if (LookaheadPlan::suits(settings()) && (spent_ticks_ > 0 || settings().FirstQP <= 0))
    qscale = SharedQscale(picture);
  else if (picture.type > kPictureP)
    qscale = BipredictiveQscale(picture);
  else if (spent_ticks_ == 0)
    qscale = FirstQscale();
  else if (picture.type == kPictureI)
    qscale = IntraQscale(picture);
  else
    qscale = InterQscale(picture);
  if (picture.type != kPictureI && IsDarkAndMoving(*picture.source)) qscale *= 1.35;

  if (picture.type <= kPictureP) {
    skip_b_ = EmptiesBuffer(picture, qscale);
    skip_ = skip_b_ && outlook_.is_last;
  } else {
    skip_ = skip_b_;
  }
  return qscale;
}

double ABR_RC::SharedQscale(const EncPicture& picture) const {
  const double qscale = ahead_.qscale(picture, surplus(), hrd_);
  if (picture.type != kPictureP) return qscale;
  return hrd_.AdjustQscale(qscale, PredictBits(kPictureP, cost_, qscale), kPictureP, true);
}

// Errors are hard to see there.
bool ABR_RC::IsDarkAndMoving(const SourceFrame& frame) const {
  const AnalysisSums& sums = frame.sums;
  // The limit for the mean grows with the bit depth: 28 for 8 bits, 112 for 10.
  return frame.luma.mean < (28 << params_->seq.bit_depth_luma_minus8) &&
         sums.still_mbs < 0.2 * (sums.intra_mbs + sums.inter_mbs) && cost_ / params_->mb_map.area > 250;
}

// From the cost and the size that an average picture may have.
double ABR_RC::FirstQscale() const {
  const int32_t period = intra_period(settings());
  double qp = settings().FirstQP;
  // More bits per unit of cost lower the QP. With a period of 27, 40,000 bits per tick and a cost
  // of about 2.25 million, the root is 40 and the QP 34 - 10 = 24. The clamp below also applies to
  // a configured QP.
  if (qp <= 0)
    qp = 34 - 0.25 * std::sqrt(period * bits_per_tick() * 100'000 / ((cost_ + 1.0) * (period + 3)));
  return qscale_from_qp(kPictureP, std::clamp(qp, 10.0, 45.0)) * pulse_factor(settings());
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
    // After a cut, the QPs of earlier P pictures belong to another scene, so a constant rate
    // starts from the cost of the next picture instead.
    qscale = scene_cut && cbr ? ByCost(next.next_cost) : 0.9 * qscale_from_qp(kPictureI, p_qp_.value);
    qscale *= intra_weight_ * feedback;
    if (next.next_intra > 0.3 && Overspends(picture, PredictBits(kPictureI, cost_, qscale))) {
      const double ticks = spent_ticks_ + picture.duration_ticks;
      // The largest size that raises the spent share by just 0.1. At 1000 bits per tick, with
      // 100,000 bits spent in 100 ticks and a picture of 2 ticks, it is 1.1 * 102,000 - 100,000 =
      // 12,200 bits. Size is inverse to scale, so the size at scale 1 divided by this gives the
      // scale.
      const double allowed = (spent_ratio() + 0.1) * bits_per_tick() * ticks - spent_bits_;
      qscale = PredictBits(kPictureI, cost_, 1) / allowed;
    }
  }
  return Buffered(picture, qscale * pulse_factor(settings()), cost_, 1, feedback);
}

double ABR_RC::InterQscale(const EncPicture& picture) {
  // A reference, not a copy: the changes to b_slope below also reach BipredictiveQscale() for the
  // B pictures that follow.
  Outlook& next = outlook_;
  const bool cbr = hrd_.GetCbrFlag();
  intra_weight_ = 1;
  double qscale = ByCost(cost_average_.value);
  // Near an I picture its scale counts, too.
  const double distance = std::clamp((picture.display_number / 2 - last_intra_number_) / 250.0, 0.0, 1.0);
  qscale -= (qscale - last_qscale_[kPictureI]) * (1 - distance) / 2;

  // The rate so far says nothing about the first P picture.
  if (!knows_p()) qscale = std::max(qscale, last_qscale_[kPictureI] / scale_ratio(kPictureI));

  double feedback = Feedback(0.5);
  if (next.is_last && next.b_pictures == 0) {
    feedback = Feedback(0.5, 0.95, 1.2);
    qscale = std::max(qscale, last_qscale_[kPictureP]);
  } else if (!cbr) {
    feedback = Feedback(0.5, next.jump ? 0.95 : 0.75, 1.2);
  }
  // The factor is 0.95 if the next picture has no intra macroblocks, 1 at a share of 0.05 and 1.1
  // from 0.15 on.
  if (!next.is_last && next.b_pictures == 0 && feedback > 1.05)
    qscale *= std::min(next.next_intra + 0.95, 1.1);
  if (!cbr && next.next_intra > 0.3 && p_qp_.count != 0) qscale *= 1.1;

  // Good P pictures help B pictures that are stiller.
  if (!cbr && feedback > 1.1) next.b_slope = std::max(next.b_slope, 0.0);
  // While bits are left over, a positive slope must not make the P picture coarser.
  if (feedback < 0.95) next.b_slope = std::min(next.b_slope, 0.0);
  const double least = next.next_intra > 0.3 && next.jump ? 0.95 : 0.85;
  // Three B pictures and a slope of -0.1 give 0.9. Buffered() may take such a lowering back.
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
  // The slope works against its effect on the P picture: with one B picture and a slope of -0.1,
  // this one's scale rises by 1.2. When too much was spent, the lower bound of 1 keeps the slope
  // from making it finer.
  if (!hrd_.GetCbrFlag() || cost_ > 0.9 * average) {
    const double slope = (7 - outlook_.b_pictures) / 3.0 * outlook_.b_slope;
    qscale *= std::clamp(1 - slope, feedback <= 1.05 ? 0.8 : 1.0, 1.3);
  }
  return picture.type == kPictureBRef && feedback < 1.1 ? 0.95 * qscale : qscale;
}

double ABR_RC::ByCost(double cost) const {
  // If pictures of equal cost took 2000 bits each at scale 10 and 1000 are allowed, this gives
  // about 20. Adding 1 on both sides keeps the quotient finite at the start.
  return complexity(cost) * (scaled_bits_ + 1) / (spent_ticks_ * bits_per_tick() + 1);
}

double ABR_RC::Buffered(const EncPicture& picture, double qscale, double cost, double lowering,
                        double feedback) const {
  const double bits = PredictBits(picture.type, cost, qscale);
  const auto by_fullness = [&](double scale) { return hrd_.AdjustQscale(scale, bits, picture.type, false); };
  double now = by_fullness(qscale * lowering);
  // A lowering that the buffer would more than undo is dropped, and the scale is judged again
  // without it.
  if (lowering < 1 && now > qscale) {
    lowering = 1;
    now = by_fullness(qscale);
  }
  double ahead = LookaheadQscale(picture, now);
  if (lowering < 1 && ahead > now && ahead > qscale) {
    now = qscale;
    ahead = LookaheadQscale(picture, now);
  }
  // The simulation may raise the scale up to four times. It may lower it, below, only while the
  // rate allows, and then to no less than 0.7 to 0.9 of it, depending on the trend.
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
  // With a weight of 0.5, a reserve of 1,000,000 bits and 200,000 spent too much, this is 1.1. The
  // floor keeps the scale positive after a long underspend.
  return std::max(1 + weight * surplus() / reserve, 0.1);
}
double ABR_RC::Feedback(double weight, double least, double most) const {
  // The upper bound widens with overspending: at 1.2 times the allowed bits, a limit of 1.2
  // becomes 1.44.
  return std::clamp(Feedback(weight), least, most * std::max(spent_ratio(), 1.0));
}

void ABR_RC::EndPicture(const EncPicture& picture, const PictureSize& size, bool committed) {
  const PictureType type = picture.type;
  const int32_t qp = average_qp(picture);
  const double qscale = qscale_from_qp(type, qp);
  if (committed && stats_ && settings().UpdateStatFile != 0) KeepRecord(picture, size);
  RateControl::EndPicture(picture, size, committed);
  if (plan_ && coded_ < plan_->size()) {
    // coded_ is still this picture's index in the plan, so it must not be advanced before this.
    const TwoPassPlan::Picture& planned = (*plan_)[coded_];
    plan_error_.add(static_cast<double>(size.total_bits) * qscale_from_qp(kPictureP, qp) / planned.qscale,
                    planned.bits, 0.98);
  }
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
  scaled_bits_ += scaled * qscale / (complexity(std::max(cost, 0.005 * cost_average_.value)) * share);
  if (LookaheadPlan::suits(settings())) ahead_.learn(picture, qscale_from_qp(kPictureP, qp), scaled);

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
  // The average already includes this picture, so the first of each type is never counted as
  // typical.
  if (type_cost_[type].count > 1 && cost_ > 0.1 * type_cost_[type].value)
    typical_bits_[type].add(per_cost, intra ? intra_window(settings(), kWindow) : kTypicalWindow);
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
  // Taken from the real sums, before the estimate for a skipped picture is added to residual_bits
  // below.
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
  // Copying the other controller's state replaces plan_, but the plan belongs to this one's
  // settings.
  const std::shared_ptr<const TwoPassPlan> plan = plan_;
  CopyableRateControl::TakeOverFrom(other);
  plan_ = plan;
  // At twice the rate, 10 million bits spent become 20 million, so the surplus doesn't jump.
  // scaled_bits_ stays, so ByCost() answers with about half the scale.
  spent_bits_ *= settings().AvgBitrate / old_rate;
}

}  // namespace h264out

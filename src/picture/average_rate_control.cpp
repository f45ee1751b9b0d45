#include "picture/average_rate_control.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace h264out {
namespace {

// Pictures below this share of their type's average cost are nearly empty.
constexpr double kEmptyShare = 0.1;

// Returns how many I pictures come in the seconds of EncodingBuffering, but at least `least`.
int32_t intra_window(const InternalSettings& settings, int32_t least) {
  const int64_t ticks =
      int64_t{2} * settings.EncodingBuffering * settings.TimeScale / settings.NumUnitsInTick;
  return std::max(least, static_cast<int32_t>(ticks / intra_period(settings) / 2));
}

// Complex pictures hide coding errors, so scales grow with the cost of a picture, but more slowly.
double damped_cost(double cost) {
  return std::pow(std::max(cost, 10.0), 0.6);
}

// Returns the statistics of the first pass, as far as this session uses them.
std::span<const StatsRecord> records_for(const InternalSettings& settings, const StatsStore* stats) {
  if (!stats || settings.Pass != kSecondPass) return {};
  const auto [skipped, used] = settings.StatPass2Values;
  std::span<const StatsRecord> records = stats->records();
  if (skipped > 0) records = records.subspan(std::min<size_t>(skipped, records.size()));
  if (used > 0) records = records.first(std::min<size_t>(used, records.size()));
  return records;
}

// Returns the picture's number in display order. Where fields are coded, each of them counts.
int32_t record_number(const EncoderPicture& picture) {
  return picture.is_field() ? picture.display_number : picture.display_number / 2;
}

// Returns false if the session codes only a part of what the first pass has analysed. Then it stores no
// statistics, which would replace those of the other parts.
bool uses_all_records(const InternalSettings& settings) {
  const auto [skipped, used] = settings.StatPass2Values;
  return settings.Pass != kSecondPass || (skipped <= 0 && used <= 0);
}

}  // namespace

AverageRateControl::AverageRateControl(std::shared_ptr<const CodingParams> params, StatsStore* stats,
                                       std::pmr::memory_resource* memory)
    : CopyableRateControl(std::move(params)),
      stats_(uses_all_records(settings()) ? stats : nullptr),
      plan_(params_, records_for(settings(), stats), memory),
      pass_(plan_.size() > 0 ? kSecondPass : std::min(settings().Pass, int32_t{kFirstPass})) {}

// Lets the model begin anew. The bits spent so far still count.
void AverageRateControl::reset_model() {
  total_target_bits_ = qnorm_bits_ = 0;
  rate_factor_ = 1;
  last_i_qscale_ = last_p_qscale_ = 0;
  cost_avg_ = p_qp_avg_ = {};
  for (RunningAverage& average : type_avg_) average = {};
}

// Chooses the scales for the first pictures, from the cost of the very first one and the size that an average
// picture may have.
void AverageRateControl::choose_initial_qscales() {
  const double period = intra_period(settings());
  double qp = settings().FirstQP;
  if (qp <= 0)
    qp = 34 - 0.25 * std::sqrt(period * bits_per_tick() * 100'000 / ((cost_ + 1.0) * (period + 3)));
  const double qscale = qscale_from_qp(kPictureI, std::clamp(qp, 10.0, 45.0));
  for (const PictureType type : {kPictureI, kPictureP, kPictureB, kPictureBRef})
    type_qscale_[type] = qscale * scale_ratio(type) / scale_ratio(kPictureI);
}

void AverageRateControl::observe(const EncoderPicture& picture) {
  cost_ = picture.source->sums.best_cost;
  if (pass_ == kSecondPass && coded_ >= plan_.size()) {
    pass_ = kFirstPass;
    reset_model();
  }
}

int32_t AverageRateControl::decide_qp(const EncoderPicture& picture, bool replay) {
  const PictureType type = picture.type;
  double qscale = qscale_from_qp(kPictureP, picture.qp);
  if (!replay) {
    skip_flag_ = false;
    if (pass_ != kSecondPass && first_picture_) choose_initial_qscales();
    qscale = pass_ == kSecondPass ? second_pass_qscale(picture) : one_pass_qscale(picture);
  }
  type_qscale_[type] = clamp_qscale(type, qscale, settings());
  return qp_from_qscale(type_qscale_[type], settings());
}

// Looks at what follows an I or P picture, up to the next I or P picture.
void AverageRateControl::scan_ahead(const EncoderPicture& picture) {
  const SourceFrame& frame = *picture.source;
  const double mbs = std::max(frame.sums.intra_mbs + frame.sums.inter_mbs, 1);
  next_type_ = kPictureP;
  next_cost_ = next_request_ = b_count_ = 0;
  b_bits_ = b_slope_ = 0;
  jump_flag_ = false;
  rate_ratio_ = coded_ticks_ > 0 ? total_bits_ / budget() : std::numeric_limits<double>::quiet_NaN();
  if (settings().VBVPreview == 0) {
    intra_next_ = still_next_ = 0;
    return;
  }

  const auto costs_more = [&](const SourceFrameInfo& next) {
    return next.type != kPictureI && cost_ > 0 && next.sums.best_cost / 4 > cost_;
  };
  jump_flag_ = std::ranges::count_if(frame.following, costs_more) >= 4;

  int32_t still_b = 0;
  for (const SourceFrameInfo& next : frame.following) {
    if (next.type != kPictureB) {
      const bool intra = next.type == kPictureI;
      next_type_ = next.type;
      next_cost_ = next.sums.best_cost;
      next_request_ = next.type_request;
      intra_next_ = intra ? 1 : next.sums.intra_mbs / mbs;
      still_next_ = intra ? 0 : next.sums.still_mbs / mbs;
      end_flag_ |= intra && b_count_ == 0;
      break;
    }
    still_b += next.sums.still_mbs;
    b_bits_ += next.sums.best_cost * type_factor_[type_of(next)].value;
    ++b_count_;
  }
  if (picture.type == kPictureP && still_b > 0.001 * mbs * b_count_)
    b_slope_ = std::clamp(static_cast<double>(frame.sums.still_mbs) * b_count_ / still_b - 1, -0.25, 0.05);
}

// Averages the costs of I and P pictures. An I picture costs more than those behind it, so it counts only
// where the average is low or unknown.
void AverageRateControl::update_average_cost(const EncoderPicture& picture) {
  const int32_t mbs = params_->mb_map.area;
  const bool scene_cut = picture.source->type_request == kRequestSceneCut, no_p_yet = p_qp_avg_.count == 0;
  if (picture.type == kPictureI && cost_avg_.value >= 256.0 * mbs && !(scene_cut && no_p_yet)) return;
  if (cost_ / mbs > 10 && (scene_cut || no_p_yet)) cost_avg_ = {};
  // Behind noise, neither its costs nor the correction that it needed count. Half of its cost marks its end,
  // since the first pictures behind a cut cost more than those that follow.
  if (!is_cbr() && cost_ / mbs > 10 && is_noise(cost_avg_.value) && cost_avg_.value > 2.0 * cost_) {
    cost_avg_ = {};
    correction_ = 1;
  }
  cost_avg_.add(cost_, kAverageWindow);
}

double AverageRateControl::one_pass_qscale(const EncoderPicture& picture) {
  const PictureType type = picture.type;
  double qscale = type_qscale_[type];
  end_flag_ = picture.source->flushed;
  if (type > kPictureP) {
    qscale = bipredictive_qscale(picture);
  } else {
    scan_ahead(picture);
    update_average_cost(picture);
    if (first_picture_) {
      budget_factor_ = feedback(1, 1, 1.1, 1.1);
      first_picture_ = false;
    } else if (type == kPictureI && knows_p()) {
      qscale = intra_qscale(picture);
    } else {
      qscale = qscale_by_cost(picture);
    }
    if (type == kPictureP) {
      qscale = buffered_qscale(picture, adapt_to_b_pictures(qscale), cost_avg_.value);
    } else {
      qscale = buffered_qscale(picture, qscale / pulse_divisor(settings()), cost_);
    }
  }
  qscale *= correction_;
  constexpr double kSavedInTheDark = 1.35;  // 2.6 QPs
  if (type != kPictureI && is_dark_and_moving(*picture.source)) qscale *= kSavedInTheDark;

  decide_skipping(picture, qscale);
  if (!skip_flag_ && pass_ == kOnePass && (is_cbr() || settings().VBVPreview == 0) && hrd_.is_enabled() &&
      end_flag_)
    skip_flag_ = would_overflow(qscale);
  return qscale;
}

// B pictures follow the I and P pictures around them: their scale is higher by their type's ratio, and by up
// to 1.5 times more where they cost more. The bits spent so far change it by a factor of 0.85 to 1.3. B
// pictures that are stiller than the pictures around them copy most of these, so they may be coarser.
// Reference B pictures are 5 per cent finer.
double AverageRateControl::bipredictive_qscale(const EncoderPicture& picture) {
  if (last_i_qscale_ == 0 && last_p_qscale_ == 0) return type_qscale_[picture.type];
  const double ratio = scale_ratio(picture.type), average = cost_avg_.value;
  double qscale = std::max(last_i_qscale_, last_p_qscale_);
  if (last_p_qscale_ > 0.001 && last_p_qscale_ * ratio < last_i_qscale_) qscale = last_p_qscale_ * ratio;
  qscale *= average > 10 ? std::clamp(cost_ / average, ratio, 1.5 * ratio) : ratio;

  budget_factor_ = feedback(0.3, jump_flag_ ? 1.0 : 0.85, 1.3, 1.3);
  b_factor_ = std::clamp(1 - (7 - b_count_) / 3.0 * b_slope_, budget_factor_ <= 1.05 ? 0.8 : 1.0, 1.3);
  qscale *= budget_factor_;
  if (!is_cbr() || cost_ > 0.9 * average) qscale *= b_factor_;
  return picture.type == kPictureBRef && budget_factor_ < 1.1 ? 0.95 * qscale : qscale;
}

// I pictures are a little finer than the P pictures so far, and even more so if the next ones hardly change.
double AverageRateControl::intra_qscale(const EncoderPicture& picture) {
  type_avg_[kPictureI].value = type_avg_[kPictureP].value * scale_ratio(kPictureI);
  const bool low = hrd_.is_enabled() && hrd_.fullness_ratio() <= 0.25;
  budget_factor_ = feedback(1, jump_flag_ ? 0.95 : 0.85, is_cbr() && !low ? 1.05 : 1.1, 1.1);

  // The picture is 15 per cent finer if the next one inherits much of it, and coarser if the next one is
  // mostly intra or the buffer is low.
  i_factor_ = 1;
  if (hrd_.is_enabled() && (intra_next_ < 0.3 || still_next_ > 0.4) && budget_factor_ > 1.01)
    i_factor_ = low ? 1.1 : 0.85;
  if (intra_next_ > 0.35 && still_next_ < 0.4) i_factor_ = 1.15;
  if (next_request_ != kRequestNone && next_request_ != kRequestWeighted && still_next_ < 0.4)
    i_factor_ = std::max(i_factor_, 1.0);

  double qscale = 0.9 * qscale_from_qp(kPictureI, p_qp_avg_.value);
  if (is_cbr() && picture.source->type_request == kRequestSceneCut && next_cost_ > 0)
    qscale = damped_cost(next_cost_) / rate_factor_;
  qscale *= i_factor_ * budget_factor_;

  // If the next pictures inherit little, this one may raise the spent share of the budget by no more than a
  // tenth.
  const double bits_at_1 = type_avg_[kPictureI].value * cost_;
  if (intra_next_ > 0.3 && rate_rise(picture, bits_at_1 / std::max(qscale, 0.01)) > 0.1) {
    const double ticks = coded_ticks_ + picture.duration_ticks;
    qscale = bits_at_1 / ((rate_ratio_ + 0.1) * bits_per_tick() * ticks - total_bits_);
  }
  return qscale;
}

// Returns the scale with which pictures of such a cost would have taken just the wanted rate so far.
double AverageRateControl::qscale_by_cost(const EncoderPicture& picture) {
  i_factor_ = 1;
  budget_factor_ = feedback(0.5);
  // A constant rate cannot wait until the average cost has followed, so it takes that of the picture.
  if (is_cbr() && (budget_factor_ > 1) == (cost_ > cost_avg_.value)) cost_avg_.value = cost_;
  double qscale = damped_cost(cost_avg_.value) / rate_factor_;
  if (picture.type == kPictureI) return qscale * budget_factor_;

  // For 250 pictures, the scale of the last I picture counts, too: half at first, then ever less.
  const double distance = record_number(picture) - last_i_number_;
  qscale -= (qscale - last_i_qscale_) * std::clamp((250 - distance) / 250, 0.0, 1.0) / 2;

  if (end_flag_ && b_count_ == 0) {
    budget_factor_ = feedback(0.5, 0.95, 1.2, 1.3);
    qscale = std::max(qscale, last_p_qscale_);
  } else if (!is_cbr()) {
    budget_factor_ = feedback(0.5, jump_flag_ ? 0.95 : 0.75, 1.2, 1.3);
  }
  // The picture is coarser if the next one is mostly intra and so inherits little of it.
  if (!end_flag_ && b_count_ == 0 && budget_factor_ > 1.05) qscale *= std::min(intra_next_ + 0.95, 1.1);
  if (!hrd_.is_cbr() && intra_next_ > 0.3 && p_qp_avg_.count != 0) qscale *= 1.1;
  return qscale;
}

// Makes a P picture finer if its B pictures are stiller than itself, because they copy most of it.
double AverageRateControl::adapt_to_b_pictures(double qscale) {
  if (!hrd_.is_cbr() && budget_factor_ > 1.1) b_slope_ = std::max(b_slope_, 0.0);
  if (budget_factor_ < 0.95) b_slope_ = std::min(b_slope_, 0.0);
  p_factor_ = std::clamp(b_count_ / 3.0 * b_slope_ + 1, intra_next_ > 0.3 && jump_flag_ ? 0.95 : 0.85, 1.3);
  return qscale * budget_factor_;
}

// Corrects the scale of an I or P picture by the buffer, now and over the pictures ahead. Where the buffer
// asks for a higher scale but `p_factor_` lowers it, `p_factor_` is taken back.
double AverageRateControl::buffered_qscale(const EncoderPicture& picture, double qscale, double cost) {
  const double bits = cost * type_avg_[picture.type].value / std::max(qscale, 0.01);
  double now = hrd_.adjusted_qscale(qscale * p_factor_, bits, picture.type, false);
  if (now > qscale * p_factor_ && now > qscale && p_factor_ < 1) {
    now = hrd_.adjusted_qscale(qscale, bits, picture.type, false);
    p_factor_ = 1;
  }
  double ahead = lookahead_qscale(picture, now);
  if (ahead > now && ahead > qscale && p_factor_ < 1) {
    ahead = lookahead_qscale(picture, qscale);
    p_factor_ = 1;
    now = qscale;
  }
  if (ahead > now) return std::min(ahead, 4 * now);
  return lower_qscale(picture, now, ahead);
}

// Follows the look-ahead to a lower scale, but only as far as the spent share of the budget rises by less
// than a tenth. The scale falls by 10 to 30 per cent at most: the more was saved so far, the further.
double AverageRateControl::lower_qscale(const EncoderPicture& picture, double qscale, double lower) const {
  const double bits_at_1 = cost_ * type_avg_[picture.type].value;
  const auto rise = [&](double scale) { return rate_rise(picture, bits_at_1 / std::max(scale, 0.01)); };
  if (!(lower < qscale && budget_factor_ < 1.1 && rise(qscale) < 0.1)) return qscale;
  const double trend = feedback(0.5);
  const double least = (trend < 0.8 ? 0.7 : trend > 1 ? 0.9 : 0.8) * qscale;
  if (rise(lower) > 0.1) {
    const double share = 0.1 - rise(lower) + rise(qscale) + rate_ratio_;
    lower = bits_at_1 / (share * bits_per_tick() * (coded_ticks_ + picture.duration_ticks) - total_bits_);
  }
  return std::clamp(lower, least, qscale);
}

// Coding errors are hard to see in dark, moving pictures, so these get a coarser quantiser. "Dark" is a mean
// luma below 28 of 255. "Moving" is a cost above 250 for each macroblock, with less than a fifth of them
// still.
bool AverageRateControl::is_dark_and_moving(const SourceFrame& frame) const {
  const AnalysisSums& sums = frame.sums;
  return frame.luma.mean < (28 << params_->seq.bit_depth_luma_minus8) &&
         sums.still_mbs < 0.2 * (sums.intra_mbs + sums.inter_mbs) && cost_ / params_->mb_map.area > 250;
}

// Tells white noise from other video by the cost of a picture: natural video hardly ever costs more than 3000
// for a macroblock of 8-bit samples, and noise costs 5000 to 8000.
bool AverageRateControl::is_noise(double cost) const {
  constexpr double kNoise = 4000;
  return cost > kNoise * (1 << params_->seq.bit_depth_luma_minus8) * params_->mb_map.area;
}

// Returns how many bits over the budget double a scale if the feedback has a weight of 1.
double AverageRateControl::reserve() const {
  const double rate = settings().AvgBitrate;
  return hrd_.is_enabled() ? std::min(static_cast<double>(hrd_.cpb_size()), 1.3 * rate) : 3 * rate;
}

// Returns the feedback within limits, but `if_doubled` if twice the budget has been spent, or nothing is
// known yet.
double AverageRateControl::feedback(double weight, double least, double most, double if_doubled) const {
  return rate_ratio_ < 2 ? std::clamp(feedback(weight), least, most) : if_doubled;
}

// Returns by how much the bits of the picture would raise the spent share of the budget. At the first picture
// this is not a number, for which every comparison is false.
double AverageRateControl::rate_rise(const EncoderPicture& picture, double bits) const {
  const double ticks = coded_ticks_ + picture.duration_ticks;
  return (bits + total_bits_) / (bits_per_tick() * ticks) - rate_ratio_;
}

double AverageRateControl::second_pass_qscale(const EncoderPicture& picture) {
  const PictureType type = picture.type;
  const double rate = settings().AvgBitrate;
  const bool buffered = hrd_.is_enabled();
  const double plan_reserve = buffered ? std::min<double>(hrd_.cpb_size(), 1.5 * rate) : 3 * rate;
  const double deviation = plan_.deviation(coded_, total_bits_);

  // A deviation of a tenth of this reserve doubles the scale. An I picture corrects less, the more pictures
  // refer to it; and the emptier the buffer, the less a scale may fall.
  double gain = 10;
  if (type == kPictureI && deviation > 0) gain /= plan_.frames_to_next_intra(coded_) / 25.0 + 1;
  const double fullness = buffered ? hrd_.fullness_ratio() : 0.5;
  const double least = fullness < 0.1 ? 1 : fullness < 0.3 ? 1 - fullness : 0.3;
  const double most = fullness < 0.1 ? 3 : 3 - fullness;
  const double pass2_factor = std::clamp(deviation * gain / plan_reserve + 1, least, most);

  TwoPassPlan::AnchorState anchor{type_qscale_[kPictureP], skip_carry_};
  const int32_t distance = record_number(picture) - last_i_number_;
  const double qscale = plan_.decide(coded_, pass2_factor, distance, hrd_, anchor);
  skip_carry_ = anchor.skip_carry;
  skip_flag_ = anchor.skip_flag;
  return qscale;
}

void AverageRateControl::end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) {
  const PictureType type = picture.type;
  const int32_t qp = average_qp(picture);
  type_qscale_[type] = qscale_from_qp(type, qp);
  if (committed && stats_ && settings().UpdateStatFile != 0) keep_record(picture, size);
  RateControl::end_picture(picture, size, committed);

  const auto bits = static_cast<double>(size.total_bits);
  ++coded_;
  total_bits_ += bits;
  coded_ticks_ += picture.duration_ticks;
  total_target_bits_ += picture.duration_ticks * bits_per_tick();
  if (type == kPictureI) last_i_number_ = record_number(picture);
  // Where noise takes more than the budget even at the highest QP, nothing is learned: the model would wind
  // up, and its scales would stay too high for a long time behind the noise. Hard scenes of other video
  // count, since more of them may come, and the rate must hold over all scenes.
  if (type == kPictureP && !is_cbr())
    out_of_reach_ = is_noise(cost_) && picture.qp >= settings().QuantMax &&
                    bits > picture.duration_ticks * bits_per_tick();
  if (pass_ != kSecondPass && !out_of_reach_) update_model(picture, bits, qp);
  total_bits_ += static_cast<double>(hrd_.filler_bits());
}

void AverageRateControl::update_model(const EncoderPicture& picture, double bits, int32_t qp) {
  const PictureType type = picture.type;
  const bool intra = type == kPictureI;
  const double qscale = type_qscale_[type], bits_at_1 = bits * qscale / (cost_ + 1.0);

  // An I picture counts less, the more pictures profit from it.
  const double scale = intra ? std::clamp(intra_period(settings()) * 0.125, 1.0, 4.0) : scale_ratio(type);
  // In still scenes the look-ahead finds next to no cost, but second fields take bits all the same. Divided
  // by such a cost, these bits would seem so many that the scales of the following scenes would rise, and
  // half of the rate would be lost.
  const double own_cost = std::max<double>(cost_, kEmptyShare * type_cost_avg_[type].value);
  const double cost = intra || !is_cbr() ? own_cost : cost_avg_.value;
  // Only bits of macroblocks count: slice headers don't shrink with the scale, so in still scenes they would
  // raise it ever more, up to the highest QP with most of the rate unspent.
  const double mb_bits = sums_.residual_bits + sums_.header_bits;
  qnorm_bits_ += mb_bits * qscale / (damped_cost(cost) * scale * std::min(i_factor_, 1.0));
  rate_factor_ = (total_target_bits_ + 1) / (qnorm_bits_ + 1);

  if (type <= kPictureP) type_avg_[type].add(bits_at_1, kAverageWindow);
  // What later scales follow from leaves the correction out, so that it counts only once.
  if (intra) last_i_qscale_ = qscale / correction_;
  if (type == kPictureP) {
    if (!picture.source->flushed) p_qp_avg_.add(qp - 6 * std::log2(correction_), kAverageWindow, 2);
    if (!end_flag_ || b_count_ != 0) last_p_qscale_ = qscale / correction_;
  }

  // Nearly empty pictures say nothing about the others.
  type_cost_avg_[type].add(cost_, std::numeric_limits<int32_t>::max());
  if (type_cost_avg_[type].count > 1 && cost_ > kEmptyShare * type_cost_avg_[type].value)
    type_factor_[type].add(bits_at_1, intra ? intra_window(settings(), kAverageWindow) : kTypicalWindow);

  if (!is_cbr()) correction_ = next_correction(picture, bits);
}

// The feedback of a decision changes a scale by at most a third, which is too little where many I pictures
// count less than they take. So with a variable rate, the correction rises as long as pictures take more than
// their budget, and falls when they take less. It doesn't rise while bits of earlier pictures are left over.
// Bits over the budget so far are paid back out of the budgets to come, within about as much time as has
// passed, and 5 seconds. A second at twice the rate raises the scales three times at the start of a stream,
// so that short videos keep their rate, too, and ever less later on.
double AverageRateControl::next_correction(const EncoderPicture& picture, double bits) const {
  constexpr double kGain = 6, kHighest = 5;
  const double window = total_target_bits_ + 5.0 * settings().AvgBitrate;
  const double wanted = picture.duration_ticks * bits_per_tick() * (1 - overspent() / window);
  const double next = correction_ * (1 + kGain * (bits - wanted) / window);
  return std::clamp(overspent() < 0 ? std::min(next, correction_) : next, 1.0, kHighest);
}

void AverageRateControl::keep_record(const EncoderPicture& picture, const PictureSize& size) const {
  StatsRecord record;
  record.type = picture.type;
  record.request = picture.source->type_request;
  record.pic_struct = picture.pic_struct;
  record.flags = picture.flags;
  record.qp = average_qp(picture);
  record.number = record_number(picture);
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

// Takes over the other controller's state. The model goes on as if the pictures so far had had the new
// budget. Bits spent over the old one shrink with a lower budget, but don't grow with a higher one: else a
// rate that was out of reach would leave a debt that starves the pictures of the next one. A second pass
// scales all bits, since it compares them with a plan in which every picture has the new rate.
void AverageRateControl::take_over_from(const RateControl& other) {
  const double old_bits_per_tick = other.settings().AvgBitrate / other.hrd().tick_rate();
  TwoPassPlan plan = std::move(plan_);
  const int32_t pass = pass_;
  CopyableRateControl::take_over_from(other);
  plan_ = std::move(plan);
  pass_ = pass;
  const double ratio = bits_per_tick() / old_bits_per_tick;
  const bool planned = coded_ < plan_.size();
  total_bits_ = ratio < 1 || planned ? ratio * total_bits_ : total_bits_ + (1 - 1 / ratio) * budget();
  total_target_bits_ *= ratio;
  if (is_cbr()) {
    correction_ = 1;
    out_of_reach_ = false;
  }
}

}  // namespace h264out

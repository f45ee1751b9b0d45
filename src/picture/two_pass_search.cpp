// The part of TwoPassPlan that searches the scales with which all pictures together take the wanted bits.
#include <algorithm>
#include <cmath>
#include <utility>

#include "picture/two_pass_plan.h"

namespace h264out {
namespace {

constexpr int32_t kAverageWindow = 4;

// Complex pictures hide coding errors, so scales grow slowly with the complexity.
double damped_complexity(double complexity) {
  return std::pow(std::max(complexity, 10.0), 0.2);
}

}  // namespace

// --- the scales for one factor ---

// Fills in the scales for one factor. It goes from the last picture to the first, because a scale depends on
// the pictures that refer to it. A P picture that takes next to nothing keeps about the scale of the next one
// that takes more: if the ratios of such pictures were multiplied, most of a long still scene would get the
// highest QP. I pictures follow the P pictures behind them; PulseReduction changes how much finer they are.
void TwoPassPlan::plan_qscales(double factor, std::pmr::vector<double>& scales) const {
  const double pulse = pulse_factor(params_->settings);
  double p_qscale = damped_complexity(plan_records_.back().complexity) / factor;
  double anchor_ratio = 1;  // of the last I or P picture
  RunningAverage p_qp_avg;
  for (int32_t i = size() - 1; i >= 0; --i) {
    const PlanRecord& picture = (*this)[i];
    const PictureType type = picture.type();
    double& qscale = scales[static_cast<size_t>(i)];
    if (type == kPictureB) {
      qscale = p_qscale * scale_ratio(type) * std::clamp(anchor_ratio, 0.6, 1.75);
    } else if (type == kPictureBRef) {
      qscale = p_qscale * scale_ratio(type) / picture.anchor_ratio;
    } else if (type == kPictureP) {
      anchor_ratio = picture.anchor_ratio;
      if (picture.complexity > 2000)
        qscale = p_qscale = std::max(damped_complexity(picture.complexity) / factor,
                                     qscale_from_qp(type, params_->settings.QuantMin)) /
                            std::clamp(anchor_ratio, 0.6, 1.75);
      else
        qscale = p_qscale / std::clamp(anchor_ratio, 0.9, 1.1);
      p_qp_avg.add(qp_from_qscale(std::max(qscale, 0.01)), kAverageWindow);
    } else {
      anchor_ratio = picture.anchor_ratio;
      qscale = damped_complexity(picture.complexity) / factor;
      if (p_qp_avg.count > 0) {
        const double finer = pulse > 0 ? (pulse + 1) * (anchor_ratio - 1.0032) + 1 : anchor_ratio;
        qscale = qscale_from_qp(type, p_qp_avg.value) / std::clamp(finer, pulse > 0 ? 0.6 : 0.0, 2.0);
      }
      p_qp_avg = {};
    }
  }
}

// Returns the scale averaged with those of the nearest pictures of the same type.
double TwoPassPlan::smoothed_qscale(int32_t i, std::pmr::vector<double>& scales) const {
  const PictureType type = (*this)[i].type();
  if (type == kPictureI) return smoothed_intra_qscale(i, scales);
  double sum = 0, weights = 0;
  for (int32_t j = std::max(i - 2, 0); j <= std::min(i + 2, size() - 1); ++j) {
    if ((*this)[j].type() != type) continue;
    const double weight = 1.0 / ((j - i) * (j - i) + 1);
    sum += weight * scales[static_cast<size_t>(j)];
    weights += weight;
  }
  return clamped(type, sum / weights);
}

// Keeps the scales of I pictures close to those of the P pictures around them. Before short groups they may
// be 1.5 times coarser.
double TwoPassPlan::smoothed_intra_qscale(int32_t i, std::pmr::vector<double>& scales) const {
  const double period = intra_period(params_->settings);
  const int32_t next = next_intra(i);
  double& qscale = scales[static_cast<size_t>(i)];
  qscale *= std::min(1 + (period - (next - i)) / period, 1.5);

  int32_t j = i;
  while (j > 0 && i - j < kWindow && (*this)[j - 1].type() != kPictureI) --j;
  RunningAverage p_qp_avg;
  for (; j < next; ++j)
    if ((*this)[j].type() == kPictureP)
      p_qp_avg.add(qp_from_qscale(scales[static_cast<size_t>(j)]), kAverageWindow);
  if (p_qp_avg.count > 0)
    qscale = std::max(qscale, qscale_from_qp(kPictureP, p_qp_avg.value) /
                                  std::clamp((*this)[i].anchor_ratio, 1 / scale_ratio(kPictureI), 2.0));
  qscale = clamped(kPictureI, qscale);

  double sum = qscale, weights = 1;
  for (j = std::max(i - 5, 0); j <= std::min(i + 5, size() - 1); ++j) {
    if ((*this)[j].type() > kPictureP) continue;
    const double weight = 1 / (std::pow(std::abs(j - i), 5) + 1);
    sum += weight * scales[static_cast<size_t>(j)];
    weights += weight;
  }
  return clamped(kPictureI, sum / weights);
}

// The stream shall not begin worse than it goes on. So its first picture is finer than the next I picture,
// by 1.4 QPs at least. If that one begins a new scene, it only counts if it is more complex.
double TwoPassPlan::capped_first_qscale(const std::pmr::vector<double>& scales) const {
  const PlanRecord& first = (*this)[0];
  const int32_t next = next_intra(0);
  if (next >= std::min(size(), kWindow)) return first.qscale;
  const PlanRecord& intra = (*this)[next];
  if (intra.record.request == kRequestSceneCut && intra.complexity <= first.complexity) return first.qscale;
  return std::min(scales[0], 0.85 * scales[static_cast<size_t>(next)]);
}

// Simulates the buffer over the whole plan and corrects the scales by it. Returns all bits, filler included.
double TwoPassPlan::plan_with_hrd(bool keep_planned_before) {
  HrdState hrd(*params_);
  AnchorState anchor;
  double sum = 0;
  int32_t last_intra = 0;
  for (int32_t i = 0; i < size(); ++i) {
    PlanRecord& picture = at(i);
    const PictureType type = picture.type();
    if (type == kPictureI) last_intra = i;
    if (!keep_planned_before) picture.planned_before = sum;
    set_qscale(picture, picture.qscale, type);
    hrd.set_frames_left(size() - i);
    const double bits = fit_to_buffer(i, hrd, anchor);
    picture.qscale = clamped(
        type, hrd.adjusted_qscale(picture.qscale, picture.predicted_bits, type, true, i - last_intra));
    if (type == kPictureP) anchor.p_qscale = picture.qscale;
    hrd.add_picture(picture.removal(), static_cast<int64_t>(std::ceil(bits)), 0);
    sum += bits + static_cast<double>(hrd.filler_bits());
  }
  return sum;
}

double TwoPassPlan::plan_with_factor(double factor, bool hrd_totals, std::pmr::vector<double>& scales) {
  plan_qscales(factor, scales);
  double sum = 0;
  for (int32_t i = 0; i < size(); ++i) {
    set_qscale(at(i), smoothed_qscale(i, scales), (*this)[i].type());
    at(i).planned_before = sum;
    sum += (*this)[i].predicted_bits;
  }
  at(0).qscale = capped_first_qscale(scales);
  return hrd_totals ? plan_with_hrd(false) : sum;
}

// --- the factor ---

// Searches the factor whose plan takes `target` bits. The total is a plain sum until it comes near the
// target. From then on, it is that of the buffer simulation.
class PlanSearch {
 public:
  PlanSearch(TwoPassPlan& plan, const HrdState& hrd, double target, std::pmr::vector<double>& scales)
      : plan_(plan),
        target_(target),
        scales_(scales),
        cbr_(hrd.is_cbr()),
        close_(!cbr_ && hrd.is_enabled() &&
               static_cast<double>(hrd.bit_rate()) < 1.1 * plan.params_->settings.AvgBitrate),
        accepted_(close_ ? 0.95 : 0.8) {}

  // Returns the total of the final plan, divided by the target.
  double run(double initial_total, double factor);
  bool converged() const { return converged_; }

 private:
  struct Candidate {
    double factor = 0, ratio = 0;
    bool hrd_totals = false;
  };
  enum class Step { kAgain, kAdjust, kConverged, kStopped };

  void try_factor() {
    total_ = plan_.plan_with_factor(factor_, hrd_totals_, scales_);
    ratio_ = total_ / target_;
  }
  bool boost();
  void come_near();
  Step compare();
  Step adjust();
  bool stalls();
  void move_factor();
  double finish_converged();
  double finish_stopped();

  TwoPassPlan& plan_;
  const double target_;
  std::pmr::vector<double>& scales_;
  const bool cbr_, close_;  // close: the highest rate is hardly above the average
  double accepted_;         // share of the target that tells whether the buffer limits the plan

  double factor_ = 0, total_ = 0, ratio_ = 0;
  double previous_factor_ = 0, previous_total_ = 0;
  bool hrd_totals_ = false, converged_ = false, overshoot_ = false, check_overshoot_ = false;
  Candidate near_, best_;  // factor 0: there is none
  int boosts_ = 0, steps_ = 0, brackets_ = 0, near_trials_ = 0, stalls_ = 0;
  double stalled_factor_ = 0;
};

double PlanSearch::run(double initial_total, double factor) {
  factor_ = factor;
  previous_total_ = initial_total;
  for (;;) {
    try_factor();
    if (boost()) continue;
    Step step = Step::kAdjust;
    if (near_.factor > 0) {
      step = compare();
    } else if (std::abs(ratio_ - 1) < 0.1) {
      come_near();
      continue;
    }
    if (step == Step::kAdjust) step = adjust();
    if (step == Step::kConverged) return finish_converged();
    if (step == Step::kStopped) return finish_stopped();
  }
}

// With a variable rate, the search begins with too many bits and comes down from there. Returns true if the
// factor has been raised for that.
bool PlanSearch::boost() {
  constexpr int kMostBoosts = 5;
  if (cbr_ || steps_ > 0 || ratio_ >= 1.1 || boosts_ >= kMostBoosts) return false;
  factor_ *= std::max(1 / ratio_, 2.0);
  if (!close_) accepted_ = 0.825;
  ++boosts_;
  return true;
}

// Called within a tenth of the target: from here on, totals are those of the buffer simulation. A constant
// rate that comes from below stays with plain sums, since the buffer would only add filler.
void PlanSearch::come_near() {
  near_ = {factor_, ratio_, hrd_totals_};
  hrd_totals_ = !(cbr_ && previous_factor_ > 0.001 && previous_total_ < target_ && ratio_ < 0.96);
  check_overshoot_ = cbr_ && hrd_totals_;
}

// Judges a trial near the target, and remembers the best one.
PlanSearch::Step PlanSearch::compare() {
  if (std::exchange(check_overshoot_, false)) overshoot_ = ratio_ > 1.035;
  if (best_.factor == 0 || std::abs(ratio_ - 1) < std::abs(best_.ratio - 1))
    best_ = {factor_, ratio_, hrd_totals_};
  if (++near_trials_ == 1) {
    // Finds out what the plan would take if nothing were spent before the buffer is full.
    const bool mode = std::exchange(plan_.plan_hrd_mode_, false);
    plan_.plan_with_factor(factor_, false, scales_);
    const double plain = plan_.plan_with_hrd(false) / target_;
    converged_ = (0.5 < plain && plain < accepted_) == mode;
    plan_.plan_hrd_mode_ = mode;
    return Step::kAgain;
  }
  return near_trials_ > 2 && std::abs(ratio_ - 1) < 0.01 ? Step::kConverged : Step::kAdjust;
}

// Chooses the factor of the next trial. Stops if trials no longer come nearer to the target.
PlanSearch::Step PlanSearch::adjust() {
  constexpr int kMostSteps = 150, kMostBrackets = 10, kMostBracketsNear = 4;
  if (cbr_ && hrd_totals_ && stalls()) return Step::kAgain;
  const bool against = (factor_ - previous_factor_) * (total_ - previous_total_) < 0;
  brackets_ += against || std::abs(total_ - previous_total_) < 0.0001 * previous_total_;
  if (steps_ > kMostSteps || brackets_ > kMostBrackets ||
      (near_.factor > 0 && brackets_ >= kMostBracketsNear))
    return Step::kStopped;
  move_factor();
  return Step::kAgain;
}

// Returns true if coarser scales have saved nothing for several trials, because the buffer fills up what they
// save. The search then goes on with plain sums, from where that began.
bool PlanSearch::stalls() {
  constexpr int kMostStalls = 5;
  const double fallen = previous_total_ - total_;
  if (!(overshoot_ && previous_total_ > target_ && fallen >= 0 && fallen < 0.0022 * target_)) {
    stalls_ = 0;
    return false;
  }
  if (stalls_++ == 0) stalled_factor_ = factor_;
  if (stalls_ <= kMostStalls) return false;
  factor_ = stalled_factor_;
  hrd_totals_ = overshoot_ = false;
  stalls_ = 0;
  return true;
}

// Divides the factor by the ratio of the total to the target. It moves by 1.5 to 2.5 per cent at least, and
// in small steps near the target, because totals do not follow the factor evenly there.
void PlanSearch::move_factor() {
  previous_factor_ = factor_;
  previous_total_ = total_;
  const bool is_near = near_.factor > 0;
  if (ratio_ > 1)
    factor_ /= ratio_ > 1.5 && (is_near || close_) ? 1.5 : std::max(ratio_, 1.015);
  else
    factor_ /= is_near ? std::clamp(ratio_, 0.875, 0.975) : ratio_;
  ++steps_;
}

// Where the highest rate is hardly above the average, the buffer needs what it can save. So the factor is
// lowered by a sixth, and the simulation spends what is left over.
double PlanSearch::finish_converged() {
  if (close_ && plan_.plan_hrd_mode_ && converged_) {
    factor_ /= 1.2;
    hrd_totals_ = true;
    try_factor();
  } else if (!hrd_totals_) {
    plan_.plan_with_hrd(true);
  }
  return ratio_;
}

// Goes back to the best trial. Returns its total, divided by the target.
double PlanSearch::finish_stopped() {
  Candidate result = best_.factor > 0 ? best_ : Candidate{factor_, best_.ratio, hrd_totals_};
  if (!cbr_ && near_.factor > 0 && best_.ratio > near_.ratio) result = near_;
  const bool good = best_.factor > 0 && std::abs(best_.ratio - 1) < 0.05;
  factor_ = result.factor;
  hrd_totals_ = result.hrd_totals;
  if (close_ && plan_.plan_hrd_mode_ && good) {
    factor_ /= 1.2;
    hrd_totals_ = true;
  }
  try_factor();
  converged_ &= good;
  return result.ratio;
}

void TwoPassPlan::plan_second_pass(std::pmr::memory_resource* memory) {
  const InternalSettings& settings = params_->settings;
  const HrdState hrd(*params_);
  double initial_total = 0, ticks = 0;
  for (int32_t i = size() - 1; i >= 0; --i) {
    PlanRecord& picture = at(i);
    picture.complexity = predict_bits(picture, 1);
    if (picture.type() != kPictureB) {
      picture.anchor_ratio = std::min(anchor_ratio(i), picture.type() == kPictureI ? 2.0 : 1.75);
      picture.complexity = blended_complexity(i);
    }
    initial_total += predict_bits(picture, damped_complexity(picture.complexity));
    ticks += picture.record.duration;
  }
  const double target = ticks * settings.AvgBitrate / hrd.tick_rate();

  // The search begins with far too many bits and comes down from there.
  const auto highest_rate = static_cast<double>(hrd.is_enabled() ? hrd.bit_rate() : settings.AvgBitrate);
  const double more = hrd.is_cbr() ? 100 : highest_rate < 1.1 * settings.AvgBitrate ? 400 : 50;
  double factor = initial_total / target * more;
  if (factor < 0.001) factor = 1;

  std::pmr::vector<double> scales(plan_records_.size(), memory);
  const auto search = [&](bool hrd_mode) {
    plan_hrd_mode_ = hrd_mode;
    PlanSearch search(*this, hrd, target, scales);
    const double ratio = search.run(initial_total, factor);
    return std::pair(ratio, search.converged());
  };
  if (hrd.is_cbr()) {
    search(true);
    return;
  }
  const auto [ratio0, converged0] = search(false);
  std::pmr::vector<PlanRecord> without_hrd_mode(plan_records_, memory);
  const auto [ratio1, converged1] = search(true);
  const double error1 = std::abs(1 - ratio1), error0 = std::abs(1 - ratio0);
  bool hrd_mode = error0 > error1 * highest_rate / settings.AvgBitrate;
  if (converged1 == converged0)
    hrd_mode |= ratio1 < 0.5 && ratio0 < 0.5;
  else if (converged1)
    hrd_mode |= error1 < 0.025;
  else
    hrd_mode &= error0 >= 0.025;
  if (!hrd_mode) {
    plan_hrd_mode_ = false;
    plan_records_ = std::move(without_hrd_mode);
  }
}

}  // namespace h264out

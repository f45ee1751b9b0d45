#include "picture/two_pass_plan.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace h264out {
namespace {

// Returns how many frames the plan looks ahead: three times the duration of a full buffer, in whole seconds.
int32_t horizon(const HrdState& buffer) {
  if (!buffer.is_enabled()) return 0;
  const auto seconds = static_cast<double>(buffer.cpb_size() / buffer.bit_rate());
  return static_cast<int32_t>(seconds * 3 * std::floor(buffer.tick_rate())) / 2;
}

}  // namespace

TwoPassPlan::TwoPassPlan(std::shared_ptr<const CodingParams> params, std::span<const StatsRecord> records,
                         std::pmr::memory_resource* memory)
    : params_(std::move(params)), plan_records_(records.size(), memory) {
  if (records.empty()) return;
  plan_horizon_ = horizon(HrdState(*params_));
  for (int32_t i = 0; i < size(); ++i) {
    PlanRecord& picture = at(i);
    picture.record = records[static_cast<size_t>(i)];
    picture.first_qscale = picture.qscale = qscale_from_qp(picture.type(), picture.record.qp);
  }
  plan_second_pass(memory);
}

TwoPassPlan::TwoPassPlan(const TwoPassPlan& other)
    : params_(other.params_),
      plan_horizon_(other.plan_horizon_),
      plan_hrd_mode_(other.plan_hrd_mode_),
      record_index_(other.record_index_),
      plan_records_(other.plan_records_, other.plan_records_.get_allocator()) {}

TwoPassPlan& TwoPassPlan::operator=(const TwoPassPlan& other) {
  if (params_ != other.params_ || size() != other.size()) return *this = TwoPassPlan(other);
  const int32_t begin = std::min(record_index_, other.record_index_);
  const int32_t end = std::min(std::max(record_index_, other.record_index_) + plan_horizon_ + 1, size());
  std::copy(other.plan_records_.begin() + begin, other.plan_records_.begin() + end,
            plan_records_.begin() + begin);
  record_index_ = other.record_index_;
  return *this;
}

// Predicts the bits of a picture at another scale. Residuals shrink a little faster than the scale grows;
// types and motion vectors only with its square root, and not at all in I pictures. The other bits may be
// many just once, in parameter sets and messages, so they are left out where a big I picture has them.
double TwoPassPlan::predict_bits(const PlanRecord& picture, double qscale) const {
  const StatsRecord& record = picture.record;
  const double least = kScaleOfType[record.type];
  const double finer = picture.first_qscale / std::max(qscale, 0.1);
  if (record.type == kPictureI) {
    const double bits = record.header_bits + finer * record.residual_bits;
    const bool negligible = record.other_bits >= 20'000 && bits >= 50.0 * record.other_bits;
    return negligible ? bits : bits + record.other_bits;
  }
  const double header = std::sqrt(std::max(picture.first_qscale, least) / std::max(qscale, least));
  return header * record.header_bits + std::pow(finer, 1.1) * record.residual_bits + record.other_bits;
}

// Returns how much finer a picture should be because others copy it, errors included. That follows from the
// share of macroblocks without residual in the P pictures behind it, and in the B pictures up to the second
// of these. It also follows from how many pictures come next that copy a good part of it at less than half of
// its bits.
double TwoPassPlan::anchor_ratio(int32_t i) const {
  const PlanRecord& picture = (*this)[i];
  const double mbs = params_->mb_map.area;
  // Divides `mbs` to a quarter of the picture.
  const int32_t quarter = picture.record.flags & kPicFrame ? 4 : 8;
  const double weight = picture.type() == kPictureI ? 0.75 : 0.5;
  const bool still = picture.record.empty_mbs >= 0.9 * mbs;
  const int32_t end = picture.type() == kPictureBRef ? i : std::min(size(), i + kWindow);
  double changed = 0;
  int32_t counted = 0, p_pictures = 0, copies = 0;
  for (int32_t j = i + 1; j < end; ++j) {
    const PlanRecord& later = (*this)[j];
    if (copies == j - i - 1 && later.record.empty_mbs * quarter > mbs &&
        picture.complexity > 2 * later.complexity)
      ++copies;
    const bool counts = later.type() == kPictureP || (later.type() != kPictureI && p_pictures < 2);
    p_pictures += later.type() == kPictureP;
    if (still || !counts) continue;
    const double copied = weight * later.record.empty_mbs / mbs;
    changed += std::max(1 - copied * copied, 0.5);
    ++counted;
  }
  const double run = copies;
  const double gain = 1 + (run >= 8 ? run / (run + 8) : run * run * run / 2500);
  return counted > 0 ? gain * counted / changed : gain;
}

// Returns the average complexity of the scene that the picture begins. The more intra macroblocks the later
// pictures have, the less they count.
double TwoPassPlan::blended_complexity(int32_t i) const {
  const double mbs = params_->mb_map.area, fields = (*this)[i].record.flags & kPicFrame ? 1 : 2;
  double bits = (*this)[i].complexity, weights = 1, weight = 1;
  for (int32_t j = i + 1; j < std::min(size(), i + kWindow); ++j) {
    const double intra = (*this)[j].record.intra_mbs * fields / mbs;
    weight *= 1 - intra * intra;
    if (weight < 0.0001) break;
    weights += weight;
    bits += predict_bits((*this)[j], 1) * weight;
  }
  return bits / weights;
}

double TwoPassPlan::clamped(PictureType type, double qscale) const {
  return clamp_qscale(type, qscale, params_->settings);
}

void TwoPassPlan::set_qscale(PlanRecord& picture, double qscale, PictureType range) const {
  picture.qscale = clamped(range, qscale);
  picture.predicted_bits = predict_bits(picture, picture.qscale);
}

int32_t TwoPassPlan::next_intra(int32_t i) const {
  const int32_t end = std::min(size(), i + kWindow);
  for (++i; i < end; ++i)
    if ((*this)[i].type() == kPictureI) return i;
  return end;
}

double TwoPassPlan::deviation(int32_t i, double total_bits) const {
  if (i + 1 == size()) return total_bits - (*this)[i].planned_before;
  return total_bits + (*this)[i].predicted_bits - (*this)[i + 1].planned_before;
}

double TwoPassPlan::decide(int32_t i, double pass2_factor, int32_t distance, const HrdState& hrd,
                           AnchorState& anchor) {
  record_index_ = i;
  PlanRecord& picture = at(i);
  const PictureType type = picture.type();
  set_qscale(picture, picture.qscale * pass2_factor, type);
  const double bits = fit_to_buffer(i, hrd, anchor);
  return clamped(type, hrd.adjusted_qscale(picture.qscale, bits, type, true, distance));
}

// --- the buffer over the pictures ahead ---

// What a simulation of the buffer finds. Places are indexes of records, and -1 means that there is none.
struct TwoPassPlan::BufferAhead {
  int32_t first_anchor;               // the next I or P picture, or the end
  int32_t lowest = -1, highest = -1;  // fullness; the lowest before the first excess
  int32_t first_excess = -1;          // the buffer is nearly full
  double largest_excess = 0, largest_share = 0, bits_to_excess = 0;
  int32_t last_deficit = -1;
  double largest_deficit = 0, bits_to_deficit = 0;
  double filler = 0;  // right behind the picture
};

TwoPassPlan::BufferAhead TwoPassPlan::simulate(int32_t i, const HrdState& hrd) const {
  const auto full = static_cast<double>(hrd.cpb_size());
  HrdState buffer = hrd;
  BufferAhead ahead{.first_anchor = size()};
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  double bits = 0, lowest = kInfinity, highest = -kInfinity;
  for (int32_t k = i; k < std::min(size(), i + std::max(plan_horizon_, 1)); ++k) {
    const PlanRecord& picture = (*this)[k];
    // Towards the end of the stream, more and more of the fullness that is wanted there has to stay in the
    // buffer.
    const int32_t left = size() - k;
    const int64_t margin = left <= HrdState::kApproach ? hrd.target_fullness() / left : 0;
    buffer.add_picture(picture.removal(), std::llround(picture.predicted_bits), margin);
    bits += picture.predicted_bits;
    if (k == i) ahead.filler = static_cast<double>(buffer.filler_bits());
    if (k > i && picture.type() <= kPictureP) ahead.first_anchor = std::min(ahead.first_anchor, k);

    const double fullness = buffer.fullness_bits(), excess = fullness - 0.95 * full;
    if (excess > 0) {
      if (ahead.first_excess < 0) {
        ahead.first_excess = k;
        ahead.bits_to_excess = bits;
      }
      ahead.largest_excess = std::max(ahead.largest_excess, excess);
      ahead.largest_share = std::max(ahead.largest_share, excess / bits);
    } else if (ahead.first_excess < 0 && fullness < lowest) {
      lowest = fullness;
      ahead.lowest = k;
    }
    if (fullness > highest) {
      highest = fullness;
      ahead.highest = k;
    }
    if (const auto deficit = static_cast<double>(buffer.deficit_bits()); deficit > 0) {
      ahead.last_deficit = k;
      ahead.bits_to_deficit = bits;
      ahead.largest_deficit = std::max(ahead.largest_deficit, deficit);
    } else if (ahead.last_deficit >= 0) {
      break;
    }
  }
  // When the buffer gets full, nothing is left of what was saved before.
  if (highest > 0.9 * full) ahead.highest = size();
  return ahead;
}

// Returns the bits of picture `i` and the filler behind it, for a buffer that is about to get it. Changes the
// scales of the pictures ahead where the buffer would run empty or over.
double TwoPassPlan::fit_to_buffer(int32_t i, const HrdState& hrd, AnchorState& anchor) {
  PlanRecord& picture = at(i);
  const PictureType type = picture.type();
  if (type > kPictureP) {
    set_qscale(picture, std::max(picture.qscale, anchor.p_qscale * scale_ratio(type)), type);
    anchor.skip_flag = anchor.skip_carry;
    return picture.predicted_bits;
  }
  anchor.skip_carry = anchor.skip_flag = false;
  if (!hrd.is_enabled()) return picture.predicted_bits;
  const BufferAhead ahead = simulate(i, hrd);
  if (plan_hrd_mode_ && ahead.first_excess >= 0) spend_excess(i, ahead, hrd.is_cbr());
  if (ahead.last_deficit >= 0) anchor.skip_carry = save_for_deficit(i, ahead);
  return picture.predicted_bits + ahead.filler;
}

// Makes quantisers finer from where the buffer is lowest up to where it would be full.
void TwoPassPlan::spend_excess(int32_t i, const BufferAhead& ahead, bool cbr) {
  const PictureType type = (*this)[i].type();
  const double fraction =
      cbr ? std::min(3 * ahead.largest_share, 0.3)
          : std::min(ahead.largest_excess / ahead.bits_to_excess, type == kPictureI ? 0.1 : 0.05);
  for (int32_t k = ahead.lowest < 0 ? i : ahead.lowest; k < ahead.first_excess; ++k)
    set_qscale(at(k), at(k).qscale * (1 - fraction), type);
}

// Makes quantisers coarser from where the buffer is fullest up to where it would be empty. Returns true if
// that is not enough, because the picture has the highest QP already.
bool TwoPassPlan::save_for_deficit(int32_t i, const BufferAhead& ahead) {
  const InternalSettings& settings = params_->settings;
  const PictureType type = (*this)[i].type();
  const double factor = 1 + 1.1 * ahead.largest_deficit / ahead.bits_to_deficit;
  for (int32_t k = ahead.highest; k <= ahead.last_deficit; ++k)
    set_qscale(at(k), at(k).qscale * factor, type);
  if (ahead.highest >= ahead.first_anchor) return false;
  const int32_t qp = qp_from_qscale((*this)[i].qscale, settings);
  if (qp < settings.QuantMax && qp == qp_from_qscale((*this)[ahead.highest].qscale, settings))
    set_qscale(at(i), qscale_from_qp(kPictureP, qp), type);
  return qp >= settings.QuantMax;
}

}  // namespace h264out

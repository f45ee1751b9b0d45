#include "picture/two_pass_plan.h"

#include <algorithm>
#include <cmath>

namespace h264out {
namespace {

constexpr int32_t kWindow = 300;  // pictures that influence one another
constexpr int32_t kAverageWindow = 4;

int32_t horizon(const HRD_State& buffer) {
  const double ticks = buffer.IsEnabled() ? 3 * buffer.GetFullTime() * buffer.GetTickRate() : 0;
  return static_cast<int32_t>(std::min(ticks / 2, 150.0));
}

// What viewers notice hardly grows with the complexity.
double visible(double complexity) {
  return std::pow(std::max(complexity, 10.0), 0.2);
}

}  // namespace

TwoPassPlan::TwoPassPlan(std::shared_ptr<const CodingParams> params, std::span<const RcStatsRecord> records,
                         std::pmr::memory_resource* memory)
    : params_(std::move(params)),
      buffer_(*params_),
      horizon_(horizon(buffer_)),
      pictures_(records.size(), memory),
      scales_(records.size(), memory) {
  std::pmr::vector<double> bits_at_1(records.size(), memory);
  double ticks = 0;
  for (size_t i = 0; i < records.size(); ++i) {
    Picture& picture = pictures_[i];
    picture.record = records[i];
    picture.first_qscale = qscale_from_qp(picture.type(), records[i].qp);
    bits_at_1[i] = predict_bits(picture, 1);
    ticks += records[i].duration;
  }
  for (int32_t i = size() - 1; i >= 0; --i) {
    Picture& picture = pictures_[i];
    picture.complexity = bits_at_1[i];
    if (picture.type() == kPictureB) continue;
    picture.importance = std::min(importance_of(i, bits_at_1), picture.type() == kPictureI ? 2.0 : 1.75);
    picture.complexity = blended_complexity(i, bits_at_1);
  }
  search(ticks * params_->settings.AvgBitrate / buffer_.GetTickRate());
}

double TwoPassPlan::predict_bits(const Picture& picture, double qscale) {
  const RcStatsRecord& record = picture.record;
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

double TwoPassPlan::mbs_of(const Picture& picture) const {
  return params_->mb_map.area >> ((picture.record.flags & kPicFrame) == 0 ? 1 : 0);
}

// Pictures of which much is copied later are worth more.
double TwoPassPlan::importance_of(int32_t i, std::span<const double> bits_at_1) const {
  const Picture& picture = pictures_[i];
  const double weight = picture.type() == kPictureI ? 0.75 : 0.5;
  const bool still = picture.record.empty_mbs >= 0.9 * mbs_of(picture);
  const int32_t end = picture.type() == kPictureBRef ? i : std::min(size(), i + kWindow);
  double changed = 0;
  int32_t counted = 0, p_pictures = 0, copies = 0;
  for (int32_t j = i + 1; j < end; ++j) {
    const Picture& later = pictures_[j];
    const double copied = later.record.empty_mbs / mbs_of(later);
    if (copies == j - i - 1 && copied > 0.25 && bits_at_1[i] > 2 * later.complexity) ++copies;
    const bool counts = later.type() == kPictureP || (later.type() != kPictureI && p_pictures < 2);
    p_pictures += later.type() == kPictureP;
    if (still || !counts) continue;
    changed += std::max(1 - weight * weight * copied * copied, 0.5);
    ++counted;
  }
  const double run = copies;
  const double gain = 1 + (run >= 8 ? run / (run + 8) : run * run * run / 2500);
  return counted > 0 ? gain * counted / changed : gain;
}

// The average over the scene that the picture begins.
double TwoPassPlan::blended_complexity(int32_t i, std::span<const double> bits_at_1) const {
  double bits = bits_at_1[i], weights = 1, weight = 1;
  for (int32_t j = i + 1; j < std::min(size(), i + kWindow); ++j) {
    const double intra = pictures_[j].record.intra_mbs / mbs_of(pictures_[j]);
    weight *= std::max(1 - intra * intra, 0.0);
    if (weight < 0.0001) break;
    weights += weight;
    bits += bits_at_1[j] * weight;
  }
  return bits / weights;
}

void TwoPassPlan::search(double wanted_bits) {
  constexpr int kTrials = 60;
  double fineness = 1, low = 0, high = 0;  // finenesses that take too few and too many bits
  double last_share = 0;                   // with the buffer
  bool with_buffer = false;
  for (int trial = 0; trial < kTrials; ++trial) {
    const double share = total_bits(fineness, with_buffer) / wanted_bits;
    if (with_buffer && (std::abs(share - 1) < 0.003 || std::abs(share - last_share) < 0.001)) return;
    if (!with_buffer && std::abs(share - 1) < 0.05) {
      with_buffer = true;
      low = high = 0;
      continue;
    }
    if (with_buffer) last_share = share;
    (share > 1 ? high : low) = fineness;
    const bool enclosed = low > 0 && high > 0;
    if (enclosed && high / low < 1.0001) break;
    fineness /= std::clamp(share, 0.5, 2.0);
    if (enclosed && (fineness <= low || fineness >= high)) fineness = std::sqrt(low * high);
  }
  if (!with_buffer) total_bits(fineness, true);
}

double TwoPassPlan::total_bits(double fineness, bool with_buffer) {
  choose_scales(fineness);
  for (int32_t i = 0; i < size(); ++i) {
    Picture& picture = pictures_[i];
    picture.qscale = picture.type() == kPictureI ? smoothed_intra(i) : smoothed(i);
  }
  cap_first_intra();
  if (with_buffer) return run_through_buffer();
  double sum = 0;
  for (const Picture& picture : pictures_) sum += predict_bits(picture, picture.qscale);
  return sum;
}

// From the last picture to the first, since a picture follows those that refer to it.
void TwoPassPlan::choose_scales(double fineness) {
  const int32_t pulse_reduction = params_->settings.PulseReduction;
  double p_scale = visible(pictures_.back().complexity) / fineness;
  double importance = 1;  // of the last I or P picture
  RunningAverage p_qp;
  for (int32_t i = size() - 1; i >= 0; --i) {
    const Picture& picture = pictures_[i];
    const double usual = visible(picture.complexity) / fineness;
    double& scale = scales_[i];
    switch (picture.type()) {
      case kPictureB:
        scale = p_scale * scale_ratio(kPictureB) * std::clamp(importance, 0.6, 1.75);
        break;
      case kPictureBRef:
        scale = p_scale * scale_ratio(kPictureBRef) / picture.importance;
        break;
      case kPictureP:
        importance = picture.importance;
        p_scale = picture.complexity > 2000 ? clamped(picture, usual) / std::clamp(importance, 0.6, 1.75)
                                            : p_scale / std::clamp(importance, 0.9, 1.1);
        scale = p_scale = std::max(p_scale, 0.01);
        p_qp.add(qp_from_qscale(scale), kAverageWindow);
        break;
      case kPictureI:
        importance = picture.importance;
        scale = usual;
        if (p_qp.count > 0) {
          const double more =
              pulse_reduction != 0 ? (1.25 + 0.03 * pulse_reduction) * (importance - 1.0032) + 1 : importance;
          scale = qscale_from_qp(kPictureI, p_qp.value) / std::clamp(more, 0.6, 2.0);
        }
        p_qp = {};
        break;
    }
  }
}

double TwoPassPlan::smoothed(int32_t i) {
  const PictureType type = pictures_[i].type();
  double sum = 0, weights = 0;
  for (int32_t j = std::max(i - 2, 0); j <= std::min(i + 2, size() - 1); ++j) {
    if (pictures_[j].type() != type) continue;
    const double weight = 1.0 / ((j - i) * (j - i) + 1);
    sum += weight * scales_[j];
    weights += weight;
  }
  return clamped(pictures_[i], sum / weights);
}

// I pictures stay close to the P pictures around them; in short groups they may be coarser.
double TwoPassPlan::smoothed_intra(int32_t i) {
  const Picture& picture = pictures_[i];
  const double period = intra_period(params_->settings);
  const int32_t next = next_intra(i);
  double& scale = scales_[i];
  scale *= std::clamp(2 - (next - i) / period, 1.0, 1.5);

  int32_t j = i;
  while (j > 0 && i - j < kWindow && pictures_[j - 1].type() != kPictureI) --j;
  RunningAverage p_qp;
  for (; j < next; ++j)
    if (pictures_[j].type() == kPictureP) p_qp.add(qp_from_qscale(scales_[j]), kAverageWindow);
  if (p_qp.count > 0)
    scale = std::max(scale, qscale_from_qp(kPictureP, p_qp.value) /
                                std::clamp(picture.importance, 1 / scale_ratio(kPictureI), 2.0));
  scale = clamped(picture, scale);

  double sum = scale, weights = 1;
  for (j = std::max(i - 5, 0); j <= std::min(i + 5, size() - 1); ++j) {
    if (j == i || pictures_[j].type() > kPictureP) continue;
    const double weight = 1 / (std::pow(std::abs(j - i), 5) + 1);
    sum += weight * scales_[j];
    weights += weight;
  }
  return clamped(picture, sum / weights);
}

// The stream shall not begin worse than it goes on.
void TwoPassPlan::cap_first_intra() {
  const int32_t next = next_intra(0);
  if (next >= std::min(size(), kWindow)) return;
  const Picture& intra = pictures_[next];
  if (intra.record.request == kRequestSceneCut && intra.complexity <= pictures_[0].complexity) return;
  pictures_[0].qscale = std::min(pictures_[0].qscale, 0.85 * intra.qscale);
}

double TwoPassPlan::run_through_buffer() {
  HRD_State buffer = buffer_;
  double bits = 0, filler = 0;
  double p_scale = 0, correction = 1;
  int32_t last_intra = 0;
  for (int32_t i = 0; i < size(); ++i) {
    Picture& picture = pictures_[i];
    const PictureType type = picture.type();
    if (type == kPictureI) last_intra = i;
    if (type <= kPictureP) correction = for_buffer(i, buffer);  // for the B pictures behind it, too
    double scale = picture.qscale * correction;
    if (type > kPictureP) scale = std::max(scale, p_scale * scale_ratio(type));
    scale = buffer.AdjustQscale(scale, predict_bits(picture, scale), type, true, i - last_intra);
    picture.qscale = clamped(picture, scale);
    if (type == kPictureP) p_scale = picture.qscale;
    picture.bits = predict_bits(picture, picture.qscale);
    picture.bits_before = bits + filler;
    buffer.UpdatePicture(picture.removal(), std::llround(picture.bits), 0);
    bits += picture.bits;
    filler += static_cast<double>(buffer.GetFillerBits());
  }
  return bits;
}

double TwoPassPlan::for_buffer(int32_t i, const HRD_State& buffer) const {
  if (!buffer.IsEnabled()) return 1;
  const auto full = static_cast<double>(buffer.GetCpbSize());
  constexpr int32_t kShortest = 12;  // pictures that share in what one of them lacks
  HRD_State ahead = buffer;
  double bits = 0, filler = 0;
  double deficit = 0, bits_to_deficit = 0;
  for (int32_t j = i; j < std::min(size(), i + horizon_); ++j) {
    const double next = predict_bits(pictures_[j], pictures_[j].qscale);
    bits += next;
    // Pictures turn out larger than predicted, so something has to stay.
    ahead.UpdatePicture(pictures_[j].removal(), std::llround(next), buffer.GetCpbSize() / 8);
    const auto lacking = static_cast<double>(ahead.GetDeficitBits());
    filler += static_cast<double>(ahead.GetFillerBits());
    if (filler > 0) {
      if (ahead.GetFullnessBits() < 0.5 * full) break;
    } else if (lacking > deficit || (deficit > 0 && j < i + kShortest)) {
      deficit = std::max(deficit, lacking);
      bits_to_deficit = bits;
    } else if ((deficit > 0 && lacking == 0) ||
               (ahead.GetFullnessBits() > 0.95 * full && !buffer.GetCbrFlag())) {
      break;  // behind a full buffer nothing is left of what is saved now
    }
  }
  if (filler > 0) return std::max(bits / (bits + filler), 0.25);
  if (deficit > 0) return bits_to_deficit / std::max(bits_to_deficit - 1.1 * deficit, bits_to_deficit / 32);
  return 1;
}

double TwoPassPlan::clamped(const Picture& picture, double qscale) const {
  return clamp_qscale(picture.type(), qscale, params_->settings);
}

int32_t TwoPassPlan::next_intra(int32_t i) const {
  const int32_t end = std::min(size(), i + kWindow);
  for (++i; i < end; ++i)
    if (pictures_[i].type() == kPictureI) return i;
  return end;
}

}  // namespace h264out

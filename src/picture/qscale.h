#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "records/source_frame.h"
#include "settings/internal_settings.h"

// Rate control works with quantiser scales: a picture takes about cost / qscale bits. The scale doubles every
// 6 QPs.
namespace h264out {

// At the same QP, pictures of different types have scales in this ratio, by PictureType.
inline constexpr double kScaleOfType[4] = {0.47, 0.65, 0.8, 0.7};
// Returns the scale of a type for a P picture's scale of 1.
constexpr double scale_ratio(PictureType type) {
  return kScaleOfType[type] / kScaleOfType[kPictureP];
}

inline double qscale_from_qp(PictureType type, double qp) {
  return std::exp2((qp - 12) / 6) * kScaleOfType[type];
}

// Returns the QP for a scale, which is the same for all types of pictures.
inline double qp_from_qscale(double qscale) {
  return 12 + 6 * std::log2(qscale / kScaleOfType[kPictureP]);
}
inline int32_t qp_from_qscale(double qscale, const InternalSettings& settings) {
  return std::clamp(static_cast<int32_t>(qp_from_qscale(qscale) + 0.5), settings.QuantMin, settings.QuantMax);
}

// Limits a scale to those of the QPs that the settings allow.
inline double clamp_qscale(PictureType type, double qscale, const InternalSettings& settings) {
  return std::clamp(qscale, qscale_from_qp(type, settings.QuantMin), qscale_from_qp(type, settings.QuantMax));
}

// Returns a factor for PulseReduction, a setting that keeps I pictures from looking different from the
// others. 0 means that it is off.
inline double pulse_factor(const InternalSettings& settings) {
  return settings.PulseReduction != 0 ? 0.25 + 0.03 * settings.PulseReduction : 0;
}
// Returns what PulseReduction divides the scales of I pictures by.
inline double pulse_divisor(const InternalSettings& settings) {
  const double factor = pulse_factor(settings);
  return factor > 0 ? std::clamp(factor, 0.6, 1.25) : 1;
}

// An average over the last values. Older ones fade when there are more than `window`.
struct RunningAverage {
  double value = 0;
  int32_t count = 0;

  void add(double next, int32_t window, int32_t weight = 1) {
    value = (count * value + weight * next) / (count + weight);
    count = std::min(count + 1, window);
  }
};

}  // namespace h264out

#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "records/source_frame.h"
#include "settings/internal_settings.h"

// Rate control works with quantiser scales: a picture takes about cost / qscale bits. Six steps of the QP
// double the scale.
namespace h264out {

// At the same QP the types of pictures have these scales, by PictureType.
inline constexpr double kScaleOfType[4] = {0.47, 0.65, 0.8, 0.7};
// Against P pictures.
constexpr double scale_ratio(PictureType type) {
  return kScaleOfType[type] / kScaleOfType[kPictureP];
}

inline double qscale_from_qp(PictureType type, double qp) {
  return std::exp2((qp - 12) / 6) * kScaleOfType[type];
}

// The QP of a picture of any type that is to be coded with this scale.
inline double qp_from_qscale(double qscale) {
  return 12 + 6 * std::log2(qscale / kScaleOfType[kPictureP]);
}
inline int32_t qp_from_qscale(double qscale, const InternalSettings& settings) {
  return std::clamp(static_cast<int32_t>(qp_from_qscale(qscale) + 0.5), settings.QuantMin, settings.QuantMax);
}

// Into the scales of the QPs that the settings allow.
inline double clamp_qscale(PictureType type, double qscale, const InternalSettings& settings) {
  return std::clamp(qscale, qscale_from_qp(type, settings.QuantMin), qscale_from_qp(type, settings.QuantMax));
}

// By PulseReduction, which keeps I pictures from standing out against the others; 0: it asks for nothing.
inline double intra_weight_factor(const InternalSettings& settings) {
  return settings.PulseReduction != 0 ? 0.25 + 0.03 * settings.PulseReduction : 0;
}
// For the scale of I pictures.
inline double pulse_divisor(const InternalSettings& settings) {
  const double factor = intra_weight_factor(settings);
  return factor > 0 ? std::clamp(factor, 0.6, 1.25) : 1;
}

// Frames from one I picture to the next.
inline int32_t intra_period(const InternalSettings& settings) {
  return settings.MaxIntraPeriod > 0 ? settings.MaxIntraPeriod : 301;
}

// Of the last values; older ones fade when there are more than `window`.
struct RunningAverage {
  double value = 0;
  int32_t count = 0;

  void add(double next, int32_t window, int32_t weight = 1) {
    value = (count * value + weight * next) / (count + weight);
    count = std::min(count + 1, window);
  }
};

}  // namespace h264out

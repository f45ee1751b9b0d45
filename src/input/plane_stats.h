#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "pixel/kernels.h"
#include "records/picture.h"
#include "settings/plane_geometry.h"

namespace h264out {

// Divides and rounds to the nearest integer, halves away from zero.
inline int32_t rounded_quotient(int32_t a, int32_t b) {
  return (a + (a < 0 ? -b : b) / 2) / b;
}

// Returns the mean and the mean absolute deviation of a plane, or of the field that begins at `plane`, over
// every n-th line.
template <class Pixel>
PlaneStats plane_stats(const PixelKernels<Pixel>& kernels, const Pixel* plane, const PlaneGeometry& geometry,
                       bool field, int n) {
  const int lines = (geometry.aligned_height >> field) / n;
  const ptrdiff_t step = (ptrdiff_t{geometry.stride} << field) * n;
  const auto total = [&](int value) {
    uint64_t sum = 0;
    for (int y = 0; y < lines; ++y)
      sum += kernels.sad_to_value(plane + y * step, value, geometry.aligned_width);
    return sum;
  };
  const uint64_t samples = static_cast<uint64_t>(lines) * static_cast<uint64_t>(geometry.aligned_width);
  const auto average = [&](uint64_t sum) { return static_cast<int32_t>((sum + samples / 2) / samples); };
  const int32_t mean = average(total(0));
  return {mean, average(total(mean))};
}

inline constexpr int kWeightShift = 5;  // luma_log2_weight_denom
inline constexpr int kNeutralWeight = 1 << kWeightShift;

// Returns the weight and the offset that give the luma of a reference the mean and the deviation of the
// picture. The offset is in units of the plane's own bit depth. Neither is clipped to the limits of slice
// headers.
inline PredWeight luma_weight(const PlaneStats& picture, const PlaneStats& reference,
                              int32_t largest_weight = INT32_MAX) {
  int32_t weight = kNeutralWeight;
  if (reference.deviation != 0)
    weight = (kNeutralWeight * picture.deviation + reference.deviation / 2) / reference.deviation;
  weight = std::min(weight, largest_weight);
  return {weight, rounded_quotient(kNeutralWeight * picture.mean - weight * reference.mean, kNeutralWeight)};
}

inline bool is_neutral(PredWeight w) {
  return w.weight == kNeutralWeight && w.offset == 0;
}

}  // namespace h264out

#include "csc/filters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>

namespace h264out {
namespace {

// ---- Curves

double lanczos(double x) {
  if (x == 0) return 1;
  if (x >= 2) return 0;
  const double angle = std::numbers::pi * x;
  return std::sin(angle / 2) / (angle / 2) * std::sin(angle) / angle;
}

double mitchell(double x) {
  if (x < 1) return 7.0 / 6 * x * x * x - 2 * x * x + 8.0 / 9;
  if (x < 2) return 2 * x * x - 7.0 / 18 * x * x * x - 10.0 / 3 * x + 16.0 / 9;
  return 0;
}

double quadratic(double x) {
  if (x < 1) return 0.5 - 0.25 * x * x;
  if (x < 2) return 0.25 * x * x - x + 1;
  return 0;
}

double narrow_gaussian(double x) {
  return std::exp2(-2 * x * x);
}

double cubic(double x) {
  if (x < 1) return 1.5 * x * x * x - 2.5 * x * x + 1;
  if (x < 2) return -0.5 * x * x * x + 2.5 * x * x - 4 * x + 2;
  return 0;
}

// ---- Taps

// The weights of up to four samples, and the largest shift at which the heaviest still fits a tap.
struct Weights {
  std::array<float, 4> values{};
  int32_t shift = 0;
};

int32_t tap_shift(float weight, int32_t tap_bits) {
  const auto limit = static_cast<float>(1 << (tap_bits - 1));
  int32_t shift = 0;
  while (shift < 16) {
    const float next = std::trunc(std::ldexp(weight, shift + 1) + 0.5f);
    if (next > limit - 1 || next < -limit) break;
    shift++;
  }
  return shift;
}

Weights weigh(std::span<const double> distances, FilterCurve curve, int32_t tap_bits) {
  Weights weights;
  const std::span<float> values = std::span(weights.values).first(distances.size());
  std::ranges::transform(distances, values.begin(),
                         [&](double distance) { return static_cast<float>(curve(std::abs(distance))); });
  const float sum = std::accumulate(values.begin(), values.end(), 0.0f);
  for (float& value : values) value /= sum;
  const auto heaviest = std::ranges::max(values, {}, [](float value) { return std::abs(value); });
  weights.shift = tap_shift(heaviest, tap_bits);
  return weights;
}

// Spreads what rounding has added or taken away, so that the taps add up to exactly 1 << shift: from the
// outside inwards in pairs, which keeps symmetry, and an odd one to the largest.
void balance(std::span<int16_t> taps, int32_t shift) {
  std::array<bool, 4> touched{};
  size_t first = 0, last = 0;
  int32_t excess = std::accumulate(taps.begin(), taps.end(), 0) - (1 << shift);
  while (excess != 0) {
    if (excess % 2 != 0) {
      size_t largest = 0;
      for (size_t i = 1; i < taps.size(); i++) {
        if (!touched[i] && taps[i] > taps[largest]) largest = i;
      }
      taps[largest]--;
      excess--;
      continue;
    }
    const auto open = std::ranges::find(touched.begin(), touched.begin() + taps.size(), false);
    if (open != touched.begin() + taps.size()) {
      first = static_cast<size_t>(open - touched.begin());
      last = taps.size() - 1;
      while (touched[last]) last--;
    }
    touched[first] = touched[last] = true;
    const int32_t change = excess > 0 ? -1 : 1;
    taps[first] = static_cast<int16_t>(taps[first] + change);
    taps[last] = static_cast<int16_t>(taps[last] + change);
    excess += 2 * change;
  }
}

FilterTaps quantise(const Weights& weights, size_t count, int32_t shift, int32_t first) {
  FilterTaps taps{first, {}};
  for (size_t i = 0; i < count; i++) {
    taps.taps[i] = static_cast<int16_t>(std::round(std::ldexp(weights.values[i], shift)));
  }
  balance(std::span(taps.taps).first(count), shift);
  return taps;
}

constexpr int32_t tap_bits(bool deep) {
  return deep ? 15 : 7;
}

// The distances of `count` samples from a point that lies `offset` after number `centre` of them. They cover
// two samples on each side, three of them in wider steps than four.
std::array<double, 4> distances_from(size_t centre, double offset, size_t count) {
  const double step = 4.0 / static_cast<double>(count);
  std::array<double, 4> distances;
  for (size_t i = 0; i < 4; i++)
    distances[i] = (static_cast<double>(i) - static_cast<double>(centre)) * step - offset;
  return distances;
}

}  // namespace

FilterCurve resizing_curve(int32_t filter) {
  constexpr FilterCurve kCurves[] = {cubic, lanczos, mitchell, quadratic, narrow_gaussian, blending_curve};
  return filter >= 0 && filter < static_cast<int32_t>(std::size(kCurves)) ? kCurves[filter] : cubic;
}

double blending_curve(double distance) {
  return std::exp2(-0.5625 * distance * distance);
}

void design_enlarging(FilterDesign& design, int32_t ratio, float offset, FilterCurve curve, bool deep) {
  const size_t count = ratio == 1 ? 3 : 4;
  std::array<Weights, 8> weights;
  std::array<int32_t, 8> centres;
  design.step = 1;
  design.shift = 16;
  for (int32_t phase = 0; phase < ratio; phase++) {
    // The first half of the samples lies before the middle of the source's sample, and looks further back.
    centres[phase] = phase < ratio / 2 ? 2 : 1;
    const double way = static_cast<double>(phase) / ratio + offset;
    const std::array<double, 4> distances = distances_from(centres[phase], way, count);
    weights[phase] = weigh(std::span(distances).first(count), curve, tap_bits(deep));
    design.shift = std::min(design.shift, weights[phase].shift);
  }
  design.phases.clear();
  for (int32_t phase = 0; phase < ratio; phase++) {
    design.phases.push_back(quantise(weights[phase], count, design.shift, -centres[phase]));
  }
}

void design_shrinking(FilterDesign& design, int32_t ratio, float offset, FilterCurve curve, bool deep) {
  const std::array<double, 4> distances = distances_from(1, offset, 4);
  const Weights weights = weigh(distances, curve, tap_bits(deep));
  design.step = ratio;
  design.shift = weights.shift;
  design.phases.assign(1, quantise(weights, 4, design.shift, ratio / 2 - 2));
}

void design_from_field(FilterDesign& design, int32_t from, int32_t to, bool odd, FilterCurve curve,
                       bool deep) {
  const int32_t distance = 2 * from;  // of the field's rows in rows of the picture
  if (distance < to) return design_shrinking(design, to / distance, kCentredShrinking, curve, deep);
  if (distance == to) {
    design.phases.assign(1, FilterTaps{0, {1 << 6}});
    design.step = 1;
    design.shift = 6;
    return;
  }
  // The rows that the field has stay where they are; the others are interpolated between them.
  const int32_t ratio = distance / to;
  const float first_row =
      (odd ? 0.5f : 0.0f) + 0.25f * static_cast<float>(ratio - 2) / static_cast<float>(ratio);
  design_enlarging(design, ratio, -1 - first_row, curve, deep);
  for (FilterTaps& taps : design.phases) taps.first++;
}

void design_resizing(FilterDesign& design, uint32_t from, uint32_t to, ResizedRows rows, FilterCurve curve,
                     bool deep) {
  const uint32_t divisor = std::gcd(from, to);
  const int64_t step = from / divisor, count = to / divisor;
  const auto quarters = static_cast<int64_t>(rows);
  const auto distances_of = [&](int64_t phase, int64_t& first) {
    // The way from the first sample of the source is way / unit of its distances.
    const int64_t unit = 4 * count;
    const int64_t way = (4 * phase + quarters) * step - quarters * count;
    first = (way >= 0 ? way / unit : -((-way + unit - 1) / unit)) - 1;
    std::array<double, 4> distances;
    for (int64_t i = 0; i < 4; i++) {
      distances[i] = static_cast<double>(first + i) - static_cast<double>(way) / static_cast<double>(unit);
    }
    return distances;
  };
  design.step = static_cast<int32_t>(step);
  design.shift = 16;
  int64_t first = 0;
  for (int64_t phase = 0; phase < count; phase++) {
    design.shift = std::min(design.shift, weigh(distances_of(phase, first), curve, tap_bits(deep)).shift);
  }
  design.phases.clear();
  for (int64_t phase = 0; phase < count; phase++) {
    const Weights weights = weigh(distances_of(phase, first), curve, tap_bits(deep));
    design.phases.push_back(quantise(weights, 4, design.shift, static_cast<int32_t>(first)));
  }
}

}  // namespace h264out

#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "csc/kernels/kernels.h"

namespace h264out {

// The curve that a filter's taps are taken from: the weight of a sample by its distance, at least 0.
using FilterCurve = double (*)(double distance);

// The curve of a CscFilter.
FilterCurve resizing_curve(int32_t filter);
// A curve that is wide enough to even out the rows of two fields.
double blending_curve(double distance);

// The taps for one cycle of output samples. Those of each sample add up to 1 << shift.
struct FilterDesign {
  explicit FilterDesign(std::pmr::memory_resource* memory) : phases(memory) {}

  std::pmr::vector<FilterTaps> phases;
  int32_t step = 1;
  int32_t shift = 0;
};

// Enlarging makes `ratio` (1, 2, 4 or 8) samples for each one of the source, shrinking one for every `ratio`
// (2 or 4). `offset` is the way from the first sample of the source to the first one that is made, in units
// of the distance between samples of the source. Where samples lie in the centre of their areas, it has the
// values below.
void design_enlarging(FilterDesign& design, int32_t ratio, float offset, FilterCurve curve, bool deep);
void design_shrinking(FilterDesign& design, int32_t ratio, float offset, FilterCurve curve, bool deep);
constexpr float centred_enlarging(int32_t ratio) {
  return -0.5f * static_cast<float>(ratio - 1) / static_cast<float>(ratio);
}
inline constexpr float kCentredShrinking = 0.5f;

// Makes all rows of a plane from its even or odd ones. The source has a row of samples for every `from` rows
// of the picture, the result for every `to`. Taps count the rows of the source in its field.
void design_from_field(FilterDesign& design, int32_t from, int32_t to, bool odd, FilterCurve curve,
                       bool deep);

// What is resized: all rows or columns of a picture, or the rows of one field, which are then counted in the
// field. Their numbers are the quarters of a row's distance from the upper edge of its area to its centre:
// the frame has two rows in the area of a field's row, and the field owns the upper or the lower one.
enum class ResizedRows : uint8_t { kTopField = 1, kAll = 2, kBottomField = 3 };

// Designs any other change of size or sampling, from `from` samples to `to`.
void design_resizing(FilterDesign& design, uint32_t from, uint32_t to, ResizedRows rows, FilterCurve curve,
                     bool deep);

}  // namespace h264out

/*
 * Estimates what a 16x16 luma block costs when predicted from another picture, and finds its
 * motion vector in whole samples. inter_cost first tests vectors taken from neighbours, and walks
 * in diamonds from the best one if none is good enough. It stores the winner in `vectors`, where
 * later macroblocks find their candidates. The left, above and above-left neighbours must
 * therefore be finished first, and the row above must lie columns_ entries earlier in the same
 * array.
 */
#include "input/motion_cost.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include "h264/motion_rules.h"

namespace h264out {
namespace {

// Below this cost, the prediction is good enough and the search ends. The same amount is taken off every
// result, because differences as small as that are noise.
constexpr uint32_t kEarlyExit = 256;

constexpr int kMaxSteps = 8;  // in large diamonds

// What one component of a vector difference costs, in units of the SAD: its bits, with a factor of 0.8 in
// 8-bit fixed point, times the lambda of QP 25.
constexpr int kMaxDifference = 2 * 511;  // across the largest window
// Indexed by the difference plus kMaxDifference. The factor 4 is there because the stream codes
// vectors in quarter samples: a difference of 1 takes 7 bits, and 7 * 205 >> 8 = 5 gives a cost of
// 20. The largest, 1022, costs 80, which fits a uint8_t.
constexpr auto kDifferenceCosts = [] {
  constexpr int kLambda = 4, kFactor = 205;
  std::array<uint8_t, 2 * kMaxDifference + 1> costs{};
  for (int d = 0; d <= kMaxDifference; ++d) {
    const int bits = 2 * std::bit_width(4u * static_cast<unsigned>(d)) + 1;
    costs[kMaxDifference + d] = costs[kMaxDifference - d] = (bits * kFactor >> 8) * kLambda;
  }
  return costs;
}();

bool is_near(MotionVector a, MotionVector b) {
  return std::abs(a.x - b.x) <= 2 && std::abs(a.y - b.y) <= 2;
}

}  // namespace

template <class Pixel>
MotionCost<Pixel>::MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift,
                              int search_range)
    : kernels_(kernels),
      columns_(luma.aligned_width / 16),
      width_(luma.aligned_width),
      height_(luma.aligned_height >> line_shift),
      margin_(luma.margin >> line_shift),
      stride_(ptrdiff_t{luma.stride} << line_shift),
      search_range_(search_range) {}

template <class Pixel>
MotionWindow MotionCost<Pixel>::window_at(int column, int row) const {
  const int x = 16 * column, y = 16 * row;
  // With a margin of 32, a block in column 0 may move 29 samples to the left, or search_range_ if
  // that is less.
  const int reach = margin_ - 3;
  return {std::max(-reach - x, -search_range_), std::min(width_ + reach - 16 - x, search_range_),
          std::max(-reach - y, -search_range_), std::min(height_ + reach - 16 - y, search_range_)};
}

template <class Pixel>
int32_t MotionCost<Pixel>::inter_cost(const Pixel* block, const Pixel* plane, int column, int row,
                                      MotionVector* vectors) const {
  const MotionWindow window = window_at(column, row);
  // The window of a neighbour can differ near the edges, so its vector is clamped to this one.
  const auto clamped = [&](MotionVector v) { return window.clamped(v.x, v.y); };
  const bool has_left = column > 0, has_above = row > 0;
  const MotionVector* const row_above = vectors - columns_;
  const MotionVector left = has_left ? clamped(vectors[column - 1]) : MotionVector{};
  const MotionVector above = has_above ? clamped(row_above[column]) : MotionVector{};
  const MotionVector above_left = has_left && has_above ? clamped(row_above[column - 1]) : MotionVector{};
  const MotionVector predicted = median_of(left, above, above_left);

  // Shifting the table by the prediction lets a vector component index its cost directly: with 5
  // predicted, 7 reads the entry for a difference of 2, which is 28.
  const uint8_t* const costs = kDifferenceCosts.data() + kMaxDifference;
  VectorSearch<Pixel> search(kernels_, window,
                             {.source = block,
                              .width = kWidth16,
                              .height = 16,
                              .plane = plane + 16 * (row * stride_ + column),
                              .step = stride_,
                              .column_costs = costs - predicted.x,
                              .row_costs = costs - predicted.y});
  search.test(predicted);
  // Holds the prediction and up to four candidates: left, above, above-left and zero.
  MotionVector tested[5] = {predicted};
  int count = 1;
  const auto try_candidate = [&](MotionVector v) {
    const auto is_near_v = [v](MotionVector other) { return is_near(v, other); };
    if (search.cost() < kEarlyExit || std::any_of(tested, tested + count, is_near_v)) return;
    search.test(v);
    tested[count++] = v;
  };
  if (has_left) try_candidate(left);
  if (has_above) try_candidate(above);
  if (has_left && has_above) try_candidate(above_left);
  try_candidate({});
  if (search.cost() >= kEarlyExit) {
    search.walk(kLargeDiamond, 3, kMaxSteps);
    search.walk(kSmallDiamond, 2, 1);
  }
  vectors[column] = search.best();
  // The cost of the vector steers the search but is not part of the result.
  const uint32_t difference = search.cost() - search.vector_cost(search.best());
  // Subtracted as signed numbers, as 200 - 256 would wrap. That case returns 1, while a difference
  // of 1000 returns 744.
  return std::max(1, static_cast<int32_t>(difference) - static_cast<int32_t>(kEarlyExit));
}

template class MotionCost<uint8_t>;
template class MotionCost<uint16_t>;

}  // namespace h264out

#include "inque/motion_cost.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

namespace h264out {
namespace {

// Below this cost, the prediction is good enough and the search ends. The same amount is taken off every
// result, because differences as small as that are noise.
constexpr int32_t kEarlyExit = 256;

constexpr int kLargeDiamondSteps = 8;

// Returns what one component of a vector difference costs, in units of the SAD: its bits, with a factor of
// 0.8 in 8-bit fixed point, times the lambda of QP 25.
int32_t difference_cost(int difference) {
  constexpr int kLambda = 4, kFactor = 205;
  const int bits =
      difference == 0 ? 1 : 2 * std::bit_width(4u * static_cast<unsigned>(std::abs(difference))) + 1;
  return (bits * kFactor >> 8) * kLambda;
}

int16_t median(int16_t a, int16_t b, int16_t c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

bool is_near(AnalysisVector a, AnalysisVector b) {
  return std::abs(a.x - b.x) <= 2 && std::abs(a.y - b.y) <= 2;
}

AnalysisVector sum(AnalysisVector a, AnalysisVector b) {
  return {static_cast<int16_t>(a.x + b.x), static_cast<int16_t>(a.y + b.y)};
}

}  // namespace

// The vectors that a search may try: they stay inside the padded plane, and within the search range.
template <class Pixel>
struct MotionCost<Pixel>::Window {
  int x_min, x_max, y_min, y_max;

  AnalysisVector clamp(AnalysisVector v) const {
    return {static_cast<int16_t>(std::clamp<int>(v.x, x_min, x_max)),
            static_cast<int16_t>(std::clamp<int>(v.y, y_min, y_max))};
  }
  bool holds(AnalysisVector v, int reach) const {
    return v.x >= x_min + reach && v.x <= x_max - reach && v.y >= y_min + reach && v.y <= y_max - reach;
  }
};

// The search for one block.
template <class Pixel>
struct MotionCost<Pixel>::Search {
  const MotionCost& setup;
  const Window& window;
  const Pixel* block;
  const Pixel* origin;       // of the block in the reference
  AnalysisVector predicted;  // the median of the neighbours' vectors
  AnalysisVector best = predicted;
  int32_t best_cost = INT32_MAX;

  std::array<AnalysisVector, 5> candidates = {};
  size_t candidate_count = 0, checked = 0;

  void add_candidate(AnalysisVector v) {
    v = window.clamp(v);
    for (size_t i = 0; i < candidate_count; ++i)
      if (is_near(v, candidates[i])) return;
    candidates[candidate_count++] = v;
  }

  int32_t vector_cost(AnalysisVector v) const {
    return difference_cost(v.x - predicted.x) + difference_cost(v.y - predicted.y);
  }

  const Pixel* at(AnalysisVector v) const { return origin + v.y * setup.stride_ + v.x; }

  bool improves(AnalysisVector v, uint32_t sad) {
    const int32_t cost = static_cast<int32_t>(sad) + vector_cost(v);
    if (cost >= best_cost) return false;
    best = v;
    best_cost = cost;
    return true;
  }

  // Tests the candidates added since the last call, until one is good enough. Returns whether none is.
  bool check_candidates() {
    for (; checked < candidate_count && best_cost >= kEarlyExit; ++checked) {
      const AnalysisVector v = candidates[checked];
      improves(v, setup.kernels_.sad.strided[kWidth16](block, at(v), 16, setup.stride_, 16));
    }
    return best_cost >= kEarlyExit;
  }

  // Tries `count` points of a diamond around `centre`, from index `first` on. Returns the index of the best
  // one, or -1 if none improves the cost.
  template <size_t N>
  int check_points(AnalysisVector centre, const std::array<AnalysisVector, N>& diamond, int first,
                   int count) {
    const auto point = [&](int i) { return sum(centre, diamond[static_cast<size_t>(i) % N]); };
    int best_point = -1;
    for (int i = first; i < first + count; i += 4) {
      const int last = first + count - 1;
      const Pixel* blocks[4];
      for (int j = 0; j < 4; ++j) blocks[j] = at(point(std::min(i + j, last)));
      uint32_t sads[4];
      setup.kernels_.sad.four[kWidth16](sads, block, blocks, setup.stride_, 16);
      for (int j = i; j <= std::min(i + 3, last); ++j)
        if (improves(point(j), sads[j - i])) best_point = j % static_cast<int>(N);
    }
    return best_point;
  }

  void large_diamonds();
  void small_diamond();
};

template <class Pixel>
void MotionCost<Pixel>::Search::large_diamonds() {
  // Points with an even index lie on an axis, the others on a diagonal.
  constexpr int kPoints = 8;
  static constexpr std::array<AnalysisVector, kPoints> kDiamond = {
      {{0, 2}, {-1, 1}, {-2, 0}, {-1, -1}, {0, -2}, {1, -1}, {2, 0}, {1, 1}}};
  int first = 0, count = kPoints;
  for (int step = 0; step < kLargeDiamondSteps && window.holds(best, 3); ++step) {
    const int direction = check_points(best, kDiamond, first, count);
    if (direction < 0) break;
    // Only the points next to the direction taken are new.
    const int reach = direction % 2 == 0 ? 2 : 1;
    first = direction - reach + kPoints;
    count = 2 * reach + 1;
  }
}

template <class Pixel>
void MotionCost<Pixel>::Search::small_diamond() {
  static constexpr std::array<AnalysisVector, 4> kDiamond = {{{-1, 0}, {0, -1}, {1, 0}, {0, 1}}};
  if (window.holds(best, 2)) check_points(best, kDiamond, 0, 4);
}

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
typename MotionCost<Pixel>::Window MotionCost<Pixel>::window_at(int column, int row) const {
  const int x = 16 * column, y = 16 * row;
  const int reach = margin_ - 3;
  return {std::max(-reach - x, -search_range_), std::min(width_ + reach - 16 - x, search_range_),
          std::max(-reach - y, -search_range_), std::min(height_ + reach - 16 - y, search_range_)};
}

template <class Pixel>
int32_t MotionCost<Pixel>::inter_cost(const Pixel* block, const Pixel* plane, int column, int row,
                                      AnalysisVector* vectors) const {
  const Window window = window_at(column, row);
  const bool has_left = column > 0, has_above = row > 0;
  const AnalysisVector left = has_left ? window.clamp(vectors[column - 1]) : AnalysisVector{};
  const AnalysisVector* const row_above = vectors - columns_;
  const AnalysisVector above = has_above ? window.clamp(row_above[column]) : AnalysisVector{};
  const AnalysisVector above_left =
      has_left && has_above ? window.clamp(row_above[column - 1]) : AnalysisVector{};

  Search search{.setup = *this,
                .window = window,
                .block = block,
                .origin = plane + 16 * (row * stride_ + column),
                .predicted = {median(left.x, above.x, above_left.x), median(left.y, above.y, above_left.y)}};
  search.add_candidate(search.predicted);
  if (search.check_candidates()) {
    if (has_left) search.add_candidate(left);
    if (has_above) search.add_candidate(above);
    if (has_left && has_above) search.add_candidate(above_left);
    search.add_candidate({});
    if (search.check_candidates()) {
      search.large_diamonds();
      search.small_diamond();
    }
  }
  vectors[column] = search.best;
  return std::max(1, search.best_cost - search.vector_cost(search.best) - kEarlyExit);
}

template class MotionCost<uint8_t>;
template class MotionCost<uint16_t>;

}  // namespace h264out

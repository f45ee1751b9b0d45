#include "inque/motion_cost.h"

#include <array>
#include <bit>
#include <cstdlib>

namespace h264out {
namespace {

// The bits of a vector difference at QP 25, in units of the SAD.
int32_t difference_cost(int difference) {
  constexpr int kLambda = 4;
  const int bits =
      difference == 0 ? 1 : 2 * std::bit_width(4u * static_cast<unsigned>(std::abs(difference))) + 1;
  return (bits * 205 >> 8) * kLambda;
}

int16_t median(int16_t a, int16_t b, int16_t c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

bool is_near(AnalysisVector a, AnalysisVector b) {
  return std::abs(a.x - b.x) <= 2 && std::abs(a.y - b.y) <= 2;
}

}  // namespace

// Where vectors may lead: into the padded plane, and no further than the search range.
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
  const Pixel* block;
  const Pixel* origin;  // of the block in the reference
  AnalysisVector predicted;
  AnalysisVector best = predicted;
  int32_t best_sad = 0, best_cost = INT32_MAX;

  int32_t vector_cost(AnalysisVector v) const {
    return difference_cost(v.x - predicted.x) + difference_cost(v.y - predicted.y);
  }

  bool improves(int x, int y) {
    const AnalysisVector v{static_cast<int16_t>(x), static_cast<int16_t>(y)};
    const auto sad = static_cast<int32_t>(
        setup.kernels_.sad.strided[kWidth16](block, origin + y * setup.stride_ + x, 16, setup.stride_, 16));
    if (sad >= best_cost) return false;
    const int32_t cost = sad + vector_cost(v);
    if (cost >= best_cost) return false;
    best = v;
    best_sad = sad;
    best_cost = cost;
    return true;
  }

  void descend(const Window& window) {
    static constexpr std::array<AnalysisVector, 8> kDiamond = {
        {{0, 2}, {-1, 1}, {-2, 0}, {-1, -1}, {0, -2}, {1, -1}, {2, 0}, {1, 1}}};
    int first = 0, count = 8;
    for (int step = 0; step < 8 && window.holds(best, 3); ++step) {
      const AnalysisVector centre = best;
      int direction = -1;
      for (int i = first; i < first + count; ++i) {
        const AnalysisVector offset = kDiamond[static_cast<size_t>(i & 7)];
        if (improves(centre.x + offset.x, centre.y + offset.y)) direction = i & 7;
      }
      if (direction < 0) break;
      // Only these points of the next diamond are new.
      const int reach = direction % 2 == 0 ? 2 : 1;
      first = direction - reach;
      count = 2 * reach + 1;
    }
  }

  void refine(const Window& window) {
    if (!window.holds(best, 2)) return;
    const AnalysisVector centre = best;
    improves(centre.x - 1, centre.y);
    improves(centre.x, centre.y - 1);
    improves(centre.x + 1, centre.y);
    improves(centre.x, centre.y + 1);
  }
};

template <class Pixel>
MotionCost<Pixel>::MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift,
                              int range)
    : kernels_(kernels),
      width_(luma.aligned_width),
      height_(luma.aligned_height >> line_shift),
      margin_(luma.margin >> line_shift),
      stride_(ptrdiff_t{luma.stride} << line_shift),
      range_(range) {}

template <class Pixel>
typename MotionCost<Pixel>::Window MotionCost<Pixel>::window_at(int column, int row) const {
  const int x = 16 * column, y = 16 * row;
  const int reach = margin_ - 3;
  return {std::max(-reach - x, -range_), std::min(width_ + reach - 16 - x, range_),
          std::max(-reach - y, -range_), std::min(height_ + reach - 16 - y, range_)};
}

template <class Pixel>
BlockMatch MotionCost<Pixel>::Find(const Pixel* block, const Pixel* plane, int column, int row,
                                   const BlockMatch* matches, const BlockMatch* above) const {
  const Pixel* const origin = plane + 16 * row * stride_ + 16 * column;
  if (range_ == 0)
    return {{}, static_cast<int32_t>(kernels_.sad.strided[kWidth16](block, origin, 16, stride_, 16))};
  const Window window = window_at(column, row);
  const BlockMatch left = column > 0 ? matches[column - 1] : above ? above[0] : BlockMatch{};
  const BlockMatch top = above ? above[column] : left, corner = above && column > 0 ? above[column - 1] : top;
  const AnalysisVector predicted = window.clamp({median(left.vector.x, top.vector.x, corner.vector.x),
                                                 median(left.vector.y, top.vector.y, corner.vector.y)});

  Search search{*this, block, origin, predicted};
  search.improves(predicted.x, predicted.y);
  for (const AnalysisVector other : {left.vector, top.vector, AnalysisVector{}}) {
    if (search.best_cost < kGoodEnough) break;
    const AnalysisVector v = window.clamp(other);
    if (!is_near(v, predicted) && !is_near(v, search.best)) search.improves(v.x, v.y);
  }
  if (search.best_cost >= kGoodEnough) {
    // A block that fits nearly as well as its neighbours moves with them.
    if (search.best_cost > std::min(left.sad, top.sad) * 3 / 2) search.descend(window);
    search.refine(window);
  }
  return {search.best, search.best_sad};
}

template class MotionCost<uint8_t>;
template class MotionCost<uint16_t>;

}  // namespace h264out

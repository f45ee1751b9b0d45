#include "inque/motion_cost.h"

#include <array>
#include <bit>
#include <cstdlib>

namespace h264out {
namespace {

// A block that costs less is predicted well enough; the search ends, and the rest counts as noise.
constexpr int32_t kGoodEnough = 256;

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
  int32_t best_cost = INT32_MAX;

  int32_t vector_cost(AnalysisVector v) const {
    return difference_cost(v.x - predicted.x) + difference_cost(v.y - predicted.y);
  }

  bool improves(int x, int y) {
    const AnalysisVector v{static_cast<int16_t>(x), static_cast<int16_t>(y)};
    const uint32_t sad = setup.kernels_.sad.strided[kWidth16](block, origin + v.y * setup.stride_ + v.x, 16,
                                                              setup.stride_, 16);
    const int32_t cost = static_cast<int32_t>(sad) + vector_cost(v);
    if (cost >= best_cost) return false;
    best = v;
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
int32_t MotionCost<Pixel>::Measure(const Pixel* block, const Pixel* plane, int column, int row,
                                   VectorField& field) const {
  const Window window = window_at(column, row);
  const auto neighbour = [&](int dx, int dy) {
    const bool exists = column >= dx && row >= dy;
    return exists ? window.clamp(field.at(column - dx, row - dy)) : AnalysisVector{};
  };
  const AnalysisVector left = neighbour(1, 0), above = neighbour(0, 1), corner = neighbour(1, 1);
  const AnalysisVector predicted = {median(left.x, above.x, corner.x), median(left.y, above.y, corner.y)};

  Search search{*this, block, plane + 16 * row * stride_ + 16 * column, predicted};
  std::array<AnalysisVector, 5> tried;
  auto end = tried.begin();
  for (const AnalysisVector v : {predicted, left, above, corner, AnalysisVector{}}) {
    const auto is_near = [v](AnalysisVector other) {
      return std::abs(v.x - other.x) <= 2 && std::abs(v.y - other.y) <= 2;
    };
    if (std::any_of(tried.begin(), end, is_near)) continue;
    *end++ = v;
    search.improves(v.x, v.y);
    if (search.best_cost < kGoodEnough) break;
  }
  if (search.best_cost >= kGoodEnough) {
    search.descend(window);
    search.refine(window);
  }
  field.at(column, row) = search.best;
  return std::max(search.best_cost - search.vector_cost(search.best) - kGoodEnough, 1);
}

template class MotionCost<uint8_t>;
template class MotionCost<uint16_t>;

}  // namespace h264out

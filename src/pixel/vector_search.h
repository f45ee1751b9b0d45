#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "h264/mb_info.h"
#include "pixel/kernels.h"

// The search for whole-sample vectors, which mode decisions and the look-ahead share.
namespace h264out {

// Vectors that may be tried, in whole samples.
struct MotionWindow {
  int min_x, max_x, min_y, max_y;

  MotionVector clamped(int x, int y) const {
    return {static_cast<int16_t>(std::max(min_x, std::min(x, max_x))),
            static_cast<int16_t>(std::max(min_y, std::min(y, max_y)))};
  }
  bool holds(int x, int y, int margin = 0) const {
    return ((x - margin - min_x) | (max_x - margin - x) | (y - margin - min_y) | (max_y - margin - y)) >= 0;
  }
};

// Points around a centre, in the order in which they are tried. y grows downwards.
inline constexpr MotionVector kLargeDiamond[8] = {{0, 2},  {-1, 1}, {-2, 0}, {-1, -1},
                                                  {0, -2}, {1, -1}, {2, 0},  {1, 1}};
inline constexpr MotionVector kSmallDiamond[4] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};

// What is searched for, and where.
template <class Pixel>
struct SearchedBlock {
  const Pixel* source;  // its rows are 16 samples apart
  int width, height;    // the width as a BlockWidth
  const Pixel* plane;   // the sample of the reference at the same place
  ptrdiff_t step;       // from row to row of the reference
  // What vectors cost, by their components.
  const uint8_t *column_costs, *row_costs;
  int cost_shift = 0;  // brings these costs to the depth of the samples
  // If it is not null, the block is a whole macroblock, and the vectors that are tried lower these minima of
  // its parts, as sad_with_part_minima does.
  uint16_t* part_minima = nullptr;
};

// Looks for the vector with the lowest cost: a sum of absolute differences plus that of the vector's own
// bits.
template <class Pixel>
class VectorSearch {
 public:
  VectorSearch(const PixelKernels<Pixel>& kernels, const MotionWindow& window,
               const SearchedBlock<Pixel>& block)
      : kernels_(kernels), window_(window), block_(block) {}

  MotionVector best() const { return best_; }
  uint32_t cost() const { return cost_; }
  // The sum of the costs of the vectors that were tested, without the differences of samples. It leaves out
  // those that walk() tries around another.
  uint32_t vector_cost_sum() const { return vector_cost_sum_; }
  uint32_t vector_cost(MotionVector v) const {
    return scaled(block_.column_costs[v.x] + block_.row_costs[v.y]);
  }

  void test(MotionVector v) { compare(v, measure(at(v))); }

  // Tests the vectors that lie in the window, four at a time, until one costs less than `early_stop`.
  void test_all(std::span<const MotionVector> vectors, uint32_t early_stop) {
    MotionVector tested[4] = {};
    int count = 0;
    for (const MotionVector v : vectors) {
      if (!window_.holds(v.x, v.y, 1)) continue;
      tested[count++] = v;
      if (count < 4) continue;
      if (test_four(tested, count, early_stop)) return;
      count = 0;
    }
    if (count > 0) test_four(tested, count, early_stop);
  }

  // Moves from the best vector to the cheapest of the points around it, for as long as one of them is
  // cheaper. After a move only the points that lie ahead have to be tried.
  template <size_t N>
  void walk(const MotionVector (&points)[N], int margin, int passes) {
    uint32_t first = 0, count = N;
    while (passes-- > 0 && window_.holds(best_.x, best_.y, margin)) {
      const int moved = test_around(points, first, count);
      if (moved < 0) return;
      const uint32_t ahead = N == 8 && moved % 2 == 0 ? 2 : 1;
      first = static_cast<uint32_t>(moved) - ahead;
      count = 2 * ahead + 1;
    }
  }

 private:
  const Pixel* at(MotionVector v) const { return block_.plane + v.y * block_.step + v.x; }

  uint32_t scaled(int cost) const {
    return static_cast<uint32_t>(cost) << (sizeof(Pixel) == 1 ? 0 : block_.cost_shift);
  }

  uint32_t measure(const Pixel* at) const {
    return block_.part_minima
               ? kernels_.sad_with_part_minima(block_.source, at, block_.step, block_.part_minima)
               : kernels_.sad.strided[block_.width](block_.source, at, 16, block_.step, block_.height);
  }

  void compare(MotionVector v, uint32_t sad) {
    const uint32_t vector = vector_cost(v);
    vector_cost_sum_ += vector;
    if (sad + vector >= cost_) return;
    cost_ = sad + vector;
    best_ = v;
  }

  // Tests the first `count` of four vectors, and returns whether one costs less than `early_stop`. Those
  // behind it don't count, and must not lower the minima of the parts.
  bool test_four(const MotionVector (&v)[4], int count, uint32_t early_stop) {
    uint32_t sads[4];
    if (!block_.part_minima) {
      const Pixel* const blocks[4] = {at(v[0]), at(v[1]), at(v[2]), at(v[3])};
      kernels_.sad.four[block_.width](sads, block_.source, blocks, block_.step, block_.height);
    }
    for (int k = 0; k < count; ++k) {
      compare(v[k], block_.part_minima ? measure(at(v[k])) : sads[k]);
      if (cost_ < early_stop) return true;
    }
    return false;
  }

  // Tests `count` points around the best vector so far, from number `first` on. Returns the number of the one
  // that is the new best, or -1. Most searches end after all points of one ring, so these have code of their
  // own, in which the points are constants.
  template <size_t N>
  int test_around(const MotionVector (&points)[N], uint32_t first, uint32_t count) {
    return count == N ? test_points(points, 0, N) : test_points(points, first, count);
  }

  template <size_t N>
  [[gnu::always_inline]] int test_points(const MotionVector (&points)[N], uint32_t first, uint32_t count) {
    const Pixel* const centre = at(best_);
    const uint8_t* const columns = block_.column_costs + best_.x;
    const uint8_t* const rows = block_.row_costs + best_.y;
    // Which point is the cheapest cannot be predicted. So the place of each in the order is put behind the
    // bits of its cost, and the lowest of these numbers is found without a branch.
    constexpr uint32_t kPlaces = 8;
    uint32_t lowest = kPlaces * cost_;
#pragma GCC unroll 2
    for (uint32_t i = 0; i < count; i += 4) {
      const uint32_t tested = std::min(count - i, 4u);
      const Pixel* blocks[4];
      uint32_t sads[4], vectors[4];
#pragma GCC unroll 4
      for (uint32_t k = 0; k < 4; ++k) {
        const MotionVector point = points[(first + i + (k < tested ? k : 0)) % N];
        blocks[k] = centre + point.y * block_.step + point.x;
        vectors[k] = scaled(columns[point.x] + rows[point.y]);
      }
      measure_blocks(blocks, tested, sads);
#pragma GCC unroll 4
      for (uint32_t k = 0; k < 4; ++k) {
        const uint32_t cost = sads[k < tested ? k : 0] + vectors[k];
        lowest = std::min(lowest, kPlaces * cost + i + k);
      }
    }
    if (lowest == kPlaces * cost_) return -1;
    const int moved = static_cast<int>((first + lowest % kPlaces) % N);
    cost_ = lowest / kPlaces;
    best_.x = static_cast<int16_t>(best_.x + points[moved].x);
    best_.y = static_cast<int16_t>(best_.y + points[moved].y);
    return moved;
  }

  // Measures the first `tested` of four blocks: one, or more where the others repeat the first.
  void measure_blocks(const Pixel* const (&blocks)[4], uint32_t tested, uint32_t (&sads)[4]) const {
    if (tested == 1)
      sads[0] = measure(blocks[0]);
    else if (block_.part_minima)
      kernels_.four_sads_with_part_minima(sads, block_.source, blocks, block_.step, block_.part_minima);
    else
      kernels_.sad.four[block_.width](sads, block_.source, blocks, block_.step, block_.height);
  }

  const PixelKernels<Pixel>& kernels_;
  const MotionWindow& window_;
  const SearchedBlock<Pixel> block_;
  MotionVector best_{};
  uint32_t cost_ = UINT32_MAX;
  uint32_t vector_cost_sum_ = 0;
};

}  // namespace h264out

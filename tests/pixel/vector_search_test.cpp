/*
 * Checks VectorSearch against plain_walk, an exhaustive form of the same walk. check builds a
 * plane of few shades, cuts the source block out of it at a small displacement and lets both start
 * from the same vector with the same costs; the best vector, its cost and the part minima must
 * then agree. Because costs can tie, the order in which points are tried is part of what is
 * compared.
 */
#include "pixel/vector_search.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

#include "runtime/cpu.h"

namespace h264out {
namespace {

constexpr MotionWindow kWindow = {-12, 12, -12, 12};
constexpr int kPasses = 8, kMargin = 3;

struct Found {
  MotionVector vector;
  uint32_t cost;
  std::array<uint16_t, 8> minima;
  friend bool operator==(const Found&, const Found&) = default;
};

// Walks as VectorSearch does, but tries all points around the best vector, one after another.
template <typename Pixel, size_t N>
Found plain_walk(const SearchedBlock<Pixel>& block, const MotionVector (&points)[N], MotionVector start) {
  Found best = {start, UINT32_MAX, {}};
  best.minima.fill(UINT16_MAX);
  // Each point tested can lower the part minima, even if its cost loses; on a tie the earlier
  // vector stays.
  const auto is_better = [&](MotionVector v) {
    const uint32_t sad = pixel_kernels<Pixel>(CpuLevel::plain)
                             .sad_with_part_minima(block.source, block.plane + v.y * block.step + v.x,
                                                   block.step, best.minima.data());
    const uint32_t cost = sad + ((block.column_costs[v.x] + block.row_costs[v.y]) << block.cost_shift);
    if (cost >= best.cost) return false;
    best.vector = v;
    best.cost = cost;
    return true;
  };
  is_better(start);
  size_t first = 0;
  for (int pass = 0; pass < kPasses && kWindow.holds(best.vector.x, best.vector.y, kMargin); ++pass) {
    // best.vector can change within a pass, so the points are laid around a copy.
    const MotionVector centre = best.vector;
    size_t moved = N;
    for (size_t i = first; i < first + N; ++i) {
      const MotionVector point = points[i % N];
      if (is_better({static_cast<int16_t>(centre.x + point.x), static_cast<int16_t>(centre.y + point.y)}))
        moved = i % N;
    }
    if (moved == N) break;
    // Each pass tries all points, so first matters only on ties. Adding N keeps it from going
    // below 0: with 8 points and moved = 0 it is 6, and the next pass tries 6, 7, 0 and so on.
    first = N + moved - (N == 8 && moved % 2 == 0 ? 2 : 1);  // at equal cost, the first point ahead counts
  }
  return best;
}

template <typename Pixel>
void check(int depth) {
  // Row and column 24 leave room: a vector of -12 to 12 keeps the block within 12 to 51 of the 64
  // samples.
  constexpr int kStep = 64, kOrigin = 24 * kStep + 24;
  std::mt19937 random(depth);
  std::array<uint8_t, 65> costs;
  for (int i = 0; i < 65; ++i) costs[i] = static_cast<uint8_t>(4 * std::abs(i - 32));
  for (int round = 0; round < 200; ++round) {
    // Waves in a few shades, so that many vectors cost the same.
    const double a = random() % 100 / 200.0, b = random() % 100 / 200.0;
    std::array<Pixel, 64 * kStep> plane;
    for (int i = 0; i < 64 * kStep; ++i)
      plane[i] =
          static_cast<Pixel>(std::lround(3 + 3 * std::sin(a * (i % kStep) + b * (i / kStep))) << (depth - 3));
    std::array<Pixel, 256> source;
    // An exact match lies up to 6 samples away in each direction.
    const int moved = static_cast<int>(random() % 13) - 6 + (static_cast<int>(random() % 13) - 6) * kStep;
    for (int i = 0; i < 256; ++i) source[i] = plane[kOrigin + moved + i % 16 + i / 16 * kStep];

    std::array<uint16_t, 8> minima;
    SearchedBlock<Pixel> block = {.source = source.data(),
                                  .width = kWidth16,
                                  .height = 16,
                                  .plane = &plane[kOrigin],
                                  .step = kStep,
                                  .column_costs = &costs[32],
                                  .row_costs = &costs[32],
                                  .cost_shift = depth - 8,
                                  .part_minima = minima.data()};
    const MotionVector start = {static_cast<int16_t>(random() % 5), static_cast<int16_t>(random() % 5)};
    const auto compare = [&](const auto& points) {
      const Found expected = plain_walk(block, points, start);
      for (const bool with_parts : {true, false}) {
        block.part_minima = with_parts ? minima.data() : nullptr;
        minima.fill(UINT16_MAX);
        VectorSearch<Pixel> search(pixel_kernels<Pixel>(cpu_level(0)), kWindow, block);
        search.test(start);
        search.walk(points, kMargin, kPasses);
        // Without part minima there is nothing to compare, so the expected ones fill the gap.
        if (!with_parts) minima = expected.minima;
        ASSERT_EQ((Found{search.best(), search.cost(), minima}), expected) << "round " << round;
      }
    };
    compare(kLargeDiamond);
    compare(kSmallDiamond);
  }
}

TEST(VectorSearch, FindsWhatTryingEveryPointFinds) {
  check<uint8_t>(8);
  check<uint16_t>(10);
}

}  // namespace
}  // namespace h264out

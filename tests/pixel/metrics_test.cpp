/*
 * Checks the block costs and statistics of the plain level against sums computed directly and
 * against worked examples. check_metrics draws random windows and, for each width and height,
 * compares the forms of a metric with a reference sum over the same windows; satd_by_matrices
 * supplies that sum for SATD. The other tests build blocks with block_of to reach chosen values,
 * such as very large costs and part sums beyond 16 bits.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "pixel/kernels.h"
#include "window.h"

namespace h264out::pixel_test {
namespace {

const PixelKernels<uint8_t>& k8 = pixel_kernels<uint8_t>(CpuLevel::plain);
const PixelKernels<uint16_t>& k16 = pixel_kernels<uint16_t>(CpuLevel::plain);

// A packed 16x16 block with a value for each (x, y).
template <typename Pixel, typename F>
std::array<Pixel, 256> block_of(F f) {
  std::array<Pixel, 256> block;
  for (int i = 0; i < 256; ++i) block[i] = static_cast<Pixel>(f(i % 16, i / 16));
  return block;
}

// The sum of |T D T'| over 4x4 tiles, with T the matrix of the core transform.
template <typename Pixel>
uint32_t satd_by_matrices(const Pixel* a, const Pixel* b, ptrdiff_t stride, int width, int height) {
  constexpr int T[4][4] = {{1, 1, 1, 1}, {2, 1, -1, -2}, {1, -1, -1, 1}, {1, -2, 2, -1}};
  uint32_t sum = 0;
  for (int tile = 0; tile < width * height / 16; ++tile) {
    // Tiles are numbered along the rows: at width 8, tile 3 starts at column 3 % 2 * 4 = 4 and row
    // 3 / 2 * 4 = 4. Width and height must be multiples of 4.
    const ptrdiff_t at = tile % (width / 4) * 4 + tile / (width / 4) * 4 * stride;
    for (int v = 0; v < 4; ++v) {
      for (int u = 0; u < 4; ++u) {
        int coefficient = 0;
        for (int i = 0; i < 16; ++i) {
          const ptrdiff_t sample = at + i % 4 + i / 4 * stride;
          coefficient += T[v][i / 4] * T[u][i % 4] * (a[sample] - b[sample]);
        }
        sum += std::abs(coefficient);
      }
    }
  }
  return sum;
}

// The second window starts 256 samples after the first, which is where cb_and_cr has to look for
// Cr if the sums below are to match.
template <typename Pixel>
std::vector<Pixel> one_after_another(const Window<Pixel>& first, const Window<Pixel>& second) {
  std::vector<Pixel> both = first.samples();
  both.insert(both.end(), second.samples().begin(), second.samples().end());
  return both;
}

template <typename Pixel>
void check_metrics(const PixelKernels<Pixel>& kernels, int max) {
  for (unsigned round = 0; round < 32; ++round) {
    std::mt19937 random(round);
    Window<Pixel> a(16, 16, kFills[round % 4], max, random), b(16, 16, kFills[round % 4], max, random);
    Window<Pixel> c(16, 16, Fill::kNoise, max, random), mean = b;
    // The averaged kernels are expected to round halves up, so the mean does too. A plain index
    // from origin() works as these windows have no margins.
    for (int i = 0; i < 256; ++i) mean.origin()[i] = (b.samples()[i] + c.samples()[i] + 1) / 2;
    const std::vector<Pixel> source = one_after_another(a, c), prediction = one_after_another(b, mean);
    for (const int width : {4, 8, 16}) {
      for (const int height : {4, 8, 16}) {
        const auto expect = [&](const BlockMetric<Pixel>& metric, auto reference) {
          // Widths 4, 8 and 16 become the indices 0, 1 and 2.
          const int w = width >> 3;
          EXPECT_EQ(reference(b), metric.strided[w](a.origin(), b.origin(), 16, 16, height));
          EXPECT_EQ(reference(mean), metric.averaged[w](a.origin(), b.origin(), c.origin(), 16, 16, height));
          // reference measures against a alone, so the cost of c against mean comes from the
          // strided kernel.
          EXPECT_EQ(reference(b) + metric.strided[w](c.origin(), mean.origin(), 16, 16, height),
                    metric.cb_and_cr[w](source.data(), prediction.data(), 16, height));
          // Chroma candidates have no gaps between their rows.
          const auto packed = [&](size_t at) {
            return metric.strided[w](&source[at], &prediction[at], width, width, height);
          };
          EXPECT_EQ(packed(0) + packed(kCbToCr),
                    metric.cb_and_cr[w](source.data(), prediction.data(), width, height));
        };
        const auto sum_of = [&](auto f) {
          // f is copied because it is a parameter of sum_of and gone when the returned function
          // runs; the other captures live longer.
          return [&, f](Window<Pixel>& other) {
            uint32_t sum = 0;
            for (int i = 0; i < 16 * height; ++i) {
              if (i % 16 < width) sum += f(a.samples()[i] - other.samples()[i]);
            }
            return sum;
          };
        };
        const auto sad = sum_of([](int d) { return std::abs(d); });
        expect(kernels.sad, sad);
        const Pixel* const four[4] = {c.origin(), b.origin(), mean.origin(), a.origin()};
        std::array<uint32_t, 4> results;
        kernels.sad.four[width >> 3](results.data(), a.origin(), four, 16, height);
        EXPECT_EQ((std::array<uint32_t, 4>{sad(c), sad(b), sad(mean), 0}), results);
        // The first two pairs average to the same samples in either order. A block paired with
        // itself stays as it is, since (2 * b + 1) / 2 is b.
        const Pixel* const pairs[4][2] = {{b.origin(), c.origin()},
                                          {c.origin(), b.origin()},
                                          {b.origin(), b.origin()},
                                          {a.origin(), a.origin()}};
        kernels.sad.four_averaged[width >> 3](results.data(), a.origin(), pairs, 16, height);
        EXPECT_EQ((std::array<uint32_t, 4>{sad(mean), sad(mean), sad(b), 0}), results);
        expect(kernels.ssd, sum_of([](int d) { return d * d; }));
        expect(kernels.satd, [&](Window<Pixel>& other) {
          return satd_by_matrices(a.origin(), other.origin(), 16, width, height);
        });
      }
    }
  }
}

TEST(BlockMetrics, AreSumsOverTheBlock) {
  check_metrics(k8, 255);
  check_metrics(k16, 1023);
}

// SATD takes the core transform; a Hadamard transform would give 16 times the difference.
TEST(BlockMetrics, OneSampleCosts25TimesItsDifference) {
  const auto flat = block_of<uint8_t>([](int, int) { return 50; });
  // The sample is in column 1 and row 3 of its tile. The magnitudes in each of these columns of T
  // add up to 5, so a difference of 7 costs 5 * 5 * 7 = 175.
  const auto dot = block_of<uint8_t>([](int x, int y) { return x == 5 && y == 11 ? 57 : 50; });
  EXPECT_EQ(25u * 7, k8.satd.packed[kWidth16](flat.data(), dot.data()));
}

TEST(BlockMetrics, LargestCostsAreExact) {
  // The differences that add up in the dearest 4x4 tile: rows and columns 1 and 2 of the transform together.
  const auto worst = block_of<uint16_t>([](int x, int y) { return (x % 4 > 1) ^ (y % 4 > 1) ? 1023 : 0; });
  const auto inverse = block_of<uint16_t>([&](int x, int y) { return 1023 - worst[16 * y + x]; });
  // Rows 1 and 3 of T, counted from 0, answer this pattern with magnitudes 6 and 2 and the others
  // with 0, so a tile costs 8 * 8 * 1023 = 65472. That still fits in 16 bits, but the 1047552 of
  // the whole block do not.
  const uint32_t tile = k16.satd.strided[kWidth4](worst.data(), inverse.data(), 16, 16, 4);
  EXPECT_EQ(satd_by_matrices(worst.data(), inverse.data(), 16, 4, 4), tile);
  EXPECT_EQ(16 * tile, k16.satd.packed[kWidth16](worst.data(), inverse.data()));
  EXPECT_EQ(256u * 1023, k16.sad.packed[kWidth16](worst.data(), inverse.data()));
  EXPECT_EQ(256u * 1023 * 1023, k16.ssd.packed[kWidth16](worst.data(), inverse.data()));
}

TEST(PartMinima, KeepTheSmallestOfEachPartOnItsOwn) {
  // A block of zeros against references that differ by 1 in some samples of the left quadrants.
  const auto block = block_of<uint8_t>([](int, int) { return 0; });
  const auto reference = [](int upper, int lower) {
    return block_of<uint8_t>([=](int x, int y) { return x < 2 && (y < 8 ? y < upper : y - 8 < lower); });
  };
  uint16_t minima[8];
  std::fill_n(minima, 8, 65535);
  EXPECT_EQ(16u, k8.sad_with_part_minima(block.data(), reference(0, 8).data(), 16, minima));
  // Entries 0 to 3 are the quadrants and the rest the halves; entry 4 is the left half and entry 7
  // the lower one.
  EXPECT_EQ((std::vector<uint16_t>{0, 0, 16, 0, 16, 0, 0, 16}), std::vector<uint16_t>(minima, minima + 8));
  k8.sad_with_part_minima(block.data(), reference(8, 0).data(), 16, minima);
  k8.sad_with_part_minima(block.data(), reference(1, 1).data(), 16, minima);
  // Both left quadrants have been 0, but in different references, so the left half keeps the 2 + 2
  // = 4 of the last one rather than the sum of their minima.
  EXPECT_EQ((std::vector<uint16_t>{0, 0, 0, 0, 4, 0, 0, 0}), std::vector<uint16_t>(minima, minima + 8));

  // Sums of quadrants above 16 bits are no minima of a half.
  const auto white = block_of<uint16_t>([](int, int) { return 1023; });
  const auto black = block_of<uint16_t>([](int, int) { return 0; });
  std::fill_n(minima, 8, 65535);
  // A quadrant costs 64 * 1023 = 65472 and is stored; a half would cost 130944, so its entry stays
  // at 65535.
  EXPECT_EQ(4u * 65472, k16.sad_with_part_minima(white.data(), black.data(), 16, minima));
  EXPECT_EQ(65472, minima[3]);
  EXPECT_EQ(65535, minima[4]);
}

TEST(BlockStatistics, Examples) {
  const auto flat = block_of<uint8_t>([](int, int) { return 37; });
  EXPECT_EQ(0u, k8.deviation4x4(flat.data()));
  EXPECT_EQ(0u, k8.activity(flat.data()));
  EXPECT_EQ(9472u, k8.sum_and_range(flat.data()).sum);
  EXPECT_EQ(0u, k8.sum_and_range(flat.data()).range);

  // The mean of a 4x4 block is rounded down: fifteen zeros and one 15 have a mean of 0.
  const auto dots = block_of<uint8_t>([](int x, int y) { return x % 4 == 2 && y % 4 == 1 ? 15 : 0; });
  EXPECT_EQ(16u * 15, k8.deviation4x4(dots.data()));
  EXPECT_EQ(15u, k8.sum_and_range(dots.data()).range);

  // Columns of 255 and 0 have horizontal frequencies only, 1275, 0, 1785, 0, 2805, 0 and 7905 in each 8x8
  // block.
  const auto columns = block_of<uint8_t>([](int x, int) { return x % 2 ? 0 : 255; });
  EXPECT_EQ(4u * (502 + 1126 + 2543 + 8415), k8.activity(columns.data()));
  // 10-bit samples are halved first.
  const auto faint = block_of<uint16_t>([](int x, int) { return x % 2; });
  // 0 and 1 both halve to 0, which leaves a flat block.
  EXPECT_EQ(0u, k16.activity(faint.data()));
}

}  // namespace
}  // namespace h264out::pixel_test

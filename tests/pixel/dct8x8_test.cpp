/*
 * Tests the 8x8 transforms for 8-bit and 10-bit samples. The plain kernels are the measure: their
 * spectrum is compared with a cosine transform in floating point, and their inverse with the block
 * they started from. The kernels of the other CPU levels must then give the very same numbers as
 * the plain ones. A last test pins the scale with two simple blocks.
 */
#include "pixel/dct8x8.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <random>
#include <vector>

namespace h264out {
namespace {

// Wider than a row of 8, so a kernel that ignores the stride reads wrong samples. The three
// columns between rows stay 0 in the blocks.
constexpr ptrdiff_t kStride = 11;

// Blocks that reach the limits of the arithmetic, and noise.
template <class Pixel>
std::vector<std::vector<Pixel>> test_blocks(int max) {
  std::mt19937 random(1);
  std::vector<std::vector<Pixel>> blocks;
  for (int kind = 0; kind < 400; ++kind) {
    std::vector<Pixel> block(8 * kStride);
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 8; ++x) {
        // Odd kinds make regular patterns, even ones random bits. Kind 9 alternates from column to
        // column and inverts in rows 3 to 5.
        const bool bright = kind & 1 ? x * kind / 8 % 2 == y * (kind / 3) / 8 % 2 : (random() & 1) != 0;
        const int noise = static_cast<int>(random() % static_cast<uint32_t>(max + 1));
        // Of every four kinds, the first two use just 0 and max, and the others noise over the
        // full range.
        block[static_cast<size_t>(y * kStride + x)] = static_cast<Pixel>(kind % 4 < 2 ? max * bright : noise);
      }
    blocks.push_back(std::move(block));
  }
  return blocks;
}

template <class Pixel>
double exact_coefficient(const std::vector<Pixel>& block, int u, int v) {
  // u is the horizontal frequency and v the vertical one. For u = v = 0 the factors make sum / 8,
  // so a flat block of 100 gives 6400 / 8 = 800.
  double sum = 0;
  for (int y = 0; y < 8; ++y)
    for (int x = 0; x < 8; ++x)
      sum += block[static_cast<size_t>(y * kStride + x)] * std::cos((2 * x + 1) * u * std::numbers::pi / 16) *
             std::cos((2 * y + 1) * v * std::numbers::pi / 16);
  const double half = 1 / std::numbers::sqrt2;
  return sum / 4 * (u == 0 ? half : 1) * (v == 0 ? half : 1);
}

template <class Pixel>
void check(int max) {
  for (const auto& block : test_blocks<Pixel>(max)) {
    int16_t plain[64], plain_spectrum[64];
    dct8x8_kernels<Pixel>(CpuLevel::plain).forward(plain, block.data(), kStride);
    dct8x8_kernels<Pixel>(CpuLevel::plain).spectrum(plain_spectrum, block.data(), kStride);
    for (int i = 0; i < 64 && sizeof(Pixel) == 1; ++i)
      EXPECT_NEAR(plain_spectrum[i], exact_coefficient(block, i / 8, i % 8), 0.65);
    auto back = block;
    dct8x8_kernels<Pixel>(CpuLevel::plain).inverse(back.data(), plain, kStride, max);
    for (size_t i = 0; i < block.size(); ++i) EXPECT_LE(std::abs(back[i] - block[i]), 2);

    for (int level = 1; level < kCpuLevelCount; ++level) {
      const Dct8x8Kernels<Pixel>& kernels = dct8x8_kernels<Pixel>(static_cast<CpuLevel>(level));
      int16_t coefficients[64];
      kernels.forward(coefficients, block.data(), kStride);
      EXPECT_TRUE(std::ranges::equal(coefficients, plain));
      auto samples = block;
      // Starts from the plain coefficients, so an error of forward cannot show up here too. Whole
      // vectors are compared, which also catches writes between the rows.
      kernels.inverse(samples.data(), plain, kStride, max);
      EXPECT_EQ(samples, back);
      kernels.spectrum(coefficients, block.data(), kStride);
      EXPECT_TRUE(std::ranges::equal(coefficients, plain_spectrum));
    }
  }
}

TEST(Dct8x8, IsReversibleAndTheSameOnAllLevels) {
  check<uint8_t>(255);
  check<uint16_t>(1023);
}

TEST(Dct8x8, HasTheExpectedSize) {
  const Dct8x8Kernels<uint8_t>& kernels = dct8x8_kernels<uint8_t>(CpuLevel::plain);
  int16_t coefficients[64];
  // One sample of 64 in the corner and zeros elsewhere, so the first eight outputs show the
  // vertical frequencies of a single point.
  uint8_t block[64] = {64};
  kernels.forward(coefficients, block, 8);
  const int16_t first_column[8] = {7, 9, 9, 9, 7, 5, 3, 2};
  EXPECT_TRUE(std::equal(first_column, first_column + 8, coefficients));

  std::ranges::fill(block, 100);
  // A flat block has one coefficient that is not 0. forward gives 711 and spectrum 800 for the
  // same samples, so their outputs are not interchangeable.
  int16_t flat[64] = {711};
  kernels.forward(coefficients, block, 8);
  EXPECT_TRUE(std::ranges::equal(coefficients, flat));
  flat[0] = 800;
  kernels.spectrum(coefficients, block, 8);
  EXPECT_TRUE(std::ranges::equal(coefficients, flat));
}

}  // namespace
}  // namespace h264out

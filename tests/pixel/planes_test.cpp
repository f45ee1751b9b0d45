/*
 * Checks the functions that work on whole planes: padding, the sum of squared differences and
 * structural similarity. Padding is compared with a copy taken beforehand or a written-out frame,
 * the squared differences with products for constant planes, and the similarity with
 * ssim_by_windows, which evaluates each 8x8 window on its own. Planes for ssim_by_windows need at
 * least 8 samples in each direction and no margins, since it steps from row to row by the width.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include "pixel/kernels.h"
#include "pixel/padding.h"

#include "window.h"

namespace h264out::pixel_test {
namespace {

TEST(Padding, RepeatsTheOutermostSamples) {
  // PlaneMargins lists left, right, top and bottom, while the window takes left, top, right and
  // bottom; the four values differ, so a mix-up shows.
  constexpr PlaneMargins kMargins = {3, 5, 2, 4};
  constexpr int kWidth = 6, kHeight = 3;
  std::mt19937 random(1);
  Window<uint16_t> plane(kWidth, kHeight, {3, 2, 5, 4}, Fill::kNoise, 1023, random);
  Window<uint16_t> before = plane;
  pad_plane(plane.origin(), plane.stride(), kWidth, kHeight, kMargins);
  for (int y = -2; y < kHeight + 4; ++y) {
    for (int x = -3; x < kWidth + 5; ++x) {
      const int inner_x = std::clamp(x, 0, kWidth - 1), inner_y = std::clamp(y, 0, kHeight - 1);
      EXPECT_EQ(*before.at(inner_x, inner_y), *plane.at(x, y)) << x << ", " << y;
    }
  }
}

TEST(Padding, OfAFieldLeavesTheOtherFieldAlone) {
  std::vector<uint8_t> frame = {0, 0, 9, 9, 1, 2, 9, 9, 3, 4, 9, 9, 0, 0, 9, 9};  // rows of two samples
  // The stride of 4 skips every second row, the ones with 9s. Rows 0 and 6 are the margins and
  // take 1, 2 and 3, 4.
  pad_plane(frame.data() + 4, 4, 2, 2, {0, 0, 1, 1});
  EXPECT_EQ((std::vector<uint8_t>{1, 2, 9, 9, 1, 2, 9, 9, 3, 4, 9, 9, 3, 4, 9, 9}), frame);
}

TEST(PlaneSsd, CountsEverySampleIn64Bits) {
  const auto& kernels = pixel_kernels<uint16_t>(CpuLevel::plain);
  constexpr int kWidth = 4211;  // one row is more than 32 bits hold
  const std::vector<uint16_t> white(3 * kWidth, 1023), black(3 * kWidth, 0);
  EXPECT_EQ(uint64_t{3} * kWidth * 1023 * 1023,
            kernels.plane_ssd(white.data(), black.data(), kWidth, kWidth, kWidth, 3));
  EXPECT_EQ(uint64_t{5} * 1023 * 1023, kernels.plane_ssd(white.data(), black.data(), kWidth, kWidth, 5, 1));
  EXPECT_EQ(0u, kernels.plane_ssd(white.data(), black.data(), kWidth, kWidth, kWidth, 0));
}

// Computes the structural similarity as it is defined, window by window.
template <typename Pixel>
double ssim_by_windows(const Window<Pixel>& a, const Window<Pixel>& b, int width, int height) {
  const double peak = sizeof(Pixel) == 1 ? 255 : 1023;
  const double c1 = std::pow(0.01 * peak, 2), c2 = std::pow(0.03 * peak, 2);
  double sum = 0, weights = 0;
  for (int window = 0; window < (width - 7) * (height - 7); ++window) {
    // Windows start at each sample where they fit: at 16x9 there are 9 * 2, and window 10 starts
    // at row 1, column 1, which is sample 17.
    const int first = window / (width - 7) * width + window % (width - 7);
    double mean_a = 0, mean_b = 0, aa = 0, bb = 0, ab = 0;
    for (int i = 0; i < 64; ++i) {
      const double p = a.samples()[first + i / 8 * width + i % 8],
                   q = b.samples()[first + i / 8 * width + i % 8];
      mean_a += p / 64, mean_b += q / 64, aa += p * p / 64, bb += q * q / 64, ab += p * q / 64;
    }
    const double covariance = ab - mean_a * mean_b;
    const double variances = aa - mean_a * mean_a + bb - mean_b * mean_b;
    const double ssim = (2 * mean_a * mean_b + c1) * (2 * covariance + c2) /
                        ((mean_a * mean_a + mean_b * mean_b + c1) * (variances + c2));
    const double brightness = (mean_a + mean_b) / 2;
    // With 8 bits a window counts nothing up to a mean of 40, half at 45 and fully from 50.
    const double weight = sizeof(Pixel) == 1 ? std::clamp((brightness - 40) / 10, 0.0, 1.0) : 1;
    sum += ssim * weight;
    weights += weight;
  }
  return weights == 0 ? 1 : sum / weights;
}

template <typename Pixel>
void check_ssim(int max) {
  const auto& kernels = pixel_kernels<Pixel>(CpuLevel::plain);
  std::mt19937 random(1);
  for (const auto& [width, height] : {std::pair{8, 8}, {16, 9}, {71, 12}, {72, 8}, {150, 11}}) {
    const Window<Pixel> a(width, height, Fill::kNoise, max, random),
        b(width, height, Fill::kNoise, max, random);
    const auto ssim = [&, width = width, height = height](const Window<Pixel>& x, const Window<Pixel>& y) {
      return kernels.plane_ssim(x.samples().data(), y.samples().data(), width, width, width, height);
    };
    EXPECT_NEAR(ssim_by_windows(a, b, width, height), ssim(a, b), 1e-12) << width << 'x' << height;
    // This also holds where no window counts, as the result is 1 then.
    EXPECT_DOUBLE_EQ(1, ssim(a, a));
  }
}

TEST(PlaneSsim, IsTheMeanOverAllWindows) {
  check_ssim<uint8_t>(255);
  check_ssim<uint8_t>(90);  // around the brightness from which windows count
  check_ssim<uint8_t>(30);  // where none counts
  check_ssim<uint16_t>(1023);
  // With 16-bit samples dark windows count in full.
  check_ssim<uint16_t>(30);
}

}  // namespace
}  // namespace h264out::pixel_test

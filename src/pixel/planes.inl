#pragma once

// These kernels measure how much two planes differ.

#include "pixel/metrics.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// A row is measured as blocks of 16 columns, in runs so short that their sums fit into 32 bits.
template <typename Pixel>
uint64_t row_ssd(const Pixel* a, const Pixel* b, int width) {
  constexpr int kRun = 2048;
  uint64_t sum = 0;
  int x = 0;
  while (x + 16 <= width) {
    const int rows = (width - x < kRun ? width - x : kRun) / 16;
    sum += Ssd::measure(Block<16, Pixel>{a + x, 16}, Block<16, Pixel>{b + x, 16}, rows);
    x += 16 * rows;
  }
  for (; x < width; ++x) sum += (a[x] - b[x]) * (a[x] - b[x]);
  return sum;
}

template <typename Pixel>
uint64_t plane_ssd(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b, int width,
                   int height) {
  uint64_t sum = 0;
  for (int y = 0; y < height; ++y) sum += row_ssd(a + y * stride_a, b + y * stride_b, width);
  return sum;
}

// Windows are measured in strips, so that the sums of their columns need no memory that depends on the width.
constexpr int kStripWindows = 64;
constexpr int kStripColumns = kStripWindows + 8;

// For every column, the sums over eight rows of both planes' samples, of their squares and of their products.
struct SsimSums {
  int32_t a[kStripColumns], b[kStripColumns], aa[kStripColumns], bb[kStripColumns], ab[kStripColumns];
};

template <int Sign, typename Pixel>
void add_row(SsimSums& sums, const Pixel* a, const Pixel* b, int columns) {
  for (int x = 0; x < columns; ++x) {
    const int32_t sample_a = a[x], sample_b = b[x];
    sums.a[x] += Sign * sample_a;
    sums.b[x] += Sign * sample_b;
    sums.aa[x] += Sign * sample_a * sample_a;
    sums.bb[x] += Sign * sample_b * sample_b;
    sums.ab[x] += Sign * sample_a * sample_b;
  }
}

inline void sum_windows(const int32_t (&columns)[kStripColumns], double (&windows)[kStripWindows]) {
  for (int x = 0; x < kStripWindows; ++x) {
    const int32_t* c = columns + x;
    windows[x] = c[0] + c[1] + c[2] + c[3] + c[4] + c[5] + c[6] + c[7];
  }
}

struct WeightedMean {
  double sum = 0, weight = 0;
};

// All sums and products of sums are whole numbers that a double holds exactly.
template <typename Pixel>
void add_windows(WeightedMean& mean, const SsimSums& columns, int count) {
  // Windows up to the brightness kBlack don't count. The weight rises over the next kDark levels.
  constexpr double kBlack = 40, kDark = 10;
  constexpr double kPeak = sizeof(Pixel) == 1 ? 255 : 1023;
  constexpr double kC1 = 0.01 * kPeak * (0.01 * kPeak) * (64 * 64);
  constexpr double kC2 = 0.03 * kPeak * (0.03 * kPeak) * (64 * 64);
  double a[kStripWindows], b[kStripWindows], aa[kStripWindows], bb[kStripWindows], ab[kStripWindows];
  sum_windows(columns.a, a);
  sum_windows(columns.b, b);
  sum_windows(columns.aa, aa);
  sum_windows(columns.bb, bb);
  sum_windows(columns.ab, ab);

  double ssim[kStripWindows], weight[kStripWindows];
  for (int x = 0; x < kStripWindows; ++x) {
    const double product = a[x] * b[x], squares = a[x] * a[x] + b[x] * b[x];
    ssim[x] = (2 * product + kC1) * (2 * (64 * ab[x] - product) + kC2) /
              ((squares + kC1) * (64 * (aa[x] + bb[x]) - squares + kC2));
    const double brightness = (a[x] + b[x]) / (2 * 64);  // the mean of both windows
    const double ramp = (brightness - kBlack) / kDark;
    weight[x] = sizeof(Pixel) > 1 || ramp > 1 ? 1 : ramp < 0 ? 0 : ramp;
  }
  for (int x = 0; x < count; ++x) {
    mean.sum += ssim[x] * weight[x];
    mean.weight += weight[x];
  }
}

template <typename Pixel>
double plane_ssim(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b, int width,
                  int height) {
  WeightedMean mean;
  for (int left = 0; left + 8 <= width; left += kStripWindows) {
    const int windows = width - 7 - left < kStripWindows ? width - 7 - left : kStripWindows;
    SsimSums sums = {};
    for (int y = 0; y < height; ++y) {
      add_row<1>(sums, a + y * stride_a + left, b + y * stride_b + left, windows + 7);
      if (y < 7) continue;
      add_windows<Pixel>(mean, sums, windows);
      add_row<-1>(sums, a + (y - 7) * stride_a + left, b + (y - 7) * stride_b + left, windows + 7);
    }
  }
  return mean.weight > 0 ? mean.sum / mean.weight : 1;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

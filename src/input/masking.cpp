/*
 * Rates how well each macroblock hides coding errors, and how strong the high frequencies of the
 * frame are. update turns the settings into weights and flags that tell measure what to compute,
 * so it must not run while a frame is being measured. measure hands the rows to the pool, where
 * measure_row stores the values in frame.mb_masking and returns their sum and energies. These are
 * then added up into the mean and, through high_frequency_ratio, the ratio.
 */
#include "input/masking.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <vector>

#include "h264/scans.h"
#include "pixel/dct8x8.h"
#include "pixel/kernels.h"
#include "runtime/wavefront.h"

namespace h264out {

Masking::Masking(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                 std::pmr::memory_resource* memory)
    : params_(params), pool_(pool), memory_(memory), level_(level) {
  update(params.settings);
}

void Masking::update(const InternalSettings& settings) {
  const int32_t luma = settings.MaskingStrength[0], contrast = settings.MaskingStrength[1];
  const int32_t texture = settings.MaskingStrength[2];
  const int32_t total = std::abs(luma) + std::abs(contrast) + std::abs(texture);

  // Intra-only rate control measures texture itself (intra_analysis.h). Brightness and contrast are then only
  // measured for the quality report.
  const bool intra_size = settings.RCMode == kIntraSize;
  measures_frequencies_ = settings.FGOStrength != 0 && settings.RCMode != kConstantQp && !intra_size;
  // Returning here leaves the weights and the other two flags as they were. Past this point total
  // is not 0, as texture is part of it, so `part` can divide by it.
  if ((intra_size ? texture : total) == 0) return;
  measures_values_ = true;
  measures_texture_ = texture != 0 && !intra_size;
  // Strengths of 50, -30 and 0 give weights of 0.625, 0.375 and 0, the second inverted. Intra-only
  // rate control inverts nothing, so its texture, left at 0, adds nothing.
  const auto part = [&](int32_t strength) {
    return Part{static_cast<float>(std::abs(strength)) / static_cast<float>(total),
                strength < 0 && !intra_size};
  };
  luma_ = part(luma);
  contrast_ = part(contrast);
  texture_ = part(texture);
}

void Masking::measure(QueuedFrame& frame) const {
  if (!measures_values_ && !measures_frequencies_) return;
  has_wide_samples(params_) ? measure<uint16_t>(frame) : measure<uint8_t>(frame);
}

template <class Pixel>
void Masking::measure(QueuedFrame& frame) const {
  struct RowResult {
    uint32_t sum = 0;
    Energies energies{};
  };
  const int columns = params_.mb_map.aligned_width;
  const int rows = params_.mb_map.aligned_height >> params_.seq.field_pic_coding;
  // With one result per row, the threads share no sums and need no lock.
  std::pmr::vector<RowResult> results(static_cast<size_t>(rows), memory_);
  const auto measure_one = [&](WavefrontRow& row) {
    RowResult& result = results[static_cast<size_t>(row.index())];
    result.sum = measure_row<Pixel>(frame, row.index(), result.energies);
  };
  run_wavefront(pool_, {columns, 0, columns * rows}, std::ref(measure_one), memory_);

  uint32_t sum = 0;
  Energies energies{};
  for (const RowResult& result : results) {
    sum += result.sum;
    std::ranges::transform(energies, result.energies, energies.begin(), std::plus());
  }
  const auto mbs = static_cast<uint32_t>(columns * rows);
  frame.masking_mean = (sum + mbs / 2) / mbs;
  frame.high_frequency_ratio = measures_frequencies_ ? high_frequency_ratio(energies) : 0;
}

// Measures a row of macroblocks and returns the sum of its masking values. Where fields are coded, only the
// top field is measured, and its values hold for both.
template <class Pixel>
uint32_t Masking::measure_row(QueuedFrame& frame, int y, Energies& energies) const {
  const PixelKernels<Pixel>& pixels = pixel_kernels<Pixel>(level_);
  const int32_t max = (256 << params_.seq.bit_depth_luma_minus8) - 1;
  const int columns = params_.mb_map.aligned_width;
  const ptrdiff_t stride = ptrdiff_t{params_.luma.stride} << params_.seq.field_pic_coding;
  const Pixel* line = frame.planes.plane<Pixel>(0) + 16 * y * stride;
  uint32_t sum = 0;
  for (int x = 0; x < columns; ++x) {
    alignas(64) Pixel block[256];
    pixels.copy.strided[kWidth16](block, line + 16 * x, 16, stride, 16);
    const auto [total, range] = pixels.sum_and_range(block);
    const auto brightness = static_cast<int32_t>((total + 128) / 256);
    // This may exceed max: a range of 200 gives 300 with 8-bit samples.
    const auto contrast = static_cast<int32_t>(3 * range / 2);
    const int32_t texture =
        measures_texture_ ? std::min(static_cast<int32_t>(pixels.activity(block) / 256), max) : 0;
    // With luma weighted 0.625 and contrast 0.375 inverted, a brightness of 100 and a contrast of
    // 150 at 8 bits give 62.5 + 105 * 0.375 = 101.875, stored as 101.
    const float value = luma_.of(brightness, max) + contrast_.of(contrast, max) + texture_.of(texture, max);
    frame.mb_masking[static_cast<size_t>(y * columns + x)] = static_cast<uint16_t>(value);
    sum += static_cast<uint32_t>(value);

    for (int i = 0; i < 4 && measures_frequencies_; ++i) {
      alignas(64) int16_t coefficients[64];
      alignas(64) uint32_t energy[64] = {};
      dct8x8_kernels<Pixel>(level_).spectrum(coefficients, block + i / 2 * 128 + i % 2 * 8, 16);
      pixels.add_energy(energy, coefficients);
      std::ranges::transform(energies, energy, energies.begin(), std::plus());
    }
  }
  return sum;
}

float Masking::Part::of(int32_t measure, int32_t max) const {
  // Inverting a contrast of 300 against a max of 255 would give a negative number, hence the floor
  // of 0.
  return static_cast<float>(inverted ? std::max(max - measure, 0) : measure) * weight;
}

// Compares the median energy of high frequencies with that of low ones: four times the ratio, in per cent,
// and 100 at most. The lowest frequencies are left out, as they say nothing about film grain.
uint32_t Masking::high_frequency_ratio(const Energies& energies) const {
  constexpr int kLow = 3, kHigh = 10;
  Energies scanned;
  for (int i = 0; i < 64; ++i) {
    const int raster = h264::kScan8x8[params_.seq.field_pic_coding][i];
    // Swaps row and column, since the energies are stored transposed to the scan table: raster 1
    // reads entry 8.
    scanned[static_cast<size_t>(i)] = energies[static_cast<size_t>(raster % 8 * 8 + raster / 8)];
  }
  std::sort(scanned.begin() + kLow, scanned.begin() + kHigh);
  std::sort(scanned.begin() + kHigh, scanned.end());
  // The medians of 7 and of 54 sorted values. For the latter it is the upper of the two in the
  // middle.
  const uint64_t low = scanned[kLow + 3], high = scanned[kHigh + 27];
  // A low of 999 and a high of 100 give 40001 / 1000 = 40. The 1 added to low avoids a division by
  // zero.
  return static_cast<uint32_t>(std::min<uint64_t>(100, (400 * high + 1) / (low + 1)));
}

}  // namespace h264out

#include "slice/slice_tools.h"

#include <algorithm>
#include <cmath>

namespace h264out {
namespace {

void make_coarse_grid(std::pmr::vector<MotionVector>& grid, int width) {
  const int units = std::max(width >> 4, 1);
  int step = std::max((2 * units + 1) / 12, 1);
  int columns = std::min(units / step, 7);
  if (width >= 704 && width <= 720) {
    columns = 6;
    step = 8;
  } else if (width == 1920) {
    step = 16;
  }
  const auto add = [&](int x, int y) { grid.push_back({static_cast<int16_t>(x), static_cast<int16_t>(y)}); };
  for (int j = 0; j <= columns / 2; ++j)
    for (int i = 0; i <= columns - 2 * j; ++i) {
      const int x = i * step, y = j * step;
      if (x > 511 || y > 511) continue;
      add(-x, -y);
      if (i != 0) add(x, -y);
      if (j != 0) add(-x, y);
      if (i != 0 && j != 0) add(x, y);
    }
}

}  // namespace

// The threshold grows with the frequency, and the larger one of a coefficient's two counts.
DenoiseThresholds::DenoiseThresholds(int strength, int bit_depth) {
  for (int i = 0; i < 64; ++i) {
    const int frequency = std::max(i / 8, i % 8);
    const int cube = (frequency * frequency * strength + 1) << (3 * (bit_depth - 8));
    // Not cbrt(), which is exact where the root is a whole number and pow() stays below it.
    const int threshold = frequency == 0 ? 0 : static_cast<int>(std::pow(cube, 1.0 / 3));
    low[i] = static_cast<uint16_t>(threshold / 2);
    high[i] = static_cast<uint16_t>(5 * threshold / 2);
  }
}

SliceTools::SliceTools(const CodingParams& params, std::pmr::memory_resource* memory)
    : quant(memory),
      coarse_grid(memory),
      denoise_luma(params.settings.DenoiseStrengthY, params.settings.BitDepthLuma),
      denoise_chroma(params.settings.DenoiseStrengthC, params.settings.BitDepthChroma) {
  for (const PicParams& pic : params.pic_params)
    quant.emplace_back(pic.scaling, params.settings.BitDepthLuma, params.settings.BitDepthChroma,
                       params.settings.QuantOptimization);
  make_coarse_grid(coarse_grid, params.luma.aligned_width);

  // Exp-Golomb codes grow by two bits with every doubling; CABAC knows no such steps.
  for (int d = -kMaxVectorDifference; d <= kMaxVectorDifference; ++d)
    difference_bits_[d + kMaxVectorDifference] =
        static_cast<uint8_t>(d == 0 ? 6 : std::lround(16 * std::log2(std::abs(d) + 1)) + 14);
}

}  // namespace h264out

#include "slice/slice_tools.h"

#include <algorithm>
#include <cmath>

#include "slice/bit_lengths.h"

namespace h264out {
namespace {

// The results of motion_lambda() by lambda_index(): sqrt(2.5 * 2^index + 0.5), rounded down.
constexpr uint8_t kMotionLambda[] = {1, 2, 3, 4, 6, 8, 12, 17, 25, 35};
constexpr int lambda_index(int qp) {
  return std::max(qp - 12, 0) / 4;
}

constexpr int kClassWeight[3] = {205, 192, 154};  // in 1 / 256; in the fourth class vectors cost nothing

// A rhombus of vectors. To each side it reaches about as many samples as the picture is wide in macroblocks.
// Common widths have steps of their own.
void make_coarse_grid(std::pmr::vector<MotionVector>& grid, int width) {
  const int units = std::max(width >> 4, 1);
  int step = std::max((2 * units + 1) / 12, 1);
  int columns = std::min(units / step, 7);
  if (width >= 704 && width <= 720) {
    columns = 6;
    step = 8;
  } else if (width == 1920) {
    columns = 7;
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

int motion_lambda(int qp) {
  return kMotionLambda[lambda_index(qp)];
}

// The threshold grows with the frequency, and the larger one of a coefficient's two counts.
DenoiseThresholds::DenoiseThresholds(int strength, int bit_depth) {
  for (int i = 0; i < 64; ++i) {
    const int frequency = std::max(i / 8, i % 8);
    const int cube = (frequency * frequency * strength + 1) << (3 * (bit_depth - 8));
    // Not cbrt(): where the root is a whole number, pow() stays just below it, and the cut-off result
    // differs.
    const int threshold = frequency == 0 ? 0 : static_cast<int>(std::pow(cube, 1.0 / 3));
    low[i] = static_cast<uint16_t>(threshold / 2);
    high[i] = static_cast<uint16_t>(5 * threshold / 2);
  }
}

SliceTools::SliceTools(const CodingParams& params, std::pmr::memory_resource* memory)
    : quant(memory),
      coarse_grid(memory),
      denoise_luma(params.settings.DenoiseStrengthY, params.settings.BitDepthLuma),
      denoise_chroma(params.settings.DenoiseStrengthC, params.settings.BitDepthChroma),
      vector_costs_((std::size(kMotionLambda) * std::size(kClassWeight) + 1) * kRow, memory) {
  for (const PicParams& pic : params.pic_params)
    quant.emplace_back(pic.scaling, params.settings.BitDepthLuma, params.settings.BitDepthChroma,
                       params.settings.QuantOptimization);
  make_coarse_grid(coarse_grid, params.luma.aligned_width);

  uint8_t* row = vector_costs_.data();
  for (const int lambda : kMotionLambda)
    for (const int weight : kClassWeight) {
      for (int d = -kMaxVectorDifference; d <= kMaxVectorDifference; ++d) {
        const int bits = static_cast<int>(se_bits(4 * d)) * weight >> 8;
        row[d + kMaxVectorDifference] = static_cast<uint8_t>(std::min(255, bits * lambda));
      }
      row += kRow;
    }
}

const uint8_t* SliceTools::vector_costs(int qp, int weight_class) const {
  constexpr int kClasses = std::size(kClassWeight);
  const int row = weight_class < kClasses ? lambda_index(qp) * kClasses + weight_class
                                          : static_cast<int>(std::size(kMotionLambda)) * kClasses;
  return vector_costs_.data() + row * kRow + kMaxVectorDifference;
}

}  // namespace h264out

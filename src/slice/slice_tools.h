#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "h264/mb_info.h"
#include "residual/quant_tables.h"
#include "runtime/memory.h"
#include "settings/coding_params.h"

namespace h264out {

// Denoising makes coefficients of an 8x8 block that are not above `high` smaller, and those below `low` 0.
struct DenoiseThresholds {
  DenoiseThresholds(int strength, int bit_depth);
  uint16_t low[64], high[64];
};

// The factor that weighs the bits of vectors against sums of absolute differences of 8-bit samples.
int motion_lambda(int qp);

// Tables that every macroblock of a picture reads and that depend only on its settings.
struct SliceTools {
  SliceTools(const CodingParams& params, std::pmr::memory_resource* memory);

  // What the difference between a vector and its predictor costs in a search with 8-bit samples, by
  // component. The result can be indexed with whole samples from -kMaxVectorDifference to
  // kMaxVectorDifference. `weight_class` goes from 0 to 3: the more a macroblock costs, the less its vectors
  // count.
  static constexpr int kMaxVectorDifference = 2 * 511;  // across the largest search window
  const uint8_t* vector_costs(int qp, int weight_class) const;

  std::pmr::vector<QuantTables> quant;         // by pic_parameter_set_id
  std::pmr::vector<MotionVector> coarse_grid;  // whole-sample vectors around 0, to find large motion
  const DenoiseThresholds denoise_luma, denoise_chroma;

 private:
  static constexpr int kRow = 2 * kMaxVectorDifference + 1;
  std::pmr::vector<uint8_t> vector_costs_;
};

}  // namespace h264out

#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "h264/mb_info.h"
#include "residual/quant_tables.h"
#include "runtime/memory.h"
#include "settings/coding_params.h"

namespace h264out {

// Coefficients of an 8x8 block up to `high` lose some of their size, and those below `low` all of it.
struct DenoiseThresholds {
  DenoiseThresholds(int strength, int bit_depth);
  uint16_t low[64], high[64];
};

// Lambda of vectors in sums of absolute differences of 8-bit samples.
int motion_lambda(int qp);

// Tables that every macroblock of a picture reads and that depend only on its settings.
struct SliceTools {
  SliceTools(const CodingParams& params, std::pmr::memory_resource* memory);

  // What a difference of whole samples in one component costs in a search, from -kMaxVectorDifference to
  // kMaxVectorDifference, with 8-bit samples. The dearer a macroblock, the less its vectors count:
  // `weight_class` 0 to 3.
  static constexpr int kMaxVectorDifference = 2 * 511;  // across the largest search window
  const uint8_t* vector_costs(int qp, int weight_class) const;

  std::pmr::vector<QuantTables> quant;         // by pic_parameter_set_id
  std::pmr::vector<MotionVector> coarse_grid;  // whole samples, around the zero vector
  const DenoiseThresholds denoise_luma, denoise_chroma;

 private:
  static constexpr int kRow = 2 * kMaxVectorDifference + 1;
  std::pmr::vector<uint8_t> vector_costs_;
};

}  // namespace h264out

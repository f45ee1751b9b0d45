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

// Tables that every macroblock of a picture reads and that depend only on its settings.
struct SliceTools {
  SliceTools(const CodingParams& params, std::pmr::memory_resource* memory);

  // About what a component of a vector takes, in 1 / 8 of a bit: a table by its value, for that of its
  // predictor.
  const uint8_t* component_bits(int predicted) const {
    return difference_bits_ + kMaxVectorDifference - predicted;
  }
  uint32_t vector_bits(MotionVector v, MotionVector predictor) const {
    return component_bits(predictor.x)[v.x] + component_bits(predictor.y)[v.y];
  }

  std::pmr::vector<QuantTables> quant;         // by pic_parameter_set_id
  std::pmr::vector<MotionVector> coarse_grid;  // whole samples, around the zero vector
  const DenoiseThresholds denoise_luma, denoise_chroma;

 private:
  static constexpr int kMaxVectorDifference = 2 * 4 * 516;  // across the largest search window
  uint8_t difference_bits_[2 * kMaxVectorDifference + 1];
};

}  // namespace h264out

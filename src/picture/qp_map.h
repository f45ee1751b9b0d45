#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "records/picture.h"

namespace h264out {

// Adaptive quantisation: one QP for each macroblock of a picture, from the look-ahead's masking values.
class CRcCalcQuant {
 public:
  explicit CRcCalcQuant(const CodingParams& params);

  // Fills `map` by column and row of the picture for the picture QP.
  void ComputePictureMap(const EncPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map) const;

 private:
  using Method = void (CRcCalcQuant::*)(const EncPicture&, int32_t, std::pmr::vector<int8_t>&) const;
  Method method_;
  float weight_luma_, weight_contrast_, weight_complexity_, strength_;
};

}  // namespace h264out

#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "records/picture.h"

namespace h264out {

// Adaptive quantisation: a QP for each macroblock of a picture, from the masking values of the look-ahead.
class CRcCalcQuant {
 public:
  explicit CRcCalcQuant(const CodingParams& params);

  // Fills `map` by column and row of the picture for the picture QP.
  void ComputePictureMap(const EncPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map) const;

 private:
  struct Range {
    int32_t lowest, highest;
  };
  void ComputeOffsetsSmoothed(const EncPicture& picture, int32_t qp, Range range,
                              std::pmr::vector<int8_t>& map) const;
  void ComputeOffsets(const EncPicture& picture, int32_t qp, Range range,
                      std::pmr::vector<int8_t>& map) const;
  void ComputeOffsetsIntraRc(const EncPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map) const;

  enum class Method { kConstant, kSmoothed, kLinear, kIntra };
  Method method_ = Method::kConstant;
  float strength_ = 0;  // the largest of the masking strengths, as a fraction
};

}  // namespace h264out

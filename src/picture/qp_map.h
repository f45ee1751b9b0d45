#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "records/picture.h"

namespace h264out {

// Adaptive quantisation: a QP for each macroblock of a picture, from the masking values of the look-ahead.
// Fills `map` by column and row of the picture for the picture QP.
void ComputePictureMap(const EncPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map);

}  // namespace h264out

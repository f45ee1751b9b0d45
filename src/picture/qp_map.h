#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "records/picture.h"

namespace h264out {

// Gives each macroblock of a picture a QP near that of the picture, by the masking values of the look-ahead
// (adaptive quantisation). `map` is filled by column and row of the picture.
void compute_qp_map(const EncoderPicture& picture, int32_t qp, std::pmr::vector<int8_t>& map);

}  // namespace h264out

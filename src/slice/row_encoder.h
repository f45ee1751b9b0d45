#pragma once

#include <cstdint>

#include "runtime/wavefront.h"
#include "slice/mb_context.h"

namespace h264out {

// What a row adds to its slice.
struct RowTotals {
  uint64_t bits = 0;
  uint32_t qp_sum = 0;
  uint32_t min_qp = kMaxQp, max_qp = 0;
};

// Decides and reconstructs the macroblocks of a row. `levels` receives its part of the coefficient stream.
template <class Pixel>
RowTotals encode_row(SliceMbContext<Pixel>& mb, WavefrontRow& row, int16_t* levels);

}  // namespace h264out

#pragma once

#include <algorithm>
#include <cstdint>

namespace h264out {

// What a bit of a motion vector costs at a QP, in sums of absolute differences. Motion search and look-ahead
// share it.
constexpr int motion_lambda(int qp) {
  constexpr uint8_t kLambda[10] = {1, 2, 3, 4, 6, 8, 12, 17, 25, 35};  // whole part of sqrt(2.5 * 2^n + 0.5)
  return kLambda[std::max(qp - 12, 0) / 4];
}

}  // namespace h264out

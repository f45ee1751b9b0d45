#pragma once

#include <array>
#include <cstdint>
#include <random>

#include "residual/kernels.h"
#include "residual/quant_tables.h"

// Tools that the tests of the residual kernels share.
namespace h264out::residual_test {

template <typename Pixel>
using Block = std::array<Pixel, 256>;

// Blocks that reach every corner of the arithmetic: noise, samples at both ends of the range in patterns that
// add up in single coefficients, and a small residual over a smooth prediction.
template <typename Pixel>
void fill_blocks(Block<Pixel>& src, Block<Pixel>& pred, int max, int round, std::mt19937& random) {
  const int kind = round % 4;
  const int columns = 1 + random() % 15, rows = 1 + random() % 15;
  for (int i = 0; i < 256; ++i) {
    const int x = i % 16, y = i / 16;
    const int noise = random() % (max + 1);
    if (kind == 0) {
      src[i] = noise;
      pred[i] = random() % (max + 1);
    } else if (kind == 1) {
      const bool high = ((x & columns) != 0) ^ ((y & rows) != 0);
      src[i] = high ? max : 0;
      pred[i] = high ? 0 : max;
    } else if (kind == 2) {
      src[i] = random() % 2 ? max : 0;
      pred[i] = random() % 2 ? max : 0;
    } else {
      pred[i] = (x + y) * max / 30;
      const int sample = pred[i] + noise % 16 - 8;
      src[i] = sample < 0 ? 0 : sample > max ? max : sample;
    }
  }
}

enum class Lists { kFlat, kSloped, kUneven };

inline ScalingMatrix scaling_matrix(Lists lists) {
  ScalingMatrix matrix;
  for (int list = 0; list < 8; ++list) {
    const int size = list < 6 ? 4 : 8;
    for (int i = 0; i < size * size; ++i) {
      const int x = i % size, y = i / size;
      const int weight = lists == Lists::kFlat     ? 16
                         : lists == Lists::kSloped ? 6 + 4 * (x + y)
                                                   : 1 + (37 * x + 11 * y + 53 * list) % 255;
      (list < 6 ? matrix.list4x4[list][i] : matrix.list8x8[list - 6][i]) = static_cast<uint8_t>(weight);
    }
  }
  return matrix;
}

}  // namespace h264out::residual_test

#pragma once

// These kernels return statistics of single blocks and rows.

#include "pixel/metrics.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

template <typename Pixel>
uint32_t sad_to_value(const Pixel* row, int value, int count) {
  uint32_t sum = 0;
  for (int x = 0; x < count; ++x) sum += row[x] < value ? value - row[x] : row[x] - value;
  return sum;
}

template <typename Pixel>
uint32_t deviation4x4(const Pixel* block) {
  LaneSum sum;
  for (int y = 0; y < 16; y += 4) {
    I16 rows[4];
    for (int i = 0; i < 4; ++i) rows[i] = to_i16(load<16>(block + 16 * (y + i), 0));
    // Transposed, a row that is there four times gives each of its samples to all four lanes of the 4x4
    // block.
    const I16 columns = rows[0] + rows[1] + rows[2] + rows[3];
    I16 spread[4] = {columns, columns, columns, columns};
    transpose4(spread);
    const I16 mean = (spread[0] + spread[1] + spread[2] + spread[3]) >> 4;
    for (const I16& row : rows) sum.add_differences(row, mean);
  }
  return sum.total();
}

// The weight of each coefficient in 1 / 65536, by horizontal and vertical frequency.
constexpr uint16_t kActivityWeights[8][8] = {
    {0, 3230, 4199, 5168, 5814, 7429, 8075, 8721},
    {3230, 3553, 5168, 5814, 7429, 8075, 8721, 9367},
    {4199, 5168, 5814, 7429, 8075, 8721, 9367, 10013},
    {5168, 5814, 7429, 8075, 8721, 9367, 10013, 10659},
    {5814, 7429, 8075, 8721, 9367, 10013, 10659, 11628},
    {7429, 8075, 8721, 9367, 10013, 10659, 11628, 12274},
    {8075, 8721, 9367, 10013, 10659, 11628, 12274, 12920},
    {8721, 9367, 10013, 10659, 11628, 12274, 12920, 13566},
};

template <typename Pixel>
uint32_t activity(const Pixel* block) {
  constexpr int kHalved = sizeof(Pixel) - 1;  // 10-bit samples lose a bit, so that 16 bits suffice
  LaneSum sum;
  for (int half = 0; half < 2; ++half) {  // two 8x8 blocks side by side
    I16 rows[8];
    for (int y = 0; y < 8; ++y) rows[y] = to_i16(load<16>(block + 16 * (8 * half + y), 0)) >> kHalved;
    forward_1d(rows);
    transpose8(rows);
    forward_1d(rows);
    for (int u = 0; u < 8; ++u) {
      const I16 weights = load<8>(kActivityWeights[u], 0);
      sum.add(multiply_wide(abs(rows[u]), weights) >> 13);  // 8 times the weighted coefficient
    }
  }
  return sum.total() << kHalved;
}

template <typename Pixel>
SumAndRange sum_and_range(const Pixel* block) {
  I16 low = to_i16(load<16>(block, 0)), high = low;
  LaneSum sum;
  for (int y = 0; y < 16; ++y) {
    const I16 row = to_i16(load<16>(block + 16 * y, 0));
    sum.add(row);
    low = min(low, row);
    high = max(high, row);
  }
  int16_t lows[16], highs[16];
  store(lows, low);
  store(highs, high);
  int lowest = lows[0], highest = highs[0];
  for (int i = 1; i < 16; ++i) {
    lowest = lows[i] < lowest ? lows[i] : lowest;
    highest = highs[i] > highest ? highs[i] : highest;
  }
  return {sum.total(), static_cast<uint32_t>(highest - lowest)};
}

inline void add_energy(uint32_t energy[64], const int16_t coefficients[64]) {
  for (int i = 0; i < 64; ++i) energy[i] += coefficients[i] * coefficients[i];
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

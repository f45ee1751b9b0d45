#pragma once

#include <cstdint>

namespace h264out::h264 {

// Table 8-15: QPC by qPI for qPI from 0 to 51; values below 0 map to themselves.
extern const uint8_t kChromaQp[52];

// Clause 8.5.9, normAdjust4x4(m, i, j) and normAdjust8x8(m, i, j), by m and raster position.
extern const uint8_t kNormAdjust4x4[6][16];
extern const uint8_t kNormAdjust8x8[6][64];

// Tables 7-3 and 7-4: default scaling lists in zig-zag order, intra and inter.
extern const uint8_t kDefaultScaling4x4[2][16];
extern const uint8_t kDefaultScaling8x8[2][64];

}  // namespace h264out::h264

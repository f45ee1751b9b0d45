#pragma once

#include <cstdint>

namespace h264out::h264 {

// ITU-T H.264 clauses 8.5.6 and 8.5.7: raster position (row * size + column) of each scan index.
// The first index is 0 for the zig-zag (frame) scan and 1 for the field scan.
extern const uint8_t kScan4x4[2][16];
extern const uint8_t kScan8x8[2][64];

}  // namespace h264out::h264

#pragma once

#include <cstdint>

namespace h264out::h264 {

// Tables 8-16 and 8-17 for 8-bit samples: alpha and tC0 by indexA, beta by indexB; tC0 also by bS - 1.
extern const uint8_t kDeblockAlpha[52];
extern const uint8_t kDeblockBeta[52];
extern const uint8_t kDeblockTc0[52][3];

}  // namespace h264out::h264

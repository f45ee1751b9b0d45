#pragma once

#include <cstdint>

// CABAC constants of ITU-T H.264 clause 9.3.
namespace h264out::h264 {

struct CabacInit {
  int8_t m, n;
};

// Tables 9-12 to 9-33. The first index is 0 for I slices and cabac_init_idc + 1 for P and B slices.
extern const CabacInit kCabacInit[4][1024];

// Table 9-44, by pStateIdx and qCodIRangeIdx.
extern const uint8_t kRangeTabLps[64][4];

// Table 9-45. After a most probable symbol the state goes to min(state + 1, 62); 63 stays.
extern const uint8_t kTransIdxLps[64];

// Table 9-43: ctxIdxInc of significant_coeff_flag (frame, field) and last_significant_coeff_flag in 8x8 blocks.
extern const uint8_t kSignificantInc8x8[2][63];
extern const uint8_t kLastInc8x8[63];

}  // namespace h264out::h264

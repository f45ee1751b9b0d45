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

// Tables 9-34 and 9-40: the first ctxIdx, by ctxBlockCat, of significant_coeff_flag and
// last_significant_coeff_flag (frame, field), and of coeff_abs_level_minus1.
inline constexpr uint16_t kSignificantContexts[2][6] = {{105, 120, 134, 149, 152, 402},
                                                        {277, 292, 306, 321, 324, 436}};
inline constexpr uint16_t kLastContexts[2][6] = {{166, 181, 195, 210, 213, 417},
                                                 {338, 353, 367, 382, 385, 451}};
inline constexpr uint16_t kLevelContexts[6] = {227, 237, 247, 257, 266, 426};

// Table 9-43: ctxIdxInc of significant_coeff_flag (frame, field) and last_significant_coeff_flag in 8x8
// blocks.
extern const uint8_t kSignificantInc8x8[2][63];
extern const uint8_t kLastInc8x8[63];

}  // namespace h264out::h264

#pragma once

#include <cstdint>

// Variable-length codes of ITU-T H.264 clause 9.1.2 and 9.2.
namespace h264out::h264 {

// The low `length` bits of `bits`, most significant first. Length 0: no such code.
struct VlcCode {
  uint16_t bits;
  uint8_t length;
};

// Columns of kCoeffToken.
enum CoeffTokenClass : uint8_t {
  kTokenNc0,          // 0 <= nC < 2
  kTokenNc2,          // 2 <= nC < 4
  kTokenNc4,          // 4 <= nC < 8
  kTokenNc8,          // 8 <= nC
  kTokenChromaDc420,  // nC == -1
  kTokenChromaDc422,  // nC == -2
};

// Table 9-5, by class, trailing ones and total coefficients.
extern const VlcCode kCoeffToken[6][4][17];

// Tables 9-7 and 9-8 (4x4 blocks), 9-9 (a) and (b) (chroma DC), by tzVlcIndex - 1 and total_zeros.
extern const VlcCode kTotalZeros4x4[15][16];
extern const VlcCode kTotalZerosDc420[3][4];
extern const VlcCode kTotalZerosDc422[7][8];

// Table 9-10, by min(zerosLeft, 7) - 1 and run_before.
extern const VlcCode kRunBefore[7][15];

// Table 9-4: codeNum of me(v) by coded_block_pattern; the second index is 0 for intra, 1 for inter
// macroblocks.
extern const uint8_t kCbpCodeNum[2][48];      // ChromaArrayType 1 and 2
extern const uint8_t kCbpCodeNumLuma[2][16];  // ChromaArrayType 0 and 3

}  // namespace h264out::h264

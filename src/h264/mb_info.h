#pragma once

#include <cstdint>

// What is kept of every macroblock of a picture, in one array for each group of readers. Each array has one
// writer at a time:
//   MbInfo       written by slice/ while the picture is analysed, read by the entropy writers (and, from the
//                neighbours, by trial coding and prediction);
//   MbMotion     written by slice/ into the reconstructed picture, read by the loop filter, by neighbours and
//                by later pictures;
//   MbFilterInfo written by slice/ before the loop filter starts, read by the loop filter;
//   MbSearchHint written and read by the motion search;
//   MbParts      beside MbInfo, for streams that others have made.
// Records stand in macroblock-address order; in MBAFF pictures the two macroblocks of a pair follow one
// another.
namespace h264out {

enum MbFlag : uint32_t {
  kMbINxN = 0x1,  // intra 4x4 or 8x8
  kMbI16x16 = 0x2,
  kMbIPcm = 0x4,
  kMbInterLarge = 0x8,  // one 16x16, two 16x8 or two 8x16 partitions
  kMbInter8x8 = 0x10,   // four 8x8 partitions
  kMbSkip = 0x20,
  kMbDirect = 0x40,  // B_Direct_16x16
  kMbField = 0x100,  // every macroblock of a field picture, field macroblocks of MBAFF pairs
  kMbTransform8x8 = 0x200,
  kMbHasA = 0x1000,  // neighbours (in MBAFF pictures: neighbouring pairs) of the same slice
  kMbHasB = 0x2000,
  kMbHasC = 0x4000,
  kMbHasD = 0x8000,
  kMbIntra = kMbINxN | kMbI16x16 | kMbIPcm,
};
inline constexpr int kMbSliceShift = 16;  // bits 16 to 31: slice index in the picture

constexpr bool same_slice(uint32_t flags_a, uint32_t flags_b) {
  return (flags_a >> kMbSliceShift) == (flags_b >> kMbSliceShift);
}

enum PartShape : uint8_t { kPart16x16, kPart16x8, kPart8x16, kPart8x8 };

// A vector in quarter luma samples.
struct MotionVector {
  int16_t x, y;
  friend constexpr bool operator==(MotionVector, MotionVector) = default;
};

// Raster index of the 4x4 block in column x and row y: used for modes, counts and coded-block bits alike.
constexpr int block_index(int x, int y) {
  return x + 4 * y;
}
// The 4x4 blocks of a macroblock, and those of a quadrant, in decoding order (6.4.3). The function exchanges
// two bits, so it is its own inverse.
constexpr int decoded_block(int i) {
  return block_index((i & 1) + (i >> 2 & 1) * 2, (i >> 1 & 1) + (i >> 3) * 2);
}

struct MbInfo {
  uint32_t flags;   // MbFlag and slice index
  uint8_t cbp;      // bits 0 to 3: luma 8x8 quadrants; bits 4 and 5: chroma (16: DC only, 32: DC and AC)
  uint8_t mb_type;  // value of the standard; in P slices plus 1, with 0 for P_Skip
  PartShape part_shape;
  uint8_t chroma_pred_mode;  // 0 unless I_NxN or I_16x16
  int8_t qp;                 // coded luma QP; the macroblock sends it only with residual or as I_16x16
  int8_t ref_idx[2][4];      // by list and 8x8 quadrant; -1: the list is not used
  MotionVector mvd[2][4];    // vector minus prediction; 0 where no difference is sent

  // The mode of each 4x4 block, and the one that a decoder expects, by block_index(). Both are 2 (DC) unless
  // the macroblock is I_NxN.
  uint8_t intra_mode[16];
  uint8_t intra_mode_pred[16];

  // Blocks with levels, for luma, Cb and Cr. Bit 0: the DC block (I_16x16 luma, chroma); the bits above it:
  // the 4x4 blocks, by block_index(). A coded 8x8 transform block sets the bits of its four 4x4 blocks.
  uint32_t coded_bits[3];

  // Numbers of non-zero levels, by plane and block_index(); for CAVLC an 8x8 block counts in its four
  // interleaved parts, for CABAC in the first 4x4 block of its quadrant. Chroma blocks stand in the first two
  // columns in 4:2:0 and 4:2:2. An I_PCM macroblock has 16 everywhere.
  uint8_t total_coeff[3][16];
  uint8_t total_coeff_dc[3];

  // Addresses of the macroblocks that hold neighbours A (left) and B (above) as clause 6.4.9 and, for
  // MBAFF, 6.4.10 derive them for the current macroblock (A: the one beside its first line); -1: not
  // available.
  int32_t mb_a, mb_b;
};

// Motion of a macroblock by 4x4 block, as streams of other encoders have it. In their MbInfo ref_idx is -1 in
// skipped and direct macroblocks and in direct quadrants, and mvd is not used.
struct MbParts {
  uint8_t sub_mb_type[4];   // Tables 7-17 and 7-18, where the macroblock has four quadrants
  int8_t ref_idx[2][4];     // by list and quadrant, also where it is derived (skipped, direct); -1: not used
  MotionVector mv[2][16];   // by list and block_index()
  MotionVector mvd[2][16];  // the same in every block of a partition; 0 where none is sent
};

// What a sub_mb_type means. Its shape divides the quadrant as it would divide a macroblock.
struct SubMbType {
  PartShape shape;
  uint8_t lists;  // bit 0: list 0, bit 1: list 1; none: direct
};
inline constexpr uint8_t kMbTypeP8x8Ref0 = 5;  // MbInfo::mb_type, in P slices with CAVLC
inline constexpr SubMbType kSubMbTypesP[4] = {{kPart16x16, 1}, {kPart16x8, 1}, {kPart8x16, 1}, {kPart8x8, 1}};
inline constexpr SubMbType kSubMbTypesB[13] = {
    {kPart8x8, 0},  {kPart16x16, 1}, {kPart16x16, 2}, {kPart16x16, 3}, {kPart16x8, 1},
    {kPart8x16, 1}, {kPart16x8, 2},  {kPart8x16, 2},  {kPart16x8, 3},  {kPart8x16, 3},
    {kPart8x8, 1},  {kPart8x8, 2},   {kPart8x8, 3}};

struct MbMotion {
  uint32_t flags;         // copy of MbInfo::flags
  MotionVector mv[2][4];  // by list and quadrant; 0 where the list is not used
  int8_t ref_idx[2][4];
};

struct MbFilterInfo {
  int8_t qp;  // luma QP as a decoder derives it: the predicted one where none is sent, 0 for I_PCM
  int8_t qp_cb, qp_cr;
  // The set of reference lists that ref_idx counts in: 0 in frame macroblocks, 1 in field macroblocks, but 2
  // in the bottom one of an MBAFF pair.
  uint8_t list_set;
  uint16_t x, y;  // first luma sample in the frame; a field macroblock steps two lines a row
};

struct MbSearchHint {
  MotionVector mv16x16[2];  // what its 16x16 inter decisions have found for each list
  uint32_t best_pred_cost;  // the lowest of its inter predictions, as a sum of absolute differences
};

// The coefficient stream of a slice: 16-bit levels in coding order, from the analysis of a macroblock to its
// entropy coding. A skipped macroblock writes nothing; I_PCM its 256 luma samples, then Cb, then Cr. Every
// other macroblock writes its blocks with levels (coded_bits). A block begins with a set of bits for every 16
// scan positions, which says where its levels are not zero, the first in bit 0. These levels follow in scan
// order. The blocks are:
// - luma: in I_16x16 the DC block (16 levels), then AC blocks (15, from scan position 1); in others 4x4
//   blocks (16), or 8x8 blocks (64), which CAVLC takes as four interleaved 4x4 parts (16 each);
// - chroma: Cb DC, Cr DC, the AC blocks of Cb, those of Cr (15 each). The DC block of 4:2:2 stands in the
//   order in which it is sent.
// Blocks follow one another as the syntax has them (6.4.3). Readers know a block's end from its number of
// levels. A macroblock takes at most 512 levels, or 768 in 4:4:4, and 51 sets. Levels are written up to 16 at
// once, so there must be room for that many more behind them.
inline constexpr int kRoomBehindLevels = 51 + 16;
inline constexpr int kMbCoeffs = 512 + kRoomBehindLevels;
inline constexpr int kMbCoeffs444 = 768 + kRoomBehindLevels;

}  // namespace h264out

#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "runtime/cpu_level.h"

namespace h264out {

// These kernels do intra prediction, and code residuals: they transform them, quantise them into levels, and
// reconstruct what a decoder will see. `Pixel` is uint8_t for 8-bit samples, or uint16_t for samples of up to
// 10 bits; a picture whose components differ in depth uses uint16_t for all of them. This holds for all
// kernels:
//
// - Blocks are packed: the rows of a block follow one another without a gap. Only what comments call "in the
//   macroblock" has the stride of its macroblock: 16 samples for luma and 4:4:4 chroma, 8 for other chroma.
// - No pointer needs alignment. Sources, predictions and outputs don't overlap.
// - `max` is the largest sample value of the component, (1 << bit depth) - 1.

// --- Quantiser ---

// The quantiser at one QP for one set of scaling lists. All tables are in column order: the coefficient of
// horizontal frequency u and vertical frequency v of an NxN block is entry N * u + v. Its level is its
// magnitude times quant_mul, in units of 1 << (15 + QP' / 6) (4x4) or 1 << (16 + QP' / 6) (8x8), with its
// sign.
struct QuantRows {
  const uint16_t* quant_mul;
  const uint16_t* round_off;    // added before the fraction is dropped, in 1 / 32768 of a level
  const uint16_t* dequant_mul;  // LevelScale4x4 and LevelScale8x8 (8.5.9)
};

inline constexpr int16_t kMaxLevel = 32767;
inline constexpr int16_t kMaxDcLevelPrefix15 = 2063;  // larger ones need a level_prefix above 15 (9.2.2.1)

// How a component is quantised. A macroblock has four: luma 4x4, luma 8x8, Cb and Cr. QuantTables fills in
// what depends on the QP, the slice coder the rest.
struct QuantParams {
  // Set by QuantTables.
  uint32_t qp_per = 0;     // QP' / 6
  QuantRows set[2] = {};   // intra lists, inter lists
  uint32_t qp_per_dc = 0;  // the same for the chroma DC of 4:2:2, which is coded at QP'c + 3
  QuantRows set_dc[2] = {};
  uint16_t max_sample = 255;  // of the component

  // Set by the slice coder.
  bool cabac = false;       // with CAVLC, the levels of an 8x8 block are split into four groups
  bool field_scan = false;  // in field macroblocks
  // Chroma only; luma coders know their set. 1 in P and B slices, also for intra macroblocks, whose levels
  // are then rounded like those of inter macroblocks. But with lists that are not flat, a decoder takes the
  // intra lists for intra macroblocks: there it must be 0.
  uint8_t chroma_set = 0;
  // Largest magnitude of a DC level that is coded on its own (luma of I_16x16, chroma): kMaxDcLevelPrefix15
  // for CAVLC in profiles below High, else kMaxLevel.
  int16_t max_dc_level = kMaxLevel;
};

// --- Coded blocks ---

// Luma of a macroblock. Levels stand in groups of 16, one for each 4x4 block in raster order, each in the
// order of the frame or field scan. Only groups with a bit in nz_mask hold defined levels.
//
// The 64 levels of an 8x8 block take the four groups from 64 * (its raster index) on: with CABAC in scan
// order, with CAVLC split into groups of the scan positions k, k + 4, ... k + 60 (7.3.5.3.3).
template <typename Pixel>
struct BlockCodeJob {
  const Pixel* src;   // 16x16
  const Pixel* pred;  // 16x16; not read for blocks of I_NxN, which bring their own

  // What the coders write.
  alignas(64) Pixel recon[256];
  alignas(64) int16_t ac_levels[256];  // entry 0 of a group is no level in I_16x16
  alignas(32) int16_t dc_levels[16];   // I_16x16, in scan order
  bool dc_nonzero;                     // any of dc_levels; false for other macroblocks
  uint8_t cbp;                         // bit q: 8x8 quadrant q (raster order) has levels. I_16x16: 0 or 15
  // Bit 15 - (x + 4 * y): the 4x4 block in column x and row y has levels, the DC of I_16x16 aside. An 8x8
  // block sets the bit of its first 4x4 block with CABAC (15, 13, 7 or 5). With CAVLC its four groups set
  // those of its four 4x4 blocks, in raster order.
  uint16_t nz_mask;
};

// What the levels of a macroblock's luma belong to: 4x4 blocks, without their DC levels in I_16x16, or 8x8
// blocks, whose levels are split for CAVLC.
enum class LevelGroups { of4x4, without_dc, of8x8, split8x8 };

// Cb and Cr of a macroblock: 8x8 (4:2:0), 8 wide and 16 high (4:2:2) or 16x16 (4:4:4).
template <typename Pixel>
struct ChromaCodeJob {
  struct Plane {
    const Pixel* src;
    const Pixel* pred;

    // What the coder writes.
    alignas(64) Pixel recon[256];
    alignas(64) int16_t ac_levels[256];  // groups as in luma, without entry 0; two blocks a row unless 4:4:4
    // 4, 8 or 16 levels. 4:2:0: raster order. 4:2:2: column by column, first the four of horizontal frequency
    // 0; the stream has them in the order 0, 1, 4, 2, 3, 5, 6, 7. 4:4:4: scan order.
    alignas(32) int16_t dc_levels[16];
    bool dc_nonzero;
    uint16_t ac_mask;  // bit n - 1 - k: block k of n (raster order) has AC levels
  };
  Plane plane[2];      // Cb, Cr
  uint8_t chroma_cbp;  // 0: no levels, 16: DC levels only, 32: AC levels
};

// --- Intra prediction ---

// The neighbours of a block as one run of samples: the column to its left from bottom to top, the corner, and
// the row above with the samples above right. Samples that are not available need no value, with one
// exception: a 4x4 or 8x8 block without samples above right repeats the last one above it (8.3.1.2, 8.3.2.2).
template <typename Pixel>
struct IntraEdge {
  static constexpr int kCorner = 16;
  alignas(64) Pixel run[48];  // longer than any edge: kernels load whole vectors

  Pixel& left(int y) { return run[kCorner - 1 - y]; }
  Pixel& corner() { return run[kCorner]; }
  Pixel& top(int x) { return run[kCorner + 1 + x]; }
};

// Which neighbours are available for intra prediction.
enum EdgePart : uint8_t {
  kEdgeTop = 1,
  kEdgeCorner = 2,
  // The column to the left. Its halves differ at most in MBAFF pictures with constrained intra prediction,
  // and only chroma DC prediction uses a single half; to every other mode the left column is then not
  // available.
  kEdgeLeftUpper = 4,
  kEdgeLeftLower = 8,
  kEdgeLeft = kEdgeLeftUpper | kEdgeLeftLower,
};

// Prediction modes are numbered as in the syntax.
enum IntraNxNMode {
  kVertical,
  kHorizontal,
  kDc,
  kDownLeft,
  kDownRight,
  kVerticalRight,
  kHorizontalDown,
  kVerticalLeft,
  kHorizontalUp,
  kIntraNxNModes
};
enum Intra16x16Mode { k16x16Vertical, k16x16Horizontal, k16x16Dc, k16x16Plane };
enum IntraChromaMode { kChromaDc, kChromaHorizontal, kChromaVertical, kChromaPlane };

// A 4x4 (N = 4) or 8x8 (N = 8) block predicted in all modes that its neighbours allow.
template <typename Pixel, int N>
struct IntraTrials {
  static constexpr int kRoom = (kIntraNxNModes + 3) / 4 * 4;  // kernels measure four modes at a time

  uint32_t modes;        // bit m: mode m was predicted
  uint32_t cost[kRoom];  // undefined for modes that were not predicted
  alignas(64) Pixel pred[kRoom][N * N];
};

// At equal cost, mode decisions prefer the mode that the neighbours let expect, and then the first of these.
constexpr uint8_t kIntraNxNOrder[kIntraNxNModes] = {kDc,           kVertical,      kDownLeft,
                                                    kVerticalLeft, kHorizontal,    kHorizontalUp,
                                                    kDownRight,    kVerticalRight, kHorizontalDown};

// What deciding the modes of all 4x4 blocks of a macroblock takes beside its source.
struct IntraBlocks4x4 {
  const uint8_t* plane;  // the macroblock's first sample in the picture, whose rows are `step` apart
  ptrdiff_t step;
  uint32_t edges;  // the neighbours that are available, as a set of EdgePart; the left column whole or not
  bool above_right;
  int32_t bonus;  // what the expected mode may cost more than another one
  int32_t limit;  // what a block may cost
  // The modes of the blocks above and to the left, in row 0 and column 0, or -1 (8.3.1.1). The kernel adds
  // those of the macroblock.
  int8_t (*mode)[5];
  uint8_t *chosen, *expected;  // the same for the syntax, in raster order
};

// --- Coding decoded samples again ---

// LevelScale4x4 or LevelScale8x8 (8.5.9) in raster order, times 2^qp_per, are what the levels of a block are
// multiplied by at one QP.
struct LevelScales {
  const uint16_t* factor;
  int qp_per;  // QP' / 6
};

// FFmpeg's H.264 decoder (seen in 5.1) scales the DC levels of 8-bit I_16x16 macroblocks (8.5.10) by a factor
// of 15 bits, and drops the lowest bits of a larger one. Only scaling lists with a high first weight have
// bits there. `scale` is the factor of the first coefficient, times 2^(QP' / 6).
constexpr bool dc_scale_is_safe(int32_t scale, int max_sample) {
  return max_sample > 255 || scale < 8192 || scale % 32 == 0;
}

// Blocks that are transformed together. Samples lie in the macroblock, but the prediction of a single block
// is packed. Levels and coefficients of a block are in raster order, and the blocks follow one another in
// decoding order (6.4.3).
enum BlockArea : uint8_t {
  kLumaQuadrant,    // four 4x4 blocks
  kChromaQuadrant,  // the same, of a component with eight columns
  kLumaHalf,        // two 8x8 blocks side by side
  kBlock4x4,
  kBlock8x8,
  kBlockAreas
};

template <typename Pixel>
using Coefficient = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;

template <typename Pixel>
struct ResidualKernels {
  // These code the luma of a macroblock from job.src and job.pred and write all results of the job.
  void (*code_i16x16)(BlockCodeJob<Pixel>& job, const QuantParams& luma4x4);
  void (*code_inter_t4)(BlockCodeJob<Pixel>& job, const QuantParams& luma4x4);
  void (*code_inter_t8)(BlockCodeJob<Pixel>& job, const QuantParams& luma8x8);

  // These code one block of an I_NxN macroblock, in column x and row y of its blocks, with the packed
  // prediction `pred`. They write the block's reconstruction and levels, and add its bits to job.cbp and
  // job.nz_mask. The caller clears those, and dc_nonzero, before the first block.
  void (*code_4x4)(BlockCodeJob<Pixel>& job, int x, int y, const Pixel* pred, const QuantParams& luma4x4);
  void (*code_8x8)(BlockCodeJob<Pixel>& job, int x, int y, const Pixel* pred, const QuantParams& luma8x8);

  // Codes Cb and Cr, by chroma_format_idc - 1.
  void (*code_chroma[3])(ChromaCodeJob<Pixel>& job, const QuantParams quant[2]);

  // These predict one block in a mode that its neighbours allow. `available` is a set of EdgePart; only DC
  // prediction reads it, and takes the middle value where it finds nothing.
  using Predict = void(Pixel* dst, int mode, const IntraEdge<Pixel>& edge, uint32_t available, int max);
  Predict* predict_16x16;
  Predict* predict_chroma[3];  // by chroma_format_idc - 1

  // Measures what predicting Cb and Cr by DC, from the left and from above costs, in SATDs by
  // IntraChromaMode. The latter two predictions need not be made for that. Chroma has 8 columns; Cr follows
  // kCbToCr samples behind Cb, in the source and in the prediction `dc`.
  void (*chroma_satds)(uint32_t satds[3], const Pixel* src, const Pixel* dc, const IntraEdge<Pixel> edges[2],
                       int height, int max);

  // These are for mode decisions. They predict a block in every mode that its neighbours allow, and measure
  // each against the block `src` in the macroblock, by SAD (entry 0) or SATD (entry 1). The 8x8 form filters
  // the edge first (8.3.2.2.1).
  template <int N>
  using TryModes = void(IntraTrials<Pixel, N>& trials, const Pixel* src, const IntraEdge<Pixel>& edge,
                        uint32_t available, int max);
  TryModes<4>* try_4x4[2];
  TryModes<8>* try_8x8[2];

  // Chooses the modes of all 4x4 blocks of a macroblock by SAD, and codes the blocks. Returns false if one of
  // them costs too much. It is null where a level has no such kernel: only 8-bit samples from SSE4.1 on do.
  using CodeIntraBlocks = bool(BlockCodeJob<Pixel>& job, const IntraBlocks4x4& blocks,
                               const QuantParams& luma4x4);
  CodeIntraBlocks* code_i4x4;

  // The mode decision's model of what levels take, in half bits. Up to the last level of a block, each place
  // counts 2 * se(v) + 1, where se(v) is the length of the signed Exp-Golomb code (9.1) of its level. Every
  // block of a quadrant that has any levels, and of chroma that has any, counts 2 more. The DC levels of
  // I_16x16 are told apart; chroma has `blocks` in each component.
  uint32_t (*luma_bits)(const BlockCodeJob<Pixel>& job, LevelGroups groups);
  uint32_t (*dc_bits)(const BlockCodeJob<Pixel>& job);
  uint32_t (*chroma_bits)(const ChromaCodeJob<Pixel>& job, int blocks);

  // These append a block to the coefficient stream (see mb_info.h), and return how many levels it has. A 4x4
  // block begins with level `first`, 0 or 1; nothing is appended if it has none. An 8x8 block has some.
  uint8_t (*pack_4x4)(int16_t*& stream, const int16_t* levels, int first);
  uint8_t (*pack_8x8)(int16_t*& stream, const int16_t* levels);

  // For each BlockArea, these make the coefficients of src - pred, and the samples that levels make of a
  // prediction. `dc` points to the scaled DC coefficients of four 4x4 blocks that are coded apart, where the
  // levels have zeros; otherwise it is null.
  void (*transform[kBlockAreas])(Coefficient<Pixel>* coefficients, const Pixel* src, const Pixel* pred);
  void (*rebuild[kBlockAreas])(Pixel* dst, const Pixel* pred, const int16_t* levels, const int32_t* dc,
                               const LevelScales& scales, int max);

  // These find the nearest levels of 4x4 and 8x8 blocks.
  void (*divide[2])(int16_t* levels, const Coefficient<Pixel>* coefficients, int blocks,
                    const LevelScales& scales);

  // These predict one 4x4 or 8x8 block, packed, in a mode that its neighbours allow. The 8x8 form filters the
  // edge first.
  Predict* predict_4x4;
  Predict* predict_8x8;
};

// The kernels of a processor level, for uint8_t and uint16_t.
template <typename Pixel>
const ResidualKernels<Pixel>& residual_kernels(CpuLevel level);

}  // namespace h264out

#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/cpu_level.h"

namespace h264out {

// The kernels on blocks, rows and planes of samples. `Pixel` is uint8_t for 8-bit samples, or uint16_t for
// samples of 9 or 10 bits. What holds for all of them:
//
// - Strides, widths, heights and counts are in samples. A field of a frame has twice the stride. Heights of
//   blocks are multiples of 4.
// - No pointer needs alignment. A kernel reads and writes the samples that its comment names and none beyond,
//   so a block may lie at the very edge of a plane.
// - A "packed" block has no gap between its rows: its stride is its width.
// - `max` is the largest sample value of the component, (1 << bit depth) - 1.
// - Sources and destinations don't overlap, unless a comment allows it.

// Index of a kernel by the width of its block: width >> 3.
enum BlockWidth { kWidth4, kWidth8, kWidth16 };

// From the Cb to the Cr samples of a macroblock, where one kernel takes both.
inline constexpr int kCbToCr = 256;

// One way to measure how much a block differs from its prediction.
template <typename Pixel>
struct BlockMetric {
  using Packed = uint32_t(const Pixel* a, const Pixel* b);
  using Strided = uint32_t(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b,
                           int height);
  using Averaged = uint32_t(const Pixel* a, const Pixel* b0, const Pixel* b1, ptrdiff_t stride_a,
                            ptrdiff_t stride_b, int height);

  using CbAndCr = uint32_t(const Pixel* a, const Pixel* b, ptrdiff_t stride, int height);

  Packed* packed[3];  // square packed blocks
  Strided* strided[3];
  Averaged* averaged[3];  // `a` against the rounded average of b0 and b1, without storing that average
  CbAndCr* cb_and_cr[3];  // the sum over two blocks, which lie kCbToCr samples apart
};

// The metric of motion searches.
template <typename Pixel>
struct SearchMetric : BlockMetric<Pixel> {
  using Four = void(uint32_t results[4], const Pixel* a, const Pixel* const b[4], ptrdiff_t stride_b,
                    int height);

  using FourAveraged = void(uint32_t results[4], const Pixel* a, const Pixel* const b[4][2],
                            ptrdiff_t stride_b, int height);

  Four* four[3];                   // `a`, with a stride of 16, against four blocks at once
  FourAveraged* four_averaged[3];  // the same against the rounded averages of two blocks each
};

template <typename Pixel>
struct BlockCopy {
  using Packed = void(Pixel* dst, const Pixel* src);
  using Strided = void(Pixel* dst, const Pixel* src, ptrdiff_t dst_stride, ptrdiff_t src_stride, int height);
  using Average = void(Pixel* dst, const Pixel* a, const Pixel* b, ptrdiff_t dst_stride, ptrdiff_t src_stride,
                       int height);

  Packed* packed[3];  // square packed blocks
  Strided* strided[3];
  Average* average[3];  // (a + b + 1) >> 1; `dst` may be `a`
};

// Explicit weighting of one prediction (8.4.2.3). The offset is in units of the sample's own bit depth.
struct PredWeight {
  int32_t weight;
  int32_t offset;
};

struct SumAndRange {
  uint32_t sum;
  uint32_t range;  // largest minus smallest sample
};

// The half-sample area: rows of 128 samples, in which four planes of 32 columns lie side by side. They hold
// the whole samples (G in figure 8-4) and the half samples to their right (b), below (h) and below right (j),
// so that every candidate of a half-sample search is a strided block, and every quarter sample between them
// is the average of two. Sample (x, y) of plane p is at kAreaOrigin + y * kAreaPitch + p * kAreaPlane + x.
inline constexpr int kAreaPitch = 128;
inline constexpr int kAreaPlane = 32;
inline constexpr int kAreaOrigin = 3 * kAreaPitch + 1;
inline constexpr int kAreaExtraRows = 6;   // an area has this many rows more than its block
inline constexpr int kAreaMaxHeight = 16;  // of the block

template <typename Pixel>
struct PixelKernels {
  SearchMetric<Pixel> sad;  // sum of absolute differences
  BlockMetric<Pixel> ssd;   // sum of squared differences
  BlockMetric<Pixel> satd;  // sum of absolute coefficients of the 4x4 core transform of the differences
  BlockCopy<Pixel> copy;

  // SAD of a packed 16x16 block against a reference. It also lowers the minima to the SADs of the block's
  // parts where these are smaller: four 8x8 quadrants in raster order, left and right half, upper and lower
  // half. (The SAD of any smaller partition is sad.strided with a stride_a of 16.)
  uint32_t (*sad_with_part_minima)(const Pixel* block, const Pixel* ref, ptrdiff_t ref_stride,
                                   uint16_t minima[8]);
  // The same with four references at once.
  void (*four_sads_with_part_minima)(uint32_t results[4], const Pixel* block, const Pixel* const refs[4],
                                     ptrdiff_t ref_stride, uint16_t minima[8]);

  // Motion-compensated luma (8.4.2.2.1) of 8 or 16 columns and rows, written 16 samples apart. `src` is the
  // whole sample that the vector points to, (fx, fy) its fraction in quarter samples. In directions with a
  // fraction, it reads 2 samples before the block and 3 behind it.
  void (*predict_luma)(Pixel* dst, const Pixel* src, ptrdiff_t src_stride, int width, int height, int fx,
                       int fy, int max);

  // Motion-compensated chroma (8.4.2.2.2) of 4 or 8 columns, written 8 samples apart; (dx, dy) is the
  // fraction in eighths. Reads one column and one row more than it writes, whatever the fraction.
  void (*predict_chroma)(Pixel* dst, const Pixel* src, ptrdiff_t src_stride, int width, int height, int dx,
                         int dy);

  // The same for both components: Cb at `dst`, Cr kCbToCr samples behind it.
  void (*predict_cb_and_cr)(Pixel* dst, const Pixel* cb, const Pixel* cr, ptrdiff_t src_stride, int width,
                            int height, int dx, int dy);

  // Fills a half-sample area for a block of 8 to 30 columns at `src` with all samples from which positions
  // less than a sample away are made: G and b in rows -3 to height + 2, h and j in rows -1 to height - 1; G
  // and h in columns -1 to width, b and j in columns -1 to width - 1. Reads 3 samples around the block.
  void (*fill_half_sample_area)(Pixel* area, const Pixel* src, ptrdiff_t src_stride, int width, int height,
                                int max);

  // Explicit weighted prediction (8.4.2.3.2), by block width. One prediction is weighted in place; two are
  // weighted into `dst`, which may be one of them, and share its stride. Weights keep to the limits of the
  // standard: -128 to 127, and 128 at most for the sum of a pair. The neutral weight is 1 << log2_denom.
  void (*weight_uni[3])(Pixel* block, ptrdiff_t stride, int height, PredWeight w, int log2_denom, int max);
  void (*weight_bi[3])(Pixel* dst, const Pixel* a, const Pixel* b, ptrdiff_t stride, int height,
                       PredWeight wa, PredWeight wb, int log2_denom, int max);
  // The same weighting of one prediction, for 16 or more samples of a row.
  void (*weight_row)(Pixel* dst, const Pixel* src, int count, PredWeight w, int log2_denom, int max);

  // Sum of |sample - value| over a row. With a value of 0 it is the sum of the row.
  uint32_t (*sad_to_value)(const Pixel* row, int value, int count);

  // Statistics of a packed 16x16 block.
  uint32_t (*deviation4x4)(const Pixel* block);  // sum of |sample - mean of its 4x4 block|
  uint32_t (*activity)(const Pixel* block);      // of its 8x8 blocks: AC coefficients, weighted by frequency
  SumAndRange (*sum_and_range)(const Pixel* block);

  // Adds the squares of 64 coefficients to the energies of their positions.
  void (*add_energy)(uint32_t energy[64], const int16_t coefficients[64]);

  // Sum of squared differences of two planes.
  uint64_t (*plane_ssd)(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b, int width,
                        int height);

  // Mean structural similarity of two planes over all their 8x8 windows; 1 means identical. Windows of 8-bit
  // planes count less the darker they are, and not at all when nearly black. Planes are at least 8x8.
  double (*plane_ssim)(const Pixel* a, const Pixel* b, ptrdiff_t stride_a, ptrdiff_t stride_b, int width,
                       int height);
};

// The kernels of a processor level, for uint8_t and uint16_t.
template <typename Pixel>
const PixelKernels<Pixel>& pixel_kernels(CpuLevel level);

}  // namespace h264out

/*
 * Checks the way from samples to levels (transform, then divide) and the way back (rebuild), for
 * 4x4 and 8x8 blocks and for the kernels of each CPU level. The expected levels come from a
 * forward transform and an exact division written here, the expected samples from the plain inter
 * coders. Both ways are run twice, over areas of several blocks and over single blocks with a
 * packed prediction, and must agree. Between these steps, blocks lie in decoding order and the
 * values of a block row by row.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "h264/quant_constants.h"
#include "h264/scans.h"
#include "residual_test.h"

namespace h264out::residual_test {
namespace {

// The first sample of block `i` in decoding order, where blocks have n x n samples.
int first_sample(int n, int i) {
  // Offsets are into a 16x16 block with 16 samples to a row. Bits 0 and 2 of `i` give the column
  // and bits 1 and 3 the row: 4x4 block 6 starts at 8 + 64 = 72, which is column 8 of row 4.
  return n == 8 ? i % 2 * 8 + i / 2 * 128
                : 4 * ((i & 1) + (i >> 2 & 1) * 2) + 64 * ((i >> 1 & 1) + (i >> 3) * 2);
}

// Multiplies each weight by the norm for `qp % 6`; the remaining factor of 2 to the power `qp / 6`
// stays apart in `scales`. `scales` refers to the array in the same object, so it must not outlive
// or be parted from it.
struct Factors {
  uint16_t factor[64];
  LevelScales scales;
  Factors(const uint8_t* weights, int n, int qp) : scales{factor, qp / 6} {
    for (int i = 0; i < n * n; ++i)
      factor[i] = weights[i] * (n == 4 ? h264::kNormAdjust4x4[qp % 6][i] : h264::kNormAdjust8x8[qp % 6][i]);
  }
};

// Transforms one row or column forwards: the inverse of clause 8.5.12.2, or its counterpart for 8x8 blocks.
void forward(int* x, int step, int n) {
  // `step` is 1 for a row and n for a column. The transform works in place, so all inputs are read
  // before the first output is written.
  const auto at = [&](int i) -> int& { return x[i * step]; };
  if (n == 4) {
    const int a = at(0), b = at(1), c = at(2), d = at(3);
    at(0) = a + b + c + d, at(1) = 2 * a + b - c - 2 * d, at(2) = a - b - c + d,
    at(3) = a - 2 * b + 2 * c - d;
    return;
  }
  int s[4], d[4];
  // Sums of mirrored samples feed the even outputs, differences the odd ones.
  for (int i = 0; i < 4; ++i) s[i] = at(i) + at(7 - i), d[i] = at(i) - at(7 - i);
  // The right shifts drop bits, so the order of the passes can change a result; check_levels does
  // rows first, then columns.
  const int b4 = d[1] + d[2] + d[0] + (d[0] >> 1), b5 = d[0] - d[3] - d[2] - (d[2] >> 1);
  const int b6 = d[0] + d[3] - d[1] - (d[1] >> 1), b7 = d[1] - d[2] + d[3] + (d[3] >> 1);
  const int b0 = s[0] + s[3], b1 = s[1] + s[2], b2 = s[0] - s[3], b3 = s[1] - s[2];
  at(0) = b0 + b1, at(1) = b4 + (b7 >> 2), at(2) = b2 + (b3 >> 1), at(3) = b5 + (b6 >> 2);
  at(4) = b0 - b1, at(5) = b6 - (b5 >> 2), at(6) = (b2 >> 1) - b3, at(7) = (b4 >> 2) - b7;
}

// Evens out the different gains of the forward transform. For 8x8, frequencies 0 and 4 are alike,
// as are the odd ones, and 2 and 6: x = 6, y = 3 takes row 1, column 2, which is 181. For 4x4 it
// only counts how many of x and y are odd.
int weight(int n, int x, int y) {
  static constexpr int k8x8[3][3] = {{128, 113, 205}, {113, 100, 181}, {205, 181, 328}};
  const auto kind = [](int f) { return f % 2 ? 1 : f % 4 ? 2 : 0; };
  return n == 8 ? k8x8[kind(y)][kind(x)] : x % 2 && y % 2 ? 82 : x % 2 || y % 2 ? 102 : 128;
}

// Works out the expected levels once, then compares every CPU level's kernels with them, first for
// whole areas and then for single blocks.
template <typename Pixel>
void check_levels(int depth, int n, const Factors& factors, std::mt19937& random, int round) {
  Block<Pixel> src, pred;
  fill_blocks(src, pred, (1 << depth) - 1, round, random);
  int expected[256];
  for (int block = 0; block < 256 / (n * n); ++block) {
    int* const c = expected + n * n * block;
    for (int i = 0; i < n * n; ++i) {
      const int at = first_sample(n, block) + i / n * 16 + i % n;
      c[i] = src[at] - pred[at];
    }
    for (int y = 0; y < n; ++y) forward(c + n * y, 1, n);
    for (int x = 0; x < n; ++x) forward(c + x, n, n);
    for (int i = 0; i < n * n; ++i) {
      const int64_t step = int64_t{factors.factor[i]} << factors.scales.qp_per;
      // Rounds to the nearest level, and to the smaller one when exactly between two. With weight
      // 128 and step 160, a coefficient of 1 gives (128 + 159) / 320 = 0 and one of 2 gives (256 +
      // 159) / 320 = 1.
      const int64_t level = (int64_t{weight(n, i % n, i / n)} * std::abs(c[i]) + step - 1) / (2 * step);
      // The sign is put back after the division, so both signs round alike.
      c[i] = static_cast<int>(c[i] < 0 ? -level : level);
    }
  }
  for (int level = 0; level < kCpuLevelCount; ++level) {
    const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(static_cast<CpuLevel>(level));
    Coefficient<Pixel> whole[256], single[256];
    int16_t levels[2][256];
    // Four 8x8 quadrants for 4x4 blocks, or an upper and a lower half for 8x8 blocks. Their
    // coefficients follow each other in decoding order, just as the single blocks below store
    // theirs.
    for (int i = 0; i < (n == 4 ? 4 : 2); ++i) {
      const int at = n == 4 ? first_sample(8, i) : 128 * i;
      kernels.transform[n == 4 ? kLumaQuadrant : kLumaHalf](whole + (n == 4 ? 64 : 128) * i, &src[at],
                                                            &pred[at]);
    }
    for (int i = 0; i < 256 / (n * n); ++i) {
      Pixel packed[64];
      // Gathers the prediction of one block without gaps, n samples to a row, while the source
      // keeps its 16.
      for (int k = 0; k < n * n; ++k) packed[k] = pred[first_sample(n, i) + k / n * 16 + k % n];
      kernels.transform[n == 4 ? kBlock4x4 : kBlock8x8](single + n * n * i, &src[first_sample(n, i)], packed);
    }
    kernels.divide[n / 8](levels[0], whole, 256 / (n * n), factors.scales);
    kernels.divide[n / 8](levels[1], single, 256 / (n * n), factors.scales);
    for (int i = 0; i < 256; ++i) {
      ASSERT_EQ(levels[0][i], expected[i]) << "level " << level << ", " << n << ", " << i;
      ASSERT_EQ(levels[1][i], expected[i]) << "level " << level << ", " << n << ", " << i << " alone";
    }
  }
}

TEST(Recoding, FindsTheNearestLevels) {
  std::mt19937 random(1);
  for (const int depth : {8, 10})
    for (int qp = 0; qp < 52; qp += 3)
      for (const Lists lists : {Lists::kFlat, Lists::kSloped})
        for (const int n : {4, 8}) {
          const ScalingMatrix matrix = scaling_matrix(lists);
          // Each bit of depth above 8 adds 6 to the QP, so 10 bits at QP 51 scale with 63.
          const Factors factors(n == 4 ? matrix.list4x4[3].data() : matrix.list8x8[1].data(), n,
                                qp + 6 * (depth - 8));
          (depth == 8 ? check_levels<uint8_t> : check_levels<uint16_t>)(depth, n, factors, random, qp / 3);
          // A failed ASSERT only leaves the function it stands in, so the loops have to be stopped
          // here.
          if (HasFatalFailure()) return;
        }
}

// The same levels must give the same samples as the encoder's coders, which are tested against the standard.
template <typename Pixel>
void check_samples(int depth, int qp, int n, std::mt19937& random) {
  // Lets the plain coder code a block, sorts its levels into the layout that the rebuild kernels
  // read, and expects them to arrive at the coder's own reconstruction.
  const int max = (1 << depth) - 1;
  const ScalingMatrix matrix = scaling_matrix(Lists::kSloped);
  const QuantTables tables(matrix, depth, depth, 0);
  const Factors factors(n == 4 ? matrix.list4x4[3].data() : matrix.list8x8[1].data(), n,
                        qp + 6 * (depth - 8));
  QuantParams quant;
  quant.cabac = true;
  n == 4 ? tables.select_luma4x4(quant, qp, QuantSlice::p) : tables.select_luma8x8(quant, qp, QuantSlice::p);
  const auto job = std::make_unique<BlockCodeJob<Pixel>>();
  Block<Pixel> src, pred;
  fill_blocks(src, pred, max, qp, random);
  job->src = src.data();
  job->pred = pred.data();
  const ResidualKernels<Pixel>& plain = residual_kernels<Pixel>(CpuLevel::plain);
  (n == 4 ? plain.code_inter_t4 : plain.code_inter_t8)(*job, quant);
  // Blocks that the coder dropped stay at 0 here, whatever the job holds in their place.
  int16_t levels[256] = {};
  for (int i = 0; i < 256 / (n * n); ++i) {
    // The job keeps 4x4 blocks in raster order: block 4 in decoding order starts at sample 8 and
    // is raster block 2. For 8x8 blocks both orders are the same.
    const int at = first_sample(n, i), raster = n == 4 ? at % 16 / 4 + at / 64 * 4 : i;
    const bool coded = n == 4 ? job->nz_mask >> (15 - raster) & 1 : job->cbp >> i & 1;
    // The job lists levels in scan order; the scan table says where in the block the k-th one
    // belongs.
    for (int k = 0; k < n * n && coded; ++k)
      levels[n * n * i + (n == 4 ? h264::kScan4x4[0][k] : h264::kScan8x8[0][k])] =
          job->ac_levels[n * n * raster + k];
  }
  for (int level = 0; level < kCpuLevelCount; ++level) {
    const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(static_cast<CpuLevel>(level));
    Block<Pixel> whole, single;
    for (int i = 0; i < (n == 4 ? 4 : 2); ++i) {
      const int at = n == 4 ? first_sample(8, i) : 128 * i;
      kernels.rebuild[n == 4 ? kLumaQuadrant : kLumaHalf](
          &whole[at], &pred[at], levels + (n == 4 ? 64 : 128) * i, nullptr, factors.scales, max);
    }
    for (int i = 0; i < 256 / (n * n); ++i) {
      Pixel packed[64];
      for (int k = 0; k < n * n; ++k) packed[k] = pred[first_sample(n, i) + k / n * 16 + k % n];
      kernels.rebuild[n == 4 ? kBlock4x4 : kBlock8x8](&single[first_sample(n, i)], packed, levels + n * n * i,
                                                      nullptr, factors.scales, max);
    }
    for (int i = 0; i < 256; ++i) {
      ASSERT_EQ(whole[i], job->recon[i]) << "level " << level << ", QP " << qp << ", " << n << ", " << i;
      ASSERT_EQ(single[i], job->recon[i])
          << "level " << level << ", QP " << qp << ", " << n << ", " << i << " alone";
    }
  }
}

TEST(Recoding, RebuildsWhatTheCodersReconstruct) {
  std::mt19937 random(1);
  // The QP also picks the kind of test block, so the four kinds of fill_blocks take turns.
  for (int qp = 0; qp < 52; ++qp)
    for (const int n : {4, 8}) {
      check_samples<uint8_t>(8, qp, n, random);
      check_samples<uint16_t>(10, qp, n, random);
      if (HasFatalFailure()) return;
    }
}

}  // namespace
}  // namespace h264out::residual_test

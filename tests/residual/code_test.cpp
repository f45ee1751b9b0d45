/*
 * Codes macroblocks with the residual kernels and checks the outcome, either against a decoder
 * written here or against the plain kernels. Coder sets up the quantisers for one Situation, runs
 * the kernels on a pair of blocks and passes each finished job to a callback. The decoding checks
 * rebuild samples from the levels through decode_dc and decode_block and compare them with the
 * reconstruction; results flattens a job into numbers instead. The luma kernels share one job and
 * the chroma kernels another, so a callback has to read a job before the next kernel overwrites
 * it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <type_traits>
#include <vector>

#include "h264/quant_constants.h"
#include "h264/scans.h"
#include "residual_test.h"

namespace h264out::residual_test {
namespace {

// --- A decoder for residuals, written from the text of clause 8.5

// Decoders keep the values of 8-bit video in 16 bits. Conforming levels stay within; others wrap.
template <typename Pixel>
using Value = std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;

template <typename Pixel>
using Square = std::array<std::array<Value<Pixel>, 16>, 16>;  // [row][column], of which NxN are used

// Transforms one row or column (clause 8.5.12.2).
template <typename T>
void transform4(const T* d, T* r) {
  // Sums are computed as int and narrowed to T on each assignment, so 16-bit values wrap after
  // every stage. The odd inputs are halved by shifts that drop the low bit: {0, 5, 0, 0} gives e2
  // = 2 and e3 = 5, and so 5, 2, -2, -5.
  const T e0 = d[0] + d[2], e1 = d[0] - d[2], e2 = (d[1] >> 1) - d[3], e3 = d[1] + (d[3] >> 1);
  r[0] = e0 + e3, r[1] = e1 + e2, r[2] = e1 - e2, r[3] = e0 - e3;
}

// Transforms one row or column (clause 8.5.13).
template <typename T>
void transform8(const T* d, T* r) {
  // The outputs are mirrored pairs: r[k] and r[7 - k] are the sum and the difference of a value
  // from the even inputs and one from the odd inputs. The shifts drop low bits, so regrouping
  // terms would change the rounding.
  const T a0 = d[0] + d[4], a1 = -d[3] + d[5] - d[7] - (d[7] >> 1), a2 = d[0] - d[4];
  const T a3 = d[1] + d[7] - d[3] - (d[3] >> 1), a4 = (d[2] >> 1) - d[6];
  const T a5 = -d[1] + d[7] + d[5] + (d[5] >> 1), a6 = d[2] + (d[6] >> 1);
  const T a7 = d[3] + d[5] + d[1] + (d[1] >> 1);
  const T b0 = a0 + a6, b1 = a1 + (a7 >> 2), b2 = a2 + a4, b3 = a3 + (a5 >> 2);
  const T b4 = a2 - a4, b5 = (a3 >> 2) - a5, b6 = a0 - a6, b7 = a7 - (a1 >> 2);
  r[0] = b0 + b7, r[1] = b2 + b5, r[2] = b4 + b3, r[3] = b6 + b1;
  r[4] = b6 - b1, r[5] = b4 - b3, r[6] = b2 - b5, r[7] = b0 - b7;
}

struct Scaling {
  const uint8_t* weights;  // raster order
  int qp;                  // qP of the component: with the offset of its bit depth
  // Covers the remainder qp % 6 only; the callers shift by qp / 6 for the doublings. A negative qp
  // would index before the tables, so the depth offset has to be in it already.
  int level_scale(int n, int x, int y) const {
    const int i = n * y + x;
    return weights[i] * (n == 4 ? h264::kNormAdjust4x4[qp % 6][i] : h264::kNormAdjust8x8[qp % 6][i]);
  }
};

// Turns the levels of an NxN block, in scan order, into residual samples. `dc` replaces the first level where
// it is coded apart.
template <typename Pixel>
void decode_block(Square<Pixel>& r, int n, const int16_t* levels, const Scaling& scaling, bool field,
                  const int* dc) {
  const int shift = n == 4 ? 4 : 6;
  Square<Pixel> d;
  for (int i = 0; i < n * n; ++i) {
    const int at = n == 4 ? h264::kScan4x4[field][i] : h264::kScan8x8[field][i];
    const int x = at % n, y = at / n;
    const int64_t scaled = int64_t{levels[i]} * scaling.level_scale(n, x, y);
    const int per = scaling.qp / 6;
    // A DC coded apart was scaled by decode_dc and goes in as it is. Other levels are shifted by
    // the difference between per and shift, with rounding if that is to the right: in an 8x8 block
    // at QP 28, a scaled value of 512 becomes (512 + 2) >> 2 = 128.
    d[y][x] = dc && i == 0   ? *dc
              : per >= shift ? scaled << (per - shift)
                             : (scaled + (1 << (shift - 1 - per))) >> (shift - per);
  }
  const auto transform = n == 4 ? transform4<Value<Pixel>> : transform8<Value<Pixel>>;
  // Rows first, then columns: the transforms drop low bits, so the other order could round
  // differently.
  for (int y = 0; y < n; ++y) {
    const auto row = d[y];
    transform(row.data(), d[y].data());
  }
  for (int x = 0; x < n; ++x) {
    Value<Pixel> column[8], result[8];
    for (int y = 0; y < n; ++y) column[y] = d[y][x];
    transform(column, result);
    // The transforms leave a factor of 64. A lone DC of 256 is 256 everywhere after them, and (256
    // + 32) >> 6 = 4 in each sample. The cast comes before the shift, so adding 32 can wrap in 16
    // bits too.
    for (int y = 0; y < n; ++y) r[y][x] = static_cast<Value<Pixel>>(result[y] + 32) >> 6;
  }
}

// The DC values of a component from its levels: clauses 8.5.10 (16), 8.5.11.1 and 8.5.11.2 (4 and 8).
template <typename Pixel>
void decode_dc(int* dc, int count, const int16_t* levels, const Scaling& scaling, bool field) {
  const int columns = count == 16 ? 4 : 2, rows = count / columns;
  // Symmetric, so rows and columns can be exchanged; row k changes its sign k times.
  static constexpr int kSigns[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
  int c[4][4] = {};
  for (int i = 0; i < count; ++i) {
    // Eight levels fill the left column first: level 1 goes to index 2, which is row 1, column 0,
    // and level 4 to index 1, which is row 0, column 1.
    const int at = count == 16 ? h264::kScan4x4[field][i] : count == 8 ? i % 4 * 2 + i / 4 : i;
    c[at / columns][at % columns] = levels[i];
  }
  const auto sign = [](int size, int i, int j) { return size == 4 ? kSigns[i][j] : i && j ? -1 : 1; };
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < columns; ++x) {
      int64_t f = 0;
      for (int v = 0; v < rows; ++v) {
        for (int u = 0; u < columns; ++u) f += sign(rows, y, v) * sign(columns, x, u) * c[v][u];
      }
      const int per = scaling.qp / 6;
      f *= scaling.level_scale(4, 0, 0);
      // Take a scale of 256 at QP 28, where per is 4. A lone luma level of 8 gives (2048 + 2) >> 2
      // = 512 in each of 16 blocks, a residual of 8. A lone level of 8 among four gives (2048 <<
      // 4) >> 5 = 1024, a residual of 16.
      f = count == 4 ? (f << per) >> 5 : per >= 6 ? f << (per - 6) : (f + (1 << (5 - per))) >> (6 - per);
      dc[y * columns + x] =
          sizeof(Pixel) == 1 && count == 16 ? std::clamp<int64_t>(f, INT16_MIN, INT16_MAX) : f;
    }
  }
}

// --- What was coded, judged by that decoder

struct Situation {
  int depth, qp;
  Lists lists;
  bool field, cabac;
  int16_t max_dc_level = kMaxLevel;
  int max() const { return (1 << depth) - 1; }
};

std::ostream& operator<<(std::ostream& out, const Situation& s) {
  return out << s.depth << " bits, QP " << s.qp << ", lists " << static_cast<int>(s.lists)
             << (s.field ? ", field" : ", frame") << (s.cabac ? ", CABAC" : ", CAVLC");
}

// The blocks of a coded component: `width` x `height` samples in blocks of n x n.
template <typename Pixel>
struct Component {
  int width, height, n;
  const Pixel* recon;
  const Pixel* pred;
  const int16_t* groups;
  const int* dc = nullptr;  // where it is coded apart
};

// `coded` tells which blocks have levels, by raster index.
template <typename Pixel, typename Coded>
void expect_decodes(const Situation& setup, const Component<Pixel>& c, const Scaling& scaling, Coded coded) {
  const int columns = c.width / c.n, blocks = columns * c.height / c.n;
  for (int block = 0; block < blocks; ++block) {
    int16_t levels[64] = {};
    if (coded(block)) {
      for (int i = 0; i < c.n * c.n; ++i) {
        // For CAVLC the 64 levels of an 8x8 block are dealt out to four groups of 16: level 5 is
        // the second of group 1, at 16 + 1 = 17. For CABAC they stay in one run.
        const bool split = c.n == 8 && !setup.cabac;
        levels[i] = c.groups[c.n * c.n * block + (split ? i % 4 * 16 + i / 4 : i)];
      }
    }
    Square<Pixel> r;
    decode_block<Pixel>(r, c.n, levels, scaling, setup.field, c.dc ? c.dc + block : nullptr);
    for (int y = 0; y < c.n; ++y) {
      for (int x = 0; x < c.n; ++x) {
        const int at = (block / columns * c.n + y) * c.width + block % columns * c.n + x;
        ASSERT_EQ(c.recon[at], std::clamp(c.pred[at] + r[y][x], 0, setup.max()))
            << setup << ", block " << block << ", x " << x << ", y " << y;
      }
    }
  }
}

// Runs every coder on a pair of blocks. `Judge` looks at what each of them has written.
template <typename Pixel>
class Coder {
 public:
  explicit Coder(const Situation& situation)
      : situation_(situation),
        matrix_(scaling_matrix(situation.lists)),
        tables_(std::make_unique<QuantTables>(matrix_, situation.depth, situation.depth, 0)) {
    for (QuantParams* quant : {&luma4x4_, &luma8x8_, &chroma_[0], &chroma_[1]}) {
      quant->cabac = situation.cabac;
      quant->field_scan = situation.field;
      quant->chroma_set = 1;
      quant->max_dc_level = situation.max_dc_level;
    }
    tables_->select_luma4x4(luma4x4_, situation.qp, QuantSlice::i);
    tables_->select_luma8x8(luma8x8_, situation.qp, QuantSlice::i);
    for (int c = 0; c < 2; ++c) tables_->select_chroma(chroma_[c], c, qpc(c), QuantSlice::p, false);
  }

  template <typename Judge>
  void code_luma(CpuLevel level, const Block<Pixel>& src, const Block<Pixel>& pred, Judge judge) {
    // The judge is called five times in a fixed order: I_16x16, inter 4x4, inter 8x8, single 4x4
    // blocks, single 8x8 blocks. Examples relies on the first three places.
    const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(level);
    BlockCodeJob<Pixel>& job = *luma_;
    job.src = src.data();
    job.pred = pred.data();
    kernels.code_i16x16(job, luma4x4_);
    // The judge needs the list that the kernel quantises with. In the order of the standard, 4x4
    // lists 0 and 3 are for intra and inter luma, and 8x8 lists 0 and 1 likewise.
    judge(job, 4, true, scaling(matrix_.list4x4[0], situation_.qp));
    kernels.code_inter_t4(job, luma4x4_);
    judge(job, 4, false, scaling(matrix_.list4x4[3], situation_.qp));
    kernels.code_inter_t8(job, luma8x8_);
    judge(job, 8, false, scaling(matrix_.list8x8[1], situation_.qp));
    for (int n : {4, 8}) {
      // The kernels for single blocks add the bits of their own block to these masks, so bits of
      // the previous kernel would remain if they were not cleared.
      job.cbp = job.nz_mask = 0;
      for (int y = 0; y < 16 / n; ++y) {
        for (int x = 0; x < 16 / n; ++x) {
          Pixel packed[64];
          for (int i = 0; i < n * n; ++i) packed[i] = pred[16 * (n * y + i / n) + n * x + i % n];
          (n == 4 ? kernels.code_4x4 : kernels.code_8x8)(job, x, y, packed, n == 4 ? luma4x4_ : luma8x8_);
        }
      }
      judge(job, n, false,
            n == 4 ? scaling(matrix_.list4x4[0], situation_.qp) : scaling(matrix_.list8x8[0], situation_.qp));
    }
  }

  template <typename Judge>
  void code_chroma(CpuLevel level, const Block<Pixel>& src, const Block<Pixel>& pred, Judge judge) {
    ChromaCodeJob<Pixel>& job = *chroma_job_;
    // The second plane swaps source and prediction, so its residual is that of the first with the
    // opposite sign, and one pair of blocks covers both signs.
    job.plane[0].src = job.plane[1].pred = src.data();
    job.plane[1].src = job.plane[0].pred = pred.data();
    for (int format = 1; format <= 3; ++format) {
      residual_kernels<Pixel>(level).code_chroma[format - 1](job, chroma_);
      judge(job, format, scaling(matrix_.list4x4[4], qpc(0)), scaling(matrix_.list4x4[5], qpc(1)));
    }
  }

 private:
  int qpc(int component) const {
    // Cr is up to three steps finer than Cb, so quantisers that are mixed up can show. The lower
    // bound keeps the QP with its depth offset from being negative: at QP 0, Cr gets 0 with 8
    // bits, but -3 with 10 bits, which the offset of 12 turns into 9.
    return std::max(situation_.qp - 3 * component, -6 * (situation_.depth - 8));
  }
  Scaling scaling(const auto& weights, int qp) const {
    return {weights.data(), qp + 6 * (situation_.depth - 8)};
  }

  Situation situation_;
  // Has to be declared before tables_: members are initialised in this order, and the tables are
  // built from the matrix. The Scaling objects point into it as well, so they must not outlive the
  // Coder.
  ScalingMatrix matrix_;
  std::unique_ptr<QuantTables> tables_;
  QuantParams luma4x4_, luma8x8_, chroma_[2];
  std::unique_ptr<BlockCodeJob<Pixel>> luma_ = std::make_unique<BlockCodeJob<Pixel>>();
  std::unique_ptr<ChromaCodeJob<Pixel>> chroma_job_ = std::make_unique<ChromaCodeJob<Pixel>>();
};

template <typename Pixel>
void expect_luma_decodes(const Situation& situation, const BlockCodeJob<Pixel>& job, int n, bool dc_apart,
                         const Scaling& scaling) {
  int dc[16];
  if (dc_apart) decode_dc<Pixel>(dc, 16, job.dc_levels, scaling, situation.field);
  const Component<Pixel> luma = {16, 16, n, job.recon, job.pred, job.ac_levels, dc_apart ? dc : nullptr};
  // nz_mask has the first 4x4 block in bit 15, cbp the first 8x8 block in bit 0. A mask of 0xcc00
  // thus means blocks 0, 1, 4 and 5, the upper left quadrant.
  expect_decodes(situation, luma, scaling,
                 [&](int block) { return n == 4 ? job.nz_mask >> (15 - block) & 1 : job.cbp >> block & 1; });
}

template <typename Pixel>
void expect_chroma_decodes(const Situation& situation, const ChromaCodeJob<Pixel>& job, int format,
                           const Scaling& cb, const Scaling& cr) {
  const int width = format == 3 ? 16 : 8, height = format == 1 ? 8 : 16, blocks = width * height / 16;
  for (int c = 0; c < 2; ++c) {
    const auto& plane = job.plane[c];
    const Scaling& scaling = c ? cr : cb;
    int dc[16];
    // In 4:2:2 the DC values are scaled at a QP that is 3 higher than that of the AC levels.
    // Format 3 has 16 DC values and is decoded like I_16x16.
    decode_dc<Pixel>(dc, blocks, plane.dc_levels, {scaling.weights, scaling.qp + (format == 2 ? 3 : 0)},
                     situation.field);
    const Component<Pixel> chroma = {width, height, 4, plane.recon, plane.pred, plane.ac_levels, dc};
    expect_decodes(situation, chroma, scaling,
                   [&](int block) { return plane.ac_mask >> (blocks - 1 - block) & 1; });
  }
}

template <typename Pixel>
void check_decodes(const Situation& situation, std::mt19937& random) {
  Coder<Pixel> coder(situation);
  Block<Pixel> src, pred;
  for (int round = 0; round < 8; ++round) {
    fill_blocks(src, pred, situation.max(), round, random);
    coder.code_luma(CpuLevel::plain, src, pred,
                    [&](const auto&... coded) { expect_luma_decodes(situation, coded...); });
    coder.code_chroma(CpuLevel::plain, src, pred,
                      [&](const auto&... coded) { expect_chroma_decodes(situation, coded...); });
  }
}

// Appends values to a list of everything that a job defines.
void append(std::vector<int>& all, const auto* values, int count) {
  all.insert(all.end(), values, values + count);
}

template <typename Pixel>
std::vector<int> results(Coder<Pixel>& coder, CpuLevel level, const Block<Pixel>& src,
                         const Block<Pixel>& pred) {
  std::vector<int> all;
  coder.code_luma(level, src, pred, [&](const auto& job, int n, bool dc_apart, const auto&) {
    append(all, job.recon, 256);
    if (dc_apart) append(all, job.dc_levels, 16);
    all.insert(all.end(), {job.dc_nonzero, job.cbp, job.nz_mask});
    for (int block = 0; block < 16; ++block) {
      // Levels of blocks without a bit are left out, so what a kernel leaves in their places makes
      // no difference. The 8x8 block k owns groups 4k to 4k + 3, hence block / 4.
      const bool coded = n == 4 ? job.nz_mask >> (15 - block) & 1 : job.cbp >> block / 4 & 1;
      if (coded) append(all, job.ac_levels + 16 * block + dc_apart, 16 - dc_apart);
    }
  });
  coder.code_chroma(level, src, pred, [&](const ChromaCodeJob<Pixel>& job, int format, const auto&...) {
    const int blocks = format == 1 ? 4 : format == 2 ? 8 : 16;
    all.push_back(job.chroma_cbp);
    for (const auto& plane : job.plane) {
      append(all, plane.recon, 16 * blocks);
      append(all, plane.dc_levels, blocks);
      all.insert(all.end(), {plane.dc_nonzero, plane.ac_mask});
      for (int block = 0; block < blocks; ++block) {
        if (plane.ac_mask >> (blocks - 1 - block) & 1) append(all, plane.ac_levels + 16 * block + 1, 15);
      }
    }
  });
  return all;
}

template <typename Pixel>
void check_levels(const Situation& situation, std::mt19937& random) {
  Coder<Pixel> coder(situation);
  Block<Pixel> src, pred;
  for (int round = 0; round < 8; ++round) {
    fill_blocks(src, pred, situation.max(), round, random);
    const std::vector<int> expected = results(coder, CpuLevel::plain, src, pred);
    for (int level = 1; level < kCpuLevelCount; ++level) {
      ASSERT_EQ(results(coder, static_cast<CpuLevel>(level), src, pred), expected)
          << situation << ", level " << level;
    }
  }
}

void for_all_situations(void (*check8)(const Situation&, std::mt19937&),
                        void (*check16)(const Situation&, std::mt19937&)) {
  std::mt19937 random(1);
  for (int depth : {8, 9, 10}) {
    for (int qp = 0; qp < 52; ++qp) {
      for (Lists lists : {Lists::kFlat, Lists::kSloped, Lists::kUneven}) {
        (depth == 8 ? check8 : check16)({depth, qp, lists, random() % 2 == 0, random() % 2 == 0}, random);
        // A failed assertion ends only the function it stands in, so the check returns here as if
        // it had passed. Without this test the loops would go on after the first failure.
        if (testing::Test::HasFatalFailure()) return;
      }
    }
  }
}

TEST(ResidualCode, ReconstructsWhatADecoderShows) {
  for_all_situations(check_decodes<uint8_t>, check_decodes<uint16_t>);
}

TEST(ResidualCode, IsTheSameOnEveryLevel) {
  for_all_situations(check_levels<uint8_t>, check_levels<uint16_t>);
}

// Bands of blocks are not quantised where all coefficients are small. So single blocks, which always are,
// have the same levels.
template <typename Pixel>
void check_bands(int depth, std::mt19937& random) {
  const QuantTables tables(scaling_matrix(Lists::kSloped), depth, depth, 0);
  const ResidualKernels<Pixel>& kernels = residual_kernels<Pixel>(CpuLevel::plain);
  const auto bands = std::make_unique<BlockCodeJob<Pixel>>(),
             blocks = std::make_unique<BlockCodeJob<Pixel>>();
  Block<Pixel> src, pred;
  for (int round = 0; round < 2000; ++round) {
    // The noise grows with the quantiser step, so small levels can occur at any QP. With 8 bits,
    // QP 28 gives a size of 17 and offsets from -8 to 8; from QP 48 on the size is 257, and 128 +
    // 128 is clamped to 255.
    const int qp = static_cast<int>(random() % 52), size = 1 + (1 << qp / 6 << (depth - 8));
    for (int i = 0; i < 256; ++i) {
      // A flat prediction looks the same for all blocks and sizes, so its start can be passed for
      // each single block below.
      pred[i] = static_cast<Pixel>(1 << (depth - 1));
      src[i] = static_cast<Pixel>(std::clamp<int>(pred[i] + random() % size - size / 2, 0, (1 << depth) - 1));
    }
    bands->src = blocks->src = src.data();
    bands->pred = pred.data();
    for (const int n : {4, 8}) {
      QuantParams quant;
      quant.cabac = true;
      (n == 4 ? tables.select_luma4x4(quant, qp, QuantSlice::i)
              : tables.select_luma8x8(quant, qp, QuantSlice::i));
      // Single blocks are quantised as intra and bands as inter. With both sets equal, the two
      // ways have to agree.
      quant.set[0] = quant.set[1];
      (n == 4 ? kernels.code_inter_t4 : kernels.code_inter_t8)(*bands, quant);
      blocks->cbp = blocks->nz_mask = 0;
      for (int i = 0; i < 256 / (n * n); ++i)
        (n == 4 ? kernels.code_4x4 : kernels.code_8x8)(*blocks, i % (16 / n), i / (16 / n), pred.data(),
                                                       quant);
      ASSERT_EQ(bands->nz_mask, blocks->nz_mask) << depth << " bits, QP " << qp;
      ASSERT_TRUE(std::ranges::equal(bands->recon, blocks->recon)) << depth << " bits, QP " << qp;
    }
  }
}

TEST(ResidualCode, LosesNoSmallLevels) {
  std::mt19937 random(3);
  check_bands<uint8_t>(8, random);
  check_bands<uint16_t>(10, random);
}

// The error of a coefficient lies between -o and 1 - o steps, where o is the rounding offset: a sixth for
// inter blocks, a third for intra blocks. That is a mean square of 0.19 or 0.11 steps; a twelfth comes from
// rounding to whole samples.
template <typename Pixel>
void check_distortion(const Situation& situation, std::mt19937& random) {
  Coder<Pixel> coder(situation);
  Block<Pixel> src, pred;
  for (int i = 0; i < 256; ++i) {
    src[i] = situation.max() / 4 + random() % (situation.max() / 2);
    pred[i] = situation.max() / 2;
  }
  const auto expect_close = [&](const Pixel* recon, const Pixel* source, int count, double qp,
                                const char* what) {
    double error = 0;
    for (int i = 0; i < count; ++i) error += (recon[i] - source[i]) * (recon[i] - source[i]);
    // The parameter qp is a double, so the division keeps its fraction and the step doubles
    // smoothly with every 6. At QP 24 with 8 bits it is 10, which allows a mean square error of
    // 25.1: 0.25 leaves room above 0.19, and 0.1 covers the twelfth.
    const double step = 0.625 * std::exp2(qp / 6 + situation.depth - 8);
    EXPECT_LT(error / count, 0.25 * step * step + 0.1) << situation << ", " << what;
  };
  coder.code_luma(CpuLevel::plain, src, pred, [&](const auto& job, int n, bool dc_apart, const auto&) {
    expect_close(job.recon, job.src, 256, situation.qp, n == 8 ? "8x8" : dc_apart ? "16x16" : "4x4");
  });
}

TEST(ResidualCode, LosesNoMoreThanTheQuantiserMust) {
  std::mt19937 random(2);
  for (int qp = 0; qp <= 36; qp += 5) {
    check_distortion<uint8_t>({8, qp, Lists::kFlat, false, qp % 2 == 0}, random);
    check_distortion<uint16_t>({10, qp, Lists::kFlat, false, qp % 2 == 0}, random);
  }
}

// Numbers worked out by hand. A flat residual of v has a DC of 16 v in a 4x4 block and of 64 v in an 8x8
// block, and at QP 28 a level stands for 64 or 128 of that; the DC transform of I_16x16 adds a factor of 4.
TEST(ResidualCode, Examples) {
  struct Coded {
    int first_level, cbp, nz_mask;
    bool operator==(const Coded&) const = default;
  };
  struct Case {
    const char* name;
    bool cabac;
    int (*residual)(int x, int y);
    Coded expected[3];  // I_16x16 (its first DC level), inter 4x4, inter 8x8
  };
  // For -12 in one quadrant, four DCs of -192 add up to -768: that is -3 levels of 256 in I_16x16,
  // -192 / 64 = -3 in inter 4x4 and -768 / 128 = -6 in inter 8x8. For -1, the inter blocks have a
  // quarter and half a level, which an offset of a sixth does not lift to 1, while I_16x16 has a
  // whole one.
  const Case kCases[] = {
      {"nothing", true, [](int, int) { return 0; }, {}},
      {"flat", true, [](int, int) { return 8; }, {{8, 0, 0}, {2, 15, 0xffff}, {4, 15, 0xa0a0}}},
      {"below the dead zone", true, [](int, int) { return -1; }, {{-1, 0, 0}, {}, {}}},
      {"one quadrant",
       false,
       [](int x, int y) { return x < 8 && y < 8 ? -12 : 0; },
       {{-3, 0, 0}, {-3, 1, 0xcc00}, {-6, 1, 0x8000}}},
  };
  for (const Case& test : kCases) {
    Block<uint8_t> src, pred;
    pred.fill(100);
    for (int i = 0; i < 256; ++i) src[i] = static_cast<uint8_t>(100 + test.residual(i % 16, i / 16));
    std::vector<Coded> found;
    Coder<uint8_t>({8, 28, Lists::kFlat, false, test.cabac})
        .code_luma(CpuLevel::plain, src, pred, [&](const auto& job, int, bool dc_apart, const Scaling&) {
          const int level = dc_apart ? job.dc_levels[0] : job.cbp != 0 ? job.ac_levels[0] : 0;
          found.push_back({level, job.cbp, job.nz_mask});
          EXPECT_EQ(job.dc_nonzero, dc_apart && level != 0) << test.name;
        });
    for (int coder = 0; coder < 3; ++coder)
      EXPECT_EQ(found[coder], test.expected[coder]) << test.name << ", " << coder;
  }
}

// Halves that differ in brightness only have levels of horizontal frequency 0.
TEST(ResidualCode, ChromaExample) {
  static Block<uint8_t> src, pred;
  Coder<uint8_t> coder({8, 28, Lists::kFlat, false, true});
  pred.fill(100);
  // Planes are packed by their own width: the first 64 samples are the whole plane in format 1,
  // but the upper half of the 8x16 plane in format 2.
  for (int i = 0; i < 256; ++i) src[i] = i < 64 ? 116 : 100;
  coder.code_chroma(CpuLevel::plain, src, pred, [&](const auto& job, int format, const auto&...) {
    if (format == 3) return;
    const int16_t* levels = job.plane[0].dc_levels;
    // In format 2 the DC values use QP 31, where the scale is 11 * 16 = 176. A residual of 16 in
    // the upper half would take two levels of 5.8, which become 5. They decode to (1760 + 1) >> 1
    // = 880, or 14 a sample, above, and to 0 below.
    const std::vector<int> expected =
        format == 1 ? std::vector{8, 0, 0, 0} : std::vector{5, 5, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(std::vector<int>(levels, levels + 4 * format), expected);
    EXPECT_EQ(job.chroma_cbp, 16);
  });
}

// With a DC weight of 6, the quantiser's product for such a macroblock takes 33 bits.
TEST(ResidualCode, QuantisesTheLargestDc) {
  // Static storage starts as zeros, so pred stays 0 and the residual is 1000 everywhere.
  static Block<uint16_t> src, pred;
  src.fill(1000);
  Coder<uint16_t> coder({10, 24, Lists::kSloped, false, true});
  coder.code_luma(CpuLevel::plain, src, pred, [](const auto& job, int n, bool, const Scaling&) {
    EXPECT_NEAR(job.recon[0], 1000, 4) << n;
  });
}

// Profiles below High have no CAVLC code for levels above 2063.
TEST(ResidualCode, KeepsDcLevelsCodable) {
  // At QP 0 a level stands for 10 in the sum of the DCs, so a residual of 255 would take 256 * 255
  // / 10 = 6528. The limit has to hold for chroma and for negative levels too.
  Coder<uint8_t> coder({8, 0, Lists::kFlat, false, false, kMaxDcLevelPrefix15});
  Block<uint8_t> src, pred;
  src.fill(255);
  pred.fill(0);
  coder.code_luma(CpuLevel::plain, src, pred, [&](const auto& job, int, bool dc_apart, const Scaling&) {
    if (dc_apart) {
      EXPECT_EQ(job.dc_levels[0], 2063);
    }
  });
  coder.code_chroma(CpuLevel::plain, src, pred, [&](const auto& job, const auto&...) {
    EXPECT_EQ(job.plane[0].dc_levels[0], 2063);
    EXPECT_EQ(job.plane[1].dc_levels[0], -2063);
  });
}

}  // namespace
}  // namespace h264out::residual_test

/*
 * Runs the kernel that picks and codes the sixteen 4x4 blocks of an intra macroblock in one call,
 * and compares it with a reference built from the kernels for single blocks. A random Macroblock
 * is the input of both, and each writes to its own Result. code_block does one block of the
 * reference: it predicts from what earlier blocks have reconstructed and from the modes they
 * chose, so it has to be called in raster order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "residual/intra_edge.h"
#include "residual_test.h"
#include "runtime/cpu.h"

// The kernel that decides and codes all 4x4 blocks of a macroblock does what those for single blocks do.
namespace h264out::residual_test {
namespace {

// What the decision depends on.
struct Macroblock {
  Block<uint8_t> source;
  // Of the 24 columns, 1 + 16 + 4 are needed: the last 4 lie above and to the right of the
  // macroblock.
  uint8_t picture[17][24];  // with the samples above, and to the left
  IntraAvailability around;
  int32_t bonus, limit;
  // Row 0 and column 0 are the modes of the neighbours, from -1, which stands for none, to 8.
  int8_t modes[5][5];
  QuantParams quant;

  const uint8_t* plane() const { return &picture[1][1]; }
};

struct Result {
  bool done = false;
  int8_t modes[5][5];
  uint8_t chosen[16] = {}, expected[16] = {};
  std::unique_ptr<BlockCodeJob<uint8_t>> job = std::make_unique<BlockCodeJob<uint8_t>>();

  explicit Result(const Macroblock& mb) {
    std::memcpy(modes, mb.modes, sizeof(modes));
    job->src = mb.source.data();
    job->cbp = job->nz_mask = 0;
    job->dc_nonzero = false;
  }
};

// Returns whether the block may cost what it does.
bool code_block(const Macroblock& mb, Result& result, int x, int y) {
  const auto& kernels = residual_kernels<uint8_t>(CpuLevel::plain);
  IntraEdge<uint8_t> edge;
  IntraTrials<uint8_t, 4> trials;
  const uint32_t available =
      load_block_edge<4>(mb.plane(), sizeof(mb.picture[0]), mb.around, result.job->recon, x, y, edge);
  kernels.try_4x4[0](trials, mb.source.data() + 4 * x + 64 * y, edge, available, 255);
  // The block's own mode belongs at [1 + y][1 + x], so these are its left and upper neighbours.
  // Modes 2 and 1 give 1; a -1 on either side gives DC.
  const int a = result.modes[1 + y][x], b = result.modes[y][1 + x];
  const int expected = a < 0 || b < 0 ? int{kDc} : std::min(a, b);
  int best = expected;
  int32_t lowest = INT32_MAX;
  // Only the expected mode gets the bonus. With a cost of 500 and a bonus of 40, another mode
  // needs 459 or less, as a tie keeps what was found first. If the expected mode is not available,
  // lowest stays at INT32_MAX and the first available mode takes its place.
  if ((trials.modes >> expected & 1) != 0) lowest = static_cast<int32_t>(trials.cost[expected]) - mb.bonus;
  for (const int mode : kIntraNxNOrder) {
    if ((trials.modes >> mode & 1) == 0 || static_cast<int32_t>(trials.cost[mode]) >= lowest) continue;
    lowest = static_cast<int32_t>(trials.cost[mode]);
    best = mode;
  }
  // Leaves before this block is stored. A macroblock that is given up keeps the blocks before it,
  // but expect_equal compares nothing beyond done then.
  if (lowest > mb.limit) return false;
  result.modes[1 + y][1 + x] = static_cast<int8_t>(best);
  result.chosen[x + 4 * y] = static_cast<uint8_t>(best);
  result.expected[x + 4 * y] = static_cast<uint8_t>(expected);
  kernels.code_4x4(*result.job, x, y, trials.pred[best], mb.quant);
  return true;
}

void expect_equal(const Result& found, const Result& expected) {
  ASSERT_EQ(found.done, expected.done);
  if (!expected.done) return;
  const BlockCodeJob<uint8_t>&a = *found.job, &b = *expected.job;
  EXPECT_TRUE(std::ranges::equal(found.chosen, expected.chosen));
  EXPECT_TRUE(std::ranges::equal(found.expected, expected.expected));
  EXPECT_TRUE(std::ranges::equal(a.recon, b.recon));
  // Has to hold before the levels are compared, as the mask chooses the blocks.
  ASSERT_EQ(a.nz_mask, b.nz_mask);
  EXPECT_EQ(a.cbp, b.cbp);
  EXPECT_FALSE(a.dc_nonzero);
  for (int block = 0; block < 16; ++block)
    if ((b.nz_mask >> (15 - block) & 1) != 0) {
      EXPECT_TRUE(
          std::equal(a.ac_levels + 16 * block, a.ac_levels + 16 * block + 16, b.ac_levels + 16 * block));
    }
}

TEST(IntraBlocks, AreCodedTogetherAsAlone) {
  std::mt19937 random(1);
  const QuantTables tables(scaling_matrix(Lists::kSloped), 8, 8, 0);
  for (int round = 0; round < 2000; ++round) {
    Macroblock mb;
    Block<uint8_t> other;
    fill_blocks(mb.source, other, 255, round, random);
    for (auto& row : mb.picture)
      for (uint8_t& sample : row) sample = other[random() % (round % 3 == 0 ? 8 : 256)];
    if (random() % 4 != 0) mb.around.parts |= kEdgeTop;
    if (random() % 4 != 0) mb.around.parts |= kEdgeCorner;
    if (random() % 4 != 0) mb.around.parts |= kEdgeLeft;
    mb.around.above_right = random() % 2 != 0;
    mb.bonus = static_cast<int32_t>(random() % 100);
    // The low limit, in about one round of eight, is there for macroblocks that are given up
    // midway.
    mb.limit = random() % 8 == 0 ? 1500 : 100000;
    for (auto& row : mb.modes)
      for (int8_t& mode : row) mode = static_cast<int8_t>(random() % 10) - 1;
    mb.quant.field_scan = random() % 2 != 0;
    tables.select_luma4x4(mb.quant, static_cast<int>(random() % 52), QuantSlice::i);

    Result expected(mb);
    expected.done = true;
    for (int block = 0; block < 16 && expected.done; ++block)
      expected.done = code_block(mb, expected, block % 4, block / 4);
    // The kernel is expected from SSE4.1 on. On a machine below that the loop does not run.
    for (int level = static_cast<int>(CpuLevel::sse41); level <= static_cast<int>(cpu_level(0)); ++level) {
      const auto code = residual_kernels<uint8_t>(static_cast<CpuLevel>(level)).code_i4x4;
      ASSERT_NE(code, nullptr) << "level " << level;
      Result found(mb);
      const IntraBlocks4x4 blocks = {.plane = mb.plane(),
                                     .step = sizeof(mb.picture[0]),
                                     .edges = mb.around.parts,
                                     .above_right = mb.around.above_right,
                                     .bonus = mb.bonus,
                                     .limit = mb.limit,
                                     .mode = found.modes,
                                     .chosen = found.chosen,
                                     .expected = found.expected};
      found.done = code(*found.job, blocks, mb.quant);
      SCOPED_TRACE(testing::Message() << "level " << level << ", round " << round);
      expect_equal(found, expected);
      if (HasFailure()) return;
    }
  }
}

}  // namespace
}  // namespace h264out::residual_test

#include <gtest/gtest.h>

#include <memory>

#include "residual_test.h"

namespace h264out::residual_test {
namespace {

TEST(QuantTables, RoundsBySliceAndQp) {
  // The offsets are in 1 / 32768 of a level.
  struct Case {
    int optimization, qp;
    QuantSlice slice;
    int set, entry, expected;
  };
  constexpr Case kCases[] = {
      {0, 0, QuantSlice::i, 0, 0, 10912},  // a third
      {0, 51, QuantSlice::p, 0, 5, 5456},  // a sixth
      {0, 30, QuantSlice::b, 1, 15, 5456}, {2, 51, QuantSlice::i, 0, 15, 10912},
      {2, 0, QuantSlice::p, 1, 0, 8638},   {2, 0, QuantSlice::p, 0, 0, 8192},   // at most a quarter
      {2, 0, QuantSlice::b, 1, 0, 8192},   {2, 48, QuantSlice::p, 1, 0, 4096},  // at most an eighth
      {2, 48, QuantSlice::p, 1, 15, 3375},                                      // high frequencies less
  };
  for (const Case& c : kCases) {
    const auto tables = std::make_unique<QuantTables>(scaling_matrix(Lists::kFlat), 8, 8, c.optimization);
    QuantParams quant;
    tables->select_luma4x4(quant, c.qp, c.slice);
    EXPECT_EQ(quant.set[c.set].round_off[c.entry], c.expected) << c.optimization << ' ' << c.qp;
  }
}

TEST(QuantTables, SelectsTheRowsOfAComponent) {
  ScalingMatrix matrix = scaling_matrix(Lists::kFlat);
  matrix.list4x4[1][1] = 32;  // intra Cb, first row, second column
  matrix.list4x4[5][0] = 1;   // inter Cr
  const auto tables = std::make_unique<QuantTables>(matrix, 8, 10, 0);
  QuantParams cb, cr;
  tables->select_chroma(cb, 0, -5, QuantSlice::p, false);
  EXPECT_EQ(cb.qp_per, 1u);
  EXPECT_EQ(cb.max_sample, 1023);
  EXPECT_EQ(cb.set[0].quant_mul[4], 7490 / 2);  // QP'c 7
  EXPECT_EQ(cb.set[0].dequant_mul[4], 14 * 32);
  EXPECT_EQ(cb.set[1].dequant_mul[4], 14 * 16);
  EXPECT_EQ(cb.set_dc[0].quant_mul[0], 8192);  // QP'c + 3
  EXPECT_EQ(cb.set[0].round_off, cb.set_dc[0].round_off);

  // A multiplier of 16 bits is not enough for this weight.
  tables->select_chroma(cr, 1, 0, QuantSlice::p, false);
  EXPECT_EQ(cr.set[1].quant_mul[0], 0xf000);
  EXPECT_EQ(cr.set[1].dequant_mul[0], 10);
  tables->select_chroma(cr, 1, 0, QuantSlice::p, true);
  EXPECT_EQ(cr.set[0].quant_mul[0], 13107 / 2);
}

}  // namespace
}  // namespace h264out::residual_test

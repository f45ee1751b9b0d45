#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>

#include "settings/scaling_lists.h"
#include "transrate/dc_levels.h"
#include "transrate/mb_feedback.h"
#include "transrate/requantise.h"

namespace h264out {
namespace {

// The first coefficient that a decoder has for a block is four times that of the forward transform. Divided
// by 4, the coefficients that follow from levels must give the same levels again.
TEST(DcLevels, ComeBackFromTheBlocksTheyMake) {
  constexpr int32_t kScale = 16 * 13 << 6;  // whole in every step
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    int16_t levels[16], found[16];
    int32_t blocks[16];
    for (int16_t& level : levels) level = static_cast<int16_t>(random() % 41 - 20);
    const bool field = round % 2 != 0;
    scale_luma_dc(blocks, levels, field, kScale, true);
    for (int32_t& block : blocks) block /= 4;
    find_luma_dc(found, blocks, field, kScale, kMaxLevel);
    ASSERT_EQ(std::memcmp(found, levels, sizeof(levels)), 0) << "luma";
    for (const int format : {1, 2}) {
      scale_chroma_dc(blocks, levels, format, kScale);
      for (int32_t& block : blocks) block /= 4;
      find_chroma_dc(found, blocks, format, kScale, kMaxLevel);
      ASSERT_EQ(std::memcmp(found, levels, 8 * static_cast<size_t>(format)), 0) << "format " << format;
    }
  }
}

TEST(DcLevels, StayWithinTheLimit) {
  int32_t blocks[16];
  int16_t levels[16];
  std::fill_n(blocks, 16, -4080);
  find_luma_dc(levels, blocks, false, 160, kMaxDcLevelPrefix15);
  EXPECT_EQ(levels[0], -kMaxDcLevelPrefix15);
  EXPECT_EQ(levels[1], 0);
}

class Requantise : public testing::Test {
 protected:
  Requantise() {
    SeqParams seq;
    PicParams pic;
    pic.scaling = flat_scaling_matrix();
    scales_->build(seq, pic);
  }

  // Moves an inter macroblock with a single level from QP 20, and returns its new QP.
  int qp_after(int16_t level, int new_qp, int allowance) {
    mb_ = {};
    mb_.qp = 20;
    mb_.cbp = 1;
    mb_.coded_bits[0] = 2;
    levels_ = {};
    levels_.luma[0] = level;
    requantise(mb_, levels_, *scales_, 1, new_qp, allowance);
    return mb_.qp;
  }

  const std::unique_ptr<ScaleTables> scales_ = std::make_unique<ScaleTables>();
  MbInfo mb_;
  MbLevels levels_;
};

TEST_F(Requantise, MovesLevelsToTheHighestQpThatLosesLittle) {
  // Six steps of QP double what a level stands for. Less than three quarters of one become none.
  EXPECT_EQ(qp_after(8, 26, 128), 26);
  EXPECT_EQ(levels_.luma[0], 4);
  EXPECT_EQ(qp_after(-1, 26, 1 << 12), 26);
  EXPECT_EQ(levels_.luma[0], 0);
  EXPECT_EQ(qp_after(-3, 32, 1 << 12), 32);
  EXPECT_EQ(levels_.luma[0], -1);
  // Where nothing may be lost, levels and QP stay.
  EXPECT_EQ(qp_after(7, 30, 0), 20);
  EXPECT_EQ(levels_.luma[0], 7);
  // A level stands for 16 * 13 * 8 at QP 20, and an allowance of 1 for 2048.
  EXPECT_EQ(qp_after(1, 26, 1), 26);
  EXPECT_EQ(levels_.luma[0], 0);
}

TEST(RecodeMbFeedback, FollowsTheBitsOfThePicture) {
  constexpr PictureTargets kTargets = {.budget_bits = 1000, .delta_base = 3, .delta_max = 9};
  RecodeMbFeedback feedback(kTargets, 4, 20);
  feedback.begin_slice();
  EXPECT_EQ(feedback.next(), 0);  // the first macroblock keeps its QP
  const struct {
    int64_t used;
    bool row_end;
    int offset;
  } kSteps[] = {
      {900, false, 3}, {900, false, 3},  {900, false, 3}, {900, false, 3},  // the first row
      {900, false, 5}, {900, true, 5},    // far too many bits, but a row ends
      {900, false, 7}, {1001, false, 9},  // the budget is spent
      {100, false, 7}, {100, false, 5},  {100, false, 3}, {100, false, 1}, {100, false, 0},
  };
  int64_t sum = 0;
  for (const auto& step : kSteps) {
    feedback.count(step.used, step.row_end);
    EXPECT_EQ(feedback.next(), step.offset) << "after " << step.used;
    sum += step.offset;
  }
  EXPECT_EQ(feedback.delta_sum(), sum);
}

}  // namespace
}  // namespace h264out

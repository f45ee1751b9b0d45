/*
 * Tests the file of first-pass statistics and the plan that a second pass makes from it. The store
 * tests write records to memory, load them again and damage them in single places. The plan tests
 * build records by hand, or load randomly changed ones, and look at the resulting quantizer
 * scales, the total of bits and the buffer. They share one helper that fills in a plausible
 * record.
 */
#include "picture/stats_store.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "input/queue_fixture.h"
#include "picture/kept_in_memory.h"
#include "picture/two_pass_plan.h"

namespace h264out {
namespace {

// Header bits are a quarter of the residual bits and 400 more are added, so 1000 stand for 1650 in
// total. Fields not set here keep their defaults, and tests fill in the macroblock counts and
// ticks where they matter.
StatsRecord record(int32_t type, uint32_t bits) {
  StatsRecord result;
  result.type = type;
  result.flags = kPicFrame | (type == kPictureI ? kPicIdr | kPicBufferingPeriod : 0);
  result.qp = 28;
  result.duration = 2;
  result.residual_bits = bits;
  result.header_bits = bits / 4;
  result.other_bits = 400;
  return result;
}

TEST(StatsStore, ReadsWhatItHasWritten) {
  KeptInMemory first;
  for (int32_t i = 0; i < 3; ++i) first.add(record(i, 1000));
  // A header of 8 bytes and 72 for each record, 224 in all. The offsets in the damage test below
  // rest on the same layout.
  ASSERT_EQ(first.bytes.size(), 8 + 3 * 72);
  const std::vector<uint8_t> header(first.bytes.begin(), first.bytes.begin() + 8);
  EXPECT_EQ(header, (std::vector<uint8_t>{'A', 'V', 'C', 'S', 7, 0, 72, 0}));
  KeptInMemory second;
  ASSERT_TRUE(second.load(first.bytes));
  ASSERT_EQ(second.records().size(), 3);
  EXPECT_EQ(second.records()[2].type, 2);
  EXPECT_EQ(second.records()[2].residual_bits, 1000);
}

TEST(StatsStore, RefusesDamagedStatistics) {
  KeptInMemory good;
  for (int i = 0; i < 3; ++i) good.add(record(kPictureP, 1000));
  // Each damage is done to a fresh copy of good statistics, so it must be refused on its own. 8
  // bytes are a header without records, 79 are one short of the first record, and an added byte
  // leaves a part of a record at the end. The others change a value: 0x80 in the highest byte of
  // the second record's type makes it negative, and 52 is one above the highest QP.
  const std::function<void(std::vector<uint8_t>&)> damages[] = {
      [](auto& b) { b.clear(); },
      [](auto& b) { b.resize(8); },
      [](auto& b) { b.resize(79); },
      [](auto& b) { b.push_back(0); },
      [](auto& b) { b[0] = 'B'; },
      [](auto& b) { b[4] = 6; },
      [](auto& b) { b[6] = 71; },
      [](auto& b) { b[8] = 4; },                // type
      [](auto& b) { b[8 + 72 + 3] = 0x80; },    // type below 0
      [](auto& b) { b[8 + 16] = 52; },          // QP
      [](auto& b) { b[8 + 2 * 72 + 28] = 0; },  // duration
      [](auto& b) { b[8 + 43] = 0xFF; },        // bits
  };
  for (const auto& damage : damages) {
    std::vector<uint8_t> bytes = good.bytes;
    damage(bytes);
    KeptInMemory store;
    EXPECT_FALSE(store.load(bytes)) << &damage - damages;
    // A failed load must not leave behind the records that it read before the damage.
    EXPECT_TRUE(store.records().empty());
  }
}

// A plan must be possible with any statistics that pass the checks.
TEST(TwoPassPlan, TakesAnyPlausibleStatistics) {
  std::minstd_rand random(3);
  KeptInMemory good;
  for (int i = 0; i < 40; ++i) good.add(record(i == 0 ? 0 : 1 + i % 3, 1000));
  InternalSettings settings;
  int planned = 0;
  for (int run = 0; run < 3000; ++run) {
    std::vector<uint8_t> bytes = good.bytes;
    // The 8 header bytes are spared, as a change there would be refused before the records are
    // looked at.
    for (int i = 0; i < 6; ++i)
      bytes[8 + random() % (bytes.size() - 8)] = static_cast<uint8_t>(random() >> 8);
    KeptInMemory store;
    // Many changes are refused, which is no failure here. The count at the end makes sure that
    // enough runs got as far as a plan.
    if (!store.load(bytes)) continue;
    settings.RCMode = run % 2 == 0 ? kVariableRate : kConstantRate;
    const TwoPassPlan plan(coding_params(settings), store.records(), std::pmr::get_default_resource());
    for (int32_t i = 0; i < plan.size(); ++i) {
      ASSERT_TRUE(std::isfinite(plan[i].planned_before)) << run;
      // A scale below that of QP 0 could not be coded.
      ASSERT_GE(plan[i].qscale, qscale_from_qp(plan[i].type(), 0)) << run;
    }
    ++planned;
  }
  EXPECT_GT(planned, 100);
}

// Two scenes whose pictures have taken the same bits. In the first one most of them is copied later.
TEST(TwoPassPlan, IsFinerWhereOthersCopy) {
  InternalSettings settings;
  // Without a buffer model, the difference in scale comes from the content and not from buffer
  // limits.
  settings.UseNalHRD = settings.UseVclHRD = 0;
  settings.AvgBitrate = 500'000;
  const auto params = coding_params(settings, 352, 288);
  const auto mbs = static_cast<uint32_t>(params->mb_map.area);
  std::vector<StatsRecord> records;
  for (int i = 0; i < 600; ++i) {
    records.push_back(record(i % 30 == 0 ? kPictureI : kPictureP, 20'000));
    // With 396 macroblocks, 316 are empty and 80 coded in the first 300 pictures; later all are
    // coded.
    records.back().empty_mbs = i < 300 ? mbs * 4 / 5 : 0;
    records.back().coded_mbs = mbs - records.back().empty_mbs;
    records.back().ticks_since_bp = i == 0 ? 0 : 2 * ((i - 1) % 30 + 1);
  }
  const TwoPassPlan plan(params, records, std::pmr::get_default_resource());
  // Both are P pictures, each well inside its scene. A smaller scale is finer, here by more than a
  // tenth.
  EXPECT_LT(plan[50].qscale, 0.9 * plan[435].qscale);
}

// All pictures of a still scene get about the same quality, however long it is.
TEST(TwoPassPlan, DoesNotGiveUpStillScenes) {
  InternalSettings settings;
  settings.UseNalHRD = settings.UseVclHRD = 0;
  const auto params = coding_params(settings, 352, 288);
  const auto mbs = static_cast<uint32_t>(params->mb_map.area);
  std::vector<StatsRecord> records;
  for (int i = 0; i < 1000; ++i) {
    const bool cut = i % 700 == 0;
    records.push_back(record(cut ? kPictureI : kPictureP, cut || i > 700 ? 30'000 : 100));
    (cut ? records.back().intra_mbs : records.back().empty_mbs) = cut ? mbs : mbs * 4 / 5;
  }
  const TwoPassPlan plan(params, records, std::pmr::get_default_resource());
  // One picture is early in the still scene and the other just before the cut, so their scales
  // must not drift apart with the distance to it.
  EXPECT_NEAR(plan[100].qscale / plan[690].qscale, 1, 0.2);
}

TEST(TwoPassPlan, SpendsTheRateAndKeepsTheBuffer) {
  std::vector<StatsRecord> records;
  uint32_t ticks = 0;
  for (int i = 0; i < 1500; ++i) {
    const int32_t type = i % 30 == 0 ? kPictureI : i % 3 == 0 ? kPictureP : kPictureB;
    // Scenes of 300 pictures alternate between cheap ones and ones ten times as costly, so the
    // plan has to move bits between them.
    const uint32_t scene = i / 300 % 2 == 0 ? 4000 : 40'000;
    records.push_back(record(type, scene * (type == kPictureI ? 6 : type == kPictureP ? 2 : 1)));
    records.back().ticks_since_bp = ticks;
    ticks = (type == kPictureI ? 0 : ticks) + 2;
  }
  for (RateMode mode : {kVariableRate, kConstantRate}) {
    InternalSettings settings;
    settings.RCMode = mode;
    settings.AvgBitrate = 600'000;
    // The peak rate equals the average in constant rate mode and is 1.5 times the average in the
    // other.
    settings.HssRate = settings.CpbSize = mode == kConstantRate ? 600'000 : 900'000;
    const auto params = coding_params(settings, 352, 288);
    const TwoPassPlan plan(params, records, std::pmr::get_default_resource());
    const TwoPassPlan::PlanRecord& last = plan[plan.size() - 1];
    // The bits before the last picture and its own are the whole plan. 60 seconds at 600,000 are
    // 36,000,000 bits, and 2% of that, 720,000, is allowed either way.
    EXPECT_NEAR(last.planned_before + last.predicted_bits, 60.0 * 600'000, 0.02 * 60 * 600'000) << mode;
    HrdState buffer(*params);
    int64_t deficit = 0;
    for (int32_t i = 0; i < plan.size(); ++i) {
      buffer.add_picture(plan[i].removal(), static_cast<int64_t>(plan[i].predicted_bits), 0);
      // Summed over all pictures, so that a shortage at one of them is not hidden by a later
      // recovery.
      deficit += buffer.deficit_bits();
    }
    EXPECT_EQ(deficit, 0) << mode;
  }
}

}  // namespace
}  // namespace h264out

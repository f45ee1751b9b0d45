#include "csc/plan.h"

#include <gtest/gtest.h>

#include "csc/pairs.h"
#include "csc/stages.h"

namespace h264out {
namespace {

using F = CscFormat;

CscFrameDesc frame(CscFormat format, uint32_t width = 96, uint32_t height = 64, bool full_range = false) {
  CscFrameDesc desc;
  desc.format = format;
  desc.width = width;
  desc.height = height;
  desc.flags = CSC_FRAME_PROGRESSIVE;
  if (full_range) desc.flags |= CSC_FRAME_FULL_RANGE;
  return desc;
}

Plan plan_of(const CscFrameDesc& destination, const CscFrameDesc& source, const CscOptions& options = {}) {
  Plan plan;
  EXPECT_EQ(plan_stages(plan, destination, source, options), CscResult::kOk);
  return plan;
}

// Every layout reaches every other, over direct pairs alone.
TEST(Plan, FindsARouteBetweenAllLayouts) {
  for (uint32_t from = 0; from < kCscFormatCount; from++) {
    for (uint32_t to = 0; to < kCscFormatCount; to++) {
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const Plan plan = plan_of(frame(F{to}), frame(F{from}));
      F format{from};
      for (const PlannedStage& stage : plan) {
        EXPECT_EQ(stage.before.format, format);
        if (stage.kind == StageKind::kConvert) {
          EXPECT_TRUE(is_direct_pair(stage.before.format, stage.after.format));
        }
        format = stage.after.format;
      }
      if (!is_same_memory(F{from}, F{to})) EXPECT_EQ(format, F{to});
      if (is_direct_pair(F{from}, F{to})) EXPECT_LE(plan.size(), 1u);
    }
  }
}

}  // namespace
}  // namespace h264out

/*
 * Checks which stages are planned to turn one picture into another, without running them. Frames
 * here are mere descriptions of format, size, range and colour, which plan_of hands to the
 * planner. One test follows the format through the plan for each pair of layouts. The other writes
 * plans as text and compares them with the exact sequence expected for a change of range, chroma,
 * size, depth, matrix or options.
 */
#include "csc/plan.h"

#include <gtest/gtest.h>

#include "csc/pairs.h"

namespace h264out {
namespace {

using F = CscFormat;

// Progressive frames of equal size and limited range are the default, so a case only names what
// differs and gets no stages for the rest.
CscFrame frame(CscFormat format, uint32_t width = 96, uint32_t height = 64, bool full_range = false) {
  CscFrame desc;
  desc.format = format;
  desc.width = width;
  desc.height = height;
  desc.flags = kCscFrameProgressive;
  if (full_range) desc.flags |= kCscFrameFullRange;
  return desc;
}

// Takes the destination first, as plan_stages does, while the cases below list the source first. A
// failure is only recorded, since gtest's ASSERT macros cannot be used in a function that returns
// a value.
Plan plan_of(const CscFrame& destination, const CscFrame& source, const CscOptions& options = {}) {
  Plan plan;
  EXPECT_EQ(plan_stages(plan, destination, source, options), CscResult::kOk);
  return plan;
}

// There is a way from every layout to every other one, and it only uses direct pairs.
TEST(Plan, FindsARouteBetweenAllLayouts) {
  for (uint32_t from = 0; from < kCscFormatCount; from++) {
    for (uint32_t to = 0; to < kCscFormatCount; to++) {
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const Plan plan = plan_of(frame(F{to}), frame(F{from}));
      // What the stages so far have made. Each stage must take up exactly this format, or the
      // chain is broken.
      F format{from};
      for (const PlannedStage& stage : plan) {
        EXPECT_EQ(stage.before.format, format);
        if (stage.kind == StageKind::kConvert) {
          EXPECT_TRUE(is_direct_pair(stage.before.format, stage.after.format));
        }
        // Taken from every kind of stage, since others than conversions can change the format too,
        // as when chroma is resampled.
        format = stage.after.format;
      }
      // A plan may stop at another name for the same bytes, as no stage is needed between such
      // layouts.
      EXPECT_TRUE(format == F{to} || is_same_memory(F{from}, F{to}));
      // A detour is only allowed where no direct pair exists.
      EXPECT_TRUE(plan.size() <= 1 || !is_direct_pair(F{from}, F{to}));
    }
  }
}

// A plan as text: what is done, and to which plane.
std::string describe(const Plan& plan) {
  // Indexed by the value of StageKind, so the names must keep the order of that enum. Those from
  // chroma-v on have no space at their end because the number of the plane follows.
  constexpr const char* kNames[] = {"convert ", "standard ", "offset ", "sharpen ", "chroma-v",
                                    "chroma-h", "scale-v",   "scale-h", "range",    "swap"};
  std::string text;
  for (const PlannedStage& stage : plan) {
    text += kNames[static_cast<int>(stage.kind)];
    if (stage.kind >= StageKind::kChromaV) text += std::to_string(stage.plane) + " ";
  }
  return text;
}

// The order of stages is part of the result, since each rounds.
TEST(Plan, HasItsStagesInOrder) {
  struct Case {
    CscFrame from, to;
    const char* stages;
    CscOptions options{};
  };
  // Differs from the source in its matrix alone. Its plan brings chroma to full size before the
  // standard stage and halves it again afterwards.
  CscFrame other_standard = frame(F::kI420);
  other_standard.colour.matrix = 1;
  for (const Case& c : {
           // Equal frames need no stages. From YUY2 at 96x64 to I420 at 48x32, chroma starts as
           // 48x64: chroma-v makes it 48x32, scale-v 48x16 and scale-h 24x16. At 96x128 the width
           // stays, so scale-h is absent. Range stages follow the chroma stages on the way from
           // BGRA to I420, but precede them for X010 with its 10 bits.
           Case{frame(F::kI420), frame(F::kI420), ""},
           {frame(F::kNV12), frame(F::kI420), "convert "},
           {frame(F::kBGRA, 96, 64, true), frame(F::kI420),
            "convert chroma-v1 chroma-v2 chroma-h1 chroma-h2 range0 range1 range2 "},
           {frame(F::kBGRA, 96, 64, true), frame(F::kX010),
            "convert range0 range1 range2 chroma-v1 chroma-v2 chroma-h1 chroma-h2 "},
           {frame(F::kI420), frame(F::kBGRA, 96, 64, true),
            "chroma-v1 chroma-v2 chroma-h1 chroma-h2 range0 range1 range2 convert "},
           {frame(F::kYUY2), frame(F::kI420, 48, 32),
            "convert chroma-v1 chroma-v2 scale-v0 scale-v1 scale-v2 scale-h0 scale-h1 scale-h2 "},
           {frame(F::kYUY2), frame(F::kI420, 96, 128),
            "convert chroma-v1 chroma-v2 scale-v0 scale-v1 scale-v2 "},
           {frame(F::kI422), frame(F::kI420), "chroma-v1 chroma-v2 chroma-v0 ", {.chroma_v_mode = 1}},
           {frame(F::kPXY8), frame(F::kX410), "convert range0 range1 range2 "},
           {frame(F::kPXY12), frame(F::kI444), "convert range0 range1 range2 "},
           // CIE XYZ codes keep their range, and their depth is not raised.
           {frame(F::kPXY8, 96, 64, true), frame(F::kVUYA), "convert range0 range1 range2 convert "},
           {frame(F::kBGRA), frame(F::kPXY8, 96, 64, true), "convert range0 range1 range2 convert "},
           {frame(F::kXYZ12), frame(F::kX416), "convert convert range0 range1 range2 "},
           {frame(F::kXYZ8, 96, 64, true), frame(F::kPXY8), "convert "},
           {frame(F::kI420), other_standard,
            "chroma-v1 chroma-v2 chroma-h1 chroma-h2 standard chroma-v1 chroma-v2 chroma-h1 chroma-h2 "},
           {frame(F::kI422),
            frame(F::kI422),
            "chroma-h1 chroma-h2 chroma-h1 chroma-h2 ",
            {.square_chroma = true}},
           {frame(F::kBGRA), frame(F::kR24P), "convert sharpen convert ", {.sharpen = 5}},
           // No layout has the quartered chroma of the picture in between with 10 bits.
           {frame(F::kX010),
            frame(F::kYUV9),
            "chroma-v1 chroma-v2 chroma-h1 chroma-h2 swap0 swap1 swap2 range0 range1 range2 ",
            {.option_bits = kCscOptionFieldSwap}},
       }) {
    // The whole text is compared, so an extra, missing or swapped stage fails the case.
    EXPECT_EQ(describe(plan_of(c.to, c.from, c.options)), c.stages);
  }
}

}  // namespace
}  // namespace h264out

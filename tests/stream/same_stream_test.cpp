// Tests what must not change a stream, and what must.
#include <gtest/gtest.h>

#include "stream/clips.h"
#include "stream/header_trace.h"

namespace {

// The space at the end is needed, because the options of each case are appended directly. The
// fixed qp keeps rate control out of the comparisons.
const std::string kFixed =
    "--qp 24 --set num_parallel_pics=2 --set grain_opt_strength=0 --set write_settings_info=0 ";

// One thread with cpu_opt=1 gives the reference, and the other combinations of threads and cpu_opt
// have to match it byte for byte.
TEST(SameStream, OnEveryProcessorLevelAndWithAnyThreads) {
  const std::pair<std::string, std::string> kCases[] = {
      {"motion 176x144 6", "--performance 15 --set slice_arg=4"},
      {"fields 160x128 6 422p10",
       "--performance 5 --structure 2 --set level_id=30 --set slice_arg=4 --set profile_id=5 "
       "--set chroma_format=3 --set bit_depth_luma=10 --set bit_depth_chroma=10"}};
  for (const auto& [clip, options] : kCases) {
    const std::string plain = encode_clip(clip, kFixed + options + " --threads 1 --set cpu_opt=1");
    for (const char* other :
         {" --threads 2 --set cpu_opt=5", " --threads 3 --set cpu_opt=8", " --threads 8 --set cpu_opt=0"})
      EXPECT_TRUE(encode_clip(clip, kFixed + options + other) == plain) << options << other;
  }
}

// The sizes of the last picture are compared, so that headers don't count.
TEST(OtherStream, WithEachToolThatHeadersDontShow) {
  // The two sides of a pair differ in one value only, so a difference in size can come from
  // nothing else.
  const std::pair<std::string, std::string> kCases[] = {
      {"--set quant_mode=0", "--set quant_mode=2"},
      {"--set me_subpel_mode=1", "--set me_subpel_mode=2"},
      {"--set use_scaling_matrix=0", "--set use_scaling_matrix=1"},
      {"--set fast_rd_optimization=1", "--set fast_rd_optimization=0"},
  };
  // The parameter sets come with the first picture, so the second one's size shows the effect on
  // coded data. Two different pictures of equal size would fail here, as only sizes are compared.
  const auto last_size = [](const std::string& options) {
    return trace_units(encode_clip("motion 176x144 2", kFixed + options)).back().size;
  };
  for (const auto& [without, with] : kCases) EXPECT_NE(last_size(without), last_size(with)) << with;
}

}  // namespace

/*
 * Checks divide_picture() with a table of picture sizes and slice requests. For each case the
 * sizes must match the table, and a running address shows that the slices follow each other
 * without gap or overlap and end with the picture or field.
 */
#include <gtest/gtest.h>

#include <memory_resource>

#include "slice/slice_coder.h"

namespace h264out {
namespace {

struct Division {
  const char* name;
  int video_type, width, height, slices;  // in macroblocks
  bool fields, mbaff;
  std::vector<int> counts;  // rows (of pairs), or macroblocks where slices begin inside rows
};

TEST(SliceDivision, CoversThePictureAsTheTypeAsks) {
  const Division kCases[] = {
      {"one", 5, 22, 18, 0, false, false, {18}},
      {"rounding is spread", 5, 45, 45, 4, false, false, {11, 11, 11, 12}},
      {"halves alternate", 5, 120, 90, 4, false, false, {22, 23, 22, 23}},
      {"fields", 5, 45, 36, 4, true, false, {4, 5, 4, 5}},
      {"pairs", 5, 45, 36, 4, false, true, {4, 5, 4, 5}},
      {"odd slices are long", 104, 45, 47, 4, false, false, {11, 12, 12, 12}},
      {"inside rows", 18, 10, 7, 4, false, false, {17, 17, 17, 19}},
  };
  for (const Division& c : kCases) {
    SCOPED_TRACE(c.name);
    CodingParams params(std::pmr::new_delete_resource());
    params.settings.VideoType = c.video_type;
    params.settings.SliceArgument = c.slices;
    params.mb_map.aligned_width = c.width;
    params.mb_map.aligned_height = c.height;
    params.seq.field_pic_coding = c.fields;
    params.seq.mb_adaptive_frame_field_flag = c.mbaff;
    const auto division = divide_picture(params, std::pmr::new_delete_resource());

    ASSERT_EQ(division.size(), c.counts.size());
    // Counts become macroblocks through this unit and row: in the case "pairs", 4 rows of pairs
    // are 4 * 45 * 2 = 360 macroblocks.
    const int unit = c.mbaff ? 2 : 1, row = c.video_type == 18 ? 1 : c.width;
    int next = 0;
    for (size_t s = 0; s < division.size(); ++s) {
      EXPECT_EQ(division[s].first_mb, next);
      EXPECT_EQ(division[s].mb_count, c.counts[s] * row * unit);
      EXPECT_EQ(division[s].first_row * c.width + division[s].first_column, next / unit);
      const int last = (next + division[s].mb_count) / unit - 1;
      // In the last case the second slice holds macroblocks 17 to 33 of rows 10 wide, so it
      // touches rows 1 to 3: partly filled rows count too.
      EXPECT_EQ(division[s].rows, last / c.width - division[s].first_row + 1);
      next += division[s].mb_count;
    }
    EXPECT_EQ(next, c.width * c.height >> c.fields);
  }
}

}  // namespace
}  // namespace h264out

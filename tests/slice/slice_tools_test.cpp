#include "slice/slice_tools.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace h264out {
namespace {

// The search tries these vectors where those of the neighbours are no help. Common widths have steps of their
// own.
TEST(SliceTools, SpreadTheCoarseGridByTheWidth) {
  struct Grid {
    int width;
    size_t points;
    int farthest;
  };
  for (const Grid& grid : {Grid{352, 57, 21}, Grid{720, 43, 48}, Grid{1280, 43, 78}, Grid{1920, 57, 112}}) {
    SCOPED_TRACE(grid.width);
    CodingParams params(std::pmr::new_delete_resource());
    params.luma.aligned_width = grid.width;
    const SliceTools tools(params, std::pmr::new_delete_resource());
    const auto by_column = [](MotionVector a, MotionVector b) { return a.x < b.x; };
    EXPECT_EQ(tools.coarse_grid.size(), grid.points);
    EXPECT_EQ(tools.coarse_grid.front(), MotionVector{});
    EXPECT_EQ(std::max_element(tools.coarse_grid.begin(), tools.coarse_grid.end(), by_column)->x,
              grid.farthest);
  }
}

}  // namespace
}  // namespace h264out

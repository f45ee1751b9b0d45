#include "slice/rows_behind.h"

#include <gtest/gtest.h>

namespace h264out {
namespace {

using Rows = std::vector<int>;

// Returns which rows are done after each of the four that are analysed.
std::vector<Rows> follow(RowsBehind::Until until, const Rows& analysed) {
  RowsBehind rows(until, 4, std::pmr::get_default_resource());
  std::vector<Rows> done;
  for (const int row : analysed) {
    done.emplace_back();
    rows.row_analysed(row, [&](int ready) { done.back().push_back(ready); });
  }
  return done;
}

TEST(RowsBehind, WaitForTheRowBelow) {
  EXPECT_EQ(follow(RowsBehind::Until::kAllRows, {0, 1, 2, 3}), (std::vector<Rows>{{}, {0}, {1}, {2, 3}}));
  EXPECT_EQ(follow(RowsBehind::Until::kAllRows, {1, 0, 3, 2}), (std::vector<Rows>{{}, {0}, {}, {1, 2, 3}}));
}

TEST(RowsBehind, StopWhenAllAreAnalysed) {
  EXPECT_EQ(follow(RowsBehind::Until::kAllAnalysed, {0, 1, 2, 3}), (std::vector<Rows>{{0}, {1}, {2}, {}}));
  EXPECT_EQ(follow(RowsBehind::Until::kAllAnalysed, {1, 0, 3, 2}), (std::vector<Rows>{{}, {0, 1}, {}, {}}));
}

// Rows that are analysed while another is worked on are left to the thread that works.
TEST(RowsBehind, AreDoneByOneThreadAtATime) {
  RowsBehind rows(RowsBehind::Until::kAllRows, 4, std::pmr::get_default_resource());
  Rows done;
  const auto refuse = [](int row) { ADD_FAILURE() << row; };
  rows.row_analysed(0, refuse);
  rows.row_analysed(1, [&](int row) {
    if (row == 0) rows.row_analysed(2, refuse);
    if (row == 1) rows.row_analysed(3, refuse);
    done.push_back(row);
  });
  EXPECT_EQ(done, (Rows{0, 1, 2, 3}));
}

}  // namespace
}  // namespace h264out

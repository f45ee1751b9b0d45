/*
 * Runs run_wavefront() over areas of many shapes and checks that each cell comes after its
 * neighbour above and the one above to the right. A row callback walks its columns, calls
 * wait_for_above() before a cell and publish() after it; those two calls are all that orders the
 * rows. The tests count cells in atomics, since rows run on several threads at once. They also
 * cover rows that only wait, wavefronts that run inside tasks of the same pool, and a row that
 * throws.
 */
#include "runtime/wavefront.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

#include "runtime/grudging_host.h"
#include "runtime/memory.h"

namespace h264out {
namespace {

// Codes an area and counts the cells that were coded before their neighbours, twice, or not at all.
int count_faults(SharedThreadPool& pool, const WavefrontArea& area, std::pmr::memory_resource* memory) {
  std::vector<std::atomic<int>> coded(area.cells);
  std::atomic<int> faults = 0;
  // Cells are numbered in coding order from the first one of the area. With 20 columns and first
  // column 5, row 0 column 4 gives -1: there is no such neighbour, so it can't be missing. The
  // same goes for a column beyond the right edge. An upper limit isn't needed, as the cells asked
  // for lie before the current one.
  const auto missing = [&](int32_t row, int32_t column) {
    const int32_t cell = row * area.columns + column - area.first_column;
    return column < area.columns && cell >= 0 && coded[cell] == 0;
  };
  run_wavefront(
      pool, area,
      [&](WavefrontRow& row) {
        for (int32_t column = row.first_column(); column < row.end_column(); ++column) {
          row.wait_for_above(column);
          if (row.index() > 0) {
            faults += missing(row.index() - 1, column) || missing(row.index() - 1, column + 1);
          }
          // Gives up the processor at other columns in each of five successive rows, so that the
          // rows overtake each other in changing ways.
          if (column % 7 == row.index() % 5) std::this_thread::yield();
          ++coded[row.first_cell() + column - row.first_column()];
          row.publish(column);
        }
      },
      memory);
  // Finds cells coded twice or left out, which the check of the neighbours can't see.
  return faults + std::ranges::count_if(coded, [](int times) { return times != 1; });
}

class WavefrontTest : public testing::TestWithParam<int> {
 protected:
  HostMemory memory_{GrudgingHost::malloc, GrudgingHost::free};
  SharedThreadPool pool_{GetParam(), &memory_};
};
INSTANTIATE_TEST_SUITE_P(Workers, WavefrontTest, testing::Values(0, 1, 7), testing::PrintToStringParamName());

TEST_P(WavefrontTest, CodesEveryCellAfterItsNeighbours) {
  const WavefrontArea areas[] = {
      {1, 0, 1},     {1, 0, 30},                  // one column
      {20, 0, 20},   {20, 5, 7},   {20, 19, 1},   // one row, whole or in part
      {20, 19, 2},   {20, 0, 400}, {20, 0, 395},  // the last row ends early
      {20, 13, 387}, {20, 1, 240},                // the first row starts late
  };
  for (const WavefrontArea& area : areas) {
    EXPECT_EQ(count_faults(pool_, area, &memory_), 0) << area.first_column << " " << area.cells;
  }
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    const int32_t columns = 1 + random() % 12;
    // The first column lies within the row, and there are up to 20 rows' worth of cells, so both
    // the first and the last row may be partial. The fixed seed repeats the same areas in each
    // run.
    const WavefrontArea area{columns, static_cast<int32_t>(random() % columns),
                             static_cast<int32_t>(1 + random() % (columns * 20))};
    ASSERT_EQ(count_faults(pool_, area, &memory_), 0)
        << columns << " " << area.first_column << " " << area.cells;
  }
}

// Rows that do nothing but wait for each other show whether a wake-up can get lost.
TEST_P(WavefrontTest, WakesEveryRow) {
  const WavefrontArea area{2000, 0, 50 * 2000};
  int64_t columns = 0;
  for (int i = 0; i < 20; ++i) {
    std::atomic<int32_t> coded = 0;
    run_wavefront(
        pool_, area,
        [&](WavefrontRow& row) {
          for (int32_t column = 0; column < row.end_column(); ++column) {
            row.wait_for_above(column);
            row.publish(column);
          }
          coded += row.end_column();
        },
        &memory_);
    columns += coded;
  }
  // Each round has 50 full rows of 2000 columns, so 20 rounds make 2,000,000. A row that was
  // skipped or cut short would lower the sum.
  EXPECT_EQ(columns, 20 * area.cells);
}

// Slices of several pictures share the pool, with more tasks than threads.
TEST_P(WavefrontTest, SharesItsPool) {
  std::atomic<int> faults = 0;
  ForkJoin slices(pool_);
  for (int i = 0; i < 200; ++i) {
    // Each task starts a wavefront on the pool it runs on, so threads wait for rows while they
    // occupy the pool themselves.
    slices.fork([&, i] { faults += count_faults(pool_, {20, i % 20, 150}, &memory_); });
  }
  slices.join();
  EXPECT_EQ(faults, 0);
}

TEST_P(WavefrontTest, LetsGoOfEveryRowWhenOneFails) {
  for (int32_t failing = 0; failing < 20; ++failing) {
    const auto code_row = [&](WavefrontRow& row) {
      for (int32_t column = 0; column < row.end_column(); ++column) {
        row.wait_for_above(column);
        if (row.index() == failing && column == failing / 2) throw std::runtime_error("no bits left");
        if (row.index() > failing) {
          // A row can code a column only after the next column above is published, so each row
          // below the failing one ends at least one column earlier. If row 10 fails at column 5,
          // it has published 0 to 4; row 11 gets to column 3 at most, and row 12 to column 2.
          EXPECT_LT(column + row.index() - failing, failing / 2);
        }
        row.publish(column);
      }
    };
    // 200 cells in 10 columns are 20 rows, so each row fails once. The call must come back with
    // the exception, although the rows below wait for columns that are not going to be published.
    EXPECT_THROW(run_wavefront(pool_, {10, 0, 200}, code_row, &memory_), std::runtime_error);
  }
}

}  // namespace
}  // namespace h264out

#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory_resource>
#include <mutex>

#include "runtime/thread_pool.h"

namespace h264out {

// The cells to be coded, in raster order: the macroblocks of a slice or a picture, or the macroblock pairs of
// an MBAFF frame. The first row may start at any column, and the last one may end at any column.
struct WavefrontArea {
  int32_t columns = 0;  // of the picture
  int32_t first_column = 0;
  int32_t cells = 0;
};

// A row of cells, as the thread that codes it sees it.
class WavefrontRow {
 public:
  int32_t index() const { return index_; }  // 0 is the first row of the area
  int32_t first_column() const { return first_column_; }
  int32_t end_column() const { return end_column_; }
  int32_t first_cell() const { return first_cell_; }  // cells of the area before this row

  // To be called before a column is coded: waits until its upper and upper right neighbours are finished.
  // Throws if another row has failed; `code_row` must not catch this.
  void wait_for_above(int32_t column) {
    if (column >= clear_columns_) wait(column);
  }
  // To be called after a column is coded. A row codes all of its columns, from left to right.
  void publish(int32_t column) {
    if (column + 1 >= next_announcement_) announce(column + 1);
  }

 private:
  friend class Wavefront;

  void wait(int32_t column);
  void announce(int32_t finished);
  void sleep_until(int32_t finished);  // called by the row below
  bool sleeps() const { return above_ && above_->awaited_ != INT32_MAX; }

  int32_t index_ = 0, first_column_ = 0, end_column_ = 0, first_cell_ = 0;
  int32_t clear_columns_ = 0;      // columns before this one have finished neighbours above
  int32_t next_announcement_ = 0;  // the row below is told once so many columns are finished
  int32_t above_end_ = 0;
  WavefrontRow* above_ = nullptr;
  const std::atomic<bool>* abandoned_ = nullptr;

  // The columns before this one are finished, or are no part of the area.
  alignas(64) std::atomic<int32_t> finished_ = 0;
  std::atomic<int32_t> awaited_ = INT32_MAX;  // the row below sleeps until so many are finished
  std::mutex mutex_;
  std::condition_variable reached_;
};

// Codes every row of the area with `code_row`, which loops over the columns:
//
//   for (int32_t column = row.first_column(); column < row.end_column(); ++column) {
//     row.wait_for_above(column);
//     ...
//     row.publish(column);
//   }
//
// Rows start in order, on the calling thread and on others that run tasks of the pool, and each follows the
// row above at a distance of two columns or more. So a row that waits can rely on the row above: it runs or
// is done. For the same reason `code_row` must not wait for anything else that another row has to do. Returns
// when all rows are done; throws the first exception that left a row, after every row has stopped.
void run_wavefront(SharedThreadPool& pool, const WavefrontArea& area,
                   const std::function<void(WavefrontRow&)>& code_row, std::pmr::memory_resource* memory);
// The same on the calling thread alone.
void run_wavefront(const WavefrontArea& area, const std::function<void(WavefrontRow&)>& code_row,
                   std::pmr::memory_resource* memory);

}  // namespace h264out

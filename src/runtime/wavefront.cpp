#include "runtime/wavefront.h"

#include <algorithm>
#include <exception>
#include <vector>

namespace h264out {
namespace {

// Leaves the rows that wait for a row that has failed.
struct RowAbandoned {};

// To sleep and wake up takes as long as a few macroblocks do. A row that must wait first looks again for
// about that long, some 10 us; if it has to sleep after all, it lets a few more macroblocks pass than it
// needs.
constexpr int kLooksBeforeSleep = 500;

}  // namespace

// The rows of one run, shared by the threads that code them.
class Wavefront {
 public:
  Wavefront(const WavefrontArea& area, const std::function<void(WavefrontRow&)>& code_row,
            std::pmr::memory_resource* memory)
      : code_row_(code_row),
        rows_((area.first_column + area.cells + area.columns - 1) / area.columns, memory) {
    int32_t begin = area.first_column;
    int32_t cells = 0;
    for (WavefrontRow& row : rows_) {
      row.index_ = static_cast<int32_t>(&row - rows_.data());
      row.first_column_ = begin;
      row.end_column_ = std::min(area.columns, begin + area.cells - cells);
      row.first_cell_ = cells;
      row.above_ = row.index_ > 0 ? &row - 1 : nullptr;
      row.abandoned_ = &abandoned_;
      row.finished_ = begin;
      cells += row.end_column_ - begin;
      begin = 0;
    }
  }

  int rows() const { return static_cast<int>(rows_.size()); }

  // Claims and codes the next row until none is left.
  void work() {
    for (;;) {
      const size_t index = next_row_.fetch_add(1);
      if (index >= rows_.size() || abandoned_) return;
      try {
        code_row_(rows_[index]);
        rows_[index].publish(rows_[index].end_column() - 1);
      } catch (const RowAbandoned&) {
      } catch (...) {
        abandon();
        throw;
      }
    }
  }

 private:
  void abandon() {
    abandoned_ = true;
    for (WavefrontRow& row : rows_) {
      const std::lock_guard lock(row.mutex_);
      row.reached_.notify_all();
    }
  }

  const std::function<void(WavefrontRow&)>& code_row_;
  std::pmr::vector<WavefrontRow> rows_;
  std::atomic<size_t> next_row_ = 0;
  std::atomic<bool> abandoned_ = false;
};

void WavefrontRow::wait_for_above(int32_t column) {
  if (above_ == nullptr || column < clear_columns_) return;
  const int32_t end = above_->end_column_;
  const int32_t needed = std::min(column + 2, end);
  for (int looks = 0; above_->finished_ < needed; ++looks) {
    if (looks == kLooksBeforeSleep) above_->sleep_until(std::min(needed + end / 16, end));
    __builtin_ia32_pause();
  }
  const int32_t finished = above_->finished_;
  clear_columns_ = finished == end ? end : finished - 1;
}

void WavefrontRow::publish(int32_t column) {
  finished_ = column + 1;
  if (column + 1 < awaited_) return;
  const std::lock_guard lock(mutex_);
  reached_.notify_one();
}

void WavefrontRow::sleep_until(int32_t finished) {
  std::unique_lock lock(mutex_);
  awaited_ = finished;  // before finished_ is read again: one of the two threads sees what the other has done
  reached_.wait(lock, [&] { return finished_ >= finished || *abandoned_; });
  awaited_ = INT32_MAX;
  if (finished_ < finished) throw RowAbandoned();
}

void run_wavefront(SharedThreadPool& pool, const WavefrontArea& area,
                   const std::function<void(WavefrontRow&)>& code_row, std::pmr::memory_resource* memory) {
  Wavefront wavefront(area, code_row, memory);
  ForkJoin helpers(pool);
  // Rows keep a distance of two columns, so no more of them can run at once than the width has room for.
  const int useful = std::min(wavefront.rows(), (area.columns + 1) / 2) - 1;
  for (int i = 0; i < std::min(useful, pool.worker_count()); ++i) {
    helpers.fork([&wavefront] { wavefront.work(); });
  }
  wavefront.work();
  helpers.join();
}

}  // namespace h264out

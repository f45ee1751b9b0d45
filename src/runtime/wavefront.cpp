#include "runtime/wavefront.h"

#include <algorithm>
#include <vector>

namespace h264out {
namespace {

// Thrown in a row that waits for a row that has failed.
struct RowAbandoned {};

// A sleeping row holds up all rows below it, which then fall asleep in turn. So a row that must wait looks at
// the row above again and again, for some 100 us, before it sleeps. After that time the row above has
// probably lost its processor, and looking takes time from others. The row then sleeps until the row above
// has finished a few macroblocks more than it needs, so that it does not fall asleep again at once. If the
// row above sleeps itself, the row gives up sooner.
constexpr int kLooksBeforeSleep = 6000;
constexpr int kLooksAtSleeper = 200;

// How often a row tells the row below about its progress, if it is wide. Each time, a cache line has to
// travel between two processors.
constexpr int kAnnouncements = 40;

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
      row.above_end_ = area.columns;
      row.abandoned_ = &abandoned_;
      row.finished_ = begin;
      row.clear_columns_ = row.above_ ? 0 : area.columns;
      cells += row.end_column_ - begin;
      begin = 0;
    }
  }

  int rows() const { return static_cast<int>(rows_.size()); }

  // Codes the next row that nobody has begun, until there is none.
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

void WavefrontRow::wait(int32_t column) {
  const int32_t end = above_end_;
  const int32_t needed = std::min(column + 2, end);
  int32_t finished;
  for (int looks = 0; (finished = above_->finished_) < needed; ++looks) {
    if (looks >= kLooksBeforeSleep || (looks >= kLooksAtSleeper && above_->sleeps()))
      above_->sleep_until(std::min(needed + end / 16, end));
    __builtin_ia32_pause();
  }
  clear_columns_ = finished == end ? end : finished - 1;
}

void WavefrontRow::announce(int32_t finished) {
  next_announcement_ = std::min(finished + std::max(end_column_ / kAnnouncements, 1), end_column_);
  finished_ = finished;
  if (finished < awaited_) return;
  const std::lock_guard lock(mutex_);
  reached_.notify_one();
}

void WavefrontRow::sleep_until(int32_t finished) {
  std::unique_lock lock(mutex_);
  // This is set before finished_ is read again, so that one of the two threads sees what the other has done.
  awaited_ = finished;
  reached_.wait(lock, [&] { return finished_ >= finished || *abandoned_; });
  awaited_ = INT32_MAX;
  if (finished_ < finished) throw RowAbandoned();
}

void run_wavefront(SharedThreadPool& pool, const WavefrontArea& area,
                   const std::function<void(WavefrontRow&)>& code_row, std::pmr::memory_resource* memory) {
  Wavefront wavefront(area, code_row, memory);
  ForkJoin helpers(pool);
  // Each row is at least two columns behind the row above, so the width limits how many rows can run at once.
  const int useful = std::min({wavefront.rows(), (area.columns + 1) / 2, pool.thread_count()});
  for (int i = 1; i < useful; ++i) helpers.fork([&wavefront] { wavefront.work(); });
  wavefront.work();
  helpers.join();
}

void run_wavefront(const WavefrontArea& area, const std::function<void(WavefrontRow&)>& code_row,
                   std::pmr::memory_resource* memory) {
  Wavefront(area, code_row, memory).work();
}

}  // namespace h264out

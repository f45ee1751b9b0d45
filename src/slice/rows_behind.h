#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <mutex>
#include <vector>

namespace h264out {

// Work that follows the analysis of a slice, row by row from the top. One thread at a time does it: whichever
// has just analysed a row.
class RowsBehind {
 public:
  enum class Until {
    kAllRows,      // each row is done when it and the one below are analysed
    kAllAnalysed,  // then the work stops, since the next picture waits for this one's analysis
  };
  RowsBehind(Until until, int rows, std::pmr::memory_resource* memory)
      : until_(until), analysed_(static_cast<size_t>(rows), memory) {}

  // Calls work(row) for the rows that can be done now, unless another thread is at it.
  template <class Work>
  void row_analysed(int row, const Work& work) {
    std::unique_lock lock(mutex_);
    analysed_[static_cast<size_t>(row)] = 1;
    ++analysed_rows_;
    if (busy_) return;
    busy_ = true;
    for (; may_do(next_); ++next_) {
      lock.unlock();
      work(static_cast<int>(next_));
      lock.lock();
    }
    busy_ = false;
  }

  int rows_done() const { return static_cast<int>(next_); }  // when no thread works on them

 private:
  bool may_do(size_t row) const {
    const size_t rows = analysed_.size();
    if (until_ == Until::kAllAnalysed) return analysed_rows_ < rows && analysed_[row] != 0;
    return row < rows && analysed_[row] != 0 && analysed_[std::min(row + 1, rows - 1)] != 0;
  }

  const Until until_;
  std::mutex mutex_;
  std::pmr::vector<uint8_t> analysed_;
  size_t analysed_rows_ = 0;
  size_t next_ = 0;    // the first row that is not done
  bool busy_ = false;  // a thread works on it
};

}  // namespace h264out

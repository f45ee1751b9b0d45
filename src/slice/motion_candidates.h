#pragma once

#include "slice/mb_context.h"
#include "slice/mv_prediction.h"

namespace h264out {

// Whole-sample vectors to begin a search with: all different, and inside the window.
class SearchStarts {
 public:
  explicit SearchStarts(const MotionWindow& window) : window_(window) {}

  void add(MotionVector quarter_samples) {
    MotionVector v = rounded(quarter_samples);
    if (!window_.holds(v.x, v.y)) [[unlikely]]
      v = window_.clamped(v.x, v.y);
    // Near vectors have different bits. Those that share one are rare, and not missed much.
    const uint64_t bit = uint64_t{1} << ((v.x + 11 * v.y) & 63);
    vectors_[count_] = v;
    count_ += (known_ & bit) == 0;
    known_ |= bit;
  }
  std::span<const MotionVector> vectors() const { return {vectors_, count_}; }

 private:
  const MotionWindow& window_;
  MotionVector vectors_[12];
  size_t count_ = 0;
  uint64_t known_ = 0;
};

// The predicted vector, those of the neighbours in space and time, and what has been found for this
// macroblock so far (mb.whole): in nearer references, or, for a partition, for all of it.
template <class Pel>
SearchStarts choose_starts(const SliceMbContext<Pel>& mb, const Part& part, int list, int ref,
                           const VectorPredictors& neighbours, MotionVector predictor);

// The sum of absolute differences that a search may expect, by what the neighbours have reached.
template <class Pel>
uint32_t expected_cost(const SliceMbContext<Pel>& mb);

}  // namespace h264out

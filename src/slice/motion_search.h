#pragma once

#include "slice/mb_context.h"
#include "slice/motion_candidates.h"

namespace h264out {

// Sets the vectors that the macroblock may have, and forgets what was found for the last one.
template <class Pel>
void begin_search(SliceMbContext<Pel>& mb);

// Whether the macroblock may have a vector that no search has found. The first reference can always stand
// still.
template <class Pel>
bool is_allowed(const SliceMbContext<Pel>& mb, MotionVector v, int ref) {
  const MotionVector whole = rounded(v);
  if (((v.x | v.y) & 3) != 0) return mb.centres.holds(whole.x, whole.y);
  return mb.window.holds(whole.x, whole.y) || (ref == 0 && v == MotionVector{});
}

// About what a reference index takes more than the first one, in 1 / 8 of a bit.
constexpr uint32_t reference_bits(int ref) {
  return ref == 0 ? 0 : static_cast<uint32_t>(12 + 8 * ref);
}

// The best whole-sample vector of a partition in a reference, by sums of absolute differences. The search
// looks further afield if the best start costs more than `expected`.
template <class Pel>
Match search_whole_samples(const SliceMbContext<Pel>& mb, const Part& part, int list, int ref,
                           MotionVector predictor, const SearchStarts& starts, uint32_t expected);

}  // namespace h264out

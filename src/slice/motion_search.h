#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Where a partition was found in the references of a list, in whole samples. Reference -1: nowhere.
struct WholeSampleMatch {
  MotionVector vector{};
  int ref = -1;
  uint32_t sad = kNoCost;
  uint32_t vector_cost = 0;
};

// Sets the vectors that the macroblock may have, and forgets what was found for the last one.
template <class Pel>
void begin_search(SliceMbContext<Pel>& mb);

// Finds the best whole-sample vector of a partition in each list. mb.predictor holds its predictions, and the
// starting vectors have been chosen: see motion_candidates.h.
template <class Pel>
void search_partition(SliceMbContext<Pel>& mb, int x8, int y8, int width8, int height8,
                      WholeSampleMatch found[2]);

}  // namespace h264out

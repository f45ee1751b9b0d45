#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Sets the vectors that the macroblock may have, and forgets what was found for the last one.
template <class Pixel>
void begin_search(SliceMbContext<Pixel>& mb);

// One reference plane, in which a partition is searched for.
template <class Pixel>
struct IntegerSearch {
  const Pixel* plane;           // its sample at the place of the partition
  const uint8_t* vector_costs;  // see SliceTools
  const MotionWindow& window;   // vectors that may be tested
  MotionVector predictor;       // whole samples, inside the window
  uint32_t early_stop;          // a vector that costs less ends the search
  bool coarse_grid;             // for the macroblock as a whole: look at vectors all over the window, too
};

// Finds the whole-sample vector with the smallest cost, and returns its sum of absolute differences. A search
// for the macroblock as a whole lowers `part_minima` to those of its parts, as sad_with_part_minima does.
template <class Pixel>
uint32_t find_integer_vector(const SliceMbContext<Pixel>& mb, const Part& part,
                             const IntegerSearch<Pixel>& where, const SearchCandidates& candidates,
                             uint16_t part_minima[8], MotionVector& best);

}  // namespace h264out

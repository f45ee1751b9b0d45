#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Refines a whole-sample match to the fractions that are allowed, and measures it with the picture's metric.
// Leaves its prediction in mb.prediction[list]. Returns its cost, or kNoCost without a match.
template <class Pixel>
uint32_t refine_match(SliceMbContext<Pixel>& mb, const Part& part, int list, Match& match);

// Returns the cost of the prediction from both refined matches, and leaves it in mb.prediction[2].
template <class Pixel>
uint32_t measure_bipred(SliceMbContext<Pixel>& mb, const Part& part, const Match (&matches)[2]);

}  // namespace h264out

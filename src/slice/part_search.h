#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Searches for a partition in the references of all lists, and leaves the best match of each in whole
// samples. mb.predictor holds the partition's predictors, and mb.candidates the vectors to begin with. The
// macroblock as a whole has to come first: that shows which references are worth a search for its parts.
template <class Pixel>
void search_partition(SliceMbContext<Pixel>& mb, const Part& part, Match found[2]);

}  // namespace h264out

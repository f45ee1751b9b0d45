#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Refines a match to the fractions of a sample that are allowed, and measures it with the picture's metric.
// `target` is the 16x16 block that the partition should look like.
template <class Pel>
Match refine_match(SliceMbContext<Pel>& mb, const Part& part, int list, const Match& match, const Pel* target,
                   uint32_t lambda);

}  // namespace h264out

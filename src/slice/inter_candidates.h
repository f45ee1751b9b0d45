#pragma once

#include "slice/mb_context.h"

namespace h264out {

// The inter candidates of a macroblock, which compete by the cost of their prediction: the picture's metric
// plus that of their motion. Each function that returns true leaves a candidate's motion in mb.inter.trial(),
// and points the luma candidates at its prediction.

// The skipped (P) or direct (B) macroblock.
template <class Pixel>
bool mb_decide_skip(SliceMbContext<Pixel>& mb);
// The whole macroblock from one list, or from both, once mb_refine_16x16_search has found it.
template <class Pixel>
bool mb_refine_16x16_search(SliceMbContext<Pixel>& mb);
template <class Pixel>
bool mb_refine_list(SliceMbContext<Pixel>& mb, int list);
template <class Pixel>
bool mb_decide_bipred16x16(SliceMbContext<Pixel>& mb);
// Partitions of one shape, each with its own lists.
template <class Pixel>
bool mb_decide_partition(SliceMbContext<Pixel>& mb, PartShape shape);

// Fast forms: the best of all candidates for the whole macroblock, and of all shapes.
template <class Pixel>
bool mb_decide_inter16x16(SliceMbContext<Pixel>& mb);
template <class Pixel>
bool mb_decide_partition_fast(SliceMbContext<Pixel>& mb);

// For pictures without decisions: skipped, with the vector 0.
template <class Pixel>
void mb_predict_skip_direct(SliceMbContext<Pixel>& mb);

}  // namespace h264out

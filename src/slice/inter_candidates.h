#pragma once

#include "slice/mb_context.h"

namespace h264out {

// The inter candidates of a macroblock, which compete by the cost of their prediction: the picture's metric
// plus that of their motion. Each function that returns true leaves a candidate's motion in mb.inter.trial(),
// and points the luma candidates at its prediction.

// The skipped (P) or direct (B) macroblock.
template <class Pel>
bool mb_decide_skip(SliceMbContext<Pel>& mb);
// The whole macroblock from one list, or from both, once mb_refine_16x16_search has found it.
template <class Pel>
bool mb_refine_16x16_search(SliceMbContext<Pel>& mb);
template <class Pel>
bool mb_refine_list(SliceMbContext<Pel>& mb, int list);
template <class Pel>
bool mb_decide_bipred16x16(SliceMbContext<Pel>& mb);
// Partitions of one shape, each with its own lists.
template <class Pel>
bool mb_decide_partition(SliceMbContext<Pel>& mb, PartShape shape);

// Fast forms: the best of all candidates for the whole macroblock, and of all shapes.
template <class Pel>
bool mb_decide_inter16x16(SliceMbContext<Pel>& mb);
template <class Pel>
bool mb_decide_partition_fast(SliceMbContext<Pel>& mb);

// For pictures without decisions: skipped, with the vector 0.
template <class Pel>
void mb_predict_skip_direct(SliceMbContext<Pel>& mb);

}  // namespace h264out

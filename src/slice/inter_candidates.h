#pragma once

#include "slice/mb_context.h"

namespace h264out {

// The inter candidates of a macroblock, which compete by the cost of their prediction: the picture's metric
// plus that of their motion. Each function that returns true leaves a candidate's motion in mb.inter.trial(),
// and points the luma candidates at its prediction; search_16x16() only prepares for that.

// Tries the skipped (P) or direct (B) macroblock.
template <class Pixel>
bool try_skip(SliceMbContext<Pixel>& mb);
// Once search_16x16() has found where the whole macroblock can be predicted from, the others try it from one
// list, or from both.
template <class Pixel>
bool search_16x16(SliceMbContext<Pixel>& mb);
template <class Pixel>
bool try_unipred_16x16(SliceMbContext<Pixel>& mb, int list);
template <class Pixel>
bool try_bipred_16x16(SliceMbContext<Pixel>& mb);
// Tries partitions of one shape, each with its own lists.
template <class Pixel>
bool try_partition(SliceMbContext<Pixel>& mb, PartShape shape);

// The fast forms leave the best candidate for the whole macroblock, and then one with partitions.
template <class Pixel>
bool try_16x16_fast(SliceMbContext<Pixel>& mb);
template <class Pixel>
bool try_partitions_fast(SliceMbContext<Pixel>& mb);

// Makes a macroblock that is skipped with the vector 0, for pictures in which nothing is decided.
template <class Pixel>
void predict_skip_direct(SliceMbContext<Pixel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"
#include "slice/subpel.h"

namespace h264out {

// The inter candidates of a macroblock. Each function that returns true has left a candidate's motion in
// mb.inter.trial() and pointed the prediction of its luma candidates at its samples.

// The macroblock as a whole, found in both lists.
struct WholeSearch {
  WholeSampleMatch match[2];
  ListPrediction refined[2];
};

// Fast way: skipped or direct, one list, the other, or both, whichever predicts best.
enum class WholeChoice {
  kDerived,   // the candidate has the motion of a skipped or direct macroblock
  kSearched,  // it has a motion of its own
  kEither,    // so it has, but the derived motion is nearly as good: it can be had from take_derived()
};
template <class Pel>
WholeChoice choose_inter_16x16(SliceMbContext<Pel>& mb);
template <class Pel>
void take_derived(SliceMbContext<Pel>& mb);
// Fast way: partitions, if any shape predicts better than the whole.
template <class Pel>
bool choose_partitions(SliceMbContext<Pel>& mb);

// Full way: every candidate by itself.
template <class Pel>
bool try_derived(SliceMbContext<Pel>& mb);
template <class Pel>
bool search_whole(SliceMbContext<Pel>& mb, WholeSearch& search);
template <class Pel>
bool try_list(SliceMbContext<Pel>& mb, WholeSearch& search, int list);
template <class Pel>
bool try_both_lists(SliceMbContext<Pel>& mb, const WholeSearch& search);
template <class Pel>
bool try_partitions(SliceMbContext<Pel>& mb, PartShape shape);

// For pictures without decisions: skipped, with the vector 0.
template <class Pel>
void take_still(SliceMbContext<Pel>& mb);

}  // namespace h264out

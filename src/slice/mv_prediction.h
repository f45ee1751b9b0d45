#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Collects the motion around the macroblock, which the functions below need.
template <class Pel>
void read_neighbour_motion(SliceMbContext<Pel>& mb);

// Predicts the vectors of a partition for every reference (8.4.1.3), into mb.predictor. `decided` holds the
// partitions of the macroblock that come before this one.
template <class Pel>
void mb_mv_pred_block(SliceMbContext<Pel>& mb, const Motion& decided, const Part& part);

// The motion of a P_Skip (8.4.1.1) and of a B_Skip or B_Direct_16x16 macroblock (8.4.1.2.2), into mb.derived.
// False: a vector points too far outside, and the macroblock cannot be coded so.
template <class Pel>
bool mb_mv_pred_pskip(SliceMbContext<Pel>& mb);
template <class Pel>
bool mb_mv_pred_bdirect(SliceMbContext<Pel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Collects the motion around the macroblock, which the functions below need.
template <class Pel>
void read_neighbour_motion(SliceMbContext<Pel>& mb);

// The neighbours of a partition in one list, from which its vector is predicted (8.4.1.3).
struct VectorPredictors {
  NeighbourMotion a, b, c;
  NeighbourMotion first_choice;  // of a half

  MotionVector of(int ref) const;
};

// `decided` holds the partitions of the macroblock that come before this one.
template <class Pel>
VectorPredictors predictors_of(const SliceMbContext<Pel>& mb, const Motion& decided, const Part& part,
                               int list);

// The motion of a P_Skip (8.4.1.1) or of a B_Skip and B_Direct_16x16 macroblock (8.4.1.2.2), into mb.derived.
// False: a vector points too far outside, and the macroblock cannot be coded so.
template <class Pel>
bool derive_skip_motion(SliceMbContext<Pel>& mb);

}  // namespace h264out

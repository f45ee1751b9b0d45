#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Collects the motion around the macroblock, which the functions below need.
template <class Pixel>
void read_neighbour_motion(SliceMbContext<Pixel>& mb);

// Predicts the vectors of a partition for every reference (8.4.1.3), into mb.predictor. `decided` holds the
// partitions of the macroblock that come before this one.
template <class Pixel>
void predict_vectors(SliceMbContext<Pixel>& mb, const Motion& decided, const Part& part);

// These derive the motion of a P_Skip (8.4.1.1) or of a B_Skip or B_Direct_16x16 macroblock (8.4.1.2.2), into
// mb.derived. They return false if a vector points too far outside for the macroblock to be coded
// like this.
template <class Pixel>
bool derive_p_skip(SliceMbContext<Pixel>& mb);
template <class Pixel>
bool derive_b_direct(SliceMbContext<Pixel>& mb);

}  // namespace h264out

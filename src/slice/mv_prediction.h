#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Predicts the vectors of a partition for every reference (8.4.1.3), into mb.predictor. Position and size are
// in 8x8 quadrants; earlier partitions of the macroblock are taken from mb.parts.
template <class Pel>
void predict_vectors(SliceMbContext<Pel>& mb, int x8, int y8, int width8, int height8);

// The motion of a P_Skip (8.4.1.1) or of a B_Skip and B_Direct_16x16 macroblock (8.4.1.2.2), into mb.derived.
// False: a vector points too far outside, and the macroblock cannot be coded so.
template <class Pel>
bool derive_skip_motion(SliceMbContext<Pel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Vectors that searches begin with, by list and reference: those of the neighbours, and what follows from
// them for references further away.
template <class Pel>
void choose_starts_16x16(SliceMbContext<Pel>& mb);

// The same for the partitions, after the macroblock as a whole has been searched: with its own vector.
template <class Pel>
void choose_starts_partitions(SliceMbContext<Pel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Chooses and codes the intra prediction of both chroma components, in mb.chroma.trial(). It goes with every
// intra candidate of the macroblock.
template <class Pel>
void choose_intra_chroma(SliceMbContext<Pel>& mb);

// Choose modes by their prediction cost and code the residual, in mb.luma.trial(). False: not worth a trial
// beside what inter prediction has found.
template <class Pel>
bool choose_intra_16x16(SliceMbContext<Pel>& mb, bool blocks_follow);
template <class Pel, int N>
bool choose_intra_nxn(SliceMbContext<Pel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Chooses and codes the intra prediction of both chroma components, in mb.chroma.trial(). It goes with every
// intra candidate of the macroblock.
template <class Pel>
void mb_chroma_intra_decide(SliceMbContext<Pel>& mb);

// Choose modes by their prediction cost and code the residual, in mb.luma.trial(). False: not worth a trial
// beside what inter prediction has found.
template <class Pel>
bool mb_intra16x16_decide(SliceMbContext<Pel>& mb);
template <class Pel, int N>  // blocks of NxN samples
bool mb_intra_nxn_decide(SliceMbContext<Pel>& mb);

}  // namespace h264out

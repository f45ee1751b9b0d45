#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Chooses and codes the intra prediction of both chroma components, in mb.chroma.trial(). All intra
// candidates of the macroblock share it.
template <class Pixel>
void mb_chroma_intra_decide(SliceMbContext<Pixel>& mb);

// These choose modes by their prediction cost and code the residual, in mb.luma.trial(). They return false if
// that is not worth a trial after what inter prediction has found.
template <class Pixel>
bool mb_intra16x16_decide(SliceMbContext<Pixel>& mb);
template <class Pixel, int N>  // blocks of NxN samples
bool mb_intra_nxn_decide(SliceMbContext<Pixel>& mb);

}  // namespace h264out

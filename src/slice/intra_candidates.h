#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Chooses and codes the intra prediction of both chroma components, in mb.chroma.trial(). All intra
// candidates of the macroblock share it.
template <class Pixel>
void choose_chroma_mode(SliceMbContext<Pixel>& mb);

// These choose modes by their prediction cost and code the residual, in mb.luma.trial(). They return false if
// that is not worth a trial after what inter prediction has found.
template <class Pixel>
bool choose_intra_16x16(SliceMbContext<Pixel>& mb);
template <class Pixel, int N>  // blocks of NxN samples
bool choose_intra_nxn(SliceMbContext<Pixel>& mb);

}  // namespace h264out

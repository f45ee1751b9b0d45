#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Codes the residual of the inter candidate in mb.inter.trial() in every way that is allowed, and keeps the
// best.
template <class Pixel>
void code_inter_candidate(SliceMbContext<Pixel>& mb);

}  // namespace h264out

#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Codes the inter candidate at hand, with no residual and in every transform that is allowed, and keeps the
// best form if it beats what was found before. `derived`: its motion is that of a skipped or direct
// macroblock.
template <class Pel>
void code_inter(SliceMbContext<Pel>& mb, bool derived);

}  // namespace h264out

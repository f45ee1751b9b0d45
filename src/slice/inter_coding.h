#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Codes the inter candidate at hand, whose luma is predicted, with no residual and in every transform that is
// allowed, and keeps the best form if it beats what was found before.
template <class Pel>
void code_inter(SliceMbContext<Pel>& mb);

// Codes the best candidate, which is an inter one, once more in its own transform.
template <class Pel>
void code_inter_again(SliceMbContext<Pel>& mb);

}  // namespace h264out

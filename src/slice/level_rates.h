#pragma once

#include "bitstream/cabac_engine.h"
#include "residual/level_choice.h"

namespace h264out {

// What levels cost while the contexts of CABAC are as given. CAVLC is near enough to their initial states.
void estimate_level_rates(LevelRates& rates, const CabacContexts& contexts, bool field);

}  // namespace h264out

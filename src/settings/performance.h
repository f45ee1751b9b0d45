#pragma once

#include <h264out/encoder_settings.h>

#include <cstdint>

namespace h264out {

// Sets the coding tools of a performance level, from 0 (fastest) to 15 (best). Video types that prescribe
// their tools keep them.
void apply_performance_level(EncoderSettings& s, int32_t level);

}  // namespace h264out

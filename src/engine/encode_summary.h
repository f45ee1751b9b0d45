#pragma once

#include <cstdint>
#include <cstdio>

#include "engine/statistics.h"

namespace h264out {

// Writes the statistics of a run as text: one line of progress if `mode` is 2 or more, else a closing summary
// with `number` in its first line. No exported function reaches this: only
// EncoderEngine::print_quality_summary() calls it.
void print_encode_summary(std::FILE& file, const EncoderStatistics& statistics, int32_t mode, int32_t number);

}  // namespace h264out

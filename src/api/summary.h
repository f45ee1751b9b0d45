#pragma once

#include "engine/statistics.h"
#include "runtime/host_callbacks.h"
#include "settings/internal_settings.h"

namespace h264out {

// Tells the host at the end of a session what has been encoded, line by line.
void print_summary(const HostCallbacks& host, const InternalSettings& settings, const FrameInfo& frame,
                   const EncoderStatistics& statistics, bool aborted);

}  // namespace h264out

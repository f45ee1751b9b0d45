#pragma once

#include <h264out/encoder_settings.h>

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// Frame rates are compared and tabled as frames per second times 100, rounded: 2997.

inline constexpr int32_t kMaxTimeScale = 27'000'000;

// Returns -1 for a number that the timing fields cannot express as a frame rate.
int64_t rate_times_100(double frame_rate);

// The rate of time_scale and num_units_in_tick, 0 if they have none.
int64_t timing_times_100(const EncoderSettings& settings);

// The television system that the frame rate belongs to, or else that of the frame height.
TvSystem tv_system_of_picture(const EncoderSettings& settings);

// Writes the frame rate and what goes with it: timing, video_format and timestamp_flag. The rate is at
// least 100. Timing that has the rate already is kept.
void set_frame_rate(EncoderSettings& settings, int64_t rate);

}  // namespace h264out

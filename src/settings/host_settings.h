#pragma once

#include <h264out/encoder_settings.h>
#include <h264out/host_functions.h>

#include <cstdint>

#include "runtime/host_callbacks.h"

// What the exported functions for settings do. A video type is given by its number or preset code.
namespace h264out {

enum class SettingsResult : int32_t { kValid = 0, kInvalid = 1, kAdjusted = 4 };

// Fills settings for a video type. Width and height 0, structure (interlace_mode) -1 and frame rate 0 ask for
// what is usual. A type without preset becomes Baseline. `name`, if not null, gets the name of the type.
SettingsResult default_settings(int32_t video_type, int32_t width, int32_t height, double frame_rate,
                                int32_t structure, HostGetRc get_rc, EncoderSettings* settings,
                                const char** name);

// Bits of `options` below.
enum SettingsOption : int32_t {
  kAdjustSettings = 1,  // repair what is wrong
  kTolerateLevel = 2,   // settings may need a higher level than theirs
};

SettingsResult check_host_settings(HostGetRc get_rc, EncoderSettings* settings, int32_t options);

// Checks the settings of a new encoder, without repairs. Also tells a host without printers what is wrong.
SettingsResult check_host_settings(const HostCallbacks& host, EncoderSettings& settings);

// The settings with what the check of a new encoder completes and changes unasked. Those that it would refuse
// stay as they are. Prints nothing.
EncoderSettings settings_as_coded(const EncoderSettings& settings);

// Trades speed for quality: 0 is the fastest, 15 the best level. Prints nothing.
void set_performance(EncoderSettings* settings, int32_t level);

}  // namespace h264out

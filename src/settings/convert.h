#pragma once

#include <h264out/encoder_settings.h>

#include "settings/internal_settings.h"

// Between the host's settings and the encoder's own.
namespace h264out {

// Takes any record, checked or not; what is out of range is left to the clamping. What the host cannot set
// has its default.
InternalSettings settings_public_to_internal(const EncoderSettings& host);

// The way back, as far as the host's record has a place for it: what is only passed through to the stream's
// auxiliary pictures, the sample depths and the limits of picture sizes stay 0.
EncoderSettings settings_internal_to_public(const InternalSettings& settings, const FrameInfo& frame);

// Makes frame_rate, time_scale and num_units_in_tick agree, frame_rate having the last word where it is
// given.
void settings_normalize_frame_rate(EncoderSettings& host);

// Tells readers of the professional camera formats what they have before them; 0 for all other video types.
int32_t settings_format_class_code(const EncoderSettings& host);

}  // namespace h264out

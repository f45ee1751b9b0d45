#pragma once

#include <h264out/encoder_settings.h>

#include "settings/internal_settings.h"

// Conversion between the host's settings and the encoder's own.
namespace h264out {

// Takes any record, checked or not; what is out of range is left to the clamping. What the host cannot set
// has its default.
InternalSettings to_internal_settings(const EncoderSettings& host);

// Converts back. Fields for which the encoder has nothing to report stay 0, among them the sample depths, the
// limits of picture sizes, and what describes auxiliary pictures.
EncoderSettings to_encoder_settings(const InternalSettings& settings, const FrameInfo& frame);

// Makes frame_rate, time_scale and num_units_in_tick agree, frame_rate having the last word where it is
// given.
void normalise_frame_rate(EncoderSettings& host);

// The class code by which readers of professional camera formats know frame size, rate and scan of a stream.
// It is 0 for all other video types.
int32_t format_class_code(const EncoderSettings& host);

}  // namespace h264out

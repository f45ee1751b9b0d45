// From the command line to the settings of an encoder.
#pragma once

#include <h264out/encoder_settings.h>

#include "options.h"

// Settings that the encoder accepts. Throws a Failure.
EncoderSettings make_settings(const Options& options, const VideoFormat& format);

// Shows the video types with their numbers.
void list_types();

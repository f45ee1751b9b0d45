// Makes the settings of an encoder from the command line.
#pragma once

#include <h264out/encoder_settings.h>

#include "options.h"

// Returns settings that the encoder accepts. Throws a Failure if there are none.
EncoderSettings make_settings(const Options& options, const VideoFormat& format);

// Shows the video types with their numbers.
void list_types();

// Remarks about what an encoding changes without being asked to.
#pragma once

#include <h264out/encoder_settings.h>

#include <string>

#include "options.h"

// Prints a line for everything that the encoder makes otherwise than the command line or the header of the
// file says. `settings` are those that were asked for, `checked` those that the encoder uses, and `type` is
// the name of the video type.
void say_what_changes(const Options& options, const VideoFormat& format, const EncoderSettings& settings,
                      const EncoderSettings& checked, const std::string& type);

// What an encoding changes that somebody may have counted on.
#pragma once

#include <h264out/encoder_settings.h>

#include <string>

#include "options.h"

// Says in a line each what the encoder makes otherwise than the command line or the header of the file have
// it. `settings` are those that were wished for, `checked` those that it uses, `type` the name of the video
// type.
void say_what_changes(const Options& options, const VideoFormat& format, const EncoderSettings& settings,
                      const EncoderSettings& checked, const std::string& type);

// The defaults of a video type, made to fit a video.
#pragma once

#include <h264out/encoder_settings.h>

#include "options.h"

constexpr int32_t kLastType = 106;  // larger numbers are preset codes

struct Defaults {
  EncoderSettings settings;
  const char* name = "";
  bool fit = false;  // the video's size and rate
};

// Throws a Failure that says why a type does not take this video.
Defaults choose_defaults(const Options& options, const VideoFormat& format);

// What the header of the file says, as far as the type allows it.
void follow_file(EncoderSettings& settings, const VideoFormat& format);

// A profile that any video may use, not an application with rules of its own.
bool is_generic(int32_t video_type);

// Whether an encoder would take the settings. Prints nothing.
bool is_accepted(EncoderSettings settings);

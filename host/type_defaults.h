// Finds the defaults of a video type for the input video.
#pragma once

#include <h264out/encoder_settings.h>
#include <h264out/video_types.h>

#include "options.h"

constexpr int32_t kLastType = H264OUT_TYPE_COUNT - 1;  // larger numbers are preset codes

struct Defaults {
  EncoderSettings settings;
  const char* name = "";
  bool fit = false;  // the video's size and rate
};

// Returns the defaults of the type for this video, or throws a Failure that says why the type does not take
// it.
Defaults choose_defaults(const Options& options, const VideoFormat& format);

// Throws Failure if H.264 has no such rate, and the type doesn't have it either.
void check_frame_rate(const EncoderSettings& settings);

// Changes the settings to what the header of the file says, as far as the type allows it.
void follow_file(EncoderSettings& settings, const VideoFormat& format);

// Returns true for a type that is just a profile, for any video, and not an application with rules of its
// own.
bool is_generic(int32_t video_type);

// Returns true if an encoder would take the settings. Prints nothing.
bool is_accepted(EncoderSettings settings);

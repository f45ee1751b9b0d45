#include "settings.h"

#include <h264out/h264out.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "console.h"
#include "failure.h"

namespace {

constexpr int32_t kLastType = 106;  // larger numbers are preset codes

// The defaults of a type for this video.
EncoderSettings default_settings(const Options& options, const VideoFormat& format) {
  EncoderSettings settings;
  const char* name = "";
  const int32_t result =
      h264OutVideoDefaultSettings(options.type, format.width, format.height, format.frame_rate(),
                                  options.structure, get_rc, &settings, &name);
  if (result == H264OUT_ERROR) throw Failure(take_error("there are no settings for this video"));

  // An unknown type gives the settings of type 0, and a size or rate that the type doesn't know those of
  // another.
  const bool known =
      options.type <= kLastType ? settings.video_type == options.type : settings.video_type != 0;
  if (!known) throw Failure("there is no video type " + std::to_string(options.type) + "; see --list-types");
  if (settings.width != format.width || settings.height != format.height ||
      std::abs(settings.frame_rate - format.frame_rate()) > 0.01) {
    char text[200];
    std::snprintf(text, sizeof text, "%s does not take %dx%d at %.2f frames/s; it would take %dx%d at %.2f",
                  name, format.width, format.height, format.frame_rate(), settings.width, settings.height,
                  settings.frame_rate);
    throw Failure(text);
  }
  return settings;
}

void set_bitrate(EncoderSettings& settings, int32_t bitrate) {
  settings.bit_rate = bitrate;
  settings.max_bit_rate = std::max(settings.max_bit_rate, bitrate);
  // The buffer must hold four frames.
  const double bits = 4.0 * settings.max_bit_rate * settings.num_units_in_tick / settings.time_scale;
  const double unit = settings.vbv_buffer_units == H264OUT_BUFFER_PERCENT ? 8 : 1;
  settings.bit_rate_buffer_size =
      std::max(settings.bit_rate_buffer_size, static_cast<int32_t>(std::ceil(bits / unit)));
}

void set_value(void* field, int32_t, const std::string& text, const std::string& name) {
  const auto value = static_cast<int32_t>(parse_number(text, name));
  std::memcpy(field, &value, sizeof value);
}

void set_value(void* field, uint32_t, const std::string& text, const std::string& name) {
  const auto value = static_cast<uint32_t>(parse_number(text, name, INT32_MIN, UINT32_MAX));
  std::memcpy(field, &value, sizeof value);
}

void set_value(void* field, uint8_t, const std::string& text, const std::string& name) {
  *static_cast<uint8_t*>(field) = static_cast<uint8_t>(parse_number(text, name, 0, 255));
}

void set_value(void* field, double, const std::string& text, const std::string& name) {
  char* end = nullptr;
  const double value = std::strtod(text.c_str(), &end);
  if (text.empty() || *end != 0) throw Failure(name + ": '" + text + "' is not a number");
  std::memcpy(field, &value, sizeof value);
}

template <typename Type>
void set_values(void* field, size_t count, std::string values, const std::string& name) {
  for (size_t i = 0;; ++i) {
    if (i == count) throw Failure(name + " takes " + std::to_string(count) + " value(s) at most");
    const size_t comma = values.find(',');
    set_value(static_cast<Type*>(field) + i, Type{}, values.substr(0, comma), name);
    if (comma == std::string::npos) return;
    values.erase(0, comma + 1);
  }
}

// FIELD=VALUE
void set_field(EncoderSettings& settings, const std::string& assignment) {
  const size_t equals = assignment.find('=');
  if (equals == std::string::npos) throw Failure("--set takes FIELD=VALUE, not " + assignment);
  const std::string name = assignment.substr(0, equals), values = assignment.substr(equals + 1);
  uint8_t* const record = reinterpret_cast<uint8_t*>(&settings);
#define SET_FIELD(field, type, count, offset) \
  if (name == #field) return set_values<type>(record + (offset), count, values, name);
  H264OUT_ENCODER_SETTINGS_FIELDS(SET_FIELD)
#undef SET_FIELD
  throw Failure("--set: the settings have no field " + name);
}

}  // namespace

EncoderSettings make_settings(const Options& options, const VideoFormat& format) {
  EncoderSettings settings = default_settings(options, format);
  settings.write_settings_info = 0;  // needs a module that this program does not bring
  if (options.performance) h264OutVideoPerformance(&settings, nullptr, *options.performance, nullptr);
  if (options.threads) settings.num_threads = *options.threads;
  if (options.bitrate) set_bitrate(settings, *options.bitrate);
  if (options.qp) {
    settings.bit_rate_mode = H264OUT_RATE_CONSTANT_QUANT;
    settings.quant_pI = settings.quant_pP = settings.quant_pB = *options.qp;
  }
  const int32_t default_level = settings.level_id;
  for (const std::string& field : options.fields) set_field(settings, field);
  if (options.pass != 0 && settings.bit_rate_mode == H264OUT_RATE_CONSTANT_QUANT)
    throw Failure("--pass needs a bit rate; with constant quantisers there is nothing to plan");

  // The defaults of many types have a fixed level. What is beyond it may still be fine for a higher one.
  take_error("");
  EncoderSettings checked = settings;
  if (h264OutVideoChkSettings(get_rc, &checked, 0, nullptr) != H264OUT_ERROR) return checked;
  const std::string error = take_error("the encoder refuses these settings");
  if (settings.level_id != default_level) throw Failure(error);
  settings.level_id = H264OUT_LEVEL_AUTO;
  if (h264OutVideoChkSettings(get_rc, &settings, 0, nullptr) == H264OUT_ERROR) throw Failure(error);
  return settings;
}

void list_types() {
  for (int32_t type = 0; type <= kLastType; ++type) {
    EncoderSettings settings;
    const char* name = "";
    const int32_t result = h264OutVideoDefaultSettings(type, 0, 0, 0, -1, get_rc, &settings, &name);
    if (result != H264OUT_ERROR && settings.video_type == type) std::printf("%3d  %s\n", type, name);
  }
}

#include "settings.h"

#include <h264out/h264out.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "console.h"
#include "failure.h"
#include "fields.h"
#include "remarks.h"
#include "type_defaults.h"

namespace {

void set_bitrate(EncoderSettings& settings, int32_t bitrate) {
  settings.bit_rate = bitrate;
  settings.max_bit_rate = std::max(settings.max_bit_rate, bitrate);
  // The buffer must hold four frames.
  const double bits = 4.0 * settings.max_bit_rate * settings.num_units_in_tick / settings.time_scale;
  const double unit = settings.vbv_buffer_units == H264OUT_BUFFER_PERCENT ? 8 : 1;
  settings.bit_rate_buffer_size =
      std::max(settings.bit_rate_buffer_size, static_cast<int32_t>(std::ceil(bits / unit)));
}

// The check takes interlaced video for progressive where the level has no other.
void check_structure(const EncoderSettings& settings, const EncoderSettings& checked,
                     const std::string& reason = "") {
  if (settings.interlace_mode != H264OUT_PROGRESSIVE && checked.interlace_mode == H264OUT_PROGRESSIVE)
    throw Failure(
        "these settings need a level that has no interlaced video; --structure 0 codes whole frames." +
        reason);
}

// Returns the settings as the encoder will use them. The defaults of many types have a fixed level. With a
// generic profile, what that level does not allow is tried with a higher one.
EncoderSettings check(const EncoderSettings& settings, bool has_default_level) {
  take_error("");
  EncoderSettings checked = settings;
  if (h264OutVideoChkSettings(get_rc, &checked, 0, nullptr) != H264OUT_ERROR) {
    check_structure(settings, checked);
    return checked;
  }
  const std::string error = take_error("the encoder refuses these settings");
  if (!has_default_level || !is_generic(settings.video_type)) throw Failure(error);
  checked = settings;
  checked.level_id = H264OUT_LEVEL_AUTO;
  if (h264OutVideoChkSettings(get_rc, &checked, 0, nullptr) == H264OUT_ERROR) throw Failure(error);
  check_structure(settings, checked, " " + error);
  return checked;
}

// Without a word from the host, the encoder takes every video of up to 720 columns for one of standard
// definition, also a high one as from a phone.
void set_colours(EncoderSettings& settings) {
  constexpr int32_t kBt709 = 1;
  constexpr int32_t kMostColumns = 720, kMostLines = 576;  // of standard definition
  const bool named = settings.colour_primaries != 0 || settings.transfer_characteristics != 0 ||
                     settings.matrix_coefficients != 0;
  if (named || settings.width > kMostColumns || settings.height <= kMostLines) return;
  settings.colour_primaries = settings.transfer_characteristics = settings.matrix_coefficients = kBt709;
}

// The second pass spreads the bits of an average rate.
void check_passes(const EncoderSettings& checked, const std::string& type) {
  if (checked.bit_rate_mode != H264OUT_RATE_CBR && checked.bit_rate_mode != H264OUT_RATE_VBR)
    throw Failure("--pass: " + type + " with bit_rate_mode=" + std::to_string(checked.bit_rate_mode) +
                  " aims at no average bit rate, so there is nothing to plan");
}

}  // namespace

EncoderSettings make_settings(const Options& options, const VideoFormat& format) {
  const Defaults defaults = choose_defaults(options, format);
  EncoderSettings settings = defaults.settings;
  settings.write_settings_info = 0;  // needs a module that this program does not bring
  follow_file(settings, format);
  if (options.performance) h264OutVideoPerformance(&settings, nullptr, *options.performance, nullptr);
  if (options.threads) settings.num_threads = *options.threads;
  if (options.bitrate) set_bitrate(settings, *options.bitrate);
  if (options.qp) {
    settings.bit_rate_mode = H264OUT_RATE_CONSTANT_QUANT;
    settings.quant_pI = settings.quant_pP = settings.quant_pB = *options.qp;
    // Only rate control looks seconds ahead.
    settings.hrd_preview = settings.buffering = settings.encoding_buffering = 0;
  }
  const int32_t default_level = settings.level_id;
  for (const std::string& field : options.fields) set_field(settings, field);
  check_frame_rate(settings);
  set_colours(settings);

  if (options.qp && settings.bit_rate_mode == H264OUT_RATE_CONSTANT_QUANT && !is_accepted(settings)) {
    EncoderSettings with_bit_rate = settings;
    with_bit_rate.bit_rate_mode = defaults.settings.bit_rate_mode;
    if (is_accepted(with_bit_rate))
      throw Failure(std::string("--qp: ") + defaults.name + " needs a bit rate: use --bitrate");
  }
  const EncoderSettings checked = check(settings, settings.level_id == default_level);
  if (options.pass != 0) check_passes(checked, defaults.name);
  say_what_changes(options, format, settings, checked, defaults.name);
  return checked;
}

void list_types() {
  for (int32_t type = 0; type <= kLastType; ++type) {
    EncoderSettings settings;
    const char* name = "";
    const int32_t result = h264OutVideoDefaultSettings(type, 0, 0, 0, -1, get_rc, &settings, &name);
    if (result != H264OUT_ERROR && settings.video_type == type) std::printf("%3d  %s\n", type, name);
  }
}

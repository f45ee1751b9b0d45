#pragma once

#include <h264out/encoder_settings.h>

#include <array>
#include <cstdint>
#include <span>

#include "settings/checks.h"
#include "settings/host_fields.h"
#include "settings/report.h"

// A preset is what a video type makes of the host's settings: defaults that suit it, and rules. Types are
// rows of data; what a family of types does in its own way is in its functions. Both are in presets/.
namespace h264out {

// Marks a structure that the host leaves to the preset.
inline constexpr int32_t kAnyStructure = -1;

// The frames that a host asks for, or has in its settings.
struct PictureFormat {
  int32_t width;
  int32_t height;
  int32_t structure;  // interlace_mode, or kAnyStructure
  int64_t rate;       // frames per second times 100, 0 if not given
};

struct Ratio {
  int32_t x;
  int32_t y;
  friend bool operator==(const Ratio&, const Ratio&) = default;
};

// Picture formats that a video type admits, one for each rate. Where several have the rate that is asked
// for, the first is the usual one.
struct Format {
  int32_t width;
  int32_t height;
  int32_t structure = H264OUT_PROGRESSIVE;
  std::array<int32_t, 6> rates = {};
  Ratio sar = {1, 1};
  int32_t level = 0;  // level_id that goes with it, 0 for that of the preset
  int32_t mbits = 0;  // bit rate that goes with it, in Mbit/s
  int32_t max_mbits = 0;

  bool has_rate(int64_t rate) const;
};

// A value that a preset gives to a field. Families may insist on it, too.
struct Prescribed {
  Field field;
  int32_t value;
};

struct PresetFamily;

struct Preset {
  int32_t video_type;
  const PresetFamily* family;
  int32_t profile;
  int32_t level;
  int32_t search_range;
  int32_t references;
  int32_t rate_mode;
  int32_t bit_rate;
  int32_t max_bit_rate;
  PictureFormat usual;                      // for what the host doesn't ask for
  std::span<const Prescribed> values = {};  // beyond what all presets start from
  std::span<const Format> formats = {};
};

// One use of a preset on a host's settings.
struct PresetRun {
  const Preset& preset;
  EncoderSettings& s;
  Report& report;
  const char* name;                // of the video type
  bool applying;                   // the settings are being made, not checked
  const Format* format = nullptr;  // the row that the picture format belongs to
};

struct PresetFamily {
  // Completes the picture format, and brings it to one that the type admits.
  Verdict (*check_picture)(PresetRun& run, PictureFormat& picture);
  // Writes the defaults that are more than values; frame rate and picture format are there already.
  void (*set_defaults)(PresetRun& run);
  void (*set_bit_rates)(PresetRun& run);
  // The rules of the type. Null: it has none but those for all settings.
  void (*check)(PresetRun& run);
};

// Returns null for a type without preset.
const Preset* find_preset(int32_t video_type);

// Fills the settings with those of the preset. Returns kInvalid, and leaves the settings empty, if the type
// has no such picture format.
Verdict apply_preset(const Preset& preset, PictureFormat picture, EncoderSettings& s,
                     const HostCallbacks& host);

// Checks the rules of the type, then those for all settings; arguments as in check_settings().
Verdict check_with_preset(const Preset& preset, EncoderSettings& s, const HostCallbacks& host, bool adjust,
                          bool lenient);

// --- These are common pieces for families.

void set_values(EncoderSettings& s, std::span<const Prescribed> values);

// Writes the rates as they are. The buffer is in bits.
void write_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate,
                     int32_t buffer);

// Writes the rates after rounding them to what the HRD parameters can express.
void set_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate, int32_t buffer);

// Does the same with a buffer for four seconds, or the largest one of the level if that is smaller.
void set_usual_bit_rates(PresetRun& run);
void set_usual_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate);

}  // namespace h264out

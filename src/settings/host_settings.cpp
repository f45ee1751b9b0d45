#include "settings/host_settings.h"

#include <optional>
#include <utility>

#include "settings/convert.h"
#include "settings/frame_rate.h"
#include "settings/performance.h"
#include "settings/preset.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int32_t kUsualPerformance = 9;

// Messages of the checks are for hosts that have printers. (Errors of a call are also printed without.)
HostCallbacks check_printers(HostGetRc get_rc) {
  return HostCallbacks(get_rc, HostCallbacks::MissingPrinters::kAreSilent);
}

SettingsResult result_of(Verdict verdict) {
  switch (verdict) {
    case Verdict::kValid:
      return SettingsResult::kValid;
    case Verdict::kAdjusted:
      return SettingsResult::kAdjusted;
    default:
      return SettingsResult::kInvalid;
  }
}

const Preset& preset_or_baseline(int32_t video_type) {
  const Preset* preset = find_preset(video_type);
  return preset ? *preset : *find_preset(H264OUT_TYPE_BASELINE);
}

// What an encoder makes of the settings, if it takes them without repairs.
std::optional<EncoderSettings> accepted(const Preset& preset, EncoderSettings settings) {
  settings.video_type = preset.video_type;
  normalise_frame_rate(settings);
  if (check_with_preset(preset, settings, check_printers(nullptr), false, false) == Verdict::kInvalid) {
    return std::nullopt;
  }
  return settings;
}

// A repair can break a rule that was checked before it: a frame cut to its level has fewer rows for slices.
// The next pass mends that, unless two rules exclude each other, as a disc format and too low a level do.
Verdict repair(const Preset& preset, EncoderSettings& settings, const HostCallbacks& host, bool lenient) {
  constexpr int kMostPasses = 4;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const Verdict verdict = check_with_preset(preset, settings, host, true, lenient);
    if (verdict == Verdict::kInvalid) break;
    if (accepted(preset, settings)) return pass == 0 ? verdict : Verdict::kAdjusted;
  }
  return Verdict::kInvalid;
}

// `host` prints errors of the call, and `checks` what is wrong with the settings.
SettingsResult check_settings_of_call(const HostCallbacks& host, const HostCallbacks& checks,
                                      EncoderSettings& settings, int32_t options) {
  const int32_t video_type = video_type_from_code(settings.video_type);
  const Preset* preset = find_preset(video_type);
  if (!preset) {
    checks.inf_printf("Chosen preset either unknown or not available in this encoder version.");
    host.err_printf("There is no video type %d.", settings.video_type);
    host.err_printf("Failed to create validator instance.");
    return SettingsResult::kInvalid;
  }
  settings.video_type = video_type;
  normalise_frame_rate(settings);
  const bool lenient = (options & kTolerateLevel) != 0;
  if ((options & kAdjustSettings) != 0) return result_of(repair(*preset, settings, checks, lenient));
  return result_of(check_with_preset(*preset, settings, checks, false, lenient));
}

}  // namespace

SettingsResult default_settings(int32_t video_type, int32_t width, int32_t height, double frame_rate,
                                int32_t structure, HostGetRc get_rc, EncoderSettings* settings,
                                const char** name) {
  if (!settings) {
    HostCallbacks(get_rc).err_printf("Invalid pointer to encoder parameter structure.");
    return SettingsResult::kInvalid;
  }
  const HostCallbacks host = check_printers(get_rc);
  video_type = video_type_from_code(video_type);
  const Preset& preset = preset_or_baseline(video_type);
  if (preset.video_type != video_type) {
    host.inf_printf("Chosen preset either unknown or not available in this encoder version. %s is set.",
                    video_type_name(preset.video_type));
  }
  const Verdict verdict =
      apply_preset(preset, {width, height, structure, rate_times_100(frame_rate)}, *settings, host);
  if (verdict == Verdict::kInvalid) return SettingsResult::kInvalid;
  apply_performance_level(*settings, kUsualPerformance);
  check_with_preset(preset, *settings, host, true, true);
  if (name) *name = video_type_name(preset.video_type);
  return result_of(verdict);
}

SettingsResult check_host_settings(HostGetRc get_rc, EncoderSettings* settings, int32_t options) {
  const HostCallbacks host(get_rc);
  if (settings) return check_settings_of_call(host, check_printers(get_rc), *settings, options);
  host.err_printf("No settings were given.");
  return SettingsResult::kInvalid;
}

SettingsResult check_host_settings(const HostCallbacks& host, EncoderSettings& settings) {
  return check_settings_of_call(host, host, settings, 0);
}

EncoderSettings settings_as_coded(const EncoderSettings& settings) {
  const Preset* preset = find_preset(video_type_from_code(settings.video_type));
  return preset ? accepted(*preset, settings).value_or(settings) : settings;
}

void set_performance(EncoderSettings* settings, int32_t level) {
  if (!settings) return;
  settings->video_type = video_type_from_code(settings->video_type);
  apply_performance_level(*settings, level);
  const Preset& preset = preset_or_baseline(settings->video_type);
  const int32_t wanted = settings->interlace_mode;
  check_with_preset(preset, *settings, check_printers(nullptr), true, true);
  // Nobody hears this check. If the level has no interlaced video, the host's next one finds that, too, and
  // says so.
  const int32_t repaired = std::exchange(settings->interlace_mode, wanted);
  if (!accepted(preset, *settings)) settings->interlace_mode = repaired;
}

}  // namespace h264out

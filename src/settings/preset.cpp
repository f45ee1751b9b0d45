/*
 * Fills and checks settings by the row of a video type. find_preset() looks the row up;
 * apply_preset() then settles the picture format, writes defaults from the general to the
 * particular and ends with the bit rates, while check_with_preset() runs the type's own rules
 * before those for all settings. Both hand a PresetRun to the family's functions, which share
 * through it the settings, the report and the format row that was matched.
 */
#include "settings/preset.h"

#include <algorithm>

#include "settings/frame_rate.h"
#include "settings/hrd_scale.h"
#include "settings/levels.h"
#include "settings/presets/presets.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

void set_common_defaults(EncoderSettings& s, const PresetRun& run, const PictureFormat& picture) {
// Expands the field table into one assignment per entry, so this overwrites whatever those fields
// held; the values of the row must come after it. Lists expand to nothing and keep the zeros of
// the empty settings.
#define H264OUT_FIELD(number, name, preset, ...) s.name = preset;
#define H264OUT_FIELD_LIST(...)
#define H264OUT_FIELD_CHECK H264OUT_FIELD
#include "settings/host_fields.def"
  const Preset& preset = run.preset;
  s.video_type = preset.video_type;
  s.profile_id = preset.profile;
  s.level_id = run.format && run.format->level != 0 ? run.format->level : preset.level;
  s.search_range = preset.search_range;
  s.num_reference_frames = preset.references;
  s.width = picture.width;
  s.height = picture.height;
  s.interlace_mode = picture.structure;
  if (run.format) {
    s.sar_width = run.format->sar.x;
    s.sar_height = run.format->sar.y;
  }
  set_frame_rate(s, picture.rate);
}

// Switches off the tools that the profile does not have, before the values of the type are set.
void set_profile_defaults(EncoderSettings& s) {
  if (s.profile_id < H264OUT_PROFILE_HIGH) s.enable_intra_8x8 = s.enable_inter_8x8 = 0;
  if (s.profile_id == H264OUT_PROFILE_BASELINE) {
    s.reordering_delay = 1;
    s.entropy_coding_mode = 0;
    s.me_weighted_p_mode = s.me_weighted_b_mode = 0;
    s.interlace_mode = H264OUT_PROGRESSIVE;
  }
  if (s.reordering_delay == 1) {
    s.leading_b_frames = s.adaptive_b_frames = s.b_slice_reference = s.b_slice_pyramid = 0;
  }
}

// Takes the format from the settings through the family's check and writes it back, even where the
// verdict is kInvalid. The rate is not copied back here.
Verdict check_picture(PresetRun& run) {
  EncoderSettings& s = run.s;
  PictureFormat picture = {s.width, s.height, s.interlace_mode, rate_times_100(s.frame_rate)};
  const Verdict verdict = run.preset.family->check_picture(run, picture);
  s.width = picture.width;
  s.height = picture.height;
  s.interlace_mode = picture.structure;
  return verdict;
}

}  // namespace

bool Format::has_rate(int64_t rate) const {
  // Unused places in `rates` are 0, so without the first test a rate that was not given would
  // match them.
  return rate != 0 && std::ranges::find(rates, rate) != rates.end();
}

const Preset* find_preset(int32_t video_type) {
  for (std::span<const Preset> family : {kGenericPresets, kStreamingPresets, kDevicePresets, kDiscPresets,
                                         kCffPresets, kLongGopPresets, kIntraPresets}) {
    const auto found = std::ranges::find(family, video_type, &Preset::video_type);
    // Points into the static table, not into the local span, so it stays valid.
    if (found != family.end()) return &*found;
  }
  return nullptr;
}

Verdict apply_preset(const Preset& preset, PictureFormat picture, EncoderSettings& s,
                     const HostCallbacks& host) {
  s = {};
  s.video_type = preset.video_type;
  Report report(host, true);
  PresetRun run{preset, s, report, video_type_name(preset.video_type), true};
  const Verdict verdict = preset.family->check_picture(run, picture);
  if (verdict == Verdict::kInvalid) return verdict;

  // From here on later steps overwrite earlier ones: common defaults, profile, values of the row,
  // family. Bit rates come last because their buffer limit reads level_id and vui_presentation,
  // which the family may have set.
  set_common_defaults(s, run, picture);
  set_profile_defaults(s);
  set_values(s, preset.values);
  if (preset.family->set_defaults) preset.family->set_defaults(run);
  preset.family->set_bit_rates(run);
  return verdict;
}

Verdict check_with_preset(const Preset& preset, EncoderSettings& s, const HostCallbacks& host, bool adjust,
                          bool lenient) {
  if (!preset.family->check) return check_settings(s, host, adjust, lenient);
  Report report(host, adjust);
  PresetRun run{preset, s, report, video_type_name(preset.video_type), false};
  if (check_picture(run) == Verdict::kInvalid) return Verdict::kInvalid;
  preset.family->check(run);
  // When adjusting, broken rules do not stop the run; otherwise one error ends it before the
  // general checks.
  if (report.errors() != 0 && !adjust) {
    report.informed("%d error(s) found during %s check.", report.errors(), run.name);
    return Verdict::kInvalid;
  }
  const int32_t structure = s.interlace_mode;
  const Verdict verdict = check_settings(s, host, adjust, lenient);
  // The type may have this format only as fields, which the level doesn't have.
  const bool lost_fields = verdict != Verdict::kInvalid && !adjust && s.interlace_mode != structure;
  return lost_fields ? std::max(verdict, check_picture(run)) : verdict;
}

void set_values(EncoderSettings& s, std::span<const Prescribed> values) {
  for (const Prescribed& value : values) s.*value.field.member = value.value;
}

void write_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate,
                     int32_t buffer) {
  s.bit_rate_mode = mode;
  s.bit_rate = bit_rate;
  s.max_bit_rate = max_bit_rate;
  s.bit_rate_buffer_size = s.vbv_buffer_units == H264OUT_BUFFER_PERCENT ? buffer / 8 : buffer;
}

void set_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate, int32_t buffer) {
  // The first rate chooses the scale of both.
  const int32_t scaled_rate = scale_for_stream(bit_rate, kBitRateShift, s.bit_rate_scale);
  const int32_t scaled_max = scale_for_stream(max_bit_rate, kBitRateShift, s.bit_rate_scale);
  write_bit_rates(s, mode, scaled_rate, scaled_max,
                  scale_for_stream(buffer, kCpbSizeShift, s.cpb_size_scale));
}

void set_usual_bit_rates(EncoderSettings& s, int32_t mode, int32_t bit_rate, int32_t max_bit_rate) {
  // In 64 bits, since four seconds at 900 Mbit/s are 3,600,000,000 bits, more than an int32_t
  // holds. The limit below brings the result back into range.
  const int64_t buffer = int64_t{max_bit_rate} * 4;
  // With an automatic level there is no table to ask, so this limit holds; it is reached from 2
  // Mbit/s on.
  int32_t limit = 8'000'000;
  const bool vcl = (s.vui_presentation & H264OUT_VUI_VCL_HRD) != 0;
  if (s.level_id != H264OUT_LEVEL_AUTO) limit = level_max_cpb(vcl, s.profile_id, s.level_id);
  set_bit_rates(s, mode, bit_rate, max_bit_rate, static_cast<int32_t>(std::min<int64_t>(buffer, limit)));
}

void set_usual_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  set_usual_bit_rates(run.s, preset.rate_mode, preset.bit_rate, preset.max_bit_rate);
}

}  // namespace h264out

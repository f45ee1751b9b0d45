/*
 * Builds the presets for Blu-ray and AVCHD discs, which share one family of functions. The picture
 * check completes rate and structure and then matches the picture against the formats of the
 * preset. The defaults and the final check apply the same two tables, kRequired and
 * own_requirements, first to set the values and later to insist on them. The final check also
 * reads run.format, the matched row, so a format has to be chosen before it runs.
 */
#include <algorithm>
#include <cmath>

#include "settings/levels.h"
#include "settings/presets/presets.h"
#include "settings/presets/rules.h"

// Video types for discs: Blu-ray and AVCHD.
namespace h264out {
namespace {

// The last pair is the sample aspect ratio: 1440 samples at 4:3 cover the width of 1920, as 1440 *
// 4 / 3 shows. The ratios of the 576 and 480 rows must agree with the notes in check_disc, which
// name them as the adjusted values.
constexpr Format kDiscFormats[] = {
    {1920, 1080, H264OUT_INTERLACED, {2500, 2997}},
    {1920, 1080, H264OUT_PROGRESSIVE, {2400, 2398, 2397}},
    {1440, 1080, H264OUT_INTERLACED, {2997, 2500}, {4, 3}},
    {1440, 1080, H264OUT_PROGRESSIVE, {2400, 2398, 2397}, {4, 3}},
    {1280, 720, H264OUT_PROGRESSIVE, {5994, 5000, 2400, 2398, 2397}},
    {720, 576, H264OUT_INTERLACED, {2500}, {12, 11}},
    {720, 480, H264OUT_INTERLACED, {2997}, {10, 11}},
};

constexpr Format kAvchdProgressiveFormats[] = {
    {1920, 1080, H264OUT_PROGRESSIVE, {5994}},
    {1440, 1080, H264OUT_PROGRESSIVE, {5000, 5994}, {4, 3}},
    {1920, 1080, H264OUT_PROGRESSIVE, {5000}},
};

constexpr Prescribed kValues[] = {{fields::hrd_maintain, 1},
                                  {fields::reordering_delay, 3},
                                  {fields::constrained_ref_list, 1},
                                  {fields::write_single_sei, 1}};
constexpr Prescribed kRequired[] = {{fields::chroma_format, H264OUT_CHROMA_420},
                                    {fields::bit_depth_luma, 8},
                                    {fields::bit_depth_chroma, 8},
                                    {fields::extended_sar, 0}};
constexpr Prescribed kBluRayRequired[] = {{fields::write_settings_info, 0},
                                          {fields::frame_num_gaps_allowed_flag, 0}};
// Profile and level repeat what avchd_progressive() builds its preset with, kHigh and 42. Change
// them together, or the preset breaks its own rule.
constexpr Prescribed kProgressiveRequired[] = {
    {fields::profile_id, kHigh}, {fields::level_id, 42}, {fields::fixed_frame_rate, 1}};

// What the type requires beyond the rest of the family.
std::span<const Prescribed> own_requirements(const PresetRun& run) {
  switch (run.preset.video_type) {
    case H264OUT_TYPE_AVCHD:
      // An empty span: plain AVCHD adds nothing, so setting and requiring it have no effect.
      return {};
    case H264OUT_TYPE_AVCHD_PROGRESSIVE:
      return kProgressiveRequired;
    default:
      return kBluRayRequired;
  }
}

// Settles the structure before the formats are searched. An open one silently counts as the usual
// one, with a notice; any other value fails unless the report adjusts, and is then replaced as
// well.
bool complete_disc_structure(PresetRun& run, PictureFormat& picture) {
  if (picture.structure == H264OUT_PROGRESSIVE || picture.structure == H264OUT_INTERLACED) return true;
  const int32_t wanted = picture.structure;
  const bool interlaced = run.preset.usual.structure == H264OUT_INTERLACED;
  const char* const usual = interlaced ? "interlaced" : "progressive";
  if (wanted != kAnyStructure && !run.report.adjusts()) {
    run.report.failed(
        "Primary check restriction E%d(incorrect picture structure %d): picture structure can be only "
        "progressive or interlaced(for 720x576 and 720x480) for %s.",
        kStructureNumber, wanted, run.name);
    return false;
  }
  picture.structure = run.preset.usual.structure;
  if (wanted == kAnyStructure) {
    run.report.informed("Picture structure was set to %s.", usual);
  } else {
    run.report.failed(
        "Primary check restriction E%d(incorrect picture structure %d): picture structure can be only "
        "progressive or interlaced for %s. Adjusted to %s.",
        kStructureNumber, wanted, run.name, usual);
  }
  return true;
}

Verdict check_disc_picture(PresetRun& run, PictureFormat& picture) {
  const bool lines_720 = picture.width == 1280 && picture.height == 720;
  // The usual rate of disc() is 2500, and kDiscFormats has no 1280x720 row for it. That size
  // therefore gets 2398, which its row lists, when a rate has to be filled in.
  if (!complete_rate(run, picture, lines_720 ? 2398 : run.preset.usual.rate)) return Verdict::kInvalid;
  if (!complete_disc_structure(run, picture)) return Verdict::kInvalid;
  return match_format(run, picture, Verdict::kValid, ". Adjusted to default.", " @");
}

void set_disc_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_values(s, kRequired);
  set_values(s, own_requirements(run));
  switch (run.preset.video_type) {
    case H264OUT_TYPE_BLU_RAY:
    case H264OUT_TYPE_BLU_RAY_HDMV:
      // Rounded up to whole frames, so 23.98 gives 24 and 29.97 gives 30, about one second between
      // IDR frames.
      s.idr_interval = static_cast<int32_t>(std::ceil(s.frame_rate));
      break;
    case H264OUT_TYPE_AVCHD:
      s.idr_interval = 18;
      break;
    case H264OUT_TYPE_AVCHD_PROGRESSIVE:
      s.vui_presentation =
          H264OUT_VUI_CUSTOM | H264OUT_VUI_ASPECT_RATIO | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD;
      break;
  }
  if (run.preset.video_type != H264OUT_TYPE_BLU_RAY) s.slice_arg = 4;
}

void set_disc_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  const int32_t level_cpb = level_max_cpb(false, preset.profile, preset.level);
  // One second at the highest rate, capped by the level and by 30'000'000. The highest rate in
  // kPresets is 28'000'000, so the last cap takes hold only for a faster preset.
  set_bit_rates(run.s, preset.rate_mode, preset.bit_rate, preset.max_bit_rate,
                std::min({preset.max_bit_rate, level_cpb, 30'000'000}));
}

// Television formats come with a narrow and a wide aspect ratio.
void check_tv_sar(PresetRun& run, Ratio narrow, Ratio wide, const char* note) {
  EncoderSettings& s = run.s;
  const Ratio sar = {s.sar_width, s.sar_height};
  if (sar == narrow || sar == wide) return;
  if (run.report.violated(
          note,
          "Preset restriction E%d, E%d(incorrect value SAR %d:%d): for %s %dx%d%s @%5.2f sample aspect ratio "
          "should be equal to %d:%d or %d:%d%s",
          fields::sar_width.number, fields::sar_height.number, sar.x, sar.y, run.name, s.width, s.height,
          s.interlace_mode == H264OUT_PROGRESSIVE ? "p" : "i", s.frame_rate, narrow.x, narrow.y, wide.x,
          wide.y)) {
    // The new ratio comes from the matched row and not from the narrow argument, so run.format
    // must be set.
    s.sar_width = run.format->sar.x;
    s.sar_height = run.format->sar.y;
  }
}

void check_disc(PresetRun& run) {
  require(run, kRequired);
  require(run, own_requirements(run));
  // The height alone tells the television formats apart, as 480 and 576 occur in one row each. The
  // other formats have a single ratio, which require_format_sar checks.
  if (run.s.height == 480) {
    check_tv_sar(run, {10, 11}, {40, 33}, ". Adjusted to 10:11.");
  } else if (run.s.height == 576) {
    check_tv_sar(run, {12, 11}, {16, 11}, ". Adjusted to 12:11.");
  } else {
    require_format_sar(run);
  }
}

constexpr PresetFamily kDisc = {check_disc_picture, set_disc_defaults, set_disc_bit_rates, check_disc};

constexpr Preset disc(int32_t video_type, int32_t level, int32_t bit_rate, int32_t max_bit_rate) {
  return {.video_type = video_type,
          .family = &kDisc,
          .profile = kHigh,
          .level = level,
          .search_range = 255,
          .references = 4,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = max_bit_rate,
          .usual = {0, 0, H264OUT_INTERLACED, 2500},
          .values = kValues,
          .formats = kDiscFormats};
}

// Starts from the common disc preset and swaps in its own formats. The usual picture has to change
// too: interlaced at 2500 matches no row of kAvchdProgressiveFormats, while progressive at 5000
// does.
constexpr Preset avchd_progressive() {
  Preset preset = disc(H264OUT_TYPE_AVCHD_PROGRESSIVE, 42, 28'000'000, 28'000'000);
  preset.usual = {0, 0, H264OUT_PROGRESSIVE, 5000};
  preset.formats = kAvchdProgressiveFormats;
  return preset;
}

constexpr Preset kPresets[] = {
    disc(H264OUT_TYPE_BLU_RAY, 32, 8'000'000, 10'000'000),
    disc(H264OUT_TYPE_BLU_RAY_HDMV, 41, 20'000'000, 24'000'000),
    disc(H264OUT_TYPE_AVCHD, 41, 20'000'000, 21'000'000),
    avchd_progressive(),
};

}  // namespace

constinit const std::span<const Preset> kDiscPresets = kPresets;

}  // namespace h264out

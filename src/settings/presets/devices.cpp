/*
 * Builds the presets for iPod, PSP and Zyra and holds settings to their rules. Each family is a
 * PresetFamily of functions: one completes and checks the picture, an optional one sets further
 * defaults, one sets bit rates and buffer, and one enforces rules on the settings. They share a
 * PresetRun, which carries the preset, the settings being changed and the report. In a picture
 * check, kInvalid refuses the picture and kAdjusted tells that a size was replaced. The rows of
 * kPresets tie video types to families, and kDevicePresets hands them out.
 */
#include <algorithm>

#include "settings/internal_settings.h"
#include "settings/levels.h"
#include "settings/presets/presets.h"
#include "settings/presets/rules.h"

// Video types for portable devices and players.
namespace h264out {
namespace {

// Both sides need at least 16 samples, so a zero or negative side fails. With the limits 480 and
// 272, a picture of 480x270 passes and one of 480x288 does not.
bool within(const PictureFormat& picture, int32_t width, int32_t height) {
  return picture.width >= 16 && picture.width <= width && picture.height >= 16 && picture.height <= height;
}

// Offers the preset's own size for one that does not fit. The result of refuse_combination
// decides: false ends in kInvalid, true has both sides overwritten together. This needs a preset
// with a real usual size, which zyra(), with 0x0, does not give.
Verdict take_usual_size(PresetRun& run, PictureFormat& picture) {
  const PictureFormat& usual = run.preset.usual;
  if (!refuse_combination(run, picture, usual.width, usual.height, H264OUT_PROGRESSIVE,
                          ". Adjusted to default.")) {
    return Verdict::kInvalid;
  }
  picture.width = usual.width;
  picture.height = usual.height;
  return Verdict::kAdjusted;
}

// Pull-down as each frame asks for it may well be none, so it is switched off without a message.
void require_no_pulldown(PresetRun& run) {
  if (run.s.video_pulldown_flag == kPulldownByFrame) run.s.video_pulldown_flag = kNoPulldown;
  require(run, fields::video_pulldown_flag, kNoPulldown);
}

// Any mode but CBR and VBR breaks the rule, and kVbr is the replacement. The caller passes the
// wording, as it differs between types.
void require_cbr_or_vbr(PresetRun& run, const char* rule) {
  const int32_t mode = run.s.bit_rate_mode;
  require_rule(run, mode == H264OUT_RATE_CBR || mode == kVbr, fields::bit_rate_mode, kVbr, rule,
               ". Adjusted to VBR.");
}

// iPod

constexpr Prescribed kIpodValues[] = {{fields::hrd_maintain, 1},
                                      {fields::idr_interval, 32},
                                      {fields::sar_width, 1},
                                      {fields::sar_height, 1},
                                      {fields::use_deblocking_filter, 1}};

Verdict check_ipod_picture(PresetRun& run, PictureFormat& picture) {
  // Only a missing rate is taken from the preset. Rates are in hundredths of a frame per second,
  // so of the given ones 2997 passes the range below and 5000 is refused.
  if (picture.rate == 0) complete_rate(run, picture, run.preset.usual.rate);
  if (picture.rate < 100 || picture.rate > 3000) {
    run.report.failed(
        "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be less than 1.0 fps or "
        "more 30.0 frames per second for %s. No adjustment available.",
        kRateNumber, picture.rate / 100.0, run.name);
    return Verdict::kInvalid;
  }
  const Verdict verdict = complete_structure(run, picture, kProgressiveOnly);
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  const PictureFormat& usual = run.preset.usual;
  // H264OUT_TYPE_IPOD takes exactly its usual 320x240. The 640x480 type treats its usual size as
  // an upper limit, so 480x320 fits there.
  const bool fits = run.preset.video_type == H264OUT_TYPE_IPOD
                        ? picture.width == usual.width && picture.height == usual.height
                        : within(picture, usual.width, usual.height);
  return fits ? verdict : take_usual_size(run, picture);
}

// Limits of the larger type, applied after the common rules of check_ipod. level_id is ten times
// the level, so 31 stands for Level 3.1, breaks the limit and becomes 30 if violated() lets it be
// changed.
void check_ipod_640x480(PresetRun& run) {
  EncoderSettings& s = run.s;
  if (s.level_id > 30 &&
      run.report.violated(
          ". Adjusted to Level 3.0.",
          "Preset restriction E%d(incorrect value %d): for %s level_id can be up to Level 3.0%s",
          fields::level_id.number, s.level_id, run.name)) {
    s.level_id = 30;
  }
  require_cbr_or_vbr(run, "bit_rate_mode can be equal CBR or VBR");
  constexpr int32_t kHighestRate = 2'500'000;
  require_rule(run, s.bit_rate <= kHighestRate, fields::bit_rate, kHighestRate,
               "bit_rate can be equal up to 2.5 Mbps", ". Adjusted.");
  require_rule(run, s.max_bit_rate <= kHighestRate, fields::max_bit_rate, kHighestRate,
               "max_bit_rate can be equal up to 2.5 Mbps", ". Adjusted.");
}

void check_ipod(PresetRun& run) {
  EncoderSettings& s = run.s;
  require(run, fields::profile_id, kBaseline);
  require_no_pulldown(run);
  // Has to come before the next rule, which may lower reordering_delay to 1 and so hide this
  // condition. A delay of 1 leaves no B frames to refer to or to build a pyramid from, so both
  // flags go as well.
  if (s.reordering_delay > 1 && run.report.adjusts()) s.b_slice_reference = s.b_slice_pyramid = 0;
  require_rule(run, s.reordering_delay <= 1, fields::reordering_delay, 1,
               "reordering_delay should be equal 1", ". Adjusted to 1.");
  require_rule(run, s.num_reference_frames <= 2, fields::num_reference_frames, 2,
               "num_reference_frames should not be more than 2", ". Adjusted to 2.");
  require(run, fields::entropy_coding_mode, kEntropyCavlc);
  // The larger type leaves here because the Level 1.3 cap below would clash with the level 30 of
  // its own preset.
  if (run.preset.video_type == H264OUT_TYPE_IPOD_640X480) {
    check_ipod_640x480(run);
    return;
  }
  require_rule(run, s.level_id <= 13, fields::level_id, 13, "level_id can be up to Level 1.3",
               ". Adjusted to Level 1.3.");
  require_cbr_or_vbr(run, "bit_rate_mode can be CBR or VBR");
}

// The slots are picture check, defaults, bit rates and rules. The second is empty: idr_interval is
// the constant 32 from kIpodValues, so nothing has to be worked out from the frame rate.
constexpr PresetFamily kIpod = {check_ipod_picture, nullptr, set_usual_bit_rates, check_ipod};

// PSP

constexpr Prescribed kPspValues[] = {{fields::hrd_maintain, 1},
                                     {fields::reordering_delay, 3},
                                     {fields::min_idr_interval, 2},
                                     {fields::sar_width, 1},
                                     {fields::sar_height, 1},
                                     {fields::constrained_ref_list, 1},
                                     {fields::write_single_sei, 1},
                                     {fields::write_au_delimiters, 1},
                                     {fields::entropy_coding_mode, kEntropyCabac}};

Verdict check_psp_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kProgressiveOnly);
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  // std::max keeps the verdict with the greater value, so this line depends on the order in which
  // Verdict lists its results.
  if (run.preset.video_type != H264OUT_TYPE_PSP)
    return std::max(verdict, check_size_or_enlarge(run, picture));
  // Two television sizes pass although they exceed 480x272: 720x480 and 352x480. A size such as
  // 640x480 is replaced by the usual 320x240 or refused.
  const bool television = (picture.width == 720 || picture.width == 352) && picture.height == 480;
  return television || within(picture, 480, 272) ? verdict : take_usual_size(run, picture);
}

void set_psp_defaults(PresetRun& run) {
  // About one IDR frame per second, with the fraction dropped: 29.97 gives 29. The frame rate must
  // already be in the settings.
  run.s.idr_interval = static_cast<int32_t>(run.s.frame_rate);
}

void set_psp_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  // The buffer holds one second at the highest rate, unless the level allows less. For
  // H264OUT_TYPE_PSP_480X270 that is at most 1'000'000.
  const int32_t buffer = std::min(preset.max_bit_rate, level_max_cpb(false, preset.profile, preset.level));
  set_bit_rates(run.s, preset.rate_mode, preset.bit_rate, preset.max_bit_rate, buffer);
}

// The limits are wider than the values the preset starts with: reordering_delay may reach 10 where
// kPspValues has 3, and there may be 4 reference frames where psp() gives 2. Profile and level are
// limited here for H264OUT_TYPE_PSP alone.
void check_psp(PresetRun& run) {
  const EncoderSettings& s = run.s;
  if (run.preset.video_type == H264OUT_TYPE_PSP) {
    require_rule(run, s.profile_id == kBaseline || s.profile_id == kMain, fields::profile_id, kMain,
                 "profile_id can be equal to Baseline or Main", ". Adjusted to Main.");
    require_rule(run, s.level_id <= 32, fields::level_id, 32, "level_id can be up to Level 3.2",
                 ". Adjusted to Level 3.2.");
  }
  require_no_pulldown(run);
  require_rule(run, s.reordering_delay <= 10, fields::reordering_delay, 10,
               "reordering_delay should be less or equal to 10", ". Adjusted to 10.");
  require_rule(run, s.num_reference_frames <= 4, fields::num_reference_frames, 4,
               "num_reference_frames should be equal to 4 or less", ". Adjusted to 4.");
  require_cbr_or_vbr(run, "bit_rate_mode can be CBR or VBR");
  require(run, fields::b_slice_reference, 0);
  require(run, fields::b_slice_pyramid, 0);
}

constexpr PresetFamily kPsp = {check_psp_picture, set_psp_defaults, set_psp_bit_rates, check_psp};

// Zyra

constexpr Format kZyraFormats[] = {
    {1920, 1080, H264OUT_INTERLACED, {2500, 2997}},
    {1440, 1080, H264OUT_INTERLACED, {2500, 2997}},
    {720, 576, H264OUT_INTERLACED, {2500}},
    {720, 480, H264OUT_INTERLACED, {2997}},
    {704, 576, H264OUT_INTERLACED, {2500}},
    {704, 480, H264OUT_INTERLACED, {2997}},
    {480, 576, H264OUT_INTERLACED, {2500}},
    {480, 480, H264OUT_INTERLACED, {2997}},
    {352, 576, H264OUT_INTERLACED, {2500}},
    {352, 480, H264OUT_INTERLACED, {2997}},
    {1920, 1080, H264OUT_PROGRESSIVE, {2500, 2398, 2397, 2400, 2997, 3000}},
    {1280, 720, H264OUT_PROGRESSIVE, {5000, 5994, 6000}},
};

// check_zyra does not hold the settings to this table. It allows a reordering_delay of up to 4,
// for instance, not just the 3 given here.
constexpr Prescribed kZyraValues[] = {{fields::reordering_delay, 3},
                                      {fields::min_idr_interval, 2},
                                      {fields::sar_width, 1},
                                      {fields::sar_height, 1},
                                      {fields::constrained_ref_list, 1},
                                      {fields::write_single_sei, 1},
                                      {fields::write_au_delimiters, 1},
                                      {fields::entropy_coding_mode, kEntropyCabac}};
// Used twice: set_zyra_defaults writes these values and check_zyra requires them again, so a
// change made in between is noticed.
constexpr Prescribed kZyraRequired[] = {{fields::chroma_format, H264OUT_CHROMA_420},
                                        {fields::hrd_maintain, 1}};

// Frames may be smaller than the format, in steps of 8 samples. A missing side becomes that of the format.
bool fits_zyra_frame(PresetRun& run, PictureFormat& picture, const Format& format) {
  // Local copies keep the picture as it was until this row accepts it, since the caller goes on to
  // the next row after a failure.
  const int32_t width = picture.width != 0 ? picture.width : format.width;
  const int32_t height = picture.height != 0 ? picture.height : format.height;
  if (width < 320 || width > format.width || height < 240 || height > format.height) return false;
  // The sides of the progressive rows are multiples of 8 themselves, so only a side that was given
  // can break this rule, not one filled in.
  if ((width % 8 != 0 || height % 8 != 0) &&
      !run.report.violated(". Adjusted.",
                           "Primary check restriction E%d(incorrect resolution %dx%d): encoded width should "
                           "be multiple of 8%s",
                           kSizeNumber, picture.width, picture.height)) {
    return false;
  }
  // Rounds down: 1283 / 8 * 8 gives 1280. The lower limits 320 and 240 are multiples of 8, so
  // rounding cannot go below them.
  picture.width = width / 8 * 8;
  picture.height = height / 8 * 8;
  return true;
}

Verdict check_zyra_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kNoMbaff);
  if (verdict == Verdict::kInvalid) return verdict;

  const PictureFormat given = picture;
  const Format* last = nullptr;
  // The order of rows matters. Without any size the first match wins, so interlaced at 2500
  // becomes 1920x1080. For a size that fits no row the last match is offered, which for the same
  // structure and rate is 352x576.
  for (const Format& format : run.preset.formats) {
    if (format.structure != picture.structure || !format.has_rate(picture.rate)) continue;
    last = &format;
    if (picture.width == 0 && picture.height == 0) {
      picture.width = format.width;
      picture.height = format.height;
      run.report.informed("Encoded resolution was set to %dx%d.", format.width, format.height);
      return verdict;
    }
    // An interlaced picture has to match a row exactly, while a progressive one may be smaller
    // than its row.
    if (format.structure == H264OUT_INTERLACED) {
      if (picture.width == format.width && picture.height == format.height) return verdict;
    } else if (fits_zyra_frame(run, picture, format)) {
      // Compares with the size before rounding. Going from 1283 to 1280 counts as a cut, while a
      // missing side grows from 0 and leaves the verdict alone.
      const bool cut = picture.width < given.width || picture.height < given.height;
      return cut ? Verdict::kAdjusted : verdict;
    }
  }
  // No row has this structure at this rate, as with interlaced at 2400, so there is no size to
  // offer.
  if (!last) {
    refuse_rate(run, picture);
    return Verdict::kInvalid;
  }
  if (!refuse_combination(run, picture, last->width, last->height, last->structure,
                          ". Adjusted to default.")) {
    return Verdict::kInvalid;
  }
  picture.width = last->width;
  picture.height = last->height;
  return Verdict::kAdjusted;
}

void set_zyra_defaults(PresetRun& run) {
  set_values(run.s, kZyraRequired);
  // Four seconds between IDR frames, with the fraction dropped: 4 * 29.97 = 119.88 gives 119.
  // check_zyra rounds the same product to 120, so this default stays within its limit.
  run.s.idr_interval = static_cast<int32_t>(4 * run.s.frame_rate);
}

void check_zyra(PresetRun& run) {
  EncoderSettings& s = run.s;
  require_rule(run, s.profile_id == kMain || s.profile_id == kHigh, fields::profile_id, kHigh,
               "profile_id should be equal to Main or High", ". Adjusted to High.");
  // Any other level is replaced by 40, whether it is higher, such as 41, or lower, such as 21.
  const bool known_level = s.level_id == 30 || s.level_id == 31 || s.level_id == 32 || s.level_id == 40;
  require_rule(run, known_level, fields::level_id, 40, "level_id can be equal to 3, 3.1, 3.2 or 4.0",
               ". Adjusted to 4.0.");
  const int32_t longest = static_cast<int32_t>(4 * s.frame_rate + 0.5);
  if (s.idr_interval > longest &&
      run.report.violated(
          ". Adjusted.",
          "Preset restriction E%d(incorrect value %d): for %s idr_interval should be less or equal to %d%s",
          fields::idr_interval.number, s.idr_interval, run.name, longest)) {
    s.idr_interval = longest;
  }
  require_rule(run, s.reordering_delay <= 4, fields::reordering_delay, 4,
               "reordering_delay should be less or equal to 4", ". Adjusted to 4.");
  require(run, kZyraRequired);
}

constexpr PresetFamily kZyra = {check_zyra_picture, set_zyra_defaults, set_usual_bit_rates, check_zyra};

// The size given here is both the fallback of take_usual_size and the bound that
// check_ipod_picture tests against, so changing it changes which pictures are accepted.
constexpr Preset ipod(int32_t video_type, int32_t level, int32_t bit_rate, int32_t max_bit_rate,
                      int32_t width, int32_t height) {
  return {.video_type = video_type,
          .family = &kIpod,
          .profile = kBaseline,
          .level = level,
          .search_range = 127,
          .references = 2,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = max_bit_rate,
          .usual = {width, height, kProgressive, 2500},
          .values = kIpodValues};
}

constexpr Preset psp(int32_t video_type, int32_t level, int32_t bit_rate, int32_t max_bit_rate, int32_t width,
                     int32_t height) {
  return {.video_type = video_type,
          .family = &kPsp,
          .profile = kMain,
          .level = level,
          .search_range = 127,
          .references = 2,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = max_bit_rate,
          .usual = {width, height, kProgressive, 2500},
          .values = kPspValues};
}

// The usual size is 0x0 because check_zyra_picture takes its sizes from kZyraFormats. Only the
// usual rate is read from there.
constexpr Preset zyra() {
  return {.video_type = H264OUT_TYPE_ZYRA,
          .family = &kZyra,
          .profile = kHigh,
          .level = 40,
          .search_range = 127,
          .references = 2,
          .rate_mode = kVbr,
          .bit_rate = 10'000'000,
          .max_bit_rate = 20'000'000,
          .usual = {0, 0, kProgressive, 2500},
          .values = kZyraValues,
          .formats = kZyraFormats};
}

constexpr Preset kPresets[] = {
    ipod(H264OUT_TYPE_IPOD, 13, 600'000, 768'000, 320, 240),
    ipod(H264OUT_TYPE_IPOD_640X480, 30, 970'000, 1'200'000, 640, 480),
    psp(H264OUT_TYPE_PSP, 13, 700'000, 768'000, 320, 240),
    psp(H264OUT_TYPE_PSP_480X270, 21, 900'000, 1'000'000, 480, 270),
    psp(H264OUT_TYPE_PSP_640X480, 30, 2'000'000, 3'000'000, 640, 480),
    zyra(),
};

}  // namespace

// A view that does not own its rows; the array above lives as long as the program. constinit makes
// the compiler set it up, so initializers in other files can read it whatever order they run in.
constinit const std::span<const Preset> kDevicePresets = kPresets;

}  // namespace h264out

/*
 * Describes the long GOP camera presets and checks encoder settings against them. XAVC and
 * AVC-LongG are each a family of four functions: one settles the picture, one writes defaults, one
 * writes bit rates and one checks finished settings. They share the PresetRun: the bit rate
 * functions read run.format, so a format must have been chosen before they run. Defaults and
 * checks draw on the same tables of required values, which keeps the two in agreement. The presets
 * at the end tie a video type and profile to a family and its formats.
 */
#include <algorithm>

#include "settings/presets/presets.h"
#include "settings/presets/rules.h"
#include "settings/saturate.h"

// Camera formats with P and B pictures: XAVC long GOP and AVC-LongG.
namespace h264out {
namespace {

// Groups of pictures last about a second. At 25 frames a second and multiples of it they have 24 of every 25
// frames, a number that can be halved more often.
int32_t camera_gop_length(double frame_rate) {
  // Rounding comes first, so 29.97 counts as 30 and gives 30, while 25 gives 24, 50 gives 48 and
  // 100 gives 96.
  const int32_t frames = static_cast<int32_t>(frame_rate + 0.5);
  return frames % 25 == 0 ? frames / 25 * 24 : frames;
}

// XAVC long GOP

constexpr Format kXavc4KFormats[] = {
    {3840, 2160, kProgressive, {2500, 2398, 2397, 2997}, {1, 1}, 51, 188},
    {3840, 2160, kProgressive, {5000, 5994}, {1, 1}, 52, 300},
};
// After the pixel aspect ratio come the level and the bit rate in Mbps. That bit rate must be the
// mbits of a step in kXavcMp4Steps, because set_format_rate_step looks it up by equality. Frame
// rates are in hundredths.
constexpr Format kXavcMp4Formats[] = {
    {1920, 1080, kProgressive, {2500, 2398, 2397, 2997, 5000, 5994}, {1, 1}, 50, 80},
    {1920, 1080, kProgressive, {10000, 11988}, {1, 1}, 51, 156},
    {1920, 1080, kProgressive, {20000, 23976}, {1, 1}, 52, 188},
    {1440, 1080, kProgressive, {2500, 2398, 2397, 2997, 5000, 5994}, {4, 3}, 50, 80},
    {1280, 720, kProgressive, {2500, 2398, 2397, 2997, 5000, 5994}, {1, 1}, 41, 40},
    {1280, 720, kProgressive, {10000, 11988}, {1, 1}, 50, 80},
    {1280, 720, kProgressive, {20000, 23976}, {1, 1}, 51, 126},
};
// This is the only XAVC table with an interlaced row, and its 1280x720 row has no rate below 50.
// check_xavc_picture treats MXF differently on both counts.
constexpr Format kXavcMxfFormats[] = {
    {1920, 1080, kProgressive, {2500, 2398, 2397, 2997}, {1, 1}, 41, 50},
    {1920, 1080, kProgressive, {5000, 5994}, {1, 1}, 42, 50},
    {1920, 1080, kInterlaced, {2500, 2997}, {1, 1}, 41, 50},
    {1280, 720, kProgressive, {5000, 5994}, {1, 1}, 41, 50},
};

// Bit rates come in steps, each with its buffer. The numbers are those that streams have, with their scales.
struct RateStep {
  int32_t mbits;  // the step is for bit rates up to this
  // In H.264 a bit rate is coded in units of 2^(6 + scale) and a buffer in units of 2^(4 + scale).
  // Every step here divides evenly: 49'999'872 at scale 6 is 12207 units of 4096, and the same
  // buffer at scale 4 is 195312 units of 256. A number changed without its scale may no longer be
  // coded exactly.
  int32_t bit_rate;
  int32_t bit_rate_scale;
  int32_t buffer;
  int32_t buffer_scale;
};
constexpr RateStep kXavc4KSteps[] = {
    {188, 187'990'016, 8, 192'000'000, 6},
    {300, 299'991'040, 9, 299'999'232, 7},
};
// Steps must stay in ascending order: check_xavc_bit_rate takes the first one that is high enough
// and treats the last as the limit.
constexpr RateStep kXavcMp4Steps[] = {
    {16, 16'000'000, 4, 18'000'000, 3},    {26, 25'999'360, 5, 28'000'000, 3},
    {40, 39'997'440, 6, 44'000'000, 4},    {60, 59'998'208, 6, 64'000'000, 4},
    {80, 79'994'880, 7, 83'999'744, 5},    {100, 99'999'744, 7, 104'000'000, 5},
    {126, 125'992'960, 7, 129'999'872, 5}, {156, 155'992'064, 8, 160'000'000, 6},
    {188, 187'990'016, 8, 192'000'000, 6},
};
constexpr RateStep kXavcMxfSteps[] = {{25, 24'999'936, 5, 24'999'936, 3},
                                      {35, 34'996'224, 6, 34'996'224, 4},
                                      {50, 49'999'872, 6, 49'999'872, 4}};

std::span<const RateStep> rate_steps(int32_t video_type) {
  switch (video_type) {
    case H264OUT_TYPE_XAVC_LONG_4K:
      return kXavc4KSteps;
    case H264OUT_TYPE_XAVC_LONG_HD_MP4:
      return kXavcMp4Steps;
    // MXF has no case of its own, so a further XAVC type would get the MXF steps unless it is
    // added above.
    default:
      return kXavcMxfSteps;
  }
}

// These values go into the preset only. check_xavc doesn't compare settings with them, unlike the
// Required tables below.
constexpr Prescribed kXavcValues[] = {{fields::log2_max_frame_num, 5},
                                      {fields::log2_max_poc, 6},
                                      {fields::me_weighted_p_mode, 0},
                                      {fields::write_single_sei, 1},
                                      {fields::vcsd_mode, 0},
                                      {fields::idr_frequency, 2},
                                      {fields::write_seq_par_set, 1},
                                      {fields::write_pic_par_set, kPpsWithIntra},
                                      {fields::write_seq_end_code, 0},
                                      {fields::max_l0_active, 1},
                                      {fields::max_l1_active, 1},
                                      {fields::hrd_preview, 0},
                                      {fields::buffering, 0},
                                      {fields::encoding_buffering, 0},
                                      {fields::use_deblocking_filter, 0},
                                      {fields::constrained_ref_list, 1}};
constexpr Prescribed kXavc422Required[] = {{fields::profile_id, kHigh422},
                                           {fields::chroma_format, H264OUT_CHROMA_422},
                                           {fields::bit_depth_luma, 10},
                                           {fields::bit_depth_chroma, 10}};
constexpr Prescribed kXavc420Required[] = {{fields::profile_id, kHigh},
                                           {fields::chroma_format, H264OUT_CHROMA_420},
                                           {fields::bit_depth_luma, 8},
                                           {fields::bit_depth_chroma, 8}};
// Written by set_xavc_defaults and demanded again by check_xavc, so a change here moves both
// together.
constexpr Prescribed kXavcRequired[] = {{fields::fixed_frame_rate, 1},    {fields::write_au_delimiters, 1},
                                        {fields::adaptive_b_frames, 0},   {fields::b_slice_reference, 0},
                                        {fields::b_slice_pyramid, 0},     {fields::reordering_delay, 3},
                                        {fields::num_reference_frames, 2}};

// The profile decides between 10 bit 4:2:2 and 8 bit 4:2:0. Any profile other than kHigh422 gets
// the latter.
std::span<const Prescribed> xavc_format_required(const PresetRun& run) {
  if (run.preset.profile == kHigh422) return kXavc422Required;
  return kXavc420Required;
}

Verdict check_xavc_picture(PresetRun& run, PictureFormat& picture) {
  const bool mxf = run.preset.video_type == H264OUT_TYPE_XAVC_LONG_HD_MXF;
  const bool lines_720 = picture.width == 1280 && picture.height == 720;
  // The rate passed on is one that the tables have for the size. MXF has 1280x720 only at 50 and
  // 59.94, so 2500 would find no row there; the other sizes have a row at 25.
  if (!complete_rate(run, picture, mxf && lines_720 ? 5000 : 2500)) return Verdict::kInvalid;
  Structures structures = kNoMbaff;
  structures.interlaced = mxf;
  const Verdict verdict = complete_structure(run, picture, structures);
  // An invalid structure ends the check here. Any other verdict is handed on, so that match_format
  // can take an earlier adjustment into account.
  if (verdict == Verdict::kInvalid) return verdict;
  return match_format(run, picture, verdict, ". Adjusted.");
}

void set_xavc_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_values(s, xavc_format_required(run));
  set_values(s, kXavcRequired);
  // Level, interlacing and frame rate must already be in the settings. Level 5.1 progressive gives
  // 8 slices, level 4.1 interlaced gives 4 / 2 = 2. This is the same sum as "few" in
  // check_xavc_slices, so defaults pass that check.
  s.slice_arg = (s.level_id >= 50 ? 8 : 4) / (s.interlace_mode == kInterlaced ? 2 : 1);
  // Half a group of pictures: 12 frames at 25 frames a second, 15 at 29.97, 24 at 50.
  s.idr_interval = camera_gop_length(s.frame_rate) / 2;
  s.vui_presentation =
      H264OUT_VUI_CUSTOM | H264OUT_VUI_ASPECT_RATIO | H264OUT_VUI_NAL_HRD | H264OUT_VUI_VCL_HRD;
  // The limit of 200 must agree with check_xavc, which removes the timing flag from that rate on.
  if (s.frame_rate < 200) s.vui_presentation |= H264OUT_VUI_TIMING;
}

// Rate, buffer and both scales change together, because the scales suit only the numbers of their
// own step. The step's rate is passed twice, as XAVC has no separate higher maximum.
void set_rate_step(EncoderSettings& s, int32_t mode, const RateStep& step) {
  write_bit_rates(s, mode, step.bit_rate, step.bit_rate, step.buffer);
  s.bit_rate_scale = step.bit_rate_scale;
  s.cpb_size_scale = step.buffer_scale;
}

void set_format_rate_step(PresetRun& run, int32_t mode) {
  const auto steps = rate_steps(run.preset.video_type);
  // The result of find is used without a test for the end, so this relies on run.format being set
  // and on its mbits being in the steps of the same video type.
  set_rate_step(run.s, mode, *std::ranges::find(steps, run.format->mbits, &RateStep::mbits));
}

void set_xavc_bit_rates(PresetRun& run) {
  set_format_rate_step(run, kVbr);
}

// A frame has the usual number of slices, or half as many again. Its fields share them: each has half as
// many.
void check_xavc_slices(PresetRun& run) {
  EncoderSettings& s = run.s;
  // Other levels have no slice rule here, and slice_arg is left as it is.
  if (s.level_id < 41 || s.level_id > kHighestLevel) return;
  const bool high_level = s.level_id >= 50;
  const bool has_fields = s.interlace_mode == kInterlaced;
  const int32_t few = (high_level ? 8 : 4) / (has_fields ? 2 : 1);
  // Gives 6 for 4 and 12 for 8 in frames, 3 for 2 and 6 for 4 in fields.
  const int32_t many = few * 3 / 2;
  if (s.slice_arg == few || s.slice_arg == many) return;
  // A count given per frame is turned into one per field without a report. At level 4.1, 4 becomes
  // 2 and 6 becomes 3; at level 5, 8 becomes 4 and 12 becomes 6. The doubled counts never coincide
  // with the valid ones of the same level, so the meaning is clear.
  if (has_fields && (s.slice_arg == 2 * few || s.slice_arg == 2 * many)) {
    s.slice_arg /= 2;
    return;
  }
  struct Words {
    const char* rule;
    const char* note;
  };
  // The first index is has_fields, the second high_level. The number in each note must stay equal
  // to "few" for that case, since "few" is what gets written.
  constexpr Words kWords[2][2] = {
      {{"slice_arg can be equal to 4 or 6 slices per frame for level 4.1 and 4.2", ". Adjusted to 4."},
       {"slice_arg can be equal to 8 or 12 slices per frame for level 5, 5.1 and 5.2", ". Adjusted to 8."}},
      {{"slice_arg can be equal to 2 or 3 slices per picture for level 4.1 and 4.2", ". Adjusted to 2."},
       {"slice_arg can be equal to 4 or 6 slices per picture for level 5, 5.1 and 5.2", ". Adjusted to 4."}}};
  const Words& words = kWords[has_fields][high_level];
  // The condition is a plain false because the valid counts have already returned above.
  require_rule(run, false, fields::slice_arg, few, words.rule, words.note);
}

// Where settings are repaired, a bit rate between two steps becomes the higher one.
void check_xavc_bit_rate(PresetRun& run) {
  EncoderSettings& s = run.s;
  const auto steps = rate_steps(run.preset.video_type);
  const int32_t highest = steps.back().mbits;
  if (s.bit_rate <= highest * 1'000'000) {
    // The test above guarantees a hit, as the last step has the same limit. With the MP4 steps,
    // 30'000'000 finds the step of 40 and becomes 39'997'440. Checking that value again finds the
    // same step, so a repeated check changes nothing.
    const auto step = std::ranges::find_if(
        steps, [&](const RateStep& candidate) { return s.bit_rate <= candidate.mbits * 1'000'000; });
    // If settings are not being repaired, a rate between steps is accepted unchanged and without a
    // report.
    if (run.report.adjusts()) set_rate_step(s, s.bit_rate_mode, *step);
    return;
  }
  if (run.report.violated(
          ". Adjusted.",
          "Preset restriction E%d(incorrect value %d): for %s bit_rate should be less or equal to %d Mbps%s",
          fields::bit_rate.number, s.bit_rate, run.name, highest)) {
    // Too high a rate falls back to the step of the format, not to the highest of the type:
    // 1280x720 at 25 in MP4 goes to 40 Mbps, not 188.
    set_format_rate_step(run, s.bit_rate_mode);
  }
}

void check_xavc(PresetRun& run) {
  EncoderSettings& s = run.s;
  require(run, fields::bit_rate_mode, kVbr);
  require(run, xavc_format_required(run));
  require(run, kXavcRequired);
  // The level has to be settled before check_xavc_slices, which picks the slice counts by it. In
  // the same way bit_rate_mode is required before check_xavc_bit_rate writes it back.
  require_format_level(run);
  require_format_sar(run);
  check_xavc_slices(run);
  if (s.frame_rate >= 200) s.vui_presentation &= ~uint32_t{H264OUT_VUI_TIMING};
  check_xavc_bit_rate(run);
}

constexpr PresetFamily kXavc = {check_xavc_picture, set_xavc_defaults, set_xavc_bit_rates, check_xavc};

// AVC-LongG

constexpr Format kLongGFormats[] = {
    {1920, 1080, kProgressive, {2500, 2398, 2397, 2997}, {1, 1}, 40},
    {1920, 1080, kInterlaced, {2500, 2997}, {1, 1}, 40},
    {1920, 1080, kProgressive, {5000, 5994}, {1, 1}, 42},
    {1280, 720, kProgressive, {5000, 5994}, {1, 1}, 40},
};

constexpr Prescribed kLongGValues[] = {{fields::me_weighted_p_mode, 0},
                                       {fields::write_seq_end_code, 0},
                                       {fields::write_pic_par_set, kPpsWithIntra},
                                       {fields::leading_b_frames, 1},
                                       {fields::hrd_preview, 0},
                                       {fields::buffering, 0},
                                       {fields::encoding_buffering, 0},
                                       {fields::adaptive_b_frames, 0},
                                       {fields::colour_primaries, kColourBt709},
                                       {fields::transfer_characteristics, kColourBt709},
                                       {fields::matrix_coefficients, kColourBt709},
                                       {fields::video_format, kComponentVideo},
                                       {fields::idr_frequency, 0},
                                       {fields::log2_max_frame_num, 16},
                                       {fields::b_slice_reference, 1},
                                       {fields::bit_rate_scale, 4},
                                       {fields::cpb_size_scale, 6},
                                       {fields::enable_inter_big, 0},
                                       {fields::enable_intra_pcm, 1},
                                       {fields::enable_inter_pcm, 1}};
// There is no slice_arg here, unlike in the 4:2:0 table, because 4:2:2 allows two counts.
// set_long_g_defaults and check_long_g handle it separately.
constexpr Prescribed kLongG422Required[] = {{fields::profile_id, kHigh422},
                                            {fields::bit_depth_luma, 10},
                                            {fields::bit_depth_chroma, 10},
                                            {fields::chroma_format, H264OUT_CHROMA_422}};
constexpr Prescribed kLongG420Required[] = {{fields::profile_id, kHigh},
                                            {fields::bit_depth_luma, 8},
                                            {fields::bit_depth_chroma, 8},
                                            {fields::chroma_format, H264OUT_CHROMA_420},
                                            {fields::slice_arg, 1}};
// Values that depend on frame rate or interlacing, such as reordering_delay and max_l0_active, are
// left out and worked out by the functions below.
constexpr Prescribed kLongGRequired[] = {
    {fields::fixed_frame_rate, 1},  {fields::extended_sar, 0},
    {fields::sar_width, 1},         {fields::sar_height, 1},
    {fields::write_seq_par_set, 1}, {fields::entropy_coding_mode, kEntropyCabac},
    {fields::enable_intra_big, 0},  {fields::write_settings_info, 0},
    {fields::max_l1_active, 1},     {fields::constrained_ref_list, 1},
    {fields::vcsd_mode, 0}};

std::span<const Prescribed> long_g_format_required(const PresetRun& run) {
  if (run.preset.profile == kHigh422) return kLongG422Required;
  return kLongG420Required;
}

// Gives 4 at 50 and 59.94 frames a second and 3 at 25 and 29.97. The B pyramid is derived from
// this number.
int32_t long_g_reordering_delay(const EncoderSettings& s) {
  return s.frame_rate > 49 ? 4 : 3;
}

// The result is for max_l0_active. The number of reference frames is a separate setting, which
// check_long_g limits to 3.
int32_t long_g_references(const EncoderSettings& s) {
  return s.interlace_mode != kProgressive ? 2 : 1;
}

Verdict check_long_g_picture(PresetRun& run, PictureFormat& picture) {
  const bool lines_720 = picture.width == 1280 && picture.height == 720;
  // 1280x720 is in the table only at 50 and 59.94, so 25 would match no row for it.
  if (!complete_rate(run, picture, lines_720 ? 5000 : 2500)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kNoMbaff);
  if (verdict == Verdict::kInvalid) return verdict;
  return match_format(run, picture, verdict, ". Adjusted to default.");
}

void set_long_g_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_values(s, long_g_format_required(run));
  set_values(s, kLongGRequired);
  // Fills the gap that kLongG422Required leaves; for 4:2:0 the table has already set one slice.
  if (run.preset.profile == kHigh422) s.slice_arg = 4;
  // A whole group of pictures, where XAVC takes half: 24 at 25 frames a second, 60 at 59.94. Both
  // are well inside the two seconds that check_long_g allows.
  s.idr_interval = camera_gop_length(s.frame_rate);
  s.reordering_delay = long_g_reordering_delay(s);
  // Needs the delay from the line above: 3 gives no pyramid, 4 gives 1.
  s.b_slice_pyramid = s.reordering_delay - 3;
  s.max_l0_active = long_g_references(s);
  s.vui_presentation = H264OUT_VUI_CUSTOM | H264OUT_VUI_ASPECT_RATIO | H264OUT_VUI_VIDEO_SIGNAL |
                       H264OUT_VUI_COLOUR | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD;
}

// 1080 lines at 50 and 60 frames per second, which need level 4.2, have twice the rate of the class.
void set_long_g_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  const int32_t factor = run.format->level == 42 ? 2 : 1;
  // The buffer depends on the class alone and isn't multiplied by the factor: 37.5 million for
  // class 50, 30 million for 25, 14.4 million for 12 and 7.2 million for 6. Class 50 at level 4.2
  // has a rate of 100 and a maximum of 150 million.
  const int32_t buffer = preset.video_type == H264OUT_TYPE_LONG_G_50 ? 37'500'000 : preset.bit_rate / 5 * 6;
  set_bit_rates(run.s, kVbr, preset.bit_rate * factor, preset.max_bit_rate * factor, buffer);
}

void check_long_g(PresetRun& run) {
  EncoderSettings& s = run.s;
  if (run.preset.profile == kHigh422) {
    require_rule(run, s.slice_arg == 4 || s.slice_arg == 8, fields::slice_arg, 4,
                 "slice_arg should be equal to 4 or 8", ". Adjusted to 4.");
  }
  require(run, long_g_format_required(run));
  require_format_level(run);
  require_for_format(run, fields::reordering_delay, long_g_reordering_delay(s));
  // Follows the delay check because it uses the delay as that check left it. An unrepaired delay
  // may be any number, so the subtraction is done in 64 bits and the result is brought back into
  // range.
  require_for_format(run, fields::b_slice_pyramid, saturate(int64_t{s.reordering_delay} - 3));
  if (s.b_slice_pyramid != 0) s.b_slice_reference = 1;  // without it the pyramid would be switched off
  require_for_format(run, fields::max_l0_active, long_g_references(s));
  require(run, kLongGRequired);
  require_rule(run, s.num_reference_frames <= 3, fields::num_reference_frames, 3,
               "num_reference_frames should be equal to 3 or less", ". Adjusted to 3.");
  // Rounded to the nearest frame, so 29.97 allows 60 and 23.976 allows 48. Only longer intervals
  // are refused.
  const int32_t two_seconds = static_cast<int32_t>(s.frame_rate * 2 + 0.5);
  require_rule(run, s.idr_interval <= two_seconds, fields::idr_interval, two_seconds,
               "idr_interval should not be greater than (2*frame_rate) frames", ". Adjusted.");
}

constexpr PresetFamily kLongG = {check_long_g_picture, set_long_g_defaults, set_long_g_bit_rates,
                                 check_long_g};

// Level and bit rates are 0 because XAVC has none per type: the level is checked against the
// format, and the rates come from the format's step.
constexpr Preset xavc(int32_t video_type, int32_t profile, std::span<const Format> formats) {
  return {.video_type = video_type,
          .family = &kXavc,
          .profile = profile,
          .level = 0,
          .search_range = 288,
          .references = 2,
          .rate_mode = kVbr,
          .bit_rate = 0,
          .max_bit_rate = 0,
          .usual = {0, 0, kProgressive, 2500},
          .values = kXavcValues,
          .formats = formats};
}

// The maximum is one and a half times the rate: 75 million for class 50, 9 million for class 6.
constexpr Preset long_g(int32_t video_type, int32_t profile, int32_t bit_rate) {
  return {.video_type = video_type,
          .family = &kLongG,
          .profile = profile,
          .level = 0,
          .search_range = 288,
          .references = 3,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = bit_rate / 2 * 3,
          .usual = {0, 0, kProgressive, 2500},
          .values = kLongGValues,
          .formats = kLongGFormats};
}

// The profile given here also selects the required chroma format and bit depth, so it can't be
// changed on its own.
constexpr Preset kPresets[] = {
    xavc(H264OUT_TYPE_XAVC_LONG_4K, kHigh, kXavc4KFormats),
    xavc(H264OUT_TYPE_XAVC_LONG_HD_MP4, kHigh, kXavcMp4Formats),
    xavc(H264OUT_TYPE_XAVC_LONG_HD_MXF, kHigh422, kXavcMxfFormats),
    long_g(H264OUT_TYPE_LONG_G_50, kHigh422, 50'000'000),
    long_g(H264OUT_TYPE_LONG_G_25, kHigh422, 25'000'000),
    long_g(H264OUT_TYPE_LONG_G_12, kHigh, 12'000'000),
    long_g(H264OUT_TYPE_LONG_G_6, kHigh, 6'000'000),
};

}  // namespace

// The span only points to kPresets, which lives as long as the program. constinit has it ready
// before any dynamic initialisation, so start-up code elsewhere can use it.
constinit const std::span<const Preset> kLongGopPresets = kPresets;

}  // namespace h264out

/*
 * Describes the presets for streaming and supplies the functions that complete and check settings
 * for them. A PresetFamily holds a picture check, a setter of defaults, a setter of bit rates and
 * a check of the settings, with nullptr where a family has none. The constexpr builders join a
 * family to the numbers of one video type, and kPresets collects the results. The picture checks
 * go through rate, structure and size in this order and stop at the first that is invalid. Setters
 * of defaults read frame_rate, and for KTS profile_id, from run.s, so these must be set before.
 */
#include <algorithm>

#include "settings/presets/presets.h"
#include "settings/presets/rules.h"

// Video types for streaming over the internet: DASH, Smooth Streaming and Silverlight, HLS, KTS.
namespace h264out {
namespace {

// A list and not a range, so a profile numbered between two of these does not pass.
bool up_to_high(int32_t profile) {
  return profile == kBaseline || profile == kMain || profile == kHigh;
}

// DASH

constexpr Prescribed kDashRequired[] = {
    {fields::isolated_gops, 1}, {fields::vcsd_mode, 0},         {fields::extended_sar, 0},
    {fields::hrd_maintain, 1},  {fields::write_seq_par_set, 1}, {fields::write_pic_par_set, kPpsWithIntra}};
// Starting values only: check_dash enforces kDashRequired but not this table, so changing one of
// these brings no error from it.
constexpr Prescribed kDashValues[] = {{fields::reordering_delay, 3},     {fields::idr_frequency, 1},
                                      {fields::write_au_delimiters, 1},  {fields::fixed_frame_rate, 1},
                                      {fields::write_pic_timing_sei, 1}, {fields::write_seq_end_code, 1},
                                      {fields::hrd_preview, 0},          {fields::buffering, 0},
                                      {fields::encoding_buffering, 0}};

// A size that complete_size fills in returns at once with the verdict on the structure, without
// going through the limits below.
Verdict check_dash_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kProgressiveOnly);
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  // Each side has its own limit, so 1080x1920 is refused although it has as many pixels as
  // 1920x1080. A size like 0x720 also fails here, since only 0x0 is filled in.
  if (picture.width >= 16 && picture.width <= 1920 && picture.height >= 16 && picture.height <= 1080)
    return verdict;
  // The note spells out 1280x720, so it has to change together with the usual size in dash().
  if (!run.report.violated(
          ". Adjusted to 1280x720(default).",
          "Primary check restriction E%d(incorrect resolution %dx%d): for %s encoded resolution should be "
          "less or equal to 1920x1080%s",
          kSizeNumber, picture.width, picture.height, run.name)) {
    return Verdict::kInvalid;
  }
  picture.width = run.preset.usual.width;
  picture.height = run.preset.usual.height;
  return Verdict::kAdjusted;
}

void set_dash_defaults(PresetRun& run) {
  // check_dash demands the same table, so untouched defaults pass it.
  set_values(run.s, kDashRequired);
  // Two seconds of frames with the fraction cut off: 25 gives 50, and 29.97 gives 59.94 and so 59.
  run.s.idr_interval = static_cast<int32_t>(2 * run.s.frame_rate);
  run.s.vui_presentation = H264OUT_VUI_CUSTOM | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD;
}

// Repairs only what breaks a rule: a level_id of 51 becomes 42, while 31 stays.
void check_dash(PresetRun& run) {
  EncoderSettings& s = run.s;
  require_rule(run, up_to_high(s.profile_id), fields::profile_id, kHigh,
               "profile_id can be equal to Baseline, Main or High", ". Adjusted to High.");
  require_rule(run, s.level_id <= 42, fields::level_id, 42, "level_id can be up to Level 4.2",
               ". Adjusted to Level 4.2.");
  constexpr uint32_t kHrd = H264OUT_VUI_CUSTOM | H264OUT_VUI_NAL_HRD;
  // Compares with the whole mask because one of the two bits alone is not enough. violated()
  // stands second, so it reports only if a bit is missing. The repair adds bits and keeps the
  // others, such as H264OUT_VUI_TIMING, which is set by default but not demanded.
  if ((s.vui_presentation & kHrd) != kHrd &&
      run.report.violated(". Adjusted.",
                          "Preset restriction E%d(incorrect value %d): for %s vui_presentation requires "
                          "nal_hrd_parameters_present_flags%s",
                          fields::vui_presentation.number, static_cast<int32_t>(s.vui_presentation),
                          run.name)) {
    s.vui_presentation |= kHrd;
  }
  require(run, kDashRequired);
}

constexpr PresetFamily kDash = {check_dash_picture, set_dash_defaults, set_usual_bit_rates, check_dash};

// Smooth Streaming and Silverlight

constexpr Prescribed kSmoothValues[] = {{fields::hrd_maintain, 0},
                                        {fields::write_au_delimiters, 0},
                                        {fields::hrd_preview, 0},
                                        {fields::buffering, 0},
                                        {fields::encoding_buffering, 0},
                                        {fields::idr_interval, 33},
                                        {fields::min_idr_interval, 5},
                                        {fields::reordering_delay, 4},
                                        {fields::b_slice_reference, 1},
                                        {fields::b_slice_pyramid, 1},
                                        {fields::sar_width, 1},
                                        {fields::sar_height, 1},
                                        {fields::entropy_coding_mode, kEntropyCabac}};

// Level 3.0 holds 1620 macroblocks: 720x576 just fits, while 1280x720 has 3600 and is refused or
// becomes the usual 640x480.
Verdict check_smooth_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kNoMbaff);
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  // The greater verdict wins, so this relies on the order of the values in Verdict: a structure
  // already adjusted must not be hidden by a valid size.
  return std::max(verdict, check_size(run, picture, {30, "Level 3.0"}));
}

// Only Smooth Streaming is built with kCbr and so has its rate mode enforced; for Silverlight,
// built with kVbr, the mode is not checked here.
void check_smooth(PresetRun& run) {
  if (run.preset.rate_mode == kCbr) require(run, fields::bit_rate_mode, kCbr);
  require_rule(run, up_to_high(run.s.profile_id), fields::profile_id, kHigh,
               "profile_id can be equal to Baseline, Main or High", ". Adjusted to High.");
  require(run, fields::chroma_format, H264OUT_CHROMA_420);
}

// There is no setter of defaults because nothing here depends on frame rate or profile; even
// idr_interval is a fixed 33 in kSmoothValues.
constexpr PresetFamily kSmooth = {check_smooth_picture, nullptr, set_usual_bit_rates, check_smooth};

// HLS

constexpr Prescribed kHlsValues[] = {{fields::idr_frequency, 1}, {fields::hrd_maintain, 1},
                                     {fields::vcsd_mode, 0},     {fields::hrd_preview, 0},
                                     {fields::buffering, 0},     {fields::encoding_buffering, 0}};

Verdict check_hls_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  // With both flags set, interlaced and MBAFF pass as well as progressive, so only an unknown
  // structure is reported.
  const Verdict verdict = complete_structure(run, picture, {true, true, "progressive for ", ". Adjusted."});
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  // Sides below 16 are handled apart here, unlike in the other families, where they lead to the
  // usual size of the preset.
  return std::max(verdict, check_size_or_enlarge(run, picture));
}

void set_hls_defaults(PresetRun& run) {
  // Three seconds of frames, rounded to the nearest by the 0.5: 23.976 gives 72.428 and so 72,
  // where cutting alone would give 71.
  run.s.idr_interval = static_cast<int32_t>(3 * run.s.frame_rate + 0.5);
}

// Passes the maximum twice, so the first cellular type hands over 200,000, 220,000 and 220,000.
void set_hls_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  set_bit_rates(run.s, preset.rate_mode, preset.bit_rate, preset.max_bit_rate, preset.max_bit_rate);
}

// The last entry is nullptr, so this family does not enforce its profile or kHlsValues afterwards.
constexpr PresetFamily kHls = {check_hls_picture, set_hls_defaults, set_hls_bit_rates, nullptr};

// KTS

constexpr Prescribed kKtsValues[] = {{fields::hrd_maintain, 1},
                                     {fields::isolated_gops, 1},
                                     {fields::leading_b_frames, 0},
                                     {fields::write_seq_par_set, 1},
                                     {fields::write_pic_par_set, kPpsWithIntra},
                                     {fields::grain_opt_strength, 50},
                                     {fields::vcsd_mode, 0},
                                     {fields::write_au_delimiters, 0}};
// set_kts_defaults applies either this table or kKtsNoB, never both.
constexpr Prescribed kKtsPyramid[] = {{fields::reordering_delay, 4},
                                      {fields::adaptive_b_frames, 1},
                                      {fields::b_slice_reference, 1},
                                      {fields::b_slice_pyramid, 1}};
// b_slice_reference is not listed, so it keeps the value it had.
constexpr Prescribed kKtsNoB[] = {
    {fields::reordering_delay, 1}, {fields::adaptive_b_frames, 0}, {fields::b_slice_pyramid, 0}};
// Applies to Baseline too; only trick play goes without it.
constexpr Prescribed kKtsThorough[] = {{fields::enable_fast_intra_decisions, 0},
                                       {fields::enable_fast_inter_decisions, 0},
                                       {fields::fast_multi_ref_me, 1},
                                       {fields::fast_sub_block_me, 1},
                                       {fields::fast_rd_optimization, H264OUT_RATES_BY_TRIAL},
                                       {fields::use_hadamard_transform, kToolOff},
                                       {fields::buffering, 3}};

// The size is held only to the highest level. The size that a type names in kPresets is a default
// and not a limit.
Verdict check_kts_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(run, picture, kProgressiveOnly);
  if (verdict == Verdict::kInvalid || complete_size(run, picture)) return verdict;
  return std::max(verdict, check_size(run, picture, kAnyLevel));
}

// Reads profile_id and frame_rate, so it must come after they are final; a later change to
// Baseline would leave the values of kKtsPyramid in place.
void set_kts_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  const bool trick_play = run.preset.video_type == H264OUT_TYPE_KTS_TRICK_PLAY;
  // Trick play gets an interval of one frame; the other types get two seconds, cut to whole
  // frames, which is 50 at 25 frames per second.
  s.idr_interval = trick_play ? 1 : static_cast<int32_t>(2 * s.frame_rate);
  // An element of an array cannot be named by a pointer to member, so this value cannot stand in a
  // table of Prescribed.
  s.adaptive_quant_strength[2] = 50;
  // Baseline has no B slices in H.264, so the values for a pyramid would not suit it.
  if (trick_play || s.profile_id == kBaseline) {
    set_values(s, kKtsNoB);
  } else {
    set_values(s, kKtsPyramid);
  }
  if (!trick_play) set_values(s, kKtsThorough);
  // Looks at the usual width of the preset and not at s.width. H264OUT_TYPE_KTS_L6 with 1280 gets
  // zeros whatever size is encoded, and H264OUT_TYPE_KTS_L7 with 1920 keeps both modes.
  if (run.preset.usual.width < 1920) s.me_weighted_p_mode = s.me_weighted_b_mode = 0;
}

void set_kts_bit_rates(PresetRun& run) {
  const Preset& preset = run.preset;
  // The last argument is eight times the bit rate up to a cap: 400,000 gives 3,200,000, but
  // 3,500,000 would give 28,000,000 and is held at 25,000,000. The cap takes effect above
  // 3,125,000.
  write_bit_rates(run.s, preset.rate_mode, preset.bit_rate, preset.max_bit_rate,
                  std::min(8 * preset.bit_rate, 25'000'000));
}

// Baseline has to stay admitted, as the LEM types start with it.
void check_kts(PresetRun& run) {
  require_rule(run, up_to_high(run.s.profile_id), fields::profile_id, kHigh,
               "profile_id should be equal to Baseline, Main or High", ". Adjusted to High.");
}

constexpr PresetFamily kKts = {check_kts_picture, set_kts_defaults, set_kts_bit_rates, check_kts};

// The usual 1280x720 has 3600 macroblocks, exactly what Level 3.1 allows in a frame, so a larger
// usual size would need a higher level here.
constexpr Preset dash() {
  return {.video_type = H264OUT_TYPE_DASH264,
          .family = &kDash,
          .profile = kHigh,
          .level = 31,
          .search_range = 255,
          .references = 4,
          .rate_mode = kCbr,
          .bit_rate = 6'000'000,
          .max_bit_rate = 6'000'000,
          .usual = {1280, 720, kProgressive, 2500},
          .values = kDashValues};
}

// The level is kAuto, yet check_smooth_picture still holds the frame to the size of Level 3.0; the
// usual 640x480 needs 1200 of its 1620 macroblocks.
constexpr Preset smooth(int32_t video_type, int32_t rate_mode) {
  return {.video_type = video_type,
          .family = &kSmooth,
          .profile = kHigh,
          .level = kAuto,
          .search_range = 127,
          .references = 4,
          .rate_mode = rate_mode,
          .bit_rate = 500'000,
          .max_bit_rate = 500'000,
          .usual = {640, 480, kProgressive, 2500},
          .values = kSmoothValues};
}

// The maximum is a tenth above the bit rate: 3,500,000 gives 3,850,000. The division comes first
// and drops a remainder, so bit rates should be multiples of ten.
constexpr Preset hls(int32_t video_type, int32_t profile, int32_t search_range, int32_t bit_rate,
                     const PictureFormat& usual) {
  return {.video_type = video_type,
          .family = &kHls,
          .profile = profile,
          .level = kAuto,
          .search_range = search_range,
          .references = 3,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = bit_rate / 10 * 11,
          .usual = usual,
          .values = kHlsValues};
}

// Trick play differs in having no references and a usual rate of 500, which is 5 frames per
// second. That goes with its interval of one frame in set_kts_defaults.
constexpr Preset kts(int32_t video_type, int32_t bit_rate, int32_t width, int32_t height,
                     int32_t profile = kHigh) {
  const bool trick_play = video_type == H264OUT_TYPE_KTS_TRICK_PLAY;
  const PictureFormat usual = {width, height, kProgressive, trick_play ? 500 : 2500};
  return {.video_type = video_type,
          .family = &kKts,
          .profile = profile,
          .level = 40,
          .search_range = 511,
          .references = trick_play ? 0 : 3,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = bit_rate,
          .usual = usual,
          .values = kKtsValues};
}

// In the hls rows the search range stands before the bit rate. The kts rows get High unless they
// name a profile; the LEM rows name Baseline, which makes set_kts_defaults choose kKtsNoB.
constexpr Preset kPresets[] = {
    dash(),
    smooth(H264OUT_TYPE_SILVERLIGHT, kVbr),
    smooth(H264OUT_TYPE_SMOOTH_STREAMING, kCbr),

    hls(H264OUT_TYPE_HLS_CELLULAR_L1, kBaseline, 96, 200'000, {416, 234, kProgressive, 1200}),
    hls(H264OUT_TYPE_HLS_CELLULAR_L2, kBaseline, 112, 400'000, {480, 270, kProgressive, 1500}),
    hls(H264OUT_TYPE_HLS_CELLULAR_L3, kBaseline, 144, 600'000, {640, 360, kProgressive, 2500}),
    hls(H264OUT_TYPE_HLS_WIFI_L1, kBaseline, 144, 1'200'000, {640, 360, kProgressive, 2500}),
    hls(H264OUT_TYPE_HLS_WIFI_L2, kMain, 144, 3'500'000, {960, 540, kProgressive, 2500}),
    hls(H264OUT_TYPE_HLS_WIFI_L3, kMain, 144, 5'000'000, {1280, 720, kProgressive, 2500}),
    hls(H264OUT_TYPE_HLS_WIFI_L4, kMain, 144, 6'500'000, {1280, 720, kProgressive, 2500}),
    hls(H264OUT_TYPE_HLS_WIFI_L5, kHigh, 288, 8'500'000, {1920, 1080, kProgressive, 2500}),

    kts(H264OUT_TYPE_KTS_L1, 400'000, 768, 432),
    kts(H264OUT_TYPE_KTS_L2, 600'000, 768, 432),
    kts(H264OUT_TYPE_KTS_L3, 800'000, 768, 432),
    kts(H264OUT_TYPE_KTS_L4, 1'200'000, 768, 432),
    kts(H264OUT_TYPE_KTS_L5, 1'750'000, 1280, 720),
    kts(H264OUT_TYPE_KTS_L6, 2'400'000, 1280, 720),
    kts(H264OUT_TYPE_KTS_L7, 3'500'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_L8, 5'300'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_L9, 8'400'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_TRICK_PLAY, 600'000, 768, 432),
    kts(H264OUT_TYPE_KTS_HEMT_L1, 125'000, 480, 360),
    kts(H264OUT_TYPE_KTS_HEMT_L2, 275'000, 480, 360),
    kts(H264OUT_TYPE_KTS_HEMT_L3, 400'000, 768, 432),
    kts(H264OUT_TYPE_KTS_HEMT_L4, 600'000, 768, 432),
    kts(H264OUT_TYPE_KTS_HEMT_L5, 800'000, 768, 432),
    kts(H264OUT_TYPE_KTS_HEMT_L6, 1'200'000, 768, 432),
    kts(H264OUT_TYPE_KTS_HEMT_L7, 1'750'000, 1280, 720),
    kts(H264OUT_TYPE_KTS_HEMT_L8, 2'400'000, 1280, 720),
    kts(H264OUT_TYPE_KTS_HEMT_L9, 3'500'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_HEMT_L10, 5'300'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_HEMT_L11, 8'400'000, 1920, 1080),
    kts(H264OUT_TYPE_KTS_LEM_L1, 175'000, 480, 360, kBaseline),
    kts(H264OUT_TYPE_KTS_LEM_L2, 300'000, 480, 360, kBaseline),
    kts(H264OUT_TYPE_KTS_LEM_L3, 550'000, 480, 360, kBaseline),
};

}  // namespace

// constinit demands that the span is ready before any code runs, so static initialisers elsewhere
// can read it. It owns nothing; kPresets lives as long as the program.
constinit const std::span<const Preset> kStreamingPresets = kPresets;

}  // namespace h264out

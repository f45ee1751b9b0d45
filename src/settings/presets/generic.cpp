/*
 * Builds presets that accept any picture format and leave the level automatic. All types share
 * check_any_picture, which fills in rate, size and structure in that order from the usual picture
 * of the preset. The families kAny and kOneSeg differ in the defaults and the buffer size they
 * set, and neither has a final check of its own. The helpers Search, Rate, vbr and cbr keep the
 * rows of kPresets short, and any() turns each set of arguments into a Preset.
 */
#include "settings/levels.h"
#include "settings/presets/presets.h"
#include "settings/presets/rules.h"

// Video types that stand for a profile, and applications that need little more. They take any picture format,
// at the level that it needs, and have no rules but those for all settings.
namespace h264out {
namespace {

const char* structure_name(int32_t structure) {
  switch (structure) {
    case H264OUT_INTERLACED:
      return "interlaced";
    case H264OUT_MBAFF:
      return "mbaff";
    default:
      return "progressive";
  }
}

// The usual structure, unless the level that the size needs has no fields.
int32_t usual_structure(const PresetRun& run, const PictureFormat& picture) {
  // The frame size is counted in macroblocks of 16x16 samples, hence 256: 1920x1080 gives 8100.
  // The product is taken in 64 bits so that large sides cannot overflow it.
  const int32_t level = level_min_for_fs(int64_t{picture.width} * picture.height / 256);
  const int32_t usual = run.preset.usual.structure;
  // H.264 allows field coding from Level 2.1 to Level 4.1. A 320x240 picture has 300 macroblocks
  // and fits a lower level, so an interlaced preset turns progressive for it, while 720x576 with
  // 1620 stays interlaced.
  return usual == H264OUT_INTERLACED && (level < 21 || level > 41) ? H264OUT_PROGRESSIVE : usual;
}

Verdict check_any_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  Verdict verdict = Verdict::kValid;
  // A size given by the caller still has to pass check_resolution; one that complete_size settles
  // does not.
  if (!complete_size(run, picture)) verdict = check_resolution(picture.width, picture.height, run.report);

  const int32_t wanted = picture.structure;
  // Relies on the structure constants being consecutive, from progressive to mbaff.
  if (wanted >= H264OUT_PROGRESSIVE && wanted <= H264OUT_MBAFF) return verdict;
  // Has to follow complete_size, as the choice depends on the final width and height.
  picture.structure = usual_structure(run, picture);
  const char* name = structure_name(picture.structure);
  if (wanted == kAnyStructure) {
    run.report.informed("Picture structure was set to %s.", name);
    return verdict;
  }
  run.report.failed(
      "Primary check restriction E%d(incorrect picture structure %d): picture mode can be progressive, "
      "interlaced or mbaff. Adjusted to %s.",
      kStructureNumber, wanted, name);
  return Verdict::kAdjusted;
}

// Sizes of television that have a sample aspect ratio of their own.
void set_tv_aspect_ratio(PresetRun& run) {
  // In this family the formats do not limit the picture; they only supply aspect ratios. With
  // kTv576 a 720x576 picture gets 12:11, and a size without a row, or a preset without formats,
  // keeps the ratio it has.
  for (const Format& format : run.preset.formats) {
    if (run.s.width != format.width || run.s.height != format.height) continue;
    run.s.sar_width = format.sar.x;
    run.s.sar_height = format.sar.y;
  }
}

void set_one_seg_vui(PresetRun& run) {
  run.s.vui_presentation = H264OUT_VUI_CUSTOM | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD;
}

// The buffer holds what arrives in 130,000 ticks of 90 kHz.
void set_one_seg_bit_rates(PresetRun& run) {
  // Needs 64 bits: 384'000 * 130'000 is 49'920'000'000, far beyond 32 bits. Divided by 90'000 it
  // gives a buffer of 554'666, which fits again.
  const int64_t rate = run.preset.max_bit_rate;
  set_bit_rates(run.s, run.preset.rate_mode, run.preset.bit_rate, run.preset.max_bit_rate,
                static_cast<int32_t>(rate * 130'000 / 90'000));
}

// The empty last slot means that there are no rules beyond those for all settings.
constexpr PresetFamily kAny = {check_any_picture, set_tv_aspect_ratio, set_usual_bit_rates, nullptr};
constexpr PresetFamily kOneSeg = {check_any_picture, set_one_seg_vui, set_one_seg_bit_rates, nullptr};

// Structure and rates are left out because set_tv_aspect_ratio reads only size and ratio.
constexpr Format kTv576[] = {{.width = 720, .height = 576, .sar = {12, 11}}};
constexpr Format kTv480[] = {{.width = 720, .height = 480, .sar = {10, 11}}};

constexpr Prescribed kPyramid[] = {
    {fields::reordering_delay, 4}, {fields::b_slice_reference, 1}, {fields::b_slice_pyramid, 1}};
// A delay of 3 makes room for two B frames in a row, and the delay of 1 in the next table for
// none.
constexpr Prescribed kTwoB[] = {{fields::reordering_delay, 3}};
constexpr Prescribed kNoB[] = {{fields::reordering_delay, 1}};
constexpr Prescribed kDvd[] = {{fields::poc_flag, 1}};
constexpr Prescribed kHdDvd[] = {{fields::hrd_maintain, 1},
                                 {fields::idr_interval, 18},
                                 {fields::reordering_delay, 3},
                                 {fields::write_pic_par_set, kPpsWithAll},
                                 {fields::poc_flag, 1}};
constexpr Prescribed kHdDvdAndBluRay[] = {{fields::hrd_maintain, 1},     {fields::idr_interval, 18},
                                          {fields::reordering_delay, 3}, {fields::constrained_ref_list, 1},
                                          {fields::write_single_sei, 1}, {fields::poc_flag, 1}};
// Picture order count type 2 makes output order equal decoding order, which suits the Baseline
// profile, as that has no B slices.
constexpr Prescribed kOneSegValues[] = {{fields::hrd_maintain, 1},       {fields::log2_max_frame_num, 7},
                                        {fields::pic_order_cnt_type, 2}, {fields::hrd_preview, 0},
                                        {fields::buffering, 0},          {fields::encoding_buffering, 0}};
// With idr_interval 1 each frame is an IDR frame, so B frames and weighted prediction are switched
// off. The bit depth of 10 needs kHigh10, since the High profile stops at 8 bits.
constexpr Prescribed kIntraHigh10[] = {{fields::hrd_maintain, 1},       {fields::idr_interval, 1},
                                       {fields::reordering_delay, 1},   {fields::bit_depth_luma, 10},
                                       {fields::bit_depth_chroma, 10},  {fields::adaptive_b_frames, 0},
                                       {fields::me_weighted_p_mode, 0}, {fields::hrd_preview, 0},
                                       {fields::buffering, 0},          {fields::encoding_buffering, 0}};
constexpr Prescribed kDvb[] = {
    {fields::hrd_maintain, 1},        {fields::idr_interval, 33},
    {fields::min_idr_interval, 5},    {fields::reordering_delay, 2},
    {fields::pic_ar_x, -1},           {fields::b_slice_reference, 0},
    {fields::write_au_delimiters, 1}, {fields::entropy_coding_mode, kEntropyCabac}};
constexpr Prescribed kIptv[] = {{fields::write_au_delimiters, 1},
                                {fields::write_seq_par_set, 1},
                                {fields::write_pic_par_set, kPpsWithAll},
                                {fields::write_seq_end_code, 1},
                                {fields::fixed_frame_rate, 1},
                                {fields::hrd_maintain, 1},
                                {fields::poc_flag, 1},
                                {fields::constrained_ref_list, 1}};
// Sets hrd_maintain to 0, where the other tables here that name this field set it to 1.
constexpr Prescribed kIpad[] = {
    {fields::hrd_maintain, 0}, {fields::idr_interval, 32}, {fields::reordering_delay, 4}};

struct Search {
  int32_t range;
  int32_t references;
};

struct Rate {
  int32_t mode;
  int32_t average;
  int32_t highest;
};

constexpr Rate vbr(int32_t average, int32_t highest) {
  return {kVbr, average, highest};
}

// At a constant rate the average is also the highest, so cbr(384'000) fills both with 384'000.
constexpr Rate cbr(int32_t rate) {
  return {kCbr, rate, rate};
}

// Values and formats are kept as views, so they must refer to arrays that last as long as the
// program, like the tables above. Left out, they are empty and add nothing.
constexpr Preset any(int32_t video_type, int32_t profile, const Search& search, const Rate& rate,
                     const PictureFormat& usual, std::span<const Prescribed> values = {},
                     std::span<const Format> formats = {}) {
  return {.video_type = video_type,
          .family = &kAny,
          .profile = profile,
          .level = H264OUT_LEVEL_AUTO,
          .search_range = search.range,
          .references = search.references,
          .rate_mode = rate.mode,
          .bit_rate = rate.average,
          .max_bit_rate = rate.highest,
          .usual = usual,
          .values = values,
          .formats = formats};
}

// Uses any() for the common part and then replaces the family, which brings in the VUI flags and
// the buffer rule of set_one_seg_bit_rates.
constexpr Preset one_seg() {
  Preset preset = any(H264OUT_TYPE_1SEG, kBaseline, Search{63, 3}, cbr(384'000),
                      {320, 240, kProgressive, 1499}, kOneSegValues);
  preset.family = &kOneSeg;
  return preset;
}

// The picture in each row only fills gaps and does not restrict the type. H264OUT_TYPE_DVB_HD
// usually has 1920x1080 but also takes 720x576, which is why it carries kTv576. Equal rates inside
// vbr(), as in the HDV rows, still select the VBR mode.
constexpr Preset kPresets[] = {
    any(H264OUT_TYPE_BASELINE, kBaseline, Search{63, 1}, vbr(600'000, 1'150'000),
        {320, 240, kProgressive, 2500}),
    any(H264OUT_TYPE_VCD, kBaseline, Search{63, 1}, vbr(600'000, 1'150'000), {352, 288, kProgressive, 2500}),
    any(H264OUT_TYPE_MAIN, kMain, Search{127, 4}, vbr(3'000'000, 8'000'000), {704, 576, kProgressive, 2500},
        kPyramid),
    any(H264OUT_TYPE_SVCD, kMain, Search{127, 4}, vbr(1'150'000, 2'300'000), {480, 576, kInterlaced, 2500}),
    any(H264OUT_TYPE_D1, kMain, Search{127, 4}, vbr(3'000'000, 8'000'000), {720, 576, kInterlaced, 2500}),
    any(H264OUT_TYPE_HIGH, kHigh, Search{255, 4}, vbr(6'000'000, 8'000'000), {1920, 1080, kInterlaced, 2500},
        kTwoB),
    any(H264OUT_TYPE_DVD, kHigh, Search{255, 4}, vbr(3'000'000, 8'000'000), {720, 576, kInterlaced, 2500},
        kDvd, kTv576),
    any(H264OUT_TYPE_HD_DVD, kHigh, Search{511, 4}, vbr(20'000'000, 24'000'000),
        {1920, 1080, kInterlaced, 2500}, kHdDvd, kTv576),
    any(H264OUT_TYPE_HDV_720P, kHigh, Search{255, 4}, vbr(8'000'000, 8'000'000),
        {1280, 720, kProgressive, 2500}, kTwoB),
    any(H264OUT_TYPE_HDV_1080I, kHigh, Search{511, 4}, vbr(10'000'000, 10'000'000),
        {1920, 1080, kInterlaced, 2500}, kTwoB),
    one_seg(),
    any(H264OUT_TYPE_INTRA_HIGH_10, kHigh10, Search{0, 0}, cbr(54'300'000), {1440, 1080, kInterlaced, 2500},
        kIntraHigh10),
    any(H264OUT_TYPE_FLASH_LOW, kBaseline, Search{63, 1}, vbr(300'000, 400'000),
        {320, 240, kProgressive, 3000}),
    any(H264OUT_TYPE_FLASH_HIGH, kMain, Search{127, 4}, vbr(670'000, 872'000), {640, 480, kProgressive, 3000},
        kPyramid),
    any(H264OUT_TYPE_3GP, kBaseline, Search{63, 1}, vbr(256'000, 384'000), {352, 288, kProgressive, 1500},
        kNoB),
    any(H264OUT_TYPE_DVB_SD, kMain, Search{127, 4}, cbr(2'000'000), {720, 576, kInterlaced, 2500}, kDvb,
        kTv576),
    any(H264OUT_TYPE_DVB_HD, kHigh, Search{255, 4}, cbr(10'000'000), {1920, 1080, kInterlaced, 2500}, kDvb,
        kTv576),
    any(H264OUT_TYPE_IPTV_480I, kMain, Search{127, 4}, vbr(2'000'000, 3'000'000), {720, 480, kMbaff, 2997},
        kIptv, kTv480),
    any(H264OUT_TYPE_IPTV_720P, kHigh, Search{144, 4}, vbr(6'000'000, 8'000'000),
        {1280, 720, kProgressive, 5994}, kIptv, kTv480),
    any(H264OUT_TYPE_IPTV_1080I, kHigh, Search{144, 4}, vbr(10'000'000, 12'000'000),
        {1920, 1080, kMbaff, 2997}, kIptv, kTv480),
    any(H264OUT_TYPE_IPAD, kMain, Search{127, 3}, vbr(2'500'000, 2'500'000), {1280, 720, kProgressive, 2500},
        kIpad),
    any(H264OUT_TYPE_HD_DVD_AND_BLU_RAY, kHigh, Search{511, 4}, vbr(20'000'000, 24'000'000),
        {1920, 1080, kInterlaced, 2500}, kHdDvdAndBluRay, kTv576),
};

}  // namespace

// The array can share its name kPresets with those of other files because it sits in an unnamed
// namespace; this span is the way to reach it from outside.
constinit const std::span<const Preset> kGenericPresets = kPresets;

}  // namespace h264out

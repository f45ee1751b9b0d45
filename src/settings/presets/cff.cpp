/*
 * Describes the Common File Format presets and checks pictures and settings against them.
 * check_cff_picture looks for a format with the right frame rate, size limit and shape, and either
 * keeps the picture, gives it a size or replaces it. While a preset is applied, shape is judged
 * from the picture's dimensions; when finished settings are checked, it is judged from the aspect
 * ratios in them. The remaining functions write defaults and check the settings.
 */
#include <cmath>

#include "settings/presets/presets.h"
#include "settings/presets/rules.h"

// The Common File Format of DECE/UltraViolet: small frames are allowed as long as they have the shape of one
// of the type's formats.
namespace h264out {
namespace {

// Each entry has the largest size that frames of its shape may have.
constexpr Format kPd320x180[] = {{320, 180, kProgressive, {2500, 2398, 2397, 2997}}};
constexpr Format kPd320x240[] = {{320, 240, kProgressive, {2500, 2398, 2397, 2997}}};
constexpr Format kPd416x240[] = {{416, 240, kProgressive, {2500, 2398, 2397, 2997}}};
// Row order matters. The first row with the picture's rate supplies the size when none is given
// and replaces a picture that doesn't fit: 704x576 at 25, 704x480 at 29.97, 480x360 at 50 and
// 464x360 at 59.94.
constexpr Format kSd4By3[] = {
    {704, 576, kProgressive, {2500}, {12, 11}},
    {704, 480, kProgressive, {2398, 2397, 2997}, {10, 11}},
    {640, 480, kProgressive, {2500, 2398, 2397, 2997}},
    {480, 480, kProgressive, {2398, 2397, 2500, 2997}, {4, 3}},
    {480, 360, kProgressive, {2398, 2397, 2500, 2997, 5000}},
    {464, 360, kProgressive, {5994}, {30, 29}},
    {320, 360, kProgressive, {2398, 2397, 2500, 2997, 5000, 5994}, {3, 2}},
};
constexpr Format kSd16By9[] = {
    {854, 480, kProgressive, {2500, 2398, 2397}},
    {704, 576, kProgressive, {2500}, {16, 11}},
    {704, 480, kProgressive, {2398, 2397, 2997}, {40, 33}},
    {640, 480, kProgressive, {2398, 2397, 2500, 2997}, {4, 3}},
    {640, 360, kProgressive, {2398, 2397, 2500, 2997}},
    {560, 360, kProgressive, {5000}, {9, 8}},
    {426, 360, kProgressive, {2398, 2397, 2500, 2997, 5000, 5994}, {3, 2}},
};
constexpr Format kHd720[] = {
    {1280, 720, kProgressive, {2500, 2398, 2397, 2997, 5000, 5994}},
    {960, 720, kProgressive, {2398, 2397, 2500, 2997, 5000, 5994}, {4, 3}},
    {640, 720, kProgressive, {2398, 2397, 2500, 2997, 5000, 5994}, {2, 1}},
};
constexpr Format kHd1080[] = {
    {1920, 1080, kProgressive, {2500, 2398, 2397, 2997}},
    {1440, 810, kProgressive, {2398, 2397, 2500, 2997}},
    {1440, 1080, kProgressive, {2398, 2397, 2500, 2997}, {4, 3}},
    {960, 810, kProgressive, {2398, 2397, 2500, 2997}, {3, 2}},
};

constexpr Prescribed kValues[] = {{fields::vcsd_mode, 1}, {fields::idr_frequency, 1}};
// Used for the defaults and again by check_cff, while kValues goes into the preset only.
constexpr Prescribed kRequired[] = {{fields::fixed_frame_rate, 1}, {fields::write_au_delimiters, 1}};

// Aspect ratio of the picture as it is shown.
Ratio display_aspect(int32_t video_type) {
  switch (video_type) {
    case H264OUT_TYPE_CFF_PD_320X240:
    case H264OUT_TYPE_CFF_SD_4_3:
      return {4, 3};
    case H264OUT_TYPE_CFF_PD_416X240:
      // The same ratio as 416:240, about 1.733, so this size has square pixels. With 16:9 they
      // would come out slightly wide.
      return {156, 90};
    default:
      return {16, 9};
  }
}

bool has_shape(const PresetRun& run, const PictureFormat& picture, const Format& format) {
  const Ratio display = display_aspect(run.preset.video_type);
  if (run.applying) {
    // Works out the pixel shape that fills the display. For 4:3, 352x288 gives 4 * 288 / (3 * 352)
    // = 1.091, which is the 12:11 of 704x576.
    const double sar =
        static_cast<double>(display.x) * picture.height / (static_cast<double>(display.y) * picture.width);
    // The tolerance absorbs sizes rounded to whole pixels: 426x240 shown at 16:9 gives 1.002 and
    // still counts as square.
    return std::abs(sar - static_cast<double>(format.sar.x) / format.sar.y) <= 0.02;
  }
  const EncoderSettings& s = run.s;
  // One matching ratio is enough, either that of the pixels or that of the whole picture.
  return Ratio{s.sar_width, s.sar_height} == format.sar || Ratio{s.pic_ar_x, s.pic_ar_y} == display;
}

bool fits(const PresetRun& run, const PictureFormat& picture, const Format& format) {
  // The lower limits are tested before has_shape, which divides by the width, so a width of 0
  // never gets that far.
  return picture.width >= 16 && picture.width <= format.width && picture.height >= 16 &&
         picture.height <= format.height && has_shape(run, picture, format);
}

// Size and pixel aspect ratio are replaced together, as the format's ratio is right only for its
// own size. run.format keeps a pointer, so the format must come from a table that outlives the
// run.
void take_format(PresetRun& run, PictureFormat& picture, const Format& format) {
  run.format = &format;
  picture.width = format.width;
  picture.height = format.height;
  run.s.sar_width = format.sar.x;
  run.s.sar_height = format.sar.y;
}

// True means that the caller should put the valid format in place. While applying, the report
// leaves out the aspect ratios, which has_shape doesn't read in that case either.
bool refuse_shape(PresetRun& run, const PictureFormat& picture, const Format& valid) {
  constexpr const char* kNote = ". Adjusted to default.";
  if (run.applying) return refuse_combination(run, picture, valid.width, valid.height, kProgressive, kNote);
  const EncoderSettings& s = run.s;
  const double rate = picture.rate / 100.0;
  return run.report.violated(
      kNote,
      "Incorrect value(s) (%dx%d%s@ %5.2f SAR %d:%d PAR %d:%d): %s does not allow such combination of input "
      "parameters. Valid combination is %dx%d%s@%5.2f SAR 1:1 PAR -1:-1%s",
      picture.width, picture.height, "p", rate, s.sar_width, s.sar_height, s.pic_ar_x, s.pic_ar_y, run.name,
      valid.width, valid.height, "p", rate);
}

Verdict check_cff_picture(PresetRun& run, PictureFormat& picture) {
  EncoderSettings& s = run.s;
  if (!complete_rate(run, picture, run.preset.usual.rate)) return Verdict::kInvalid;
  const bool has_aspect = (s.sar_width > 0 && s.sar_height > 0) || (s.pic_ar_x > 0 && s.pic_ar_y > 0);
  // Finished settings need a usable ratio, with both numbers above zero, because has_shape
  // compares nothing else for them. While applying, the ratio is worked out from the size instead.
  if (!run.applying && !has_aspect) {
    refuse_rate(run, picture);
    return Verdict::kInvalid;
  }
  const Verdict verdict =
      complete_structure(run, picture, {false, false, "progressive for ", ". Adjusted.", "Ultraviolet"});
  if (verdict == Verdict::kInvalid) return verdict;

  const Format* usual = nullptr;
  for (const Format& format : run.preset.formats) {
    if (!format.has_rate(picture.rate)) continue;
    if (!usual) usual = &format;
    // Only a size with both numbers 0 counts as not given. If just one is 0, the picture fails in
    // fits and is refused further down.
    if (picture.width == 0 && picture.height == 0) {
      take_format(run, picture, format);
      run.report.informed("Encoded resolution was set to %dx%d.", format.width, format.height);
      return verdict;
    }
    if (fits(run, picture, format)) {
      // The picture keeps its own smaller size; run.format only records which row it belongs to.
      run.format = &format;
      return verdict;
    }
  }
  // No row has this frame rate, so there is no format to offer as a replacement.
  if (!usual) {
    refuse_rate(run, picture);
    return Verdict::kInvalid;
  }
  if (!refuse_shape(run, picture, *usual)) return Verdict::kInvalid;
  take_format(run, picture, *usual);
  // Clears the requested picture ratio, which may contradict the pixel ratio that take_format has
  // just written. It matches the "PAR -1:-1" in the message.
  s.pic_ar_x = s.pic_ar_y = -1;
  return Verdict::kAdjusted;
}

void set_cff_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_values(s, kRequired);
  // Three seconds, rounded down: 75 frames at 25 a second, 89 at 29.97.
  s.idr_interval = static_cast<int32_t>(s.frame_rate * 3);
  s.vui_presentation = H264OUT_VUI_CUSTOM | H264OUT_VUI_ASPECT_RATIO | H264OUT_VUI_TIMING |
                       H264OUT_VUI_NAL_HRD | H264OUT_VUI_VCL_HRD | H264OUT_VUI_PIC_STRUCT;
}

void check_cff(PresetRun& run) {
  EncoderSettings& s = run.s;
  require(run, fields::profile_id, run.preset.profile);
  require(run, fields::level_id, run.preset.level);
  require(run, kRequired);
  const int32_t three_seconds = static_cast<int32_t>(s.frame_rate * 3);
  // The limit is rounded to the nearest frame, but the repair is rounded down. At 29.97 an
  // interval of 90 passes, while 91 is reported and becomes 89.
  if (s.idr_interval > static_cast<int32_t>(s.frame_rate * 3 + 0.5) &&
      run.report.violated(
          ". Adjusted.",
          "Preset restriction E%d(incorrect value %d): for %s idr_interval should not be greater than 3 "
          "seconds(%d)%s",
          fields::idr_interval.number, s.idr_interval, run.name, three_seconds)) {
    s.idr_interval = three_seconds;
  }
}

constexpr PresetFamily kCff = {check_cff_picture, set_cff_defaults, set_usual_bit_rates, check_cff};

// The maximum bit rate equals the bit rate. Unlike the camera presets, each type here has a level
// of its own, which check_cff requires exactly.
constexpr Preset cff(int32_t video_type, int32_t profile, int32_t level, int32_t bit_rate,
                     int32_t search_range, std::span<const Format> formats) {
  return {.video_type = video_type,
          .family = &kCff,
          .profile = profile,
          .level = level,
          .search_range = search_range,
          .references = 3,
          .rate_mode = kVbr,
          .bit_rate = bit_rate,
          .max_bit_rate = bit_rate,
          .usual = {0, 0, kProgressive, 2500},
          .values = kValues,
          .formats = formats};
}

constexpr Preset kPresets[] = {
    cff(H264OUT_TYPE_CFF_PD_320X180, kBaseline, 13, 768'000, 72, kPd320x180),
    cff(H264OUT_TYPE_CFF_PD_320X240, kBaseline, 13, 768'000, 72, kPd320x240),
    cff(H264OUT_TYPE_CFF_PD_416X240, kBaseline, 13, 768'000, 96, kPd416x240),
    cff(H264OUT_TYPE_CFF_SD_4_3, kBaseline, 30, 10'000'000, 144, kSd4By3),
    cff(H264OUT_TYPE_CFF_SD_16_9, kBaseline, 30, 10'000'000, 144, kSd16By9),
    cff(H264OUT_TYPE_CFF_HD_720, kHigh, 40, 25'000'000, 144, kHd720),
    cff(H264OUT_TYPE_CFF_HD_1080, kHigh, 40, 25'000'000, 288, kHd1080),
};

}  // namespace

// Constant initialisation makes the list usable from other static initialisers, whatever order
// they run in.
constinit const std::span<const Preset> kCffPresets = kPresets;

}  // namespace h264out

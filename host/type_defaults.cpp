#include "type_defaults.h"

#include <h264out/h264out.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include "console.h"
#include "failure.h"

namespace {

// Returns the size and the rate that the type has by itself, as a sentence.
std::string describe_own_format(int32_t type) {
  EncoderSettings own;
  if (h264OutVideoDefaultSettings(type, 0, 0, 0, -1, get_rc, &own, nullptr) == H264OUT_ERROR) return "";
  char text[100];
  std::snprintf(text, sizeof text, " It would take %dx%d at %.2f frames/s.", own.width, own.height,
                own.frame_rate);
  return text;
}

Defaults defaults_of(int32_t type, const VideoFormat& format, int32_t structure) {
  Defaults defaults;
  EncoderSettings& settings = defaults.settings;
  const int32_t result = h264OutVideoDefaultSettings(type, format.width, format.height, format.frame_rate(),
                                                     structure, get_rc, &settings, &defaults.name);
  if (result == H264OUT_ERROR) {
    const std::string error = take_error("there are no settings for this video");
    throw Failure(error + describe_own_format(type));
  }
  // The library returns the settings of type 0 for an unknown type, and those of another size or rate where
  // the type does not have this one.
  const bool known = type <= kLastType ? settings.video_type == type : settings.video_type != 0;
  if (!known) throw Failure("there is no video type " + std::to_string(type) + "; see --list-types");
  defaults.fit = settings.width == format.width && settings.height == format.height &&
                 std::abs(settings.frame_rate - format.frame_rate()) <= 0.01;
  return defaults;
}

[[noreturn]] void refuse_format(const Options& options, const VideoFormat& format, const Defaults& nearest) {
  char text[300];
  for (const int32_t structure : {H264OUT_PROGRESSIVE, H264OUT_INTERLACED, H264OUT_MBAFF}) {
    if (!defaults_of(options.type, format, structure).fit) continue;
    std::snprintf(text, sizeof text, "%s takes %dx%d at %.2f frames/s only with --structure %d", nearest.name,
                  format.width, format.height, format.frame_rate(), structure);
    throw Failure(text);
  }
  const EncoderSettings& settings = nearest.settings;
  std::snprintf(text, sizeof text, "%s does not take %dx%d at %.2f frames/s; it would take %dx%d at %.2f",
                nearest.name, format.width, format.height, format.frame_rate(), settings.width,
                settings.height, settings.frame_rate);
  throw Failure(text);
}

// Returns true if the header says so, and for all codes of RGB and CIE XYZ, and the two of Y'CbCr that the
// encoder takes for full range.
bool is_full_range(const VideoFormat& format) {
  static constexpr uint32_t kCodes[] = {
      H264OUT_FOURCC_ARGB,   H264OUT_FOURCC_argb,   H264OUT_FOURCC_BGRA,   H264OUT_FOURCC_RGBA,
      H264OUT_FOURCC_BGR4,   H264OUT_FOURCC_R32C,   H264OUT_FOURCC_BGR3,   H264OUT_FOURCC_RGB3,
      H264OUT_FOURCC_R24C,   H264OUT_FOURCC_R24P,   H264OUT_FOURCC_R565,   H264OUT_FOURCC_R555,
      H264OUT_FOURCC_b64a,   H264OUT_FOURCC_B32F,   H264OUT_FOURCC_AR10,   H264OUT_FOURCC_AB10,
      H264OUT_FOURCC_DPX_10, H264OUT_FOURCC_R27P,   H264OUT_FOURCC_R30P,   H264OUT_FOURCC_R33P,
      H264OUT_FOURCC_R36P,   H264OUT_FOURCC_R39P,   H264OUT_FOURCC_R42P,   H264OUT_FOURCC_R45P,
      H264OUT_FOURCC_R48P,   H264OUT_FOURCC_XYZ_8,  H264OUT_FOURCC_XYZ_12, H264OUT_FOURCC_PXY_8,
      H264OUT_FOURCC_PXY_9,  H264OUT_FOURCC_PXY_10, H264OUT_FOURCC_PXY_11, H264OUT_FOURCC_PXY_12,
      H264OUT_FOURCC_PXY_13, H264OUT_FOURCC_PXY_14, H264OUT_FOURCC_PXY_15, H264OUT_FOURCC_PXY_16,
      H264OUT_FOURCC_YuYv,   H264OUT_FOURCC_UyVy};
  return format.full_range || std::ranges::find(kCodes, format.fourcc) != std::end(kCodes);
}

// The range of the stream is that of the video type's application. Only the generic profiles keep the range
// of the file.
void set_range(EncoderSettings& settings, const VideoFormat& format) {
  int32_t& conversion = settings.convert_pixel_range;
  // This format takes samples as they are, and says that they have limited range.
  if (settings.video_type == H264OUT_TYPE_AVC_INTRA_HD) {
    conversion = H264OUT_RANGE_KEEP_FULL;
    return;
  }
  const bool full = conversion == H264OUT_RANGE_LIMITED_TO_FULL || conversion == H264OUT_RANGE_KEEP_FULL ||
                    (format.full_range && is_generic(settings.video_type));
  if (is_full_range(format))
    conversion = full ? H264OUT_RANGE_KEEP_FULL : H264OUT_RANGE_FULL_TO_LIMITED;
  else
    conversion = full ? H264OUT_RANGE_LIMITED_TO_FULL : H264OUT_RANGE_BY_FORMAT;
}

// A video type may allow few aspect ratios: with 576 lines, discs have samples of 12:11 where other files
// have 16:15. The stream then gets the nearest ratio of the standard that the type allows, if one is near.
void set_aspect_ratio(EncoderSettings& settings, const VideoFormat& format) {
  struct Ratio {
    int32_t width, height;
  };
  static constexpr Ratio kStandard[] = {{1, 1},   {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11},
                                        {20, 11}, {32, 11}, {80, 33}, {18, 11}, {15, 11}, {64, 33},
                                        {4, 3},   {3, 2},   {2, 1},   {160, 99}};
  constexpr double kNear = 0.05;
  if (format.sample_width < 1 || format.sample_height < 1) return;
  EncoderSettings exact = settings;
  exact.sar_width = format.sample_width;
  exact.sar_height = format.sample_height;
  const auto is_format = [&format](const Ratio& ratio) {
    return int64_t{ratio.width} * format.sample_height == int64_t{ratio.height} * format.sample_width;
  };
  // Else the encoder takes the standard's ratio for one that is very near.
  if (is_generic(settings.video_type)) exact.extended_sar = std::ranges::none_of(kStandard, is_format);
  // Some types write no aspect ratio unless they have to.
  if (format.sample_width != format.sample_height && (settings.vui_presentation & H264OUT_VUI_CUSTOM) != 0)
    exact.vui_presentation |= H264OUT_VUI_ASPECT_RATIO;
  if (is_accepted(exact)) {
    settings = exact;
    return;
  }
  double least = kNear;
  for (const Ratio& ratio : kStandard) {
    const double deviation = std::abs(static_cast<double>(ratio.width) * format.sample_height /
                                          (static_cast<double>(ratio.height) * format.sample_width) -
                                      1);
    EncoderSettings near = settings;
    near.sar_width = ratio.width;
    near.sar_height = ratio.height;
    if (deviation >= least || !is_accepted(near)) continue;
    least = deviation;
    settings = near;
  }
}

}  // namespace

// Interlaced files are coded as field pairs, or as MBAFF frames where the type has no field pairs.
Defaults choose_defaults(const Options& options, const VideoFormat& format) {
  std::vector<int32_t> structures = {H264OUT_PROGRESSIVE};
  if (format.is_interlaced()) structures = {H264OUT_INTERLACED, H264OUT_MBAFF, H264OUT_PROGRESSIVE};
  if (options.structure) structures = {*options.structure};
  Defaults defaults;
  for (const int32_t structure : structures) {
    defaults = defaults_of(options.type, format, structure);
    // A profile has every structure. Whether its level has, too, shows when the settings are checked.
    const bool has_all = is_generic(options.type) && options.type != H264OUT_TYPE_BASELINE;
    if (has_all && structure >= 0) defaults.settings.interlace_mode = structure;
    if (defaults.fit && defaults.settings.interlace_mode == structure) return defaults;
  }
  if (!defaults.fit) refuse_format(options, format, defaults);
  return defaults;
}

void check_frame_rate(const EncoderSettings& settings) {
  constexpr double kMost = 172;  // ITU-T H.264, A.3.1
  // This format has 200 and 239.76 frames a second, too.
  if (settings.frame_rate > kMost && settings.video_type != H264OUT_TYPE_XAVC_LONG_HD_MP4)
    throw Failure("H.264 has at most 172 frames in a second");
}

void follow_file(EncoderSettings& settings, const VideoFormat& format) {
  set_range(settings, format);
  set_aspect_ratio(settings, format);
  if (format.field_order == FieldOrder::kBottomFirst) settings.field_order = 1;
}

bool is_generic(int32_t video_type) {
  return video_type == H264OUT_TYPE_BASELINE || video_type == H264OUT_TYPE_MAIN ||
         video_type == H264OUT_TYPE_HIGH || video_type == H264OUT_TYPE_INTRA_HIGH_10;
}

bool is_accepted(EncoderSettings settings) {
  return h264OutVideoChkSettings(nullptr, &settings, 0, nullptr) != H264OUT_ERROR;
}

/*
 * Describes the camera types as data and supplies two families of functions that read it. Format
 * tables say which sizes, structures and rates a type admits and at which level; kPresets joins
 * each type to a table, a profile and a family. kIntra adds scaling lists, chroma offsets and, for
 * some types, frame size limits, while kXavc has progressive pictures and fewer rules. Both share
 * the common defaults, the common checks and the bit rates. The picture check has to run first,
 * since defaults and rules read the format row it finds.
 */
#include <algorithm>

#include "settings/frame_rate.h"
#include "settings/presets/presets.h"
#include "settings/presets/rules.h"
#include "settings/video_types.h"

// Camera formats with IDR pictures only, most of them of one size: P2 Intra, RP2027, AVC-Intra, XAVC Intra.
namespace h264out {
namespace {

constexpr Ratio kSquare = {1, 1};

// --- Formats

constexpr Format kClass50[] = {
    {1440, 1080, kProgressive, {2398, 2397, 2997, 2500}, {4, 3}, 40},
    {1440, 1080, kMbaff, {2997, 2500}, {4, 3}, 40},
    {1440, 1080, kProgressive, {5994, 5000}, {4, 3}, 42},
    {960, 720, kProgressive, {2398, 2397, 2997, 5994, 2500, 5000}, {4, 3}, 32},
};
// The class tables serve the P2 and RP2027 types, and the XAVC tables below take rows from them by
// position, so a new row or another order here changes those too.
constexpr Format kClass100[] = {
    {1920, 1080, kProgressive, {2398, 2397, 2997, 2500}, kSquare, 41},
    {1920, 1080, kMbaff, {2997, 2500}, kSquare, 41},
    {1920, 1080, kProgressive, {5994, 5000}, kSquare, 42},
    {1280, 720, kProgressive, {2398, 2397, 2997, 5994, 2500, 5000}, kSquare, 41},
};
// Differs from class 100 in one place: 1080 lines at 50 and 59.94 frames have level 50 instead of
// 42.
constexpr Format kClass200[] = {
    {1920, 1080, kProgressive, {2398, 2397, 2997, 2500}, kSquare, 41},
    {1920, 1080, kMbaff, {2997, 2500}, kSquare, 41},
    {1920, 1080, kProgressive, {5994, 5000}, kSquare, 50},
    {1280, 720, kProgressive, {2398, 2397, 2997, 5994, 2500, 5000}, kSquare, 41},
};
constexpr std::span<const Format> kXavcHd50 = std::span(kClass50).first(2);
// Here 720 lines exist at 50 and 59.94 frames alone, which is why check_intra_picture() needs
// another default rate for them.
constexpr Format kXavcHd100[] = {
    kClass100[0], kClass100[1], kClass100[2], {1280, 720, kProgressive, {5994, 5000}, kSquare, 41}};
constexpr std::span<const Format> kXavcHd200 = std::span(kClass200).first(3);
constexpr Format kAvcIntraHd[] = {
    {1920, 1080, kProgressive, {2398, 2397, 2500, 2997}, kSquare, 41},
    {1920, 1080, kProgressive, {5000, 5994}, kSquare, 42},
};
// The last two numbers are the bit rate and its maximum in Mbit/s. Where they are given,
// set_intra_bit_rates() uses them instead of a picture size from the type.
constexpr Format kAvcIntra2K[] = {
    {2048, 1080, kProgressive, {2398, 2400}, kSquare, 42, 90, 98},
    {2048, 1080, kProgressive, {2500, 2997}, kSquare, 42, 110, 120},
    {2048, 1080, kProgressive, {5000, 5994}, kSquare, 42, 220, 240},
};
constexpr Format kAvcIntra4K[] = {
    {3840, 2160, kProgressive, {2398, 2400}, kSquare, 52, 320, 360},
    {4096, 2160, kProgressive, {2398, 2400}, kSquare, 52, 320, 360},
    {3840, 2160, kProgressive, {2500, 2997}, kSquare, 52, 400, 450},
    {4096, 2160, kProgressive, {2500, 2997}, kSquare, 52, 400, 450},
    {3840, 2160, kProgressive, {5000, 5994}, kSquare, 52, 800, 900},
    {4096, 2160, kProgressive, {5000, 5994}, kSquare, 52, 800, 900},
};
constexpr Format kXavcHdVbr[] = {
    {1920, 1080, kProgressive, {2500, 2398, 2397, 2997}, kSquare, 41},
    {1920, 1080, kProgressive, {5000, 5994}, kSquare, 42},
    {1280, 720, kProgressive, {2500, 2398, 2397, 2997, 5000, 5994}, kSquare, 41},
};
constexpr Format kXavc2K[] = {
    {2048, 1080, kProgressive, {2500, 2398, 2397, 2400, 2997, 5000}, kSquare, 42},
    {2048, 1080, kProgressive, {5994}, kSquare, 50},
};
constexpr Format kXavc3840[] = {
    {3840, 2160, kProgressive, {2500, 2398, 2397, 2997}, kSquare, 51},
    {3840, 2160, kProgressive, {5000, 5994}, kSquare, 52},
};
constexpr Format kXavc4096[] = {
    {4096, 2160, kProgressive, {2500, 2398, 2397, 2400}, kSquare, 51},
    {4096, 2160, kProgressive, {2997, 5000, 5994}, kSquare, 52},
};
// These two hold the same rows. The order differs, so at a rate that both widths have, 3840 is the
// usual width here and 4096 in the next table.
constexpr Format kXavc4K300[] = {kXavc3840[0], kXavc3840[1], kXavc4096[0], kXavc4096[1]};
constexpr Format kXavc4K480[] = {kXavc4096[0], kXavc4096[1], kXavc3840[0], kXavc3840[1]};

// --- Scaling lists

using List4x4 = uint8_t[16];
using List8x8 = uint8_t[64];

constexpr List4x4 kChroma50 = {16, 22, 28, 40, 22, 28, 40, 44, 28, 40, 44, 48, 40, 44, 48, 60};
constexpr List4x4 kChroma1080 = {16, 20, 26, 32, 20, 26, 32, 38, 26, 32, 38, 44, 32, 38, 44, 50};
constexpr List4x4 kChroma720 = {16, 21, 27, 34, 21, 27, 34, 41, 27, 34, 41, 46, 34, 41, 46, 54};

// clang-format off
constexpr List8x8 kLuma50Interlaced = {
    16, 18, 19, 21, 27, 33, 81, 87,  18, 19, 21, 24, 30, 33, 81, 87,
    19, 21, 24, 27, 30, 78, 84, 90,  21, 24, 27, 30, 33, 78, 84, 90,
    24, 27, 30, 33, 78, 81, 84, 90,  24, 27, 30, 33, 78, 81, 84, 93,
    27, 30, 33, 78, 78, 81, 87, 93,  30, 33, 33, 78, 81, 84, 87, 96};
constexpr List8x8 kLuma50Progressive = {
    16, 18, 19, 21, 24, 27, 30, 33,  18, 19, 21, 24, 27, 30, 33, 78,
    19, 21, 24, 27, 30, 33, 78, 81,  21, 24, 27, 30, 33, 78, 81, 84,
    24, 27, 30, 33, 78, 81, 84, 87,  27, 30, 33, 78, 81, 84, 87, 90,
    30, 33, 78, 81, 84, 87, 90, 93,  33, 78, 81, 84, 87, 90, 93, 96};
constexpr List8x8 kLuma1080Interlaced = {
    16, 19, 20, 23, 24, 26, 32, 42,  18, 19, 22, 24, 26, 32, 36, 42,
    18, 20, 23, 24, 26, 32, 36, 63,  19, 20, 23, 26, 32, 36, 42, 63,
    20, 22, 24, 26, 32, 36, 59, 63,  22, 23, 24, 26, 32, 36, 59, 68,
    22, 23, 24, 26, 32, 42, 59, 68,  22, 23, 24, 26, 36, 42, 59, 72};
constexpr List8x8 kLuma1080Progressive = {
    16, 18, 19, 20, 22, 23, 24, 26,  18, 19, 20, 22, 23, 24, 26, 32,
    19, 20, 22, 23, 24, 26, 32, 36,  20, 22, 23, 24, 26, 32, 36, 42,
    22, 23, 24, 26, 32, 36, 42, 59,  23, 24, 26, 32, 36, 42, 59, 63,
    24, 26, 32, 36, 42, 59, 63, 68,  26, 32, 36, 42, 59, 63, 68, 72};
// No interlaced twin is needed, as the format tables admit 720 lines as progressive pictures
// alone.
constexpr List8x8 kLuma720 = {
    16, 18, 19, 21, 22, 24, 26, 32,  18, 19, 19, 21, 22, 24, 26, 32,
    19, 19, 21, 22, 22, 24, 26, 32,  21, 21, 22, 22, 23, 24, 26, 34,
    22, 22, 22, 23, 24, 25, 26, 34,  24, 24, 24, 24, 25, 26, 34, 36,
    26, 26, 26, 26, 26, 34, 36, 38,  32, 32, 32, 34, 34, 36, 38, 42};
// clang-format on

const List4x4& chroma_list(const PresetRun& run) {
  // The profile stands for the class, because kHigh10 belongs to the class 50 types alone. Heights
  // other than 720 fall to the 1080 list.
  if (run.preset.profile == kHigh10) return kChroma50;
  return run.format->height == 720 ? kChroma720 : kChroma1080;
}

const List8x8& luma_list(const PresetRun& run) {
  // Read from the settings, not from the format row: by now they hold the structure that the
  // picture check settled.
  const bool progressive = run.s.interlace_mode == kProgressive;
  if (run.preset.profile == kHigh10) return progressive ? kLuma50Progressive : kLuma50Interlaced;
  if (run.format->height == 720) return kLuma720;
  return progressive ? kLuma1080Progressive : kLuma1080Interlaced;
}

void set_scaling_lists(PresetRun& run) {
  EncoderSettings& s = run.s;
  s.use_scaling_matrix = 1;
  // Positions are those of the H.264 scaling list order: 1 and 2 are intra Cb and Cr 4x4, 6 is
  // intra Y 8x8. They must match the three lists copied below; the inter lists are not marked
  // since no picture here is predicted from another.
  s.scaling_list_present[1] = s.scaling_list_present[2] = s.scaling_list_present[6] = 1;
  std::ranges::copy(chroma_list(run), s.intra_cb_4x4_scaling_list);
  std::ranges::copy(chroma_list(run), s.intra_cr_4x4_scaling_list);
  std::ranges::copy(luma_list(run), s.intra_y_8x8_scaling_list);
}

// Lists that differ are reported but kept: the settings are read-only here, so a host may supply
// its own.
void check_scaling_lists(PresetRun& run) {
  const EncoderSettings& s = run.s;
  const char* const scan = s.interlace_mode == kProgressive ? "p" : "i";
  const auto check = [&](const char* key, const auto& list, const auto& usual) {
    if (std::ranges::equal(list, usual)) return;
    run.report.warned("Warning: %s values does not match defaults for %s %dx%d%s.", key, run.name, s.width,
                      s.height, scan);
  };
  check("intra_cb_4x4_scaling_list", s.intra_cb_4x4_scaling_list, chroma_list(run));
  check("intra_cr_4x4_scaling_list", s.intra_cr_4x4_scaling_list, chroma_list(run));
  check("intra_y_8x8_scaling_list", s.intra_y_8x8_scaling_list, luma_list(run));
}

// --- Fields

constexpr Prescribed kValues[] = {{fields::use_deblocking_filter, 0},
                                  {fields::log2_max_poc, 4},
                                  {fields::log2_max_frame_num, 4},
                                  {fields::reordering_delay, 1},
                                  {fields::adaptive_b_frames, 0},
                                  {fields::me_weighted_p_mode, 0},
                                  {fields::bit_depth_luma, 10},
                                  {fields::bit_depth_chroma, 10},
                                  {fields::enable_intra_4x4, 0},
                                  {fields::enable_intra_big, 0},
                                  {fields::enable_intra_pcm, 1},
                                  {fields::colour_primaries, kColourBt709},
                                  {fields::transfer_characteristics, kColourBt709},
                                  {fields::matrix_coefficients, kColourBt709},
                                  {fields::quant_pI, 10},
                                  {fields::video_format, kComponentVideo},
                                  {fields::write_seq_end_code, 0},
                                  {fields::write_single_sei, 1},
                                  {fields::write_seq_par_set, 1},
                                  {fields::write_pic_par_set, kPpsWithIntra},
                                  {fields::hrd_preview, 0},
                                  {fields::buffering, 0},
                                  {fields::encoding_buffering, 0}};
// These tables serve twice: set_common_intra_defaults() writes them as defaults,
// check_common_intra() insists on them. A change here thus keeps both in step.
constexpr Prescribed kRequired420[] = {
    {fields::profile_id, kHigh10}, {fields::chroma_format, H264OUT_CHROMA_420}, {fields::extended_sar, 1}};
constexpr Prescribed kRequired422[] = {
    {fields::profile_id, kHigh422}, {fields::chroma_format, H264OUT_CHROMA_422}, {fields::extended_sar, 0}};
constexpr Prescribed kRequired[] = {{fields::idr_interval, 1},
                                    {fields::idr_frequency, 1},
                                    {fields::fixed_frame_rate, 1},
                                    {fields::write_settings_info, 0}};
// Apart from kRequired because RP2027 types tolerate other depths: check_intra() leaves before it
// reaches this table for them.
constexpr Prescribed kRequiredTools[] = {
    {fields::use_deblocking_filter, 0}, {fields::bit_depth_luma, 10}, {fields::bit_depth_chroma, 10}};

bool has(const PresetRun& run, TypeFlag flag) {
  return video_type_has(run.preset.video_type, flag);
}

bool is_class_50(const PresetRun& run) {
  return run.preset.profile == kHigh10;
}

std::span<const Prescribed> format_required(const PresetRun& run) {
  if (is_class_50(run)) return kRequired420;
  return kRequired422;
}

// Runs after the values of the row, so what it writes wins over kValues. vui_presentation is
// assigned whole here; a family that wants more must add its bits afterwards, as
// set_intra_defaults() does.
void set_common_intra_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_values(s, format_required(run));
  set_values(s, kRequired);
  s.slice_arg = video_type_intra_slices(run.preset.video_type);
  // 1 is CABAC and 0 CAVLC, as in the stream's entropy_coding_mode_flag. check_intra() asks for
  // the same values.
  s.entropy_coding_mode = is_class_50(run) ? 1 : 0;
  s.video_full_range = has(run, kTypeLimitedRange) ? 0 : 1;
  s.convert_pixel_range = has(run, kTypeLimitedRange) ? H264OUT_RANGE_BY_FORMAT : H264OUT_RANGE_KEEP_FULL;
  s.vui_presentation = H264OUT_VUI_CUSTOM | H264OUT_VUI_ASPECT_RATIO | H264OUT_VUI_VIDEO_SIGNAL |
                       H264OUT_VUI_COLOUR | H264OUT_VUI_TIMING;
}

// Every picture has the size of its class.
void set_intra_bit_rates(PresetRun& run) {
  EncoderSettings& s = run.s;
  const Format& format = *run.format;
  // Rows with a rate of their own: 90 and 98 become 90,000,000 and 98,000,000 bits per second, and
  // no picture size is looked up.
  if (format.mbits != 0) {
    set_usual_bit_rates(s, H264OUT_RATE_INTRA, format.mbits * 1'000'000, format.max_mbits * 1'000'000);
    return;
  }
  // The cast cuts the fraction, so 29.97 is looked up as 29 and 59.94 as 59.
  const int32_t bytes =
      video_type_picture_bytes(run.preset.video_type, format.height, static_cast<int32_t>(s.frame_rate));
  // Here the rate is rounded instead: at 29.97 frames, pictures of 500,000 bytes would give 30 *
  // 500,000 * 8 = 120,000,000 bits per second. The same number serves as rate and maximum.
  const int32_t rate = static_cast<int32_t>(s.frame_rate + 0.5) * bytes * 8;
  set_usual_bit_rates(s, H264OUT_RATE_INTRA, rate, rate);
}

void require_intra_mode(PresetRun& run) {
  EncoderSettings& s = run.s;
  if (s.enable_intra_big == 0 && s.enable_intra_8x8 == 0 && s.enable_intra_4x4 == 0 &&
      run.report.violated(". Intra 8x8 switched on.",
                          "Preset restriction: for %s at least one intra mode should be on%s", run.name)) {
    s.enable_intra_8x8 = 1;
  }
}

void check_common_intra(PresetRun& run) {
  EncoderSettings& s = run.s;
  s.bit_rate_mode = H264OUT_RATE_INTRA;
  const bool converts = has(run, kTypeP2Intra) || run.preset.video_type == H264OUT_TYPE_AVC_INTRA_HD;
  // For these types a conversion from limited to full range is the one choice that is kept; others
  // silently become H264OUT_RANGE_KEEP_FULL.
  if (converts && s.convert_pixel_range != H264OUT_RANGE_LIMITED_TO_FULL)
    s.convert_pixel_range = H264OUT_RANGE_KEEP_FULL;
  require(run, format_required(run));
  require(run, kRequired);
  require_intra_mode(run);
}

// --- All formats but the XAVC ones below

Verdict check_intra_picture(PresetRun& run, PictureFormat& picture) {
  // At this size the type has rows for 50 and 59.94 frames alone; the usual 25 would match none of
  // them.
  const bool fast = run.preset.video_type == H264OUT_TYPE_XAVC_INTRA_HD_100 && picture.width == 1280 &&
                    picture.height == 720;
  if (!complete_rate(run, picture, fast ? 5000 : 2500)) return Verdict::kInvalid;
  const Verdict verdict = complete_structure(
      run, picture, {false, true, "progressive or mbaff for ", ". Adjusted to progressive."});
  if (verdict == Verdict::kInvalid) return verdict;
  return match_format(run, picture, verdict, ". Adjusted to default.");
}

void set_intra_defaults(PresetRun& run) {
  EncoderSettings& s = run.s;
  set_common_intra_defaults(run);
  s.overscan_appropriate = 1;
  s.vui_presentation |= H264OUT_VUI_OVERSCAN;
  if (has(run, kTypeP2Intra)) s.write_seq_par_set = s.write_pic_par_set = 0;
  if (has(run, kTypeXavcIntraCbg)) s.adaptive_quant_strength[2] = 70;
  // These types take 4x4 prediction, a frame size limit, and neither chroma offsets nor scaling
  // lists. With a maximum of 98 Mbit/s at 23.98 frames the limit is 12,250,000 / 2398 = 5108,
  // times 100 = 510,800 bytes. Multiplying last keeps the numbers within int32_t; a row without a
  // maximum gives 0.
  if (has(run, kTypeIntra4x4)) {
    s.enable_intra_4x4 = 1;
    // This is a number of bytes, where other types have bits; the rate control of these formats sets a limit
    // of its own.
    s.max_frame_size[0] =
        run.format->max_mbits * 1'000'000 / 8 / static_cast<int32_t>(rate_times_100(s.frame_rate)) * 100;
    return;
  }
  // The conditional takes in the whole test: 3 for 1080 lines outside class 50, 4 for class 50 and
  // for other heights.
  s.cb_offset = s.cr_offset = !is_class_50(run) && s.height == 1080 ? 3 : 4;
  if (!has(run, kTypeRp2027Intra)) set_scaling_lists(run);
}

void check_intra(PresetRun& run) {
  check_common_intra(run);
  require_format_level(run);
  require(run, fields::slice_arg, video_type_intra_slices(run.preset.video_type));
  if (has(run, kTypeRp2027Intra)) {
    // Other depths are tolerated, but 10 bits are coded.
    if (run.report.adjusts()) run.s.bit_depth_luma = run.s.bit_depth_chroma = 10;
    // The rules below on intra modes, deblocking, entropy mode and scaling lists do not apply to
    // RP2027.
    return;
  }

  const bool large = has(run, kTypeIntra4x4);
  if (!large && !has(run, kTypeXavcIntraCbg)) require(run, fields::enable_intra_big, 0);
  // Types with kTypeIntra4x4 must have this mode on and the others off; with kTypeXavcIntraCbg the
  // host may choose.
  if (!has(run, kTypeXavcIntraCbg)) require(run, fields::enable_intra_4x4, large ? 1 : 0);
  if (run.report.adjusts()) require_intra_mode(run);  // the modes switched off may have been the only ones
  require(run, kRequiredTools);
  require(run, fields::entropy_coding_mode, is_class_50(run) ? 1 : 0);
  if (!large) check_scaling_lists(run);
}

constexpr PresetFamily kIntra = {check_intra_picture, set_intra_defaults, set_intra_bit_rates, check_intra};

// --- XAVC Intra in 4K, and in HD with pictures of varying size

Verdict check_xavc_picture(PresetRun& run, PictureFormat& picture) {
  if (!complete_rate(run, picture, 2500)) return Verdict::kInvalid;
  const Verdict verdict =
      complete_structure(run, picture, {false, false, "progressive ", ". Adjusted to progressive."});
  if (verdict == Verdict::kInvalid) return verdict;
  return match_format(run, picture, verdict, ". Adjusted to default.");
}

void set_xavc_defaults(PresetRun& run) {
  set_common_intra_defaults(run);
  run.s.adaptive_quant_strength[2] = 70;
}

void check_xavc_level(PresetRun& run) {
  const EncoderSettings& s = run.s;
  const int32_t level = s.level_id;
  if (s.width == 1280 && level != 40 && level != 41) {
    require_rule(run, false, fields::level_id, 41, "1280x720 level_id should be equal to 4 or 4.1",
                 ". Adjusted to 4.1.");
  } else if (s.width == 1920 && level != 40 && level != 41 && level != 42 && level != 50) {
    // The replacement depends on the rate: the row gives 41 up to 29.97 frames and 42 for 50 and
    // 59.94.
    require_rule(run, false, fields::level_id, run.format->level,
                 "1920x1080 level_id should be equal to 4, 4.1, 4.2 or 5", ". Adjusted.");
  } else {
    require(run, fields::level_id, run.format->level);
  }
}

// Unlike check_intra() it leaves the choice of intra modes to the host, insisting just that one be
// on, and compares no scaling lists.
void check_xavc(PresetRun& run) {
  check_common_intra(run);
  require(run, fields::slice_arg, video_type_intra_slices(run.preset.video_type));
  require(run, kRequiredTools);
  require(run, fields::entropy_coding_mode, kEntropyCavlc);
  check_xavc_level(run);
}

// Shares set_intra_bit_rates() with kIntra: no row of the tables used with this family has
// `mbits`, so the rate comes from the type's picture size.
constexpr PresetFamily kXavc = {check_xavc_picture, set_xavc_defaults, set_intra_bit_rates, check_xavc};

// The zeros are filled elsewhere: the level comes from the format row, the bit rates from
// set_intra_bit_rates(). Motion search and references stay 0 because IDR pictures have no use for
// them. A new format row without a level would leave level_id at 0.
constexpr Preset intra(int32_t video_type, const PresetFamily& family, int32_t profile,
                       std::span<const Format> formats) {
  return {.video_type = video_type,
          .family = &family,
          .profile = profile,
          .level = 0,
          .search_range = 0,
          .references = 0,
          .rate_mode = H264OUT_RATE_INTRA,
          .bit_rate = 0,
          .max_bit_rate = 0,
          .usual = {0, 0, kProgressive, 2500},
          .values = kValues,
          .formats = formats};
}

// find_preset() takes the first row with the type, so a second row for one type would not be
// found. The CBG and VBR types of one number share profile, family and table; what sets them apart
// must come from the functions that are asked with the type itself.
constexpr Preset kPresets[] = {
    intra(H264OUT_TYPE_P2_INTRA_50, kIntra, kHigh10, kClass50),
    intra(H264OUT_TYPE_P2_INTRA_100, kIntra, kHigh422, kClass100),
    intra(H264OUT_TYPE_P2_INTRA_200, kIntra, kHigh422, kClass200),
    intra(H264OUT_TYPE_RP2027_INTRA_50, kIntra, kHigh10, kClass50),
    intra(H264OUT_TYPE_RP2027_INTRA_100, kIntra, kHigh422, kClass100),
    intra(H264OUT_TYPE_RP2027_INTRA_200, kIntra, kHigh422, kClass200),
    intra(H264OUT_TYPE_XAVC_INTRA_HD_50, kIntra, kHigh10, kXavcHd50),
    intra(H264OUT_TYPE_XAVC_INTRA_HD_100, kIntra, kHigh422, kXavcHd100),
    intra(H264OUT_TYPE_XAVC_INTRA_HD_200, kIntra, kHigh422, kXavcHd200),
    intra(H264OUT_TYPE_AVC_INTRA_HD, kIntra, kHigh422, kAvcIntraHd),
    intra(H264OUT_TYPE_AVC_INTRA_2K, kIntra, kHigh422, kAvcIntra2K),
    intra(H264OUT_TYPE_AVC_INTRA_4K, kIntra, kHigh422, kAvcIntra4K),
    intra(H264OUT_TYPE_XAVC_INTRA_HD_VBR, kXavc, kHigh422, kXavcHdVbr),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_CBG_100, kXavc, kHigh422, kXavc2K),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_CBG_300, kXavc, kHigh422, kXavc4K300),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_CBG_480, kXavc, kHigh422, kXavc4K480),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_VBR_100, kXavc, kHigh422, kXavc2K),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_VBR_300, kXavc, kHigh422, kXavc4K300),
    intra(H264OUT_TYPE_XAVC_INTRA_4K_VBR_480, kXavc, kHigh422, kXavc4K480),
};

}  // namespace

// Set at compile time, so that static initialisation elsewhere can already use the table.
constinit const std::span<const Preset> kIntraPresets = kPresets;

}  // namespace h264out

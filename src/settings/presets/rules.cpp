/*
 * Completes and checks a picture format and single encoder settings against a preset, telling the
 * host of each departure. The picture functions change the PictureFormat they are given and return
 * a Verdict or a bool, while the field functions work straight on run.s. Most rules go through
 * violated() of run.report, which counts the error and also answers whether the value may be
 * replaced. match_format leaves the table row it chose in run.format, and require_format_level and
 * require_format_sar read it, so it has to run before them.
 */
#include "settings/presets/rules.h"

#include "settings/levels.h"

namespace h264out {
namespace {

// Only progressive gets "p"; MBAFF shows as "i" in the messages, just like interlaced.
const char* scan_letter(int32_t structure) {
  return structure == H264OUT_PROGRESSIVE ? "p" : "i";
}

constexpr const char* kAdjusted = ". Adjusted.";

}  // namespace

// Rates are in hundredths of a frame per second, so 2500 is 25.00 and 100 is the least that
// passes. Only 0 counts as missing: 1 to 99 and negative values fail even if the host wants
// repairs, and stay as they are.
bool complete_rate(PresetRun& run, PictureFormat& picture, int64_t usual) {
  if (picture.rate >= 100) return true;
  if (picture.rate != 0) {
    run.report.failed(
        "Primary check restriction E%d(incorrect frame rate %.2f): frame rate cannot be less than 1.0 fps. "
        "No adjustment available.",
        kRateNumber, picture.rate / 100.0);
    return false;
  }
  picture.rate = usual;
  run.report.informed("Frame rate was set to %.2f.", usual / 100.0);
  return true;
}

// kAnyStructure is a request to choose and not an error, so filling it in still gives kValid. Only
// a structure that is not admitted is counted, and gives kAdjusted or kInvalid.
Verdict complete_structure(PresetRun& run, PictureFormat& picture, const Structures& structures) {
  int32_t& structure = picture.structure;
  if (structure == H264OUT_PROGRESSIVE || (structure == H264OUT_INTERLACED && structures.interlaced) ||
      (structure == H264OUT_MBAFF && structures.mbaff)) {
    return Verdict::kValid;
  }
  if (structure == kAnyStructure) {
    structure = H264OUT_PROGRESSIVE;
    run.report.informed("Picture structure was set to progressive.");
    return Verdict::kValid;
  }
  if (!run.report.violated(structures.note,
                           "Primary check restriction E%d(incorrect picture structure %d): picture structure "
                           "can be only %s%s%s",
                           kStructureNumber, structure, structures.words,
                           structures.format ? structures.format : run.name)) {
    return Verdict::kInvalid;
  }
  structure = H264OUT_PROGRESSIVE;
  return Verdict::kAdjusted;
}

// Only 0x0 is missing. A size such as 0x720 is left alone here, and a later size check finds it
// too small.
bool complete_size(PresetRun& run, PictureFormat& picture) {
  if (picture.width != 0 || picture.height != 0) return false;
  picture.width = run.preset.usual.width;
  picture.height = run.preset.usual.height;
  run.report.informed("Resolution was set to %dx%d.", picture.width, picture.height);
  return true;
}

// Uses failed() for repairs too, because the ending of the message contains the new size; a
// repaired size therefore still counts as an error.
Verdict check_size(PresetRun& run, PictureFormat& picture, const SizeLevel& level) {
  const int32_t width = picture.width;
  const int32_t height = picture.height;
  const bool small = width < 16 || height < 16;
  // Counts macroblocks of 256 pixels and drops a fraction: 720x576 gives 1620, 1920x1080 gives
  // 8100. The product is taken in 64 bits since two large int32_t sides could overflow. Testing
  // `small` first keeps negative sides away from it.
  if (!small && int64_t{width} * height / 256 <= level_max_fs(level.level_idc)) return Verdict::kValid;

  Report& report = run.report;
  if (!report.adjusts()) {
    if (small) {
      report.failed(
          "Primary check restriction E%d(incorrect resolution %dx%d): minimum resolution is 16x16(one MB).",
          kSizeNumber, width, height);
    } else {
      report.failed(
          "Primary check restriction E%d(incorrect resolution %dx%d): frame size does not fit %s "
          "restrictions.",
          kSizeNumber, width, height, level.words);
    }
    return Verdict::kInvalid;
  }
  // The copies in width and height still hold the refused size for the message after this.
  picture.width = run.preset.usual.width;
  picture.height = run.preset.usual.height;
  if (small) {
    report.failed(
        "Primary check restriction E%d(incorrect resolution %dx%d): minimum resolution is 16x16(one MB). "
        "Adjusted to default %d x %d.",
        kSizeNumber, width, height, picture.width, picture.height);
  } else {
    report.failed(
        "Primary check restriction E%d(incorrect resolution %dx%d): frame size does not fit %s restrictions. "
        "Resolution adjusted to %dx%d.",
        kSizeNumber, width, height, level.words, picture.width, picture.height);
  }
  return Verdict::kAdjusted;
}

// A side below 16 must not reach check_size, which would replace the size by the usual one of the
// preset.
Verdict check_size_or_enlarge(PresetRun& run, PictureFormat& picture) {
  if (picture.width >= 16 && picture.height >= 16) return check_size(run, picture, kAnyLevel);
  return check_resolution(picture.width, picture.height, run.report);
}

// Prints the same rate for both combinations, as a suggestion differs only in size and structure.
// The picture is not touched: on true the caller has to store the valid values, as match_format
// does.
bool refuse_combination(PresetRun& run, const PictureFormat& picture, int32_t valid_width,
                        int32_t valid_height, int32_t valid_structure, const char* note, const char* at) {
  const double rate = picture.rate / 100.0;
  return run.report.violated(
      note,
      "Incorrect value(s) (%dx%d%s%s %5.2f): %s does not allow such combination of input parameters. Valid "
      "combination is %dx%d%s@%5.2f%s",
      picture.width, picture.height, scan_letter(picture.structure), at, rate, run.name, valid_width,
      valid_height, scan_letter(valid_structure), rate);
}

void refuse_rate(PresetRun& run, const PictureFormat& picture) {
  run.report.failed(
      "Primary check restriction E%d(incorrect frame rate %.2f): current frame rate does not fit preset "
      "restrictions. No adjustment available.",
      kRateNumber, picture.rate / 100.0);
}

// One pass over the table: a row that agrees in rate, structure and size ends it, while `usual`
// keeps the best row for a repair. The rate itself is not repaired, so a rate that no row has is
// invalid even with repairs on. A match returns so_far, which keeps an earlier kAdjusted from
// being lost.
Verdict match_format(PresetRun& run, PictureFormat& picture, Verdict so_far, const char* note,
                     const char* at) {
  const Format* usual = nullptr;  // the first one that has the rate, or rate and structure, if there is one
  for (const Format& format : run.preset.formats) {
    if (!format.has_rate(picture.rate)) continue;
    const bool same_structure = format.structure == picture.structure;
    // A row with the picture's structure displaces one without it; otherwise the earlier row
    // stays. For a progressive picture and rows 1080i, 720p, 480p of its rate, this goes from
    // 1080i to 720p and stays there.
    if (!usual || (same_structure && usual->structure != picture.structure)) usual = &format;
    if (!same_structure) continue;

    // A missing size takes that of the first row with the right rate and structure, so the order
    // of the table decides the default.
    const bool any_size = picture.width == 0 && picture.height == 0;
    if (!any_size && (picture.width != format.width || picture.height != format.height)) continue;
    if (any_size) {
      picture.width = format.width;
      picture.height = format.height;
      run.report.informed("Encoded resolution was set to %dx%d.", format.width, format.height);
    }
    run.format = &format;
    return so_far;
  }
  if (!usual) {
    refuse_rate(run, picture);
    return Verdict::kInvalid;
  }
  // Set before the refusal, so the row is known even when the result is kInvalid.
  run.format = usual;
  if (!refuse_combination(run, picture, usual->width, usual->height, usual->structure, note, at)) {
    return Verdict::kInvalid;
  }
  picture.width = usual->width;
  picture.height = usual->height;
  picture.structure = usual->structure;
  return Verdict::kAdjusted;
}

// field.member is a pointer to member, which lets one function serve many int32_t settings.
// level_id has a message of its own because it holds ten times the level: 41 is printed as 4.1.
void require(PresetRun& run, const Field& field, int32_t value) {
  int32_t& actual = run.s.*field.member;
  if (actual == value) return;
  const bool repair =
      field.number == fields::level_id.number
          ? run.report.violated(
                kAdjusted,
                "Preset restriction E%d(incorrect value %.1f): for %s level_id should be equal to %.1f%s",
                field.number, actual / 10.0, run.name, value / 10.0)
          : run.report.violated(
                kAdjusted, "Preset restriction E%d(incorrect value %d): for %s %s should be equal to %d%s",
                field.number, actual, run.name, field.key, value);
  if (repair) actual = value;
}

void require(PresetRun& run, std::span<const Prescribed> values) {
  for (const Prescribed& value : values) require(run, value.field, value.value);
}

// The message reads size, structure and rate from run.s and not from a PictureFormat, so they must
// be stored there before the call.
void require_for_format(PresetRun& run, const Field& field, int32_t value) {
  EncoderSettings& s = run.s;
  int32_t& actual = s.*field.member;
  if (actual == value) return;
  if (run.report.violated(
          kAdjusted,
          "Preset restriction E%d(incorrect value %d): for %s %dx%d%s @%5.2f %s should be equal to %d%s",
          field.number, actual, run.name, s.width, s.height, scan_letter(s.interlace_mode), s.frame_rate,
          field.key, value)) {
    actual = value;
  }
}

// Needs run.format to point to a row; match_format sets it unless no row has the rate.
void require_format_level(PresetRun& run) {
  EncoderSettings& s = run.s;
  const int32_t level = run.format->level;
  if (s.level_id == level) return;
  if (run.report.violated(kAdjusted,
                          "Preset restriction E%d(incorrect value %.1f): for %s %dx%d%s @%5.2f level_id "
                          "should be equal to %.1f%s",
                          fields::level_id.number, s.level_id / 10.0, run.name, s.width, s.height,
                          scan_letter(s.interlace_mode), s.frame_rate, level / 10.0)) {
    s.level_id = level;
  }
}

// Compares the terms and not the quotient, so 2:2 does not pass for 1:1. The two fields count as
// one error and are repaired together, since half a ratio would be wrong.
void require_format_sar(PresetRun& run) {
  EncoderSettings& s = run.s;
  const Ratio sar = run.format->sar;
  if (s.sar_width == sar.x && s.sar_height == sar.y) return;
  if (run.report.violated(
          kAdjusted,
          "Preset restriction E%d, E%d(incorrect value SAR %d:%d): for %s %dx%d%s @%5.2f sample aspect ratio "
          "should be equal to %d:%d%s",
          fields::sar_width.number, fields::sar_height.number, s.sar_width, s.sar_height, run.name, s.width,
          s.height, scan_letter(s.interlace_mode), s.frame_rate, sar.x, sar.y)) {
    s.sar_width = sar.x;
    s.sar_height = sar.y;
  }
}

// The caller works out `holds`, and `repair` should itself satisfy the rule, or the next check
// reports it again. check_dash, for example, passes level_id <= 42 together with 42.
void require_rule(PresetRun& run, bool holds, const Field& field, int32_t repair, const char* rule,
                  const char* note) {
  if (holds) return;
  int32_t& actual = run.s.*field.member;
  const bool repaired =
      field.number == fields::level_id.number
          ? run.report.violated(note, "Preset restriction E%d(incorrect value %.1f): for %s %s%s",
                                field.number, actual / 10.0, run.name, rule)
          : run.report.violated(note, "Preset restriction E%d(incorrect value %d): for %s %s%s", field.number,
                                actual, run.name, rule);
  if (repaired) actual = repair;
}

}  // namespace h264out

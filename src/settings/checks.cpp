/*
 * Puts a host's settings through the rule checks one after another, each repairing them in place
 * for the next. One Report goes through the checks, and its error count decides the verdict:
 * without `adjust`, the first step that leaves errors ends the run. The level comes last, because
 * it is judged by the repaired size, rates and buffer.
 */
#include "settings/checks.h"

#include "settings/plane_geometry.h"

namespace h264out {
namespace {

void check_frame_size(EncoderSettings& s, Report& report) {
  if (s.width % 2 != 0 || s.height % 2 != 0) {
    s.width -= s.width % 2;
    s.height -= s.height % 2;
    report.informed("Provided resolution is not allowed. Adjusted to %dx%d.", s.width, s.height);
  }
  if (!frame_size_is_codable(s.width, s.height) &&
      report.violated(
          ". Adjusted.",
          "Primary check restriction E%d(incorrect resolution %dx%d): frames of this size cannot be coded%s",
          kSizeNumber, s.width, s.height)) {
    check_resolution(s.width, s.height, report);
  }
}

void check_monochrome(EncoderSettings& s, const Report& report) {
  if (s.chroma_format != H264OUT_CHROMA_400) return;
  report.informed(
      "Encoder restriction E%d(incorrect value %d): Encoder does not support 4:0:0 chroma at the moment. "
      "Adjusted to 4:2:0.",
      fields::chroma_format.number, s.chroma_format);
  s.chroma_format = H264OUT_CHROMA_420;
}

struct Step {
  void (*check)(EncoderSettings& s, Report& report);
  const char* when;  // as the summary of its errors calls it
};

constexpr Step kSteps[] = {
    {check_ranges, "while checking values ranges"},
    {check_profile, "while checking encoder profile restrictions"},
    {check_cross_logic, "during cross logical check"},
    {check_hrd, "while bitrate values check"},
};

}  // namespace

Verdict check_settings(EncoderSettings& s, const HostCallbacks& host, bool adjust, bool lenient) {
  Report report(host, adjust);
  const auto fails = [&](const char* when) {
    // The count runs on from check to check, so errors from the two checks before the loop surface
    // after the ranges step.
    if (report.errors() == 0 || adjust) return false;
    report.informed("%d error(s) found %s.", report.errors(), when);
    return true;
  };

  check_frame_size(s, report);
  check_monochrome(s, report);
  // An open level cannot be too low. This is read before check_needed_level() fills in level_id.
  lenient = lenient || s.level_id == H264OUT_LEVEL_AUTO;
  for (const Step& step : kSteps) {
    step.check(s, report);
    if (fails(step.when)) return Verdict::kInvalid;
  }
  if (lenient) {
    check_needed_level(s, report);
  } else {
    check_fixed_level(s, report);
    if (fails("during common validation")) return Verdict::kInvalid;
  }
  // A lenient run can arrive here with errors that were only reported, and then returns kAdjusted.
  return report.errors() == 0 ? Verdict::kValid : Verdict::kAdjusted;
}

}  // namespace h264out

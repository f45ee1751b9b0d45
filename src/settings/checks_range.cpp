/*
 * Checks settings one at a time against their own bounds. check_ranges turns the rows of
 * host_fields.def into calls, either to check_range with the bounds of the row or to one of the
 * special functions here, and finishes with the scaling lists. Where report.violated is asked, its
 * result decides whether the value is replaced; some normalisations are made regardless of it.
 */
#include <h264out/video_types.h>

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "settings/checks.h"
#include "settings/frame_rate.h"
#include "settings/host_fields.h"
#include "settings/levels.h"

namespace h264out {
namespace {

// Bounds that depend on other fields

int32_t highest_bit_rate(const EncoderSettings& s) {
  // Uses the highest level, not the chosen one, so a rate that is too high for level_id alone is
  // not caught by this bound.
  return level_max_bit_rate(false, s.profile_id, kHighestLevel);
}

int32_t macroblock_rows(const EncoderSettings& s) {
  return level_frame_height_mbs(s.height, s.interlace_mode == H264OUT_PROGRESSIVE);
}

int32_t highest_sample(const EncoderSettings& s) {
  // The smaller depth decides: 8 and 10 bits give 255. Clamping the depth to 0..30 keeps the shift
  // defined even for a depth that is itself out of range.
  return (1 << std::clamp(std::min(s.bit_depth_luma, s.bit_depth_chroma), 0, 30)) - 1;
}

// Fields with a rule of their own

void check_level_id(EncoderSettings& s, Report& report) {
  if (s.level_id == H264OUT_LEVEL_AUTO || level_row_index(s.level_id) >= 0) return;
  // level_id holds ten times the level, so 31 is printed as 3.1.
  const double level = s.level_id / 10.0;
  if (report.violated(". Adjusted.",
                      "General restriction E%d(incorrect value %.1f): Level %.1f is undefined%s",
                      fields::level_id.number, level, level)) {
    s.level_id = 31;
  }
}

// The rate is held twice, as frame_rate and as time_scale over num_units_in_tick. A frame_rate of
// at least 1.0 wins, and the time base is rewritten only if the two differ in hundredths, so an
// exact fraction that already agrees is kept.
void check_frame_rate(EncoderSettings& s, Report& report) {
  const int64_t rate = rate_times_100(s.frame_rate);
  const int64_t timing = timing_times_100(s);
  if (rate >= 100) {
    if (rate != timing) set_frame_rate(s, rate);
  } else if (timing >= 100) {
    // frame_rate is unusable but the time base is not, so the rate is taken from there: 30000 over
    // 1001 gives about 29.97. The cast keeps the division from dropping the fraction.
    s.frame_rate = static_cast<double>(s.time_scale) / s.num_units_in_tick;
  } else if (report.violated(
                 ". Adjusted to 25.0.",
                 "General restriction E%d(incorrect value %.2f): frame rate cannot be less than 1.0 fps%s",
                 fields::frame_rate.number, s.frame_rate)) {
    set_frame_rate(s, 2500);
  }
}

void check_search_range(EncoderSettings& s, Report& report) {
  // 512 is taken as the maximum without a message. Otherwise the check below would report it and
  // could reset it to 63.
  if (s.search_range == 512) s.search_range = 511;
  check_range(report, "General", fields::search_range, s.search_range, {kRange, 0, 511, 63});
}

void check_write_timestamps(EncoderSettings& s, Report& report) {
  if (s.write_timestamps >= kNoTimestamps && s.write_timestamps <= kFullTimestamps) return;
  report.tolerated(
      "General restriction E%d(incorrect value %d): write_timestamps should be in a range 0..2. Reset to 0.",
      fields::write_timestamps.number, s.write_timestamps);
  // Reset whatever the report does, unlike the repairs that wait for the result of violated.
  s.write_timestamps = kNoTimestamps;
}

// The quantiser divides by the weights. Only a first weight of 0 has a meaning: the default list.
template <size_t N>
void check_scaling_list(int32_t index, const char* key, uint8_t (&list)[N], Report& report) {
  // A zero after a nonzero first weight is the error looked for here. The repair clears just the
  // first weight, which is enough to select the default list.
  if (list[0] == 0 || std::find(list, std::end(list), 0) == std::end(list)) return;
  if (report.violated(
          ". Adjusted to default list.",
          "General restriction E%d(incorrect value %d): weights of %s must be in the range of 1..255%s",
          144 + index, 0, key)) {
    list[0] = 0;
  }
}

void check_scaling_lists(EncoderSettings& s, Report& report) {
  if (s.use_scaling_matrix == 0) return;
  int32_t index = 0;
  // The index also moves on for lists that are not present, so the calls below have to keep the
  // order of scaling_list_present. It numbers the messages as well, from 144 to 151.
  const auto check = [&](const char* key, auto& list) {
    if (s.scaling_list_present[index] != 0) check_scaling_list(index, key, list, report);
    ++index;
  };
  check("intra_y_4x4_scaling_list", s.intra_y_4x4_scaling_list);
  check("intra_cb_4x4_scaling_list", s.intra_cb_4x4_scaling_list);
  check("intra_cr_4x4_scaling_list", s.intra_cr_4x4_scaling_list);
  check("inter_y_4x4_scaling_list", s.inter_y_4x4_scaling_list);
  check("inter_cb_4x4_scaling_list", s.inter_cb_4x4_scaling_list);
  check("inter_cr_4x4_scaling_list", s.inter_cr_4x4_scaling_list);
  check("intra_y_8x8_scaling_list", s.intra_y_8x8_scaling_list);
  check("inter_y_8x8_scaling_list", s.inter_y_8x8_scaling_list);
}

}  // namespace

// The kind of range picks the rule. Values that satisfy the special part of kPositive or kNonZero
// fall through to the plain range test at the end, so a positive value can still be too large.
void check_range(Report& report, const char* rule, const char* key, int32_t number, int32_t& value,
                 const Range& range) {
  const bool outside = value < range.minimum || value > range.maximum;
  if (range.kind == kFlag) {
    // Any nonzero value becomes 1 without a report; the bounds of the row play no part.
    value = value != 0;
  } else if (range.kind == kPositive && value < 0) {
    if (report.violated(". Adjusted to zero.",
                        "%s restriction E%d(incorrect value %d): %s must be positive value%s", rule, number,
                        value, key)) {
      value = 0;
    }
  } else if (range.kind == kNonZero && (outside || value == 0)) {
    const bool repair = report.violated(". Adjusted to default value.",
                                        "%s restriction E%d(incorrect value %d): available range for %s is "
                                        "%d..%d, zero excluded, default is %d%s",
                                        rule, number, value, key, range.minimum, range.maximum, range.repair);
    // Zero is replaced even if the report declines the repair, because this kind can't hold it.
    // Another value out of range is then left alone.
    if (repair || value == 0) value = range.repair;
  } else if (outside && !(range.kind == kZeroToo && value == 0)) {
    // For kZeroToo, zero has already passed, even where it lies below the minimum.
    if (report.violated(
            ". Adjusted to default value.",
            "%s restriction E%d(incorrect value %d): available range for %s is %d..%d, default is %d%s", rule,
            number, value, key, range.minimum, range.maximum, range.repair)) {
      value = range.repair;
    }
  }
}

void check_ranges(EncoderSettings& s, Report& report) {
// The rows expand inside this function, so their bounds may be expressions over s, such as the
// helpers at the top of the namespace. Checks run in the order of the rows.
#define H264OUT_FIELD(number, name, preset, kind, minimum, maximum, repair) \
  check_range(report, "General", fields::name, s.name, {kind, minimum, maximum, repair});
// Each element of the array is checked on its own, under the same field and bounds.
#define H264OUT_FIELD_LIST(number, name, kind, minimum, maximum, repair) \
  for (size_t i = 0; i < std::size(s.name); ++i)                         \
    check_range(report, "General", fields::name, s.name[i], {kind, minimum, maximum, repair});
#define H264OUT_FIELD_CHECK(number, name, preset, function) function(s, report);
#include "settings/host_fields.def"
  check_scaling_lists(s, report);
}

}  // namespace h264out

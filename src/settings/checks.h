#pragma once

#include <h264out/encoder_settings.h>

#include <cstdint>

#include "settings/host_fields.h"
#include "settings/report.h"

// The rules of H.264 and of this encoder for a host's settings, in the order in which they are checked.
// Later checks rely on what earlier ones have repaired.
namespace h264out {

inline constexpr int32_t kHighestLevel = 52;  // level_id

// Messages about a picture format name its parts by these numbers, as E1 to E3.
inline constexpr int32_t kStructureNumber = 1;
inline constexpr int32_t kSizeNumber = 2;
inline constexpr int32_t kRateNumber = 3;

enum class Verdict { kValid, kAdjusted, kInvalid };  // the worse of two is the larger

// Checks all rules. With `lenient` a level that is too low is reported, but doesn't make the settings
// invalid.
Verdict check_settings(EncoderSettings& s, const HostCallbacks& host, bool adjust, bool lenient);

// What a field may hold; host_fields.def explains the kinds.
enum RangeKind { kRange, kNonZero, kZeroToo, kPositive, kFlag };
struct Range {
  RangeKind kind;
  int32_t minimum;
  int32_t maximum;
  int32_t repair;
};

// Checks one value. `rule` says whose rule it is: "General" or a profile.
void check_range(Report& report, const char* rule, const char* key, int32_t number, int32_t& value,
                 const Range& range);

template <class T, class Value>
void check_range(Report& report, const char* rule, const FieldOf<T>& field, Value& value,
                 const Range& range) {
  int32_t number = static_cast<int32_t>(value);  // with its highest bit a bit set is negative: out of range
  check_range(report, rule, field.key, field.number, number, range);
  value = static_cast<Value>(number);
}

void check_ranges(EncoderSettings& s, Report& report);
void check_profile(EncoderSettings& s, Report& report);
void check_cross_logic(EncoderSettings& s, Report& report);
void check_hrd(EncoderSettings& s, Report& report);
void check_fixed_level(EncoderSettings& s, Report& report);

// Finds the level that the settings need, and takes it if the host left the choice or wants repairs.
void check_needed_level(EncoderSettings& s, Report& report);

// Brings a frame size within the highest level, in proportion.
Verdict check_resolution(int32_t& width, int32_t& height, const Report& report);

// The reference frames that the picture types need.
int32_t fewest_references(const EncoderSettings& s);

// Rounds a bit rate or buffer size to what the HRD parameters can express; hrd_scale.h explains `shift`. A
// scale of 0 asks to choose one, and becomes the chosen one.
int32_t scale_for_stream(int32_t value, int32_t shift, int32_t& scale);

}  // namespace h264out

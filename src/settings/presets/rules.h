#pragma once

#include <cstdint>
#include <span>

#include "settings/preset.h"

// Rules that several families of presets have in common. Each tells the host what is wrong, and repairs it
// if settings are being made or the host wants repairs.
namespace h264out {

// Picture formats

// A missing frame rate becomes the usual one. Returns false if the rate is below 1 frame per second.
bool complete_rate(PresetRun& run, PictureFormat& picture, int64_t usual);

// The picture structures that a type admits. Anything else becomes progressive.
struct Structures {
  bool interlaced;
  bool mbaff;
  const char* words;             // as the message has them: "progressive for "
  const char* note;              // what the message says of a repair
  const char* format = nullptr;  // what the message calls the format, if not by the name of the type
};
inline constexpr Structures kProgressiveOnly = {false, false, "progressive for ", ". Adjusted."};
inline constexpr Structures kNoMbaff = {true, false, "progressive or interlaced for ",
                                        ". Adjusted to progressive."};

Verdict complete_structure(PresetRun& run, PictureFormat& picture, const Structures& structures);

// A missing size becomes the usual one. Returns whether it was missing.
bool complete_size(PresetRun& run, PictureFormat& picture);

// Sizes from one macroblock up to what a level holds; others become the usual size of the preset.
struct SizeLevel {
  int32_t level_idc;
  const char* words;
};
inline constexpr SizeLevel kAnyLevel = {kHighestLevel, "the highest level (Level 5.2)"};

Verdict check_size(PresetRun& run, PictureFormat& picture, const SizeLevel& level);

// Does the same up to the highest level, but smaller sizes always become one macroblock.
Verdict check_size_or_enlarge(PresetRun& run, PictureFormat& picture);

// Says that a type does not know a combination, and which it knows. Returns whether to take that. `at`
// stands between size and rate in the message.
bool refuse_combination(PresetRun& run, const PictureFormat& picture, int32_t valid_width,
                        int32_t valid_height, int32_t valid_structure, const char* note,
                        const char* at = "@");

// Says that no format of the type has the frame rate.
void refuse_rate(PresetRun& run, const PictureFormat& picture);

// Finds the row of the preset's format table that has the picture's size, structure and rate. `so_far` is
// the verdict on the picture until now.
Verdict match_format(PresetRun& run, PictureFormat& picture, Verdict so_far, const char* note,
                     const char* at = "@");

// Fields

void require(PresetRun& run, const Field& field, int32_t value);
void require(PresetRun& run, std::span<const Prescribed> values);

// These do the same where the value depends on the picture format, which the message then names.
void require_for_format(PresetRun& run, const Field& field, int32_t value);
void require_format_level(PresetRun& run);
void require_format_sar(PresetRun& run);

// A rule in words: "profile_id should be equal to Main or High". Where it does not hold, `repair` becomes the
// field's value.
void require_rule(PresetRun& run, bool holds, const Field& field, int32_t repair, const char* rule,
                  const char* note);

}  // namespace h264out

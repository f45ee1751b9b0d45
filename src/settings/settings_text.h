#pragma once

#include <cstdint>
#include <span>

#include "settings/internal_settings.h"

// Settings as text, one on a line: a key, "=" and a value. Blanks, tabs and commas separate words; a comment
// runs from "#", ";", "|" or ">" to the end of its line; a text in double quotes may hold separators. Keys
// may be in small or capital letters, numbers in decimal or as 0x...
//
// No exported function reads or writes such text: it serves programs that link this module.
namespace h264out {

// What a settings file says about the material.
struct InputDataRecord {
  Text<1024> SourceFileName{};
  Text<1024> TargetFileName{};
  Text<1024> ReconstFileName{};
  Text<1024> ConfigFileName{};
  Text<1024> StatFileName{};
  int32_t StartFrame = 0;
  int32_t FramesCount = 0;
};

struct SettingsFile {
  InternalSettings settings;
  FrameInfo frame;
  InputDataRecord input;
};

// Reads a settings file. Unknown keys are skipped. Returns false if the file cannot be read, is larger than
// 60,000 bytes or has more than 1,000 words, or if a known key has no "=", no value, or no number where one
// belongs. What was read before that stays.
bool load_settings_file(const char* file_name, SettingsFile& file);

// Does the same with single words, as a command line has them.
bool parse_settings_strings(std::span<const char* const> words, SettingsFile& file);

// Returns false if the file cannot be written, or if a text holds a character that means something else in a
// settings file.
bool save_settings_file(const char* file_name, const SettingsFile& file);

}  // namespace h264out

/*
 * Gives the settings tests a host to pass to the library and readers for their tables. The library
 * asks test_host for printers by name; these append to errors and others, which exist once for the
 * whole test program, so a test calls reset_messages before it counts. read_table and numbers
 * supply expected values, and field finds the member to compare by its name.
 */
#pragma once

#include <gtest/gtest.h>
#include <h264out/encoder_settings.h>
#include <h264out/host_functions.h>

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

// A host's printers and tables of expected values for the tests of its settings.
namespace h264out {

// What the host's printers were told since the last reset, one message each.
inline std::vector<std::string> errors, others;

inline void reset_messages() {
  errors.clear();
  others.clear();
}

inline std::string formatted(const char* format, va_list arguments) {
  // Longer messages are cut to 1,023 characters; vsnprintf still ends them with a zero.
  char text[1024];
  vsnprintf(text, sizeof text, format, arguments);
  return text;
}

inline void print_error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  errors.push_back(formatted(format, arguments));
  va_end(arguments);
}

inline void print_other(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  others.push_back(formatted(format, arguments));
  va_end(arguments);
}

inline HostFunction test_host(const char* name) {
  const std::string_view wanted = name;
  if (wanted == "err_printf") return reinterpret_cast<HostFunction>(print_error);
  // Warnings and information share one list, so a test cannot tell them apart.
  if (wanted == "wrn_printf" || wanted == "inf_printf") return reinterpret_cast<HostFunction>(print_other);
  return nullptr;
}

// An int32_t of the record by its name, "max_frame_size[2]" too.
inline int32_t& field(EncoderSettings& settings, const std::string& name) {
  const size_t bracket = name.find('[');
  const std::string key = name.substr(0, bracket);
  // For "max_frame_size[2]" this is 2 * 4 = 8 bytes, as stoul stops at the closing bracket. The
  // index has to lie within the array.
  size_t place = bracket == std::string::npos ? 0 : std::stoul(name.substr(bracket + 1)) * sizeof(int32_t);
#define H264OUT_FIND(member, type, count, offset) \
  if (key == #member)                             \
    return *reinterpret_cast<int32_t*>(reinterpret_cast<char*>(&settings) + (offset) + place);
  H264OUT_ENCODER_SETTINGS_FIELDS(H264OUT_FIND)
#undef H264OUT_FIND
  ADD_FAILURE() << "no field " << name;
  // A reference has to come back even after the failure, so this hands out a member that surely
  // exists.
  return settings.profile_id;
}

inline bool same(const EncoderSettings& a, const EncoderSettings& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}

// Rows of data/<name>.csv without comments.
inline std::vector<std::vector<std::string>> read_table(const std::string& name) {
  std::ifstream file(std::string(TEST_DATA_DIR "/data/") + name + ".csv");
  EXPECT_TRUE(file) << name;
  std::vector<std::vector<std::string>> rows;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('#')) continue;
    // getline yields no empty cell at the end of a line, so the added semicolon keeps it: "a;"
    // becomes "a;;" and gives "a" and an empty cell.
    std::istringstream cells(line + ';');
    rows.emplace_back();
    for (std::string cell; std::getline(cells, cell, ';');) rows.back().push_back(cell);
  }
  return rows;
}

// "3 5-7" is 3, 5, 6, 7.
inline std::vector<int32_t> numbers(const std::string& text) {
  std::vector<int32_t> all;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    // The search starts at 1 so that a leading minus counts as a sign: "-1" is one number and
    // "-3--1" runs from -3 to -1.
    const size_t dash = word.find('-', 1);
    const int32_t first = std::stoi(word);
    const int32_t last = dash == std::string::npos ? first : std::stoi(word.substr(dash + 1));
    for (int32_t number = first; number <= last; ++number) all.push_back(number);
  }
  return all;
}

}  // namespace h264out

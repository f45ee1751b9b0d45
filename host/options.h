// The command line.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct VideoFormat {
  int32_t width = 0;
  int32_t height = 0;
  uint32_t fourcc = 0;
  int32_t frames = 0;   // frames ...
  int32_t seconds = 1;  // ... in so many seconds
  double frame_rate() const { return static_cast<double>(frames) / seconds; }
};

struct Options {
  std::string input;
  std::string output;
  std::optional<VideoFormat> raw;  // given for input without a header
  int32_t type = 5;
  int32_t structure = 0;
  std::optional<int32_t> performance;
  std::optional<int32_t> bitrate;
  std::optional<int32_t> qp;
  std::optional<int32_t> threads;
  std::vector<std::string> fields;  // FIELD=VALUE
  int32_t frames = std::numeric_limits<int32_t>::max();
  std::string reconstruction;
  std::string messages;
  int32_t pass = 0;
  bool list_types = false;
  bool help = false;
};

// Throws a Failure that says what is wrong.
Options parse_options(std::span<const char* const> arguments);

// A whole number: decimal, also with k or M behind it, or hexadecimal. `what` names it in the Failure.
int64_t parse_number(const std::string& text, const std::string& what, int64_t min = INT32_MIN,
                     int64_t max = INT32_MAX);

extern const char* const kUsage;

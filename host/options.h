// The command line of h264enc.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum class FieldOrder { kProgressive, kTopFirst, kBottomFirst, kMixed };  // kMixed: each frame has its own

struct VideoFormat {
  int32_t width = 0;
  int32_t height = 0;
  uint32_t fourcc = 0;
  int32_t frames = 0;   // frames ...
  int32_t seconds = 1;  // ... in so many seconds

  // The following members come from the header of a y4m file.
  FieldOrder field_order = FieldOrder::kProgressive;
  int32_t sample_width = 0, sample_height = 0;  // aspect ratio of a sample; 0: not known
  bool full_range = false;
  int32_t chroma = 0;  // 420, 422 or 444; 0: none, or not known
  int32_t depth = 0;   // bits of a sample; 0: not known

  double frame_rate() const { return static_cast<double>(frames) / seconds; }
  bool is_interlaced() const {
    return field_order == FieldOrder::kTopFirst || field_order == FieldOrder::kBottomFirst;
  }
};

struct Options {
  std::string input;
  std::string output;
  std::optional<VideoFormat> raw;  // given for input without a header
  int32_t type = 5;
  std::optional<int32_t> structure;
  std::optional<int32_t> performance;
  std::optional<int32_t> bitrate;
  std::optional<int32_t> qp;
  std::optional<int32_t> threads;
  std::vector<std::string> fields;  // FIELD=VALUE
  int32_t frames = std::numeric_limits<int32_t>::max();
  std::string reconstruction;
  std::string messages;
  int32_t pass = 0;
  // What is done with the input if it is a coded stream.
  enum Stream { kNone, kRecode, kPassThrough } stream = kNone;
  std::string user_data_from;
  bool list_types = false;
  bool help = false;

  // Returns true if --set gives this field a value.
  bool sets(const std::string& field) const;
};

// Parses the command line. Throws a Failure that says what is wrong with it.
Options parse_options(std::span<const char* const> arguments);

// Parses a whole number: decimal, also with k or M behind it, or hexadecimal. `what` names it in the Failure.
int64_t parse_number(const std::string& text, const std::string& what, int64_t min = INT32_MIN,
                     int64_t max = INT32_MAX);

extern const char* const kUsage;

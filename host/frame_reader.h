// Reads frames from a .y4m file or from raw video.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "input_file.h"
#include "options.h"

// Returns true if a file that begins with these bytes is a .y4m file.
bool is_y4m(std::span<const uint8_t> bytes);

class FrameReader {
 public:
  // Without a format for raw video the file must begin with a y4m header. Throws a Failure.
  FrameReader(const std::string& path, const std::optional<VideoFormat>& raw);

  const VideoFormat& format() const { return format_; }

  // Returns the next frame in one piece, or null at the end. It stays valid until the next call.
  const uint8_t* read();
  // Returns what has ended the input before its time, as a frame that is cut short. Empty if nothing has.
  const std::string& fault() const { return fault_; }

 private:
  const uint8_t* end(const std::string& fault);

  InputFile file_;
  bool has_headers_;
  VideoFormat format_;
  std::string fault_;
  std::vector<uint8_t> frame_;
};

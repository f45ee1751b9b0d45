// Reads frames from a .y4m file or from raw video.
#pragma once

#include <cstdio>
#include <memory>
#include <vector>

#include "options.h"

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

class FrameReader {
 public:
  // Without a format for raw video the file must begin with a y4m header. Throws a Failure.
  FrameReader(const std::string& path, const std::optional<VideoFormat>& raw);

  const VideoFormat& format() const { return format_; }

  // Returns the next frame in one piece, or null at the end. It stays valid until the next call.
  const uint8_t* read();

 private:
  std::string read_line();

  std::string name_;
  File file_;
  bool has_headers_;
  VideoFormat format_;
  std::vector<uint8_t> frame_;
};

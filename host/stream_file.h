// A coded H.264 stream as input.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "input_file.h"

class StreamFile {
 public:
  // "-" is standard input. Throws a Failure.
  explicit StreamFile(const std::string& path) : file_(path) {}

  // Returns the next 64 KB, wherever they end, or nothing at the end. They stay valid until the next call.
  std::span<const uint8_t> read_piece();

  // Returns the next access unit together with the start code behind it, because the encoder takes a NAL unit
  // for complete only when it sees another one begin.
  std::span<const uint8_t> read_access_unit();

  const std::string& fault() const { return file_.fault(); }

 private:
  bool read_more();

  InputFile file_;
  std::vector<uint8_t> bytes_;
  size_t begin_ = 0;  // of what has not been handed out yet
};

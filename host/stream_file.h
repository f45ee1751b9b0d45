// A coded H.264 stream as input.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

class StreamFile {
 public:
  // "-" is standard input. Throws a Failure, as the other functions do.
  explicit StreamFile(const std::string& path);

  // Returns the next 64 KB, wherever they end, or nothing at the end. They stay valid until the next call.
  std::span<const uint8_t> read_piece();

  // Returns the next access unit together with the start code behind it, because the encoder takes a NAL unit
  // for complete only when it sees another one begin.
  std::span<const uint8_t> read_access_unit();

 private:
  bool read_more();

  std::string name_;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
  std::vector<uint8_t> bytes_;
  size_t begin_ = 0;  // of what has not been handed out yet
};

// Keeps the statistics of the first pass for the second one.
#pragma once

#include <h264out/byte_stream.h>

#include <optional>
#include <vector>

#include "output_file.h"

class StatisticsFile : public ByteStream {
 public:
  // Pass 1 writes the file, pass 2 reads it. Throws a Failure.
  StatisticsFile(const std::string& name, int32_t pass);

  // Returns true if the session has had as many pictures as the statistics that it has read, if it has.
  bool had_same_pictures() const { return stored_.empty() || given_ == stored_.size(); }
  void keep();

 private:
  int32_t command(uint32_t id, void* data, uint32_t size);

  std::optional<OutputFile> written_;
  std::vector<char> stored_;
  size_t given_ = 0;  // bytes of this session's own statistics, which the encoder gives in both passes
};

// Writes the side messages of a stream to a file, each as a line of text.
#pragma once

#include <cstdint>

#include "output_file.h"

class MessageLog {
 public:
  explicit MessageLog(const std::string& name) : file_(name) {}

  void add(uint32_t id, const void* data, uint32_t size);
  void keep() { file_.keep(); }

 private:
  OutputFile file_;
  int32_t access_unit_ = 0;
};

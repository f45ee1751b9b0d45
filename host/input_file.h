// A file or a pipe to read from.
#pragma once

#include <cstddef>
#include <string>

class InputFile {
 public:
  // "-" is standard input. Throws a Failure.
  explicit InputFile(const std::string& path);
  ~InputFile();
  InputFile(const InputFile&) = delete;

  // Returns how many bytes it has read: fewer than asked for only at the end. A signal ends every input
  // (signals.h).
  size_t read(void* data, size_t size);
  // Returns a line without its line feed, or its first 1024 characters.
  std::string read_line();

  const std::string& name() const { return name_; }
  bool has_ended() const { return ended_; }
  // Returns why it can't be read any further. Empty at its proper end.
  const std::string& fault() const { return fault_; }

 private:
  std::string name_;
  int file_;
  bool ended_ = false;
  std::string fault_;
};

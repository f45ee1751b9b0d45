// A file or a pipe to read from.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

class InputFile {
 public:
  // "-" is standard input. Throws a Failure.
  explicit InputFile(const std::string& path);

  // Returns how many bytes it has read: fewer than asked for only at the end. A signal ends every input
  // (signals.h).
  size_t read(void* data, size_t size);
  // Returns a line without its line feed, or its first 1024 characters.
  std::string read_line();

  const std::string& name() const { return name_; }
  bool has_ended() const { return std::feof(file_.get()) != 0 || !fault_.empty(); }
  // Returns why it can't be read any further. Empty at its proper end.
  const std::string& fault() const { return fault_; }

 private:
  void check();

  std::string name_;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
  std::string fault_;
};

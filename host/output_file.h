// A file that appears under its name only when it is whole. Until then, its name ends with ".part".
#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>

class OutputFile {
 public:
  // "-" is standard output. Throws a Failure.
  explicit OutputFile(const std::string& name);
  // Removes what was written unless keep() was called.
  ~OutputFile();
  OutputFile(const OutputFile&) = delete;

  // This can be called from the encoder's threads, where an exception would be lost. After a failure it does
  // nothing, and keep() reports it.
  void write(const void* data, size_t size) noexcept;
  bool good() const noexcept { return error_ == 0; }

  // Closes the file and gives it its name. If the disk is full, or anything else has failed, what was written
  // keeps its temporary name, and the Failure tells it: a recording can't be made again.
  void keep();

 private:
  [[noreturn]] void fail(int error) const;

  std::string name_;
  std::filesystem::path target_;
  std::filesystem::path written_;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
  int error_ = 0;
};

#include "input_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "failure.h"
#include "signals.h"

InputFile::InputFile(const std::string& path)
    : name_(path == "-" ? "standard input" : path),
      file_(path == "-" ? STDIN_FILENO : open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
  if (file_ < 0) throw Failure("cannot read " + name_ + ": " + std::strerror(errno));
}

InputFile::~InputFile() {
  close(file_);
}

size_t InputFile::read(void* data, size_t size) {
  size_t count = 0;
  while (count < size && !ended_) {
    // A read that waits can't be ended safely by a signal, which may come just before it. So this waits
    // first.
    const ssize_t bytes =
        wait_for_input(file_) ? ::read(file_, static_cast<char*>(data) + count, size - count) : 0;
    if (bytes < 0) fault_ = "cannot read " + name_ + ": " + std::strerror(errno);
    if (bytes > 0)
      count += static_cast<size_t>(bytes);
    else
      ended_ = true;
  }
  return count;
}

// Only the headers of .y4m files are lines, so single bytes are fast enough.
std::string InputFile::read_line() {
  std::string line;
  for (char c; line.size() < 1024 && read(&c, 1) == 1 && c != '\n';) line += c;
  return line;
}

#include "input_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstring>

#include "failure.h"
#include "signals.h"

namespace {

int descriptor(void* cookie) {
  return static_cast<int>(reinterpret_cast<intptr_t>(cookie));
}

// A read that waits can't be ended safely by a signal, which may come just before it. So this waits first.
std::FILE* open_to_wait(int file) {
  cookie_io_functions_t functions = {};
  functions.read = [](void* cookie, char* data, size_t size) -> ssize_t {
    return wait_for_input(descriptor(cookie)) ? read(descriptor(cookie), data, size) : 0;
  };
  functions.close = [](void* cookie) { return close(descriptor(cookie)); };
  return file < 0 ? nullptr
                  : fopencookie(reinterpret_cast<void*>(static_cast<intptr_t>(file)), "rb", functions);
}

}  // namespace

InputFile::InputFile(const std::string& path)
    : name_(path == "-" ? "standard input" : path),
      file_(open_to_wait(path == "-" ? STDIN_FILENO : open(path.c_str(), O_RDONLY | O_CLOEXEC)),
            std::fclose) {
  if (!file_) throw Failure("cannot read " + name_ + ": " + std::strerror(errno));
}

void InputFile::check() {
  if (std::ferror(file_.get()) != 0 && fault_.empty())
    fault_ = "cannot read " + name_ + ": " + std::strerror(errno);
}

size_t InputFile::read(void* data, size_t size) {
  const size_t count = std::fread(data, 1, size, file_.get());
  check();
  return count;
}

std::string InputFile::read_line() {
  std::string line;
  for (int c; line.size() < 1024 && (c = std::getc(file_.get())) != EOF && c != '\n';)
    line += static_cast<char>(c);
  check();
  return line;
}

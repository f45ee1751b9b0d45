#include "output_file.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "failure.h"

namespace fs = std::filesystem;

namespace {

// Returns the name of the unfinished file. In a container, an earlier run may have had the same process
// number, and what it has left must stay.
fs::path unfinished(const fs::path& target) {
  fs::path name;
  std::error_code error;
  int64_t number = getpid();
  do name = target.string() + "." + std::to_string(number++) + ".part";
  while (fs::exists(name, error));
  return name;
}

}  // namespace

OutputFile::OutputFile(const std::string& name) : name_(name), file_(nullptr, std::fclose) {
  if (name == "-") {
    name_ = "standard output";
    file_.reset(stdout);
    return;
  }
  if (name == "/dev/stderr") {
    file_.reset(fdopen(dup(STDERR_FILENO), "wb"));  // what the program says goes there, too
    if (!file_) fail(errno);
    return;
  }
  // A device or a pipe can't be replaced: it is written to as it is.
  std::error_code error;
  target_ = fs::weakly_canonical(name, error);
  const bool in_place = error || (fs::exists(target_, error) && !fs::is_regular_file(target_, error));
  written_ = in_place ? fs::path(name) : unfinished(target_);
  file_.reset(std::fopen(written_.c_str(), "wb"));
  if (in_place) written_.clear();
  if (!file_) {
    written_.clear();
    fail(errno);
  }
  // The new file has the rights of the one that it replaces.
  const fs::file_status replaced = fs::status(target_, error);
  if (!written_.empty() && fs::exists(replaced)) fs::permissions(written_, replaced.permissions(), error);
}

OutputFile::~OutputFile() {
  if (!file_ || written_.empty()) return;
  file_.reset();
  std::error_code ignored;
  fs::remove(written_, ignored);
}

void OutputFile::write(const void* data, size_t size) noexcept {
  if (error_ == 0 && std::fwrite(data, 1, size, file_.get()) != size) error_ = errno;
}

void OutputFile::keep() {
  if (std::fclose(file_.release()) != 0 && error_ == 0) error_ = errno;
  if (error_ != 0) fail(error_);
  if (written_.empty()) return;
  std::error_code error;
  fs::rename(written_, target_, error);
  if (error) fail(error.value());
}

void OutputFile::fail(int error) const {
  const std::string rest = written_.empty() ? "" : "; what was written is in " + written_.string();
  throw Failure("cannot write " + name_ + ": " + std::strerror(error) + rest);
}

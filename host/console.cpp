/*
 * Writes the program's messages to standard error and hands the encoder its print functions by
 * name. Errors are not printed when they arrive: the first one is kept until take_error fetches
 * it. Warnings appear at once, and information is dropped. Progress remembers the latest
 * statistics, redraws one line on a terminal and sums up at the end.
 */
#include "console.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

namespace {

// Guards first_error, since an error may come from another thread than the one that calls
// take_error.
std::mutex error_mutex;
std::string first_error;

// Longer texts are cut to 511 characters.
std::string format_text(const char* format, va_list arguments) {
  char text[512];
  std::vsnprintf(text, sizeof text, format, arguments);
  return text;
}

// Begins many errors of the encoder. Whoever reports them says who speaks.
constexpr char kHead[] = "H.264/AVC Error: ";

void print_error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = format_text(format, arguments);
  va_end(arguments);
  const size_t begin = text.starts_with(kHead) ? std::strlen(kHead) : 0;
  const std::lock_guard lock(error_mutex);
  // Later errors are dropped until take_error empties the string.
  if (first_error.empty()) first_error = text.substr(begin);
}

void print_warning(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  say(format_text(format, arguments));
  va_end(arguments);
}

void print_nothing(const char*, ...) {}

// Returns what moves the cursor to the start of the line and clears it, in case a progress line stands there.
const char* line_start() {
  return isatty(STDERR_FILENO) ? "\r\033[K" : "";
}

}  // namespace

void say(const std::string& line) {
  std::fprintf(stderr, "%s%s\n", line_start(), line.c_str());
}

// The cast hides the real type, so the caller has to convert the pointer back to a variadic
// function before the call. Unknown names give a null pointer.
HostFunction get_rc(const char* name) {
  if (std::strcmp(name, "err_printf") == 0) return reinterpret_cast<HostFunction>(print_error);
  if (std::strcmp(name, "wrn_printf") == 0) return reinterpret_cast<HostFunction>(print_warning);
  if (std::strcmp(name, "inf_printf") == 0) return reinterpret_cast<HostFunction>(print_nothing);
  return nullptr;
}

// Also clears the stored error, so that the next failure does not report an old one.
std::string take_error(const std::string& otherwise) {
  const std::lock_guard lock(error_mutex);
  const std::string error = std::exchange(first_error, {});
  return error.empty() ? otherwise : error;
}

Progress::Progress() : terminal_(isatty(STDERR_FILENO)) {}

void Progress::show(const EncoderStatisticsMessage& statistics) {
  frames_ = statistics.frames_coded;
  ++messages_;
  quant_sum_ += statistics.average_quant;
  kilobits_per_second_ = statistics.kilobits_per_second;
  const Clock::time_point now = Clock::now();
  // The figures above are stored even if nothing is drawn, because summarize needs the latest
  // ones. Drawing happens at most five times a second.
  if (!terminal_ || now - shown_ < std::chrono::milliseconds(200)) return;
  shown_ = now;
  std::fprintf(stderr, "%s%u frames, %.1f frames/s, %.0f kbit/s", line_start(), frames_,
               statistics.frames_per_second, statistics.kilobits_per_second);
}

// Returns the last reported rate in bits per second: 1500 kbit/s gives 1,500,000. The remark is
// added after formatting, so the size of `line` does not limit it.
double Progress::summarize(const std::string& remark) const {
  const double seconds = std::chrono::duration<double>(Clock::now() - start_).count();
  char line[160];
  std::snprintf(line, sizeof line, "%u frames in %.1f s (%.1f frames/s), %lld bytes, %.0f kbit/s", frames_,
                seconds, frames_ / seconds, static_cast<long long>(bytes_), kilobits_per_second_);
  say(line + remark);
  return 1000 * kilobits_per_second_;
}

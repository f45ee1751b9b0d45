// What the program and the encoder say on standard error.
#pragma once

#include <h264out/host_functions.h>
#include <h264out/messages.h>

#include <chrono>
#include <string>

// Prints a line.
void say(const std::string& line);

// The encoder's view of this console. Warnings are shown; errors are kept for take_error(), since the call
// that fails because of them says so too.
HostFunction get_rc(const char* name);

// The first error since the last call, or `otherwise` if there was none.
std::string take_error(const std::string& otherwise);

// How far the encoder is. On a terminal it is shown a few times a second.
class Progress {
 public:
  Progress();

  void add_bytes(uint32_t size) { bytes_ += size; }
  void show(const EncoderStatisticsMessage& statistics);
  bool has_frames() const { return frames_ != 0; }

  // For the end, when the encoder works no longer.
  void summarize(double frame_rate) const;
  // The same for a stream that tells its own rate. Returns its bits per second.
  double summarize() const;

 private:
  using Clock = std::chrono::steady_clock;

  const bool terminal_;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point shown_ = start_;
  void summarize_with(double kilobits_per_second) const;

  int64_t bytes_ = 0;
  uint32_t frames_ = 0;
  double kilobits_per_second_ = 0;
};

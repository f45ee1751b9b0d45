// Everything that the program and the encoder print on standard error.
#pragma once

#include <h264out/host_functions.h>
#include <h264out/messages.h>

#include <chrono>
#include <string>

// Prints a line in place of a progress line.
void say(const std::string& line);

// Gives the encoder its printing functions. Warnings are shown at once. Errors are kept for take_error(), so
// that whoever has made the failing call reports them.
HostFunction get_rc(const char* name);

// Returns the first error since the last call, or `otherwise` if there was none.
std::string take_error(const std::string& otherwise);

// Shows how far the encoder is, a few times a second on a terminal.
class Progress {
 public:
  Progress();

  void add_bytes(uint32_t size) { bytes_ += size; }
  void show(const EncoderStatisticsMessage& statistics);
  bool has_frames() const { return frames_ != 0; }
  int64_t bytes() const { return bytes_; }

  // Prints the last line, with a remark on the bit rate at its end. Called when the encoder has ended.
  // Returns the bits per second of the stream.
  double summarize(const std::string& remark = "") const;
  // Returns the average quantiser of all pictures.
  double average_quant() const { return quant_sum_ / messages_; }

 private:
  using Clock = std::chrono::steady_clock;

  const bool terminal_;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point shown_ = start_;

  int64_t bytes_ = 0;
  uint32_t frames_ = 0;
  uint32_t messages_ = 0;
  double quant_sum_ = 0;
  double kilobits_per_second_ = 0;
};

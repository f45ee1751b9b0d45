// The coded picture buffer of a decoder, as Annex C of H.264 fills and empties it. It knows only what a
// stream says of itself.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "stream/header_trace.h"

// An access unit with the buffer that was announced for it. Delays are those of the SEI messages.
struct AccessUnit {
  int64_t bits = 0;
  bool begins_period = false;             // a buffering period
  int64_t initial_delay = 0, offset = 0;  // of the buffering period, in ticks of 90 kHz
  int64_t removal_delay = 0;              // in clock ticks

  int64_t bit_rate = 0, buffer_size = 0;
  bool constant_rate = false;
  double clock_tick = 0;  // seconds
};

// Returns the access units in coding order. If the stream has no buffer parameters, their bit rate is 0.
std::vector<AccessUnit> read_access_units(const std::vector<TracedUnit>& traced_units);

struct BufferRun {
  std::vector<std::string> faults;
  std::vector<double> fullness;  // before each removal, in bits
  double average_rate = 0;       // bits per second that leave the buffer
};

BufferRun run_buffer(const std::vector<AccessUnit>& units);

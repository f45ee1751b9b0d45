// The decoded picture buffer of a decoder that shows pictures at their output times (clause C.2 of H.264). It
// knows only what a stream says of itself.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "stream/header_trace.h"

// An access unit as this buffer sees it. Times are in clock ticks.
struct DecodedPicture {
  int64_t removal = 0, output = 0;
  bool idr = false, reference = false;
  bool field = false, bottom = false;
  int64_t frame_num = 0;
  bool adaptive_marking = false;
  std::vector<int64_t> unmarked = {};  // difference_of_pic_nums_minus1

  int64_t max_frame_num = 16, max_references = 0;
  int64_t frame_buffers = 0;  // max_dec_frame_buffering
};

// Returns the pictures in coding order, or none if the stream has no output times, or no buffering period
// that they count from.
std::vector<DecodedPicture> read_pictures(const std::vector<TracedUnit>& units);

// The most frames that the buffer holds at once.
int64_t frames_held(const std::vector<DecodedPicture>& pictures);

// Says what is wrong if the stream announces fewer frame buffers than it needs, and else nothing.
std::string frame_buffer_fault(const std::vector<TracedUnit>& units);

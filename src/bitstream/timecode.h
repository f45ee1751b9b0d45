#pragma once

#include <cstdint>

#include "settings/coding_params.h"

namespace h264out {

struct TimeCode {
  bool drop_frame = false;
  int32_t hours = 0, minutes = 0, seconds = 0, frames = 0;
};

// Returns the label of a frame. With `drop_frame`, it is counted as for 29.97 frames per second if the rate
// is that or its double. At 50 frames per second and above, two frames share a label.
TimeCode frame_to_timecode(uint32_t frame, double frame_rate, bool drop_frame);

// The clock timestamp of a picture timing message (clause D.1.3).
struct ClockTimestamp {
  uint8_t ct_type = 0;
  uint8_t counting_type = 0;
  bool cnt_dropped_flag = false;
  TimeCode time;
  int32_t time_offset = 0;
};

// Returns the timestamp of a field, which is given by its number since midnight.
ClockTimestamp clock_timestamp(uint32_t field, const SeqParams& seq, bool drop_frame);

}  // namespace h264out

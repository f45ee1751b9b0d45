/*
 * Converts frame and field numbers to time labels that start again after 24 hours. Both public
 * functions choose between plain counting, where set_seconds() splits up whole seconds, and
 * set_drop_frame(), which skips labels so that rates just below a whole number keep close to the
 * clock.
 */
#include "bitstream/timecode.h"

#include <cmath>

namespace h264out {
namespace {

void set_seconds(TimeCode& time, uint32_t seconds) {
  time.seconds = seconds % 60;
  time.minutes = seconds / 60 % 60;
  time.hours = seconds / 3600 % 24;
}

// Labels a frame in drop-frame counting, which leaves out `dropped` labels at the start of each minute but
// every tenth. Returns whether the frame is the first one after such a gap.
bool set_drop_frame(TimeCode& time, uint32_t frame, uint32_t rate, uint32_t dropped) {
  // With a rate of 30 and 2 dropped labels, the first of ten minutes has 1800 frames, the other
  // nine have 1798, and all ten have 17982. Frame 1800 leaves a rest of 0 in minute 1, which
  // becomes label 0:01:00:02.
  const uint32_t first_minute = 60 * rate, minute = first_minute - dropped;
  const uint32_t ten_minutes = first_minute + 9 * minute;
  const uint32_t tens = frame / ten_minutes;
  uint32_t rest = frame % ten_minutes;
  uint32_t minutes = 10 * tens;
  if (rest >= first_minute) {
    rest -= first_minute;
    minutes += 1 + rest / minute;
    rest = rest % minute + dropped;
  }
  time.drop_frame = true;
  time.hours = minutes / 60 % 24;
  time.minutes = minutes % 60;
  time.seconds = rest / rate;
  time.frames = rest % rate;
  return minutes % 10 != 0 && rest == dropped;
}

}  // namespace

TimeCode frame_to_timecode(uint32_t frame, double frame_rate, bool drop_frame) {
  const bool near_30 = frame_rate > 29 && frame_rate < 30;
  const bool near_60 = frame_rate > 59 && frame_rate < 60;
  if (frame_rate >= 50) {
    frame /= 2;
    frame_rate /= 2;
  }
  TimeCode time;
  if (drop_frame && (near_30 || near_60)) {
    set_drop_frame(time, frame, 30, 2);
  } else {
    // 23.976 counts as 24. The lower limit of 1 keeps the divisions below from dividing by 0.
    const auto rate = static_cast<uint32_t>(std::fmax(std::round(frame_rate), 1));
    time.frames = frame % rate;
    set_seconds(time, frame / rate);
  }
  return time;
}

ClockTimestamp clock_timestamp(uint32_t field, const SeqParams& seq, bool drop_frame) {
  ClockTimestamp stamp;
  // Both fields of a frame share a label, so the second is told apart by an offset of one tick.
  stamp.time_offset = field % 2 != 0 ? static_cast<int32_t>(seq.vui.num_units_in_tick) : 0;
  const double fields_per_second =
      seq.vui.num_units_in_tick == 0 ? 0 : double(seq.vui.time_scale) / seq.vui.num_units_in_tick;
  // 59.94 fields per second give a nominal rate of 30 frames and 2 dropped labels. The test below
  // compares 59 / 2 = 29 with 30; at exactly 60 fields both are 30, and nothing is dropped.
  const auto nominal_rate = static_cast<uint32_t>(std::ceil(fields_per_second)) / 2;
  const uint32_t dropped = nominal_rate / 15;
  if (drop_frame && static_cast<uint32_t>(fields_per_second) / 2 < nominal_rate && dropped > 0) {
    stamp.ct_type = 2;
    stamp.counting_type = 4;
    stamp.cnt_dropped_flag = set_drop_frame(stamp.time, field / 2, nominal_rate, dropped);
    return stamp;
  }
  stamp.ct_type = seq.frame_mbs_only_flag ? 0 : 1;
  stamp.counting_type = 1;
  if (fields_per_second > 0.99) {
    const auto rate = static_cast<uint32_t>(std::round(fields_per_second));
    stamp.time.frames = field % rate / 2;
    set_seconds(stamp.time, field / rate);
  } else if (fields_per_second > 0) {
    // Below one field per second the label has seconds only: at 0.5, field 3 is at 6 seconds.
    set_seconds(stamp.time, static_cast<uint32_t>(std::round(field / fields_per_second)));
  }
  return stamp;
}

}  // namespace h264out

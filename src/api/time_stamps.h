#pragma once

#include <h264out/frame.h>

#include <cstdint>
#include <optional>

#include "engine/video_callback.h"
#include "settings/internal_settings.h"

namespace h264out {

// When a picture is decoded and shown, in ticks of 27 MHz.
struct PictureTime {
  int64_t decoding = 0;
  int64_t presentation = 0;
};

// Gives the pictures of a session their time stamps, in coding order. A picture is never decoded after it is
// shown, nor before the picture that was coded before it.
class TimeStamps {
 public:
  explicit TimeStamps(const InternalSettings& settings);

  // `host_time` is null or came with the frame: it replaces the presentation time and moves the decoding time
  // along. A host whose clock keeps far from the frame rate may leave no decoding time between that of the
  // picture before and the display: then it is the display's.
  PictureTime next(const OutputRecord& record, const FrameTimeStamp* host_time);
  // Of the picture before, for a unit that has none.
  PictureTime last() const { return last_.value_or(PictureTime{}); }

 private:
  // Where frames lie in time, for as long as their rate stays.
  struct Clock {
    int64_t frame_ticks;
    int32_t frame = 0;  // this one ...
    int64_t time = 0;   // ... is shown then

    int64_t time_of(int32_t other) const { return time + (int64_t{other} - frame) * frame_ticks; }
  };

  void follow_frame_rate(const InternalSettings& settings, int32_t frame);
  int64_t time_of(int32_t count) const;

  // Counts are in fields.
  const bool field_pictures_;
  Clock clock_, earlier_clock_;  // since the last change of the frame rate, and before it
  int32_t decoding_delay_;
  int32_t anchors_[2] = {};  // display counts of the last I and P pictures, the newest last
  int32_t last_decoding_ = 0;
  std::optional<PictureTime> last_;
};

}  // namespace h264out

#pragma once

#include <h264out/frame.h>

#include <cstdint>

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
  // along.
  PictureTime next(const OutputRecord& record, const FrameTimeStamp* host_time);
  // Of the picture before, for a unit that has none.
  PictureTime last() const { return last_; }

 private:
  // Counts are in fields.
  const bool field_pictures_;
  const int64_t frame_ticks_;
  int32_t decoding_delay_;
  int32_t anchors_[2] = {};  // display counts of the last I and P pictures, the newest last
  int32_t last_decoding_ = 0;
  PictureTime last_;
};

}  // namespace h264out

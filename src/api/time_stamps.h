#pragma once

#include <h264out/frame.h>

#include <array>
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

// Finds the time up to which everything that is shown is coded. All pictures that are still to come are shown
// later.
class CompleteDisplay {
 public:
  void begin(int64_t time) { time_ = time; }  // of the first frame in display order, before any picture

  // Takes the next picture in coding order, which belongs to this frame and is shown at `time`. Anchors are I
  // and P pictures.
  void add(int32_t frame, bool anchor, int64_t time);
  std::optional<int64_t> time() const { return time_; }

 private:
  struct Shown {
    int32_t frame;
    int64_t time;
  };
  static constexpr int32_t kMostAhead = 16;  // frames; more than B frames can put between two anchors

  std::optional<int64_t> time_;
  std::optional<Shown> anchor_;            // the newest
  int32_t next_frame_ = 0;                 // the first frame in display order that is not coded
  uint32_t coded_ = 0;                     // bit i is set if the frame i places behind that one is coded
  std::array<int64_t, kMostAhead> times_;  // of those frames, by their number
};

// Gives the pictures of a session their time stamps, in coding order. A picture is never decoded after it is
// shown, nor before the picture that was coded before it.
class TimeStamps {
 public:
  explicit TimeStamps(const InternalSettings& settings);

  // Takes the time of the first frame of the session, whose picture need not be the first in coding order.
  void begin(const FrameTimeStamp& host_time);

  // Returns the time stamps of a picture. If the host has given `host_time` with the frame, it replaces the
  // presentation time, and the decoding time moves along. Where the host's times have a gap, the decoding
  // time stays before every display that is still to come.
  PictureTime next(const OutputRecord& record, const FrameTimeStamp* host_time);
  // Returns the time stamps of the last picture, for a unit that has no picture of its own.
  PictureTime last() const { return last_.value_or(PictureTime{}); }

 private:
  // Maps frame numbers to times while the frame rate stays the same.
  struct Clock {
    int64_t frame_ticks;
    int32_t frame = 0;  // the first frame at this rate
    int64_t time = 0;   // when that frame is shown

    int64_t time_of(int32_t other) const { return time + (int64_t{other} - frame) * frame_ticks; }
  };

  void follow_frame_rate(const InternalSettings& settings, int32_t frame);
  int64_t time_of(int32_t count) const;

  // Counts are in fields.
  const bool field_pictures_;
  Clock clock_, earlier_clock_;  // since the last change of the frame rate, and before it
  int32_t decoding_delay_;
  int32_t anchors_[2];  // display counts of the last I and P pictures, the newest last
  int32_t last_decoding_;
  CompleteDisplay display_;
  std::optional<PictureTime> last_;
};

}  // namespace h264out

#include "api/time_stamps.h"

#include <algorithm>

#include "records/source_frame.h"

namespace h264out {
namespace {

// Frames by which coding order can run ahead of display order.
int32_t reordering_depth(const InternalSettings& settings) {
  if (settings.BFramesReference == 0) return settings.BFramesCount != 0 ? 1 : 0;
  if (settings.PyramidCoding != 0) return settings.BFramesCount / 2 + 1;
  return std::max(settings.BFramesCount - 1, 1);
}

// Fields by which decoding comes before display, so that no picture is late.
int32_t decoding_delay(const InternalSettings& settings) {
  const int32_t mode = settings.PulldownMode;
  const bool frames_last_long = mode == 4 || mode == 5 || mode == 6 || mode == 8;  // up to six fields
  return reordering_depth(settings) * (frames_last_long ? 6 : 2);
}

int64_t frame_ticks(const InternalSettings& settings) {
  return settings.NumUnitsInTick * int64_t{27'000'000} / settings.TimeScale;
}

}  // namespace

TimeStamps::TimeStamps(const InternalSettings& settings)
    : field_pictures_(settings.InterlaceMode == 1),
      clock_{frame_ticks(settings)},
      earlier_clock_(clock_),
      decoding_delay_(decoding_delay(settings)) {}

void TimeStamps::follow_frame_rate(const InternalSettings& settings, int32_t frame) {
  if (frame_ticks(settings) == clock_.frame_ticks) return;
  earlier_clock_ = clock_;
  clock_ = {frame_ticks(settings), frame, clock_.time_of(frame)};
}

int64_t TimeStamps::time_of(int32_t count) const {
  const int32_t frame = count / 2;
  return (frame < clock_.frame ? earlier_clock_ : clock_).time_of(frame);
}

PictureTime TimeStamps::next(const OutputRecord& record, const FrameTimeStamp* host_time) {
  const int32_t shown = record.presentation_count;
  int32_t decoded;
  if (record.picture_type == kPictureI || record.picture_type == kPictureP) {
    // An anchor takes the display time of the one before it. Field pairs have two.
    decoded = anchors_[field_pictures_ ? 0 : 1];
    if (decoded - 2 > last_decoding_) decoded = last_decoding_ + (field_pictures_ ? 1 : 2);
    anchors_[0] = anchors_[1];
    anchors_[1] = shown;
  } else {
    decoded = record.decoding_count - decoding_delay_;
  }
  decoded = std::max(decoded, last_decoding_);
  if (decoded > shown) {
    decoding_delay_ += decoded - shown;
    decoded = shown;
  }
  last_decoding_ = decoded;

  follow_frame_rate(*record.settings, shown / 2);
  PictureTime time = {time_of(decoded), time_of(shown)};
  if (host_time != nullptr) {
    const int64_t host = host_time->unit == H264OUT_TIME_27MHZ ? host_time->time : host_time->time * 27 / 10;
    time = {host - (time.presentation - time.decoding), host};
  }
  if (last_) time.decoding = std::min(std::max(time.decoding, last_->decoding), time.presentation);
  last_ = time;
  return time;
}

}  // namespace h264out

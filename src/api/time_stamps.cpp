#include "api/time_stamps.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "records/source_frame.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

// Returns by how many frames coding order can be ahead of display order.
int32_t reordering_depth(const InternalSettings& settings) {
  if (settings.BFramesReference == 0) return settings.BFramesCount != 0 ? 1 : 0;
  if (settings.PyramidCoding != 0) return settings.BFramesCount / 2 + 1;
  return std::max(settings.BFramesCount - 1, 1);
}

// Returns how many fields a picture has to be decoded before it is shown, so that none is late.
int32_t decoding_delay(const InternalSettings& settings) {
  return reordering_depth(settings) * (pulldown_triples_frames(settings.PulldownMode) ? 6 : 2);
}

// Returns the host's time in ticks of 27 MHz, limited to what 64 bits can hold.
int64_t ticks_of(const FrameTimeStamp& host_time) {
  if (host_time.unit == H264OUT_TIME_27MHZ) return host_time.time;
  constexpr int64_t kMost = std::numeric_limits<int64_t>::max() / 27 * 10;
  const int64_t time = std::clamp(host_time.time, -kMost, kMost);
  return time / 10 * 27 + time % 10 * 27 / 10;
}

int64_t frame_ticks(const InternalSettings& settings) {
  return settings.NumUnitsInTick * int64_t{27'000'000} / settings.TimeScale;
}

}  // namespace

void CompleteDisplay::add(int32_t frame, bool anchor, int64_t time) {
  const bool second_field = anchor_ && anchor_->frame == frame && anchor_->time == time;
  if (anchor && !second_field) {
    // All frames up to the anchor before this one are coded now. B frames in front of the first anchor are
    // not counted. After a flush, frame numbers begin again.
    const std::optional<Shown> before = std::exchange(anchor_, Shown{frame, time});
    if (before) time_ = before->time;
    coded_ = 0;
    next_frame_ = before && before->frame < frame ? before->frame + 1 : frame + 1;
  }
  const int32_t ahead = frame - next_frame_;
  if (ahead < 0 || ahead >= kMostAhead) return;
  const auto place = [](int32_t number) { return static_cast<uint32_t>(number) % kMostAhead; };
  coded_ |= 1u << ahead;
  times_[place(frame)] = time;
  for (; (coded_ & 1) != 0; coded_ >>= 1) time_ = times_[place(next_frame_++)];
}

TimeStamps::TimeStamps(const InternalSettings& settings)
    : field_pictures_(settings.InterlaceMode == kFieldCoding),
      clock_{frame_ticks(settings)},
      earlier_clock_(clock_),
      decoding_delay_(decoding_delay(settings)),
      anchors_{settings.PulldownFieldOffset, settings.PulldownFieldOffset},
      last_decoding_(settings.PulldownFieldOffset) {}

void TimeStamps::follow_frame_rate(const InternalSettings& settings, int32_t frame) {
  if (frame_ticks(settings) == clock_.frame_ticks) return;
  earlier_clock_ = clock_;
  clock_ = {frame_ticks(settings), frame, clock_.time_of(frame)};
}

int64_t TimeStamps::time_of(int32_t count) const {
  const int32_t frame = count / 2;
  return (frame < clock_.frame ? earlier_clock_ : clock_).time_of(frame);
}

void TimeStamps::begin(const FrameTimeStamp& host_time) {
  display_.begin(ticks_of(host_time));
}

PictureTime TimeStamps::next(const OutputRecord& record, const FrameTimeStamp* host_time) {
  const int32_t shown = record.presentation_count;
  // Coded streams may have P pictures that are shown before an earlier one, as B pictures are.
  const bool anchor =
      (record.picture_type == kPictureI || record.picture_type == kPictureP) && shown >= anchors_[1];
  const int32_t delay = std::max(decoding_delay_, record.output_delay);
  int32_t decoded;
  if (anchor) {
    // An anchor is decoded when the one before it is shown. Where fields are coded, each of them consists of
    // two pictures.
    decoded = anchors_[field_pictures_ ? 0 : 1];
    if (decoded - 2 > last_decoding_) {
      // That leaves a gap. The picture comes right behind the one before it, unless the display runs faster
      // than the pictures follow one another, as with pull-down: then it keeps its distance from the display.
      const int32_t next = last_decoding_ + (field_pictures_ ? 1 : 2);
      decoded = std::min(decoded, std::max(next, record.decoding_count - delay - 2));
    }
    anchors_[0] = anchors_[1];
    anchors_[1] = shown;
  } else {
    decoded = record.decoding_count - delay;
  }
  decoded = std::max(decoded, last_decoding_);
  if (decoded > shown) {
    decoding_delay_ = delay + decoded - shown;
    decoded = shown;
  }
  last_decoding_ = decoded;

  follow_frame_rate(*record.settings, shown / 2);
  PictureTime time = {time_of(decoded), time_of(shown)};
  if (host_time != nullptr) {
    const int64_t distance = time.presentation - time.decoding;
    time.presentation = ticks_of(*host_time);
    time.decoding = std::max(time.presentation, std::numeric_limits<int64_t>::min() + distance) - distance;
  }
  const int32_t frame = (record.display_count - record.settings->PicNumOffset) >> 1;
  display_.add(frame, anchor, time.presentation);
  if (host_time != nullptr) time.decoding = std::min(time.decoding, display_.time().value_or(time.decoding));
  if (last_) time.decoding = std::max(time.decoding, last_->decoding);
  time.decoding = std::min(time.decoding, time.presentation);
  last_ = time;
  return time;
}

}  // namespace h264out

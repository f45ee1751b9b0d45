#include "picture/picture_queue.h"

#include <algorithm>
#include <utility>

#include "bitstream/composer.h"
#include "settings/frame_timing.h"
#include "settings/video_types.h"

namespace h264out {

PictureQueue::PictureQueue(std::shared_ptr<const CodingParams> params, SourceQueue& source, int32_t pictures,
                           std::pmr::memory_resource* memory)
    : params_(std::move(params)),
      source_(source),
      pictures_(static_cast<size_t>(pictures), memory),
      free_(memory),
      idr_pic_id_(video_type_has(params_->settings.VideoType, kTypeCyclicIdrPicId) ? 2 : -1),
      last_bp_time_(-params_->settings.CpbRemovalDelay) {
  for (EncoderPicture& picture : pictures_) free_.push_back(&picture);
}

void PictureQueue::set_params(std::shared_ptr<const CodingParams> params) {
  new_parameter_sets_ |= params->seq != params_->seq || params->pic_params != params_->pic_params;
  params_ = std::move(params);
}

const SourceFrame* PictureQueue::peek() {
  if (!frame_ && !free_.empty()) frame_ = source_.take_frame();
  return free_.empty() ? nullptr : frame_;
}

EncoderPicture* PictureQueue::next_picture() {
  EncoderPicture* picture = free_.front();
  free_.pop_front();
  *picture = {};
  set_up_picture(*picture, *frame_, second_field_next_);
  second_field_next_ = picture->is(kPicFirstField);
  if (!second_field_next_) {
    frame_ = nullptr;
    ++frames_taken_;
  }
  return picture;
}

void PictureQueue::release_picture(EncoderPicture* picture) {
  if (!picture->is(kPicFirstField)) source_.release_frame(picture->source);
  picture->params.reset();
  free_.push_back(picture);
}

void PictureQueue::set_up_picture(EncoderPicture& picture, SourceFrame& frame, bool second_field) {
  const InternalSettings& settings = params_->settings;
  picture.params = params_;
  picture.source = &frame;
  picture.source_planes = frame.planes;
  picture.pic_struct = frame.pic_struct;
  picture.type = frame.type == kPictureB && frame.reference ? kPictureBRef : frame.type;
  if (frame.reference) picture.flags |= kPicReference;
  if (!params_->seq.field_pic_coding) {
    picture.flags |= kPicFrame;
  } else {
    const bool bottom = (settings.TopFieldFirst != 0) == second_field;
    picture.flags |= bottom ? kPicBottomField : kPicTopField;
    if (!second_field) picture.flags |= kPicFirstField;
    if (bottom) picture.source_planes = next_line(frame.planes, *params_);
    if (second_field && frame.type == kPictureI && settings.MaxIntraPeriod != 1) picture.type = kPictureP;
  }
  if (frame.idr && !second_field) picture.flags |= kPicIdr;
  if (std::exchange(new_parameter_sets_, false)) picture.flags |= kPicNewParameterSets;

  // Some formats have four picture parameter sets: for I, reference B, other B and P pictures, in this order.
  static constexpr uint8_t kSetOfType[4] = {0, 3, 2, 1};
  const bool own_set = video_type_has(settings.VideoType, kTypeFourPps);
  picture.pps = &params_->pic_params[own_set ? kSetOfType[picture.type] : 0];
  set_numbers(picture, second_field);
  set_times(picture, second_field);
}

void PictureQueue::set_numbers(EncoderPicture& picture, bool second_field) {
  const SourceFrame& frame = *picture.source;
  if (picture.is(kPicIdr)) {
    frame_num_ = 0;
    choose_idr_pic_id();
  }
  picture.poc = 2 * frame.display_index + second_field;
  // Where B pictures lead the first IDR picture, this frame may be one that follows others.
  if (frame.input_number == 0 && picture.is(kPicIdr)) {
    if (!behind_stream_) next_number_ = 0;  // the start, or a flush
    first_number_ = next_number_;
  }
  picture.display_number = first_number_ + 2 * frame.input_number + second_field;
  next_number_ = std::max(next_number_, (picture.display_number | 1) + 1);
  picture.coding_number = 2 * frames_taken_ + second_field;
  picture.idr_pic_id = static_cast<uint32_t>(idr_pic_id_);
  picture.frame_num = frame_num_;
  if (picture.is(kPicReference) && !picture.is(kPicFirstField)) ++frame_num_;
}

// Two IDR pictures in a row must have different numbers (7.4.3). The decoded picture buffer also needs them
// to tell the references of different IDR periods apart. So behind a coded stream, the numbers of the frames
// go on as if it had not been there.
void PictureQueue::choose_idr_pic_id() {
  constexpr int32_t kNumbers = 1 << 10;  // idr_pic_id is written modulo this number
  const bool cyclic = video_type_has(params_->settings.VideoType, kTypeCyclicIdrPicId);
  do {
    ++idr_pic_id_;
    if (cyclic && idr_pic_id_ > 5) idr_pic_id_ = 3;
  } while (idr_pic_id_ % kNumbers == last_idr_pic_id_);
  last_idr_pic_id_ = idr_pic_id_ % kNumbers;
}

void PictureQueue::set_times(EncoderPicture& picture, bool second_field) {
  const SourceFrame& frame = *picture.source;
  picture.duration_ticks = frame.field_count;
  if (picture.is_field())
    picture.duration_ticks = second_field ? frame.field_count - frame.field_count / 2 : frame.field_count / 2;
  picture.tick_position = frame.timing.tick + second_field;
  if (std::exchange(behind_stream_, false)) show_behind_all(frame.timing.output_delay);
  const bool begins_period = begins_buffering_period(picture);
  if (begins_period) picture.flags |= kPicBufferingPeriod;
  const StreamTimes times = leave_buffer(frame.timing.output_delay, picture.duration_ticks, begins_period);
  picture.start_time = times.start_time;
  picture.removal_lead = times.removal_lead;
  picture.output_delay = times.output_delay;
  picture.ticks_since_bp = times.ticks_since_bp;
}

StreamTimes PictureQueue::leave_buffer(int32_t output_delay, uint32_t duration, bool begins_period) {
  StreamTimes times;
  times.start_time = time_;
  time_ += duration;

  // A picture that has to be shown before its turn leaves the buffer early, but no sooner than a frame period
  // after the picture before it: a level does not ask more of a decoder (A.3.1).
  const int32_t room = static_cast<int32_t>(times.start_time - last_removal_) - 2;
  const int32_t lead = std::max(std::min(-output_delay, room), 0);
  times.removal_lead = static_cast<uint32_t>(lead);
  times.output_delay = static_cast<uint32_t>(std::max(output_delay, 0));
  last_removal_ = times.start_time - times.removal_lead;
  output_end_ = std::max(output_end_, last_removal_ + times.output_delay + duration);

  // cpb_removal_delay counts from the previous buffering period, also in the picture that begins a new one.
  times.ticks_since_bp = static_cast<uint32_t>(static_cast<int32_t>(last_removal_) - last_bp_time_);
  if (begins_period) last_bp_time_ = static_cast<int32_t>(times.start_time);
  return times;
}

StreamTimes PictureQueue::place_stream_picture(const StreamPlace& place) {
  const uint32_t display_time = stream_begin_ + static_cast<uint32_t>(place.display);
  const uint32_t duration = place.field ? 1 : 2;
  if (place.idr) wait_until(display_time);
  const int32_t output_delay = static_cast<int32_t>(display_time - time_) +
                               std::max(initial_output_delay(params_->settings), place.output_delay);
  if (place.idr || display_time == stream_begin_) show_behind_all(output_delay);
  StreamTimes times = leave_buffer(output_delay, duration, place.idr);
  times.display_time = display_time;
  // A field that stays alone counts as a frame.
  stream_end_ = std::max(stream_end_, display_time + (place.second_field ? 1 : 2));
  stream_ticks_ += duration;
  if (!place.second_field) ++frames_taken_;
  times.display_number = first_number_ + place.display;
  next_number_ = std::max(next_number_, (times.display_number | 1) + 1);
  times.coding_number = static_cast<int32_t>(2 * frames_taken_ - 2 + place.second_field);
  if (place.idr) {
    times.idr_pic_id = place.idr_pic_id;
    const bool repeated = static_cast<int32_t>(place.idr_pic_id) == last_idr_pic_id_;
    if (repeated && !place.fixed_headers) times.idr_pic_id ^= 1;
    last_idr_pic_id_ = static_cast<int32_t>(times.idr_pic_id);
  }
  new_parameter_sets_ = true;  // the decoder now has those of the coded stream
  return times;
}

// Where a stream has lost pictures, the later ones are shown at their old distance. Decoders wait for them at
// the next IDR picture.
void PictureQueue::wait_until(uint32_t time) {
  if (time <= time_) return;
  stream_ticks_ += time - time_;
  time_ = time;
}

// Coded streams may need a longer output delay than what follows them. The next picture then leaves the coded
// picture buffer later, or it would be shown before their last one.
void PictureQueue::show_behind_all(int32_t output_delay) {
  const int32_t wait = static_cast<int32_t>(output_end_ - time_) - output_delay;
  if (wait <= 0) return;
  output_end_ -= static_cast<uint32_t>(wait);
  last_removal_ -= static_cast<uint32_t>(wait);
  last_bp_time_ -= wait;
}

uint32_t PictureQueue::end_stream() {
  wait_until(stream_end_);
  return std::exchange(stream_ticks_, 0);
}

}  // namespace h264out

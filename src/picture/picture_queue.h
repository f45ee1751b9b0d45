#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <memory_resource>
#include <vector>

#include "input/source_queue.h"
#include "records/picture.h"

namespace h264out {

// What the queue has to know of a picture of a coded stream, and the place that it gives the picture among
// all others. Counts are in fields.
struct StreamPlace {
  bool field = false, second_field = false;
  bool idr = false;
  uint32_t idr_pic_id = 0;
  bool fixed_headers = false;  // another idr_pic_id can't be written
  int32_t display = 0;         // from the beginning of its stream
  int32_t output_delay = 0;    // with which no picture of its stream is shown late
};
struct StreamTimes {
  int32_t display_number = 0, coding_number = 0;
  uint32_t idr_pic_id = 0;    // for an IDR picture
  uint32_t start_time = 0;    // on the decoding time line
  uint32_t display_time = 0;  // on the display time line
  uint32_t output_delay = 0;
  uint32_t removal_lead = 0;
  uint32_t ticks_since_bp = 0;
};

// Turns the frames of the input queue into pictures: one for a frame, two for a pair of fields. The loop's
// thread uses it, or the host's while the loop is idle: it counts the pictures of coded streams.
class PictureQueue {
 public:
  // `pictures` is the largest number of pictures in flight. Throws std::bad_alloc.
  PictureQueue(std::shared_ptr<const CodingParams> params, SourceQueue& source, int32_t pictures,
               std::pmr::memory_resource* memory);

  // Returns the frame that the next picture will be made of, or null. Never blocks. The frame can be looked
  // at before it is taken, because an IDR picture may have to wait for new settings.
  const SourceFrame* peek();
  // Returns the next picture in coding order, with the first group of EncoderPicture's members filled in. May
  // only be called when peek() has found its frame.
  EncoderPicture* next_picture();
  // Called when the picture has been delivered: its record is free again, and the last picture of a frame
  // gives the frame back to the input queue.
  void release_picture(EncoderPicture* picture);

  // Let a coded stream begin behind the pictures so far, and count its pictures, so that later frames go on
  // behind them. They may only be called when every picture has been delivered.
  void begin_stream() {
    stream_begin_ = stream_end_ = time_;
    first_number_ = next_number_;
    behind_stream_ = true;
  }
  StreamTimes place_stream_picture(const StreamPlace& place);
  // Returns for how many field periods the pictures since the last call are shown.
  uint32_t end_stream();

  // Sets the parameters of the pictures that are taken from now on.
  void set_params(std::shared_ptr<const CodingParams> params);

 private:
  void set_up_picture(EncoderPicture& picture, SourceFrame& frame, bool second_field);
  void set_numbers(EncoderPicture& picture, bool second_field);
  void choose_idr_pic_id();
  void set_times(EncoderPicture& picture, bool second_field);
  void wait_until(uint32_t time);
  void show_behind_all(int32_t output_delay);
  StreamTimes leave_buffer(int32_t output_delay, uint32_t duration, bool begins_period);

  std::shared_ptr<const CodingParams> params_;
  SourceQueue& source_;
  std::pmr::vector<EncoderPicture> pictures_;
  std::pmr::deque<EncoderPicture*> free_;
  SourceFrame* frame_ = nullptr;  // taken from the input queue, with a picture left to make
  bool second_field_next_ = false;
  bool new_parameter_sets_ = true;  // from the next picture on

  uint32_t frames_taken_ = 0;
  // In display order, counted in fields: of the first frame since the last flush, or the first picture of the
  // coded stream, and behind everything so far.
  int32_t first_number_ = 0, next_number_ = 0;
  uint32_t frame_num_ = 0;
  int32_t idr_pic_id_;            // of the frames
  int32_t last_idr_pic_id_ = -1;  // of the last IDR picture, which may be that of a coded stream
  uint32_t time_ = 0;             // field ticks of all pictures so far
  uint32_t last_removal_ = 0;
  // When the last picture in display order has been shown, on the decoding time line.
  uint32_t output_end_ = 0;
  int32_t last_bp_time_;                        // start of the last buffering period
  uint32_t stream_begin_ = 0, stream_end_ = 0;  // of the last coded stream, on the display time line
  bool behind_stream_ = false;                  // no frame has come since
  uint32_t stream_ticks_ = 0;                   // by which coded streams have moved time_
};

}  // namespace h264out

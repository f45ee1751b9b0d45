#pragma once

#include <cstdint>

#include "reader/stream_picture.h"

namespace h264out {

// Picture order counts (clause 8.2.1) of a stream, picture by picture in decoding order.
class OrderCounts {
 public:
  struct Counts {
    int32_t top = 0, bottom = 0;  // a field has only its own
  };

  // Returns the counts of the picture that begins with this slice.
  Counts begin(const StreamSlice& slice);
  // Ends that picture, and keeps what the next one depends on.
  void finish(const StreamSlice& slice, const Counts& counts);
  // Returns the counts of a frame that a gap in frame_num has left out (clause 8.2.5.2). With
  // pic_order_cnt_type 0 they are not known, and 0.
  Counts skip(const SeqParams& seq, uint32_t frame_num);

 private:
  Counts by_lsb(const StreamSlice& slice);
  Counts by_frame_num(const SeqParams& seq, const SliceHeaderFields& header, bool reference) const;
  int64_t frame_num_offset(const SeqParams& seq, uint32_t frame_num) const;

  // With pic_order_cnt_type 0, these belong to the previous reference picture.
  int32_t prev_msb_ = 0, prev_lsb_ = 0;
  int32_t msb_ = 0;
  // With types 1 and 2, these belong to the previous picture.
  int64_t prev_frame_num_offset_ = 0, frame_num_offset_ = 0;
  uint32_t prev_frame_num_ = 0;
};

// Whether the slice's marking restarts order counts and frame numbers (kDropAll).
bool restarts_counts(const SliceHeaderFields& header);

}  // namespace h264out

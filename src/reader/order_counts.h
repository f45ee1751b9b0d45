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

  // Of the picture that begins with this slice.
  Counts begin(const StreamSlice& slice);
  // Behind the picture that began last.
  void finish(const StreamSlice& slice, const Counts& counts);
  // Of a frame that a gap in frame_num has left out (clause 8.2.5.2). Those of type 0 are not known.
  Counts skip(const SeqParams& seq, uint32_t frame_num);

 private:
  Counts by_lsb(const StreamSlice& slice);
  Counts by_frame_num(const SeqParams& seq, const SliceHeaderFields& header, bool reference) const;
  int64_t frame_num_offset(const SeqParams& seq, uint32_t frame_num) const;

  // Type 0: of the previous reference picture.
  int32_t prev_msb_ = 0, prev_lsb_ = 0;
  int32_t msb_ = 0;
  // Types 1 and 2: of the previous picture.
  int64_t prev_frame_num_offset_ = 0, frame_num_offset_ = 0;
  uint32_t prev_frame_num_ = 0;
};

// The slice's marking restarts order counts and frame numbers (operation 5).
bool restarts_counts(const SliceHeaderFields& header);

}  // namespace h264out

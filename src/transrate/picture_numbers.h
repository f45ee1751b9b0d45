#pragma once

#include <cstdint>

namespace h264out {

// Numbers the pictures of a stream in display order, by their order counts. Counts are in fields.
class PictureNumbers {
 public:
  struct Picture {
    bool idr = false;
    bool restarts_counts = false;  // see restarts_counts()
    bool field = false;
    bool second_field = false;
    int32_t order_count = 0;  // the lower one of a frame, before a restart
  };

  // Returns the position of the picture, counted from the first one of the stream, or of the run.
  int32_t next(const Picture& picture);

  // Order counts may have another step from here on.
  void begin_sequence() { shift_ = 0; }
  // The next picture is the first of another run.
  void begin_run() { *this = {}; }

 private:
  int32_t coded_ = 0;  // fields before the next picture; even unless that is a second field
  int32_t base_ = 0;   // position of order count 0
  int32_t last_ = 0;   // position of the last frame
  int shift_ = 0;
  bool begun_ = false;
};

}  // namespace h264out

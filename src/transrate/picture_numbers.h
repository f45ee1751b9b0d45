#pragma once

#include <cstdint>

namespace h264out {

// Numbers the pictures of a stream in display order, by their order counts. Counts are in fields.
//
// A stream that was cut out of a longer one may begin with an I picture and B pictures that are shown before
// it. How many there are is not known when the I picture is delivered, and most decoders drop them, since
// their references are missing. So they are numbered behind the I picture, in coding order.
class PictureNumbers {
 public:
  struct Picture {
    bool idr = false;
    bool restarts_counts = false;  // see restarts_counts()
    bool field = false;
    bool second_field = false;
    bool in_coding_order = false;  // its order count is of type 2
    int32_t order_count = 0;       // the lower one of a frame, before a restart
  };

  // Returns the position of the picture, counted from the first one of the run. No picture lies before that
  // one, nor before the last IDR picture.
  int32_t next(const Picture& picture);
  // Whether the last picture does not follow the order counts of those before it.
  bool begins() const { return begins_; }

  // Another sequence begins. Its order counts may have another step, and don't go on from the last one, even
  // if its IDR picture is lost.
  void begin_sequence() {
    step_ = kTwo;
    begun_ = false;
  }
  // The next picture is the first of another run.
  void begin_run() { *this = {}; }

 private:
  // By how much order counts rise from one frame to the next.
  enum Step {
    kTwo,        // as long as nothing tells otherwise
    kOne,        // a picture had an odd count
    kSurelyTwo,  // the two fields of a frame had different counts
    kSurelyOne,  // the two fields of a frame had the same odd count
  };

  void compare_fields(int32_t order_count);
  void begin(int32_t order_count);
  bool is_taken(int32_t position) const;
  uint64_t bit_of(int32_t position) const;

  int32_t coded_ = 0;       // position of the next picture if pictures were shown in coding order
  int32_t end_ = 0;         // behind all pictures so far
  int32_t base_ = 0;        // position from which the others are counted
  int32_t base_count_ = 0;  // its order count
  int32_t last_ = 0;        // position of the last frame
  int32_t last_count_ = 0;  // its order count, or that of its first field
  int32_t first_ = 0;       // position of the last IDR picture, or of the first picture of the run
  uint64_t taken_ = 0;      // positions of the last pictures, one bit for each frame
  int32_t late_end_ = 0;    // behind those that may be wrong, since the step showed late
  Step step_ = kTwo;
  bool begun_ = false, begins_ = false;
  bool leading_ = false;  // pictures may follow that are shown before the first one
};

}  // namespace h264out

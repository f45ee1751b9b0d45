#pragma once

#include <array>
#include <cstdint>

#include "bitstream/slice_header.h"
#include "transrate/picture_recoder.h"

namespace h264out {

// Rate control of a stream that is coded again. The size of each input picture is known, so a picture's
// budget is its own size divided by how much larger the input is than what is wanted.
class TransrateRate {
 public:
  TransrateRate(int64_t bit_rate, double frame_rate);

  // Begins anew, for another run or another frame rate.
  void reset(double frame_rate);
  double frame_rate() const { return frame_rate_; }

  // Takes the bit rate of the input's HRD parameters, or 0 if it has none. It stands for the size of pictures
  // until enough of them have come.
  void set_input_bit_rate(int64_t bit_rate) { input_bit_rate_ = bit_rate; }

  struct Picture {
    SliceType type = kSliceI;  // of the first slice
    bool field = false;
    bool second_field = false;
    int32_t mbs = 0;
    int64_t input_bytes = 0;
    int64_t header_bytes = 0;  // of the output, in front of the slices
  };
  // Sets the targets of a picture, except `cabac` and `shown`.
  PictureTargets begin_picture(const Picture& picture);
  // Returns how many bytes of stuffing the stream needs after the picture.
  int64_t end_picture(const Picture& picture, int64_t slice_bits, int64_t delta_sum);

 private:
  void note_size(const Picture& picture);
  int64_t ratio() const;
  PictureTargets targets_by_size(const Picture& picture, int64_t input_bits);
  void budget_without_size(const Picture& picture);

  int64_t bit_rate_;
  double frame_rate_ = 0;
  int64_t bits_per_frame_ = 0;
  int64_t input_bit_rate_ = 0;
  int64_t deviation_ = 0;  // bits that the output has saved so far

  // Sizes of the last input frames, in bits. The newest is a guess while its second field is missing.
  static constexpr int kHistory = 128;
  std::array<int64_t, kHistory> sizes_;
  int64_t frames_ = 0;

  int64_t budget_ = 0;
  int32_t delta_max_ = 0;
  int32_t drift_allowance_ = 0;
  int32_t mean_delta_[3] = {};  // by slice type

  // What pictures of each type have taken. This is used where the size of input pictures is not known.
  int64_t pictures_ = 0;
  int64_t count_[3] = {}, sum_[3] = {};
};

}  // namespace h264out

#pragma once

#include "picture/rate_control.h"

namespace h264out {

// Controls the rate of the intra-only camera formats, in which every picture has the same room. The QP aims
// at filling it with little padding. A picture that does not fit is coded again.
class IntraRateControl final : public CopyableRateControl<IntraRateControl> {
 public:
  explicit IntraRateControl(std::shared_ptr<const CodingParams> params);

  void reset_picture_stats(int32_t qp) override;
  int32_t check_picture_size(const EncoderPicture& picture, const PictureSize& size) const override;
  void end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) override;
  int32_t padding_bytes(int64_t slice_bits) const override;

 private:
  int64_t format_excess(const EncoderPicture& picture, const PictureSize& size) const override;
  int32_t decide_qp(const EncoderPicture& picture, bool replay) override;
  int32_t small_step(double cheaper, int32_t least_qp);
  int32_t large_step(double cheaper, int32_t least_qp);

  bool constant_size() const;
  double room() const { return 8.0 * picture_bytes_; }

  int32_t picture_bytes_;
  double cost_ = 0, last_cost_ = 0;  // of the current picture and the last coded one
  int32_t qp_ = 0;                   // of the current pass
  int32_t last_qp_;                  // of the last coded picture
  int32_t next_step_ = 0;            // of the QP, that the last picture suggests
  int32_t step_ = 0;                 // that the current picture's decision took
  double unused_ = 0;                // share of the last picture's room
  double cost_scale_ = 1;            // corrects the bits that a cost predicts
  double caution_ = 1.04;
};

}  // namespace h264out

#pragma once

#include "picture/qscale.h"
#include "picture/rate_control.h"

namespace h264out {

// Chooses QPs around QuantP that follow the content, with the ratios of QuantI, QuantP and QuantB between the
// types of pictures. The bit rate only matters to the buffer.
class QpRatioControl final : public CopyableRateControl<QpRatioControl> {
 public:
  using CopyableRateControl::CopyableRateControl;

  void end_picture(const EncoderPicture& picture, const PictureSize& size, bool committed) override;

 private:
  // A sum in which earlier values fade.
  struct FadingAverage {
    double sum = 0, weight = 0;
    void add(double value, double fading) {
      sum = sum * fading + value;
      weight = weight * fading + 1;
    }
    double value() const { return sum / weight; }
  };

  void observe(const EncoderPicture& picture) override;
  int32_t decide_qp(const EncoderPicture& picture, bool replay) override;

  double first_qscale() const;
  double intra_qscale() const;
  double inter_qscale() const;
  double bipredictive_qscale(PictureType type) const;

  int32_t cost_ = 0;  // of the current frame
  FadingAverage costs_;
  FadingAverage qps_;                       // as of P pictures
  double last_p_decided_ = 0, last_p_ = 0;  // scales of the last P picture: as chosen, and as coded
  RunningAverage bits_per_cost_[2];         // at scale 1; of I and P pictures
};

}  // namespace h264out

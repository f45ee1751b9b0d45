#pragma once

#include "picture/rate_control.h"

namespace h264out {

// Gives all pictures of a type the same QP, that of the settings.
class ConstantQpControl final : public CopyableRateControl<ConstantQpControl> {
 public:
  using CopyableRateControl::CopyableRateControl;

 private:
  int32_t decide_qp(const EncoderPicture& picture, bool replay) override;
};

}  // namespace h264out

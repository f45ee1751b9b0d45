#pragma once

#include "picture/rate_control.h"

namespace h264out {

// A fixed QP for every type of picture.
class ConstQ_RC final : public RateControl {
 public:
  using RateControl::RateControl;
  int32_t StartPicture(const EncPicture& picture, bool replay) override;
};

}  // namespace h264out

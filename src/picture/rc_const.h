#pragma once

#include "picture/rate_control.h"

namespace h264out {

// Gives all pictures of a type the same QP, that of the settings.
class ConstQ_RC final : public CopyableRateControl<ConstQ_RC> {
 public:
  using CopyableRateControl::CopyableRateControl;

 private:
  int32_t DecideQp(const EncPicture& picture, bool replay) override;
};

}  // namespace h264out

#pragma once

#include <cstdint>

#include "engine/picture_loop.h"
#include "picture/rate_control.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// Judges the size of a coded picture. The planning controller judges the estimated size, the committed one
// the real size. With kCodeAgain, this function has changed `qp` (above kMaxQp: no QP is high enough, and
// chroma gets fewer levels) or has made the picture a skipped one. With kAccept, `qp` is as before.
//
// A picture is not coded again for ever: the QP only rises, or only falls until it rises once. Above kMaxQp
// there is one more pass, and perhaps another one as a skipped picture, which is always accepted.
LoopServices::Verdict judge_picture_size(RateControl& controller, EncoderPicture& picture, int32_t& qp,
                                         const PictureSize& size, SizeChecks& checks);

// Warns the host of pictures that break a limit although everything was tried: once at the first one, and at
// the end with their number.
class LimitWarnings {
 public:
  explicit LimitWarnings(const HostCallbacks& host) : host_(host) {}

  // Called after the committed controller's end_picture().
  void check(const RateControl& committed, const EncoderPicture& picture, const PictureSize& size);
  void sum_up() const;  // at the end of the session

 private:
  const HostCallbacks& host_;
  int32_t count_ = 0;
};

}  // namespace h264out

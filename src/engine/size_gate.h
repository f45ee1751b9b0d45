#pragma once

#include <cstdint>

#include "engine/picture_loop.h"
#include "picture/rate_control.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// Judges the size of a coded picture: estimated against the planning controller, real against the committed
// one. With kCodeAgain it has changed `qp` (above kMaxQp: no QP fits, and chroma is coded coarser) or made
// the picture a skipped one; with kAccept `qp` is as before.
//
// Coding again ends: the QP only rises, or only falls until it rises once; above kMaxQp there is one more
// pass, and perhaps one as a skipped picture, which is always accepted.
LoopServices::Verdict judge_picture_size(RateControl& controller, EncPicture& picture, int32_t& qp,
                                         const PictureSize& size, SizeChecks& checks);

// Tells the host of pictures that break a limit all the same: of the first one, and how many there were.
class LimitWarnings {
 public:
  explicit LimitWarnings(const HostCallbacks& host) : host_(host) {}

  // After the committed controller's EndPicture.
  void check(const RateControl& committed, const EncPicture& picture, const PictureSize& size);
  void sum_up() const;  // at the end of the session

 private:
  const HostCallbacks& host_;
  int32_t count_ = 0;
};

}  // namespace h264out

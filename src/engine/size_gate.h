#pragma once

#include <cstdint>

#include "engine/picture_loop.h"
#include "picture/rate_control.h"

namespace h264out {

inline constexpr int32_t kMaxQp = 51;

// Judges the size of a coded picture: estimated against the planning controller, real against the committed
// one. With kCodeAgain it has changed `qp` (above kMaxQp: no QP fits, and chroma is coded coarser) or made
// the picture a skipped one; with kAccept `qp` is as before.
//
// Coding again ends: the QP only rises, or only falls until it rises once; above kMaxQp there is one more
// pass, and perhaps one as a skipped picture, which is always accepted.
LoopServices::Verdict judge_picture_size(RateControl& controller, EncPicture& picture, int32_t& qp,
                                         const PictureSize& size, SizeChecks& checks);

}  // namespace h264out

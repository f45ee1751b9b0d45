/*
 * Decides after a coding pass whether a picture's size can stand, and tells the host of limits
 * that are still broken. The rate controller reports the excess and proposes the next QP through
 * `qp`, but the caller sees that proposal only with kCodeAgain. SizeChecks and the flags in the
 * picture carry the state from pass to pass, so both must last as long as one picture is judged.
 */
#include "engine/size_gate.h"

namespace h264out {

LoopServices::Verdict judge_picture_size(RateControl& controller, EncoderPicture& picture, int32_t& qp,
                                         const PictureSize& size, SizeChecks& checks) {
  using enum LoopServices::Verdict;
  const int32_t coded_qp = qp;
  checks.excess = controller.check_picture_size(picture, size);
  // A lower QP would not make a skipped picture larger, only padding does.
  checks.qp_rose |= picture.skip_picture;
  if (checks.excess != 0) controller.prepare_next_pass(picture, qp, size, checks);

  const int32_t new_qp = qp;
  qp = coded_qp;
  if (checks.excess <= 0 || picture.skip_picture) return kAccept;

  if (new_qp > kMaxQp) {
    if (!picture.coarse_chroma) {
      picture.coarse_chroma = true;
      qp = new_qp;
      return kCodeAgain;
    }
    picture.skip_picture =
        picture.type != kPictureI && (controller.needs_skip_picture() || controller.is_hrd_enabled());
    return picture.skip_picture ? kCodeAgain : kAccept;
  }

  // With qp_rose set, a proposal to go from 30 down to 28 is refused and the picture stays at 30.
  if (new_qp == coded_qp || (new_qp < coded_qp && checks.qp_rose)) return kAccept;
  checks.qp_rose |= new_qp > coded_qp;
  qp = new_qp;
  return kCodeAgain;
}

void LimitWarnings::check(const RateControl& committed, const EncoderPicture& picture,
                          const PictureSize& size) {
  const char* const reason = committed.broken_limit(picture, size);
  if (!reason || count_++ > 0) return;
  host_.wrn_printf("H.264/AVC Warning: a limit of the stream is broken from picture %d on: %s.",
                   picture.display_number / 2, reason);
}

void LimitWarnings::sum_up() const {
  if (count_ > 0)
    host_.wrn_printf("H.264/AVC Warning: coded pictures that break a limit of the stream: %d.", count_);
}

}  // namespace h264out

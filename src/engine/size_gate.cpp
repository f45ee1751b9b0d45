#include "engine/size_gate.h"

namespace h264out {

LoopServices::Verdict judge_picture_size(RateControl& controller, EncPicture& picture, int32_t& qp,
                                         const PictureSize& size, SizeChecks& checks) {
  using enum LoopServices::Verdict;
  const int32_t coded_qp = qp;
  checks.excess = controller.CheckPictureSize(picture, size);
  if (checks.excess != 0) controller.ReencodeStep(qp, size, checks);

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
        picture.type != kPictureI && (controller.NeedsSkipPicture() || controller.IsHrdEnabled());
    return picture.skip_picture ? kCodeAgain : kAccept;
  }

  if (new_qp == coded_qp || (new_qp < coded_qp && checks.qp_rose)) return kAccept;
  checks.qp_rose |= new_qp > coded_qp;
  qp = new_qp;
  return kCodeAgain;
}

}  // namespace h264out

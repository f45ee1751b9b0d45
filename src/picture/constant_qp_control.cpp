#include "picture/constant_qp_control.h"

namespace h264out {

int32_t ConstantQpControl::decide_qp(const EncoderPicture& picture, bool) {
  return picture.type == kPictureI   ? settings().QuantI
         : picture.type == kPictureB ? settings().QuantB
                                     : settings().QuantP;
}

}  // namespace h264out

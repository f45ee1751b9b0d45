#include "picture/rc_const.h"

namespace h264out {

int32_t ConstQ_RC::DecideQp(const EncPicture& picture, bool) {
  return picture.type == kPictureI   ? settings().QuantI
         : picture.type == kPictureB ? settings().QuantB
                                     : settings().QuantP;
}

}  // namespace h264out

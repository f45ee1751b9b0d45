#include "engine/access_unit.h"

namespace h264out {

void take_given_access_unit(EncPictureJob& job) {
  job.headers = {};
  bits_reset(job.access_unit);
  bits_put_bytes(job.access_unit, job.picture->source->given_access_unit);
}

}  // namespace h264out

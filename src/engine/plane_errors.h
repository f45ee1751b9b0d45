#pragma once

#include <cstdint>

#include "records/picture.h"
#include "runtime/cpu_level.h"

namespace h264out {

// How much reconstructed planes differ from their sources: one plane, or the sum of several.
struct PlaneErrors {
  double squared_error = 0, samples = 0;
  double ssim_sum = 0;
  int64_t planes = 0;

  PlaneErrors& operator+=(const PlaneErrors& other);
  double psnr(int bit_depth) const;  // in dB; 120 for identical planes, 0 for none
  double ssim() const;               // the mean of the planes
};

// Measures a plane of a reconstructed frame or field. SSIM is only measured for component 0, and only if the
// settings ask for it.
PlaneErrors measure_plane(const EncoderPicture& picture, int component, CpuLevel level);

}  // namespace h264out

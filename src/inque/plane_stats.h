#pragma once

#include <cstddef>
#include <cstdint>

#include "pixel/kernels.h"
#include "records/picture.h"
#include "settings/plane_geometry.h"

namespace h264out {

// Mean and mean absolute deviation over every n-th line of a plane, or of the field that begins at `plane`.
template <class Pixel>
PlaneStats plane_stats(const PixelKernels<Pixel>& kernels, const Pixel* plane, const PlaneGeometry& geometry,
                       bool field, int n) {
  const int lines = (geometry.aligned_height >> field) / n;
  const ptrdiff_t step = (ptrdiff_t{geometry.stride} << field) * n;
  const auto total = [&](int value) {
    uint64_t sum = 0;
    for (int y = 0; y < lines; ++y)
      sum += kernels.sad_to_value(plane + y * step, value, geometry.aligned_width);
    return sum;
  };
  const uint64_t samples = static_cast<uint64_t>(lines) * static_cast<uint64_t>(geometry.aligned_width);
  const auto mean = static_cast<uint32_t>((total(0) + samples / 2) / samples);
  return {mean, static_cast<uint32_t>((total(static_cast<int>(mean)) + samples / 2) / samples)};
}

}  // namespace h264out

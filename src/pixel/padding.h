#pragma once

#include <cstddef>

namespace h264out {

// Samples that lie in memory on each side of a picture's plane.
struct PlaneMargins {
  int left, right, above, below;
};

// Repeats the outermost samples of a plane into its margins. `origin` is the first sample of the picture; a
// field of a frame has twice the stride. Pixel is uint8_t or uint16_t.
template <typename Pixel>
void pad_plane(Pixel* origin, ptrdiff_t stride, int width, int height, const PlaneMargins& margins);

}  // namespace h264out

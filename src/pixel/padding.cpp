/*
 * Extends a plane into its margins in two passes: first each row sideways, then the padded
 * outermost rows upwards and downwards, which fills the corners too.
 */
#include "pixel/padding.h"

#include <algorithm>
#include <cstdint>

namespace h264out {

template <typename Pixel>
void pad_plane(Pixel* origin, ptrdiff_t stride, int width, int height, const PlaneMargins& margins) {
  // Width and height have to be at least 1, because the first and last samples are read
  // unconditionally.
  for (int y = 0; y < height; ++y) {
    Pixel* row = origin + y * stride;
    std::fill_n(row - margins.left, margins.left, row[0]);
    std::fill_n(row + width, margins.right, row[width - 1]);
  }
  const int padded_width = margins.left + width + margins.right;
  Pixel* first = origin - margins.left;
  Pixel* last = first + (height - 1) * stride;
  for (int y = 1; y <= margins.above; ++y) std::copy_n(first, padded_width, first - y * stride);
  for (int y = 1; y <= margins.below; ++y) std::copy_n(last, padded_width, last + y * stride);
}

template void pad_plane(uint8_t*, ptrdiff_t, int, int, const PlaneMargins&);
template void pad_plane(uint16_t*, ptrdiff_t, int, int, const PlaneMargins&);

}  // namespace h264out

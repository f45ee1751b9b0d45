#pragma once

#include <cstddef>
#include <cstdint>

#include "pixel/vector_search.h"
#include "settings/plane_geometry.h"

namespace h264out {

// Estimates what a 16x16 block costs when it is predicted from another picture. The vector comes from a quick
// search: candidates from the neighbours, a descent in large diamonds, and one small diamond. Of both
// pictures, only every (1 << line_shift)-th line is looked at.
template <class Pixel>
class MotionCost {
 public:
  // `search_range` is the largest component of a vector.
  MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift, int search_range);

  // Returns the cost of the packed block of a macroblock, which is at least 1. `plane` is the first sample of
  // the reference. `vectors` are those of the macroblock's row, with the row above in front of them: the
  // search begins with the vectors of the neighbours, and stores the one that it finds.
  int32_t inter_cost(const Pixel* block, const Pixel* plane, int column, int row,
                     MotionVector* vectors) const;

 private:
  MotionWindow window_at(int column, int row) const;

  const PixelKernels<Pixel>& kernels_;
  const int columns_;
  const int width_, height_;
  const int margin_;
  const ptrdiff_t stride_;
  const int search_range_;
};

}  // namespace h264out

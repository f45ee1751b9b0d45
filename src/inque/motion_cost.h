#pragma once

#include <cstddef>
#include <cstdint>

#include "pixel/kernels.h"
#include "settings/plane_geometry.h"

namespace h264out {

// A motion vector in whole samples.
struct AnalysisVector {
  int16_t x = 0, y = 0;
};

// What a 16x16 block costs when it is predicted from another picture, found by a quick search: candidates
// from the neighbours, a descent in large diamonds, and one small diamond. Both pictures are seen as every
// (1 << line_shift)-th line.
template <class Pixel>
class MotionCost {
 public:
  // `search_range`: the largest component of a vector.
  MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift, int search_range);

  // For the packed block of a macroblock. `plane` is the first sample of the reference. `vectors` are those
  // of the macroblock's row; the search begins with the ones to the left and in the row above, and adds its
  // own. At least 1.
  int32_t inter_cost(const Pixel* block, const Pixel* plane, int column, int row,
                     AnalysisVector* vectors) const;

 private:
  struct Window;
  struct Search;
  Window window_at(int column, int row) const;

  const PixelKernels<Pixel>& kernels_;
  const int columns_;
  const int width_, height_;
  const int margin_;
  const ptrdiff_t stride_;
  const int search_range_;
};

}  // namespace h264out

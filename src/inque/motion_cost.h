#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "pixel/kernels.h"
#include "settings/plane_geometry.h"

namespace h264out {

// A motion vector in whole samples.
struct AnalysisVector {
  int16_t x = 0, y = 0;
};

// A block that differs less from its prediction is predicted well enough; the rest counts as noise.
inline constexpr int32_t kGoodEnough = 256;

// Where a 16x16 block was found in the reference.
struct BlockMatch {
  AnalysisVector vector;
  int32_t sad = 0;

  // Without the small differences that every prediction leaves.
  int32_t cost() const { return std::max(sad - kGoodEnough, 1); }
};

// A quick search for the place in another picture that predicts a block best. Both pictures are seen as every
// (1 << line_shift)-th line.
template <class Pixel>
class MotionCost {
 public:
  MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift, int range);

  // For the packed block at (column, row). `plane` is the first sample of the reference. Starts from what the
  // neighbours have found: `matches` and `above` are those of this row and of the one before, or null.
  BlockMatch Find(const Pixel* block, const Pixel* plane, int column, int row, const BlockMatch* matches,
                  const BlockMatch* above) const;

 private:
  struct Window;
  struct Search;
  Window window_at(int column, int row) const;

  const PixelKernels<Pixel>& kernels_;
  const int width_, height_;
  const int margin_;
  const ptrdiff_t stride_;
  const int range_;
};

}  // namespace h264out

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "pixel/kernels.h"
#include "settings/plane_geometry.h"

namespace h264out {

// A motion vector in whole samples.
struct AnalysisVector {
  int16_t x = 0, y = 0;
};

// The vectors of a picture's 16x16 blocks.
class VectorField {
 public:
  VectorField(int columns, int rows, std::pmr::memory_resource* memory)
      : columns_(columns), vectors_(static_cast<size_t>(columns) * static_cast<size_t>(rows), memory) {}

  AnalysisVector& at(int column, int row) { return vectors_[static_cast<size_t>(row * columns_ + column)]; }

 private:
  const int columns_;
  std::pmr::vector<AnalysisVector> vectors_;
};

// A quick search for the place in another picture that predicts a block best. Both pictures are seen as every
// (1 << line_shift)-th line.
template <class Pixel>
class MotionCost {
 public:
  MotionCost(const PixelKernels<Pixel>& kernels, const PlaneGeometry& luma, int line_shift, int range);

  // What predicting the packed block at (column, row) costs, at least 1, without the small differences that
  // every prediction leaves. `plane` is the first sample of the reference. Starts from the vectors of the
  // blocks to the left and above in `field`, and writes the block's own.
  int32_t Measure(const Pixel* block, const Pixel* plane, int column, int row, VectorField& field) const;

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

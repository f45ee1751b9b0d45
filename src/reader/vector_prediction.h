#pragma once

#include <cstdint>

#include "bitstream/mb_syntax_context.h"

// Prediction of motion vectors from what lies around a partition (clause 8.4.1.3), by 4x4 block.
namespace h264out {

// Motion of a neighbouring block, in the units of the current macroblock: in MBAFF frames, vectors and
// references are converted between field and frame macroblocks.
struct AdjacentMotion {
  bool available = false;
  int ref = -1;  // -1: the list is not used
  MotionVector mv = {};
};

class VectorPrediction {
 public:
  // The context's slice must have `parts`, which are read as they are at each call.
  VectorPrediction(const MbContext& context, int32_t address);

  // The neighbours of a rectangle at (x, y) in the macroblock, all in luma samples. Where C is not available,
  // D takes its place.
  struct Neighbours {
    AdjacentMotion a, b, c;
  };
  Neighbours around(int list, int x, int y, int width) const;

  // Predicts the vector of a sub-macroblock partition, or of the whole macroblock.
  MotionVector predict(int list, int ref, int x, int y, int width) const {
    return median(around(list, x, y, width), ref);
  }
  static MotionVector median(const Neighbours& n, int ref);

  // Predicts the vector of the partition that begins in this quadrant. 16x8 and 8x16 partitions first try one
  // certain neighbour.
  MotionVector predict_partition(int list, int ref, PartShape shape, int quadrant) const;

  MotionVector p_skip() const;

 private:
  AdjacentMotion at(int list, int x, int y) const;
  AdjacentMotion outside(int list, int x, int y) const;

  const MbContext& c_;
  const int32_t address_;
};

}  // namespace h264out

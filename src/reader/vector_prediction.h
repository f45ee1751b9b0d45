#pragma once

#include <cstdint>

#include "bitstream/mb_syntax_context.h"

// Prediction of motion vectors from what lies around a partition (clause 8.4.1.3), by 4x4 block.
namespace h264out {

// In the units of the current macroblock: in MBAFF frames, vectors and references of neighbours of the other
// kind are converted.
struct NeighbourMotion {
  bool available = false;
  int ref = -1;  // -1: the list is not used
  MotionVector mv = {};
};

class VectorPrediction {
 public:
  // The context's slice must have `parts`, which are read as they are at each call.
  VectorPrediction(const MbContext& context, int32_t address);

  // Around a rectangle at (x, y) in the macroblock, all in luma samples; C is D where it is not available.
  struct Neighbours {
    NeighbourMotion a, b, c;
  };
  Neighbours around(int list, int x, int y, int width) const;

  // Of a sub-macroblock partition, or of the whole macroblock.
  MotionVector predict(int list, int ref, int x, int y, int width) const {
    return median(around(list, x, y, width), ref);
  }
  static MotionVector median(const Neighbours& n, int ref);

  // Of the macroblock's partition that begins in this quadrant. Halves take the neighbour beside them first.
  MotionVector predict_partition(int list, int ref, PartShape shape, int quadrant) const;

  MotionVector p_skip() const;

 private:
  NeighbourMotion at(int list, int x, int y) const;
  NeighbourMotion outside(int list, int x, int y) const;

  const MbContext& c_;
  const int32_t address_;
};

}  // namespace h264out

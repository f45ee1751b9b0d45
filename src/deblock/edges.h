#pragma once

#include <memory_resource>
#include <vector>

#include "deblock/kernels.h"
#include "deblock/strength.h"

namespace h264out {

// Filters the edges that macroblocks own, in all planes: left to right, then top to bottom (clause 8.7). Rows
// share it; it changes nothing but samples.
template <class Pel>
class EdgeFilter {
 public:
  EdgeFilter(const DeblockJob& job, CpuLevel level, std::pmr::memory_resource* memory);

  // The macroblocks with addresses from `begin` to before `end`.
  void filter(int32_t begin, int32_t end) const;

 private:
  // Of a slice, for luma and for chroma, by QP - kLowestQp.
  static constexpr int kLowestQp = -12, kQps = 52 - kLowestQp;
  struct SliceLimits {
    EdgeLimits by_qp[2][kQps];
  };

  MbEdges<Pel> locate(int32_t address) const;
  void set_limits(const EdgeLimits* (&limits)[3], int32_t address, int32_t other) const;
  void filter_parts(MbEdges<Pel> mb, int32_t address, const MbStrengths& strengths, int direction) const;

  const DeblockJob job_;
  const BoundaryStrengths strengths_;
  const DeblockKernels<Pel>& kernels_;
  const MbMotion* const motion_;
  MbEdges<Pel> origin_;  // a frame macroblock in the picture's corner
  std::pmr::vector<SliceLimits> limits_;
};

}  // namespace h264out

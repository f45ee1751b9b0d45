#pragma once

#include <memory_resource>
#include <span>
#include <vector>

#include "deblock/kernels.h"
#include "deblock/strength.h"
#include "records/picture.h"

namespace h264out {

// The planes of a picture that is filtered. Strides are those of the frame, also for a field: MbFilterInfo
// has the positions of its macroblocks in lines of the frame.
template <class Pixel>
struct FilterPlanes {
  Pixel* first[3];  // without chroma, all are luma
  ptrdiff_t stride[2];
  int chroma_format_idc;
  int bit_depth[2];
};

// Filters the edges that macroblocks own, in all planes: left to right, then top to bottom (clause 8.7).
// Threads that filter different rows share one object, since it changes nothing but samples. `Records` has
// the functions that BoundaryStrengths names, and one more:
//   bool is_filtered(int32_t address) const;   whether the macroblock's slice has the filter on
template <class Pixel, class Records>
class EdgeFilter {
 public:
  EdgeFilter(const FilterPlanes<Pixel>& planes, std::span<const SliceInfo> slices,
             std::span<const MbFilterInfo> filter, const Records& records, CpuLevel level,
             std::pmr::memory_resource* memory);

  // Filters the macroblocks with addresses from `begin` to before `end`.
  void filter(int32_t begin, int32_t end) const;

 private:
  // The thresholds of a slice for luma and for chroma, by QP - kLowestQp: QPs of 10-bit samples begin at -12.
  static constexpr int kLowestQp = -12, kQps = kMaxQp + 1 - kLowestQp;
  struct SliceLimits {
    EdgeLimits by_qp[2][kQps];
  };

  MbEdges<Pixel> locate(int32_t address) const;
  void set_limits(const EdgeLimits* (&limits)[3], int32_t address, int32_t other) const;
  void filter_parts(MbEdges<Pixel> mb, int32_t address, const MbStrengths& strengths, int direction) const;

  const std::span<const MbFilterInfo> filter_;
  const Records records_;
  const BoundaryStrengths<Records> strengths_;
  const DeblockKernels<Pixel>& kernels_;
  MbEdges<Pixel> origin_;  // a frame macroblock in the picture's corner
  std::pmr::vector<SliceLimits> limits_;
};

}  // namespace h264out

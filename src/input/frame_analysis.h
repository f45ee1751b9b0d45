#pragma once

#include <memory_resource>

#include "input/queued_frame.h"
#include "runtime/cpu_level.h"
#include "runtime/memory.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

inline constexpr int32_t kNoPrediction = 0x0FFFFFFF;  // costs of a frame without reference
inline constexpr int32_t kIntraCharge = 512;          // added for each intra macroblock, beside its texture

// Estimates what frames cost as intra and as predicted pictures. Frame types, rate control and weighted
// prediction build on it.
class FrameAnalysis {
 public:
  virtual ~FrameAnalysis() = default;

  // Measures brightness and contrast, from which the weights follow. Called before the frame is analysed or
  // becomes a reference.
  virtual void measure_luma(QueuedFrame&) const {}

  // Writes into the sums of `frame` what it costs as an intra picture, and as one predicted from `reference`,
  // which may be null. With `try_weights`, it also tries the reference with weights. The numbers of
  // macroblocks are added to those of earlier analyses. Returns what the costs suggest: weights, intra
  // coding, or nothing.
  //
  // The workers share the rows of the frame; without `share_rows`, the calling thread does all of it. Several
  // threads may compare different frames with their references at the same time.
  virtual TypeRequest analyse(QueuedFrame& frame, const QueuedFrame* reference, bool try_weights,
                              bool share_rows = true) = 0;
};

inline bool weights_lower_cost(const AnalysisSums& sums) {
  return sums.inter_cost_wp < sums.inter_cost || sums.mixed_cost_wp < sums.mixed_cost;
}

// Makes the analysis for the sample type and rate control of `params`. All arguments must outlive it.
Owned<FrameAnalysis> make_frame_analysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                                         std::pmr::memory_resource* memory);

}  // namespace h264out

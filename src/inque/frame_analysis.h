#pragma once

#include "inque/src_frame.h"

namespace h264out {

// Measures what frames would cost, for the decision of their types.
class frame_analysis_i {
 public:
  virtual ~frame_analysis_i() = default;

  // Adds to the sums of `frame` what it costs as an intra picture and as one predicted from `reference`,
  // which may be null. `try_weights`: also from a weighted reference. Returns what the costs suggest.
  virtual TypeRequest Analyse(src_frame_c& frame, const src_frame_c* reference, bool try_weights) = 0;
};

}  // namespace h264out

#pragma once

#include <cstddef>

#include "inque/frame_analysis.h"
#include "inque/src_frame.h"
#include "settings/coding_params.h"

namespace h264out {

// Looks at three neighbouring frames to tell a scene cut, which asks for an intra frame, from a flash, which
// does not. So a frame leaves when the next one has come.
class SceneWindow {
 public:
  static constexpr size_t kFrames = 2;  // that it keeps between two calls

  SceneWindow(const CodingParams& params, frame_analysis_i& analysis)
      : params_(params), analysis_(analysis) {}

  // Takes the next frame in display order, or null at the end of the input. Returns the frame before it with
  // its type request, or null if there is none.
  src_frame_c* Advance(src_frame_c* next);

 private:
  void judge(src_frame_c& current, src_frame_c& next) const;
  bool starts_from_black(const src_frame_c& current, const src_frame_c& next) const;
  void keep_previous(src_frame_c* frame);

  const CodingParams& params_;
  frame_analysis_i& analysis_;
  src_frame_c* previous_ = nullptr;
  src_frame_c* newest_ = nullptr;
};

}  // namespace h264out

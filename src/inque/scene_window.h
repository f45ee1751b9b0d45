#pragma once

#include <cstddef>
#include <span>

#include "inque/frame_analysis.h"
#include "inque/src_frame.h"
#include "settings/coding_params.h"

namespace h264out {

// Detects scene cuts, which ask for an intra frame. It compares three neighbouring frames, because a flash
// looks like a cut until the frame after it has come. So a frame leaves the window when the next one enters.
class SceneWindow {
 public:
  static constexpr size_t kFrames = 2;  // that the window keeps between two calls

  SceneWindow(const CodingParams& params, frame_analysis_i& analysis)
      : params_(params), analysis_(analysis) {}

  // Takes the next frame in display order, or null at the end of the input. Returns the frame before it with
  // its type request, or null if there is none.
  src_frame_c* Advance(src_frame_c* next);

  // Compares frames that are going to enter the window, in this order, all at once on the workers.
  void CompareAhead(std::span<src_frame_c* const> frames, SharedThreadPool& pool) const;

 private:
  void compare(const src_frame_c* previous, const src_frame_c& current, src_frame_c& next, bool alone) const;
  void judge(src_frame_c& current, src_frame_c& next) const;
  bool starts_from_black(const src_frame_c& current, const src_frame_c& next) const;
  void keep_previous(src_frame_c* frame);

  const CodingParams& params_;
  frame_analysis_i& analysis_;
  src_frame_c* previous_ = nullptr;
  src_frame_c* newest_ = nullptr;
};

}  // namespace h264out

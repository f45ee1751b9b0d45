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
  static constexpr size_t kFrames = 3;  // that the window keeps between two calls

  SceneWindow(const CodingParams& params, frame_analysis_i& analysis)
      : params_(params), analysis_(analysis) {}

  // Takes the next frame in display order, or null at the end of the input. Returns the frame before it with
  // its type request, or null if there is none.
  src_frame_c* Advance(src_frame_c* next);

  // Compares the frames that enter the window next, in this order, with those before them. One task for each
  // frame takes less time than sharing the rows of one after another.
  void CompareAhead(std::span<src_frame_c* const> frames, SharedThreadPool& pool) const;

 private:
  bool try_weights() const;
  void compare(const src_frame_c& current, src_frame_c& next, bool share_rows) const;
  const AnalysisSums& against_earlier(src_frame_c& frame, const src_frame_c* earlier) const;
  double intra_share_of_both(src_frame_c& frame, const src_frame_c* earlier) const;
  void judge(src_frame_c& current, src_frame_c& next) const;
  bool is_cut(src_frame_c& current, src_frame_c& next) const;
  bool was_flash(const src_frame_c& current, src_frame_c& next) const;
  bool starts_from_black(const src_frame_c& current, const src_frame_c& next) const;
  void keep(src_frame_c* previous, src_frame_c* before_previous);

  const CodingParams& params_;
  frame_analysis_i& analysis_;
  src_frame_c* before_previous_ = nullptr;
  src_frame_c* previous_ = nullptr;
  src_frame_c* newest_ = nullptr;
};

}  // namespace h264out

#pragma once

#include <cstddef>
#include <span>

#include "input/frame_analysis.h"
#include "input/queued_frame.h"
#include "settings/coding_params.h"

namespace h264out {

// Detects scene cuts, which ask for an intra frame. It compares three neighbouring frames, because a flash
// looks like a cut until the frame after it has come. So a frame leaves the window when the next one enters.
class SceneWindow {
 public:
  static constexpr size_t kFrames = 3;  // that the window keeps between two calls

  SceneWindow(const CodingParams& params, FrameAnalysis& analysis) : params_(params), analysis_(analysis) {}

  // Takes the next frame in display order, or null at the end of the input. Returns the frame before it with
  // its type request, or null if there is none.
  QueuedFrame* advance(QueuedFrame* next);

  // Compares the frames that enter the window next, in this order, with those before them. One task for each
  // frame takes less time than sharing the rows of one after another.
  void compare_ahead(std::span<QueuedFrame* const> frames, SharedThreadPool& pool) const;

 private:
  bool try_weights() const;
  void compare(const QueuedFrame& current, QueuedFrame& next, bool share_rows) const;
  const AnalysisSums& against_earlier(QueuedFrame& frame, const QueuedFrame* earlier) const;
  double intra_share_of_both(QueuedFrame& frame, const QueuedFrame* earlier) const;
  void judge(QueuedFrame& current, QueuedFrame& next) const;
  bool is_cut(QueuedFrame& current, QueuedFrame& next) const;
  bool was_flash(const QueuedFrame& current, QueuedFrame& next) const;
  bool starts_from_black(const QueuedFrame& current, const QueuedFrame& next) const;
  void keep(QueuedFrame* previous, QueuedFrame* before_previous);

  const CodingParams& params_;
  FrameAnalysis& analysis_;
  QueuedFrame* before_previous_ = nullptr;
  QueuedFrame* previous_ = nullptr;
  QueuedFrame* newest_ = nullptr;
};

}  // namespace h264out

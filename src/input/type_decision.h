#pragma once

#include <cstdint>

#include "input/queued_frame.h"
#include "settings/internal_settings.h"

namespace h264out {

// Decides whether frames become I, P or B pictures, and which I pictures are IDR pictures. It follows the
// distances that the settings ask for, and the type requests of the frames. Frames come in display order.
class TypeDecision {
 public:
  explicit TypeDecision(const InternalSettings& settings) : settings_(settings) { restart(); }

  void restart();  // frames are numbered from 0 again, and frame 0 is an IDR frame

  // Sets the type, the IDR mark and the display index.
  void decide(QueuedFrame& frame);
  // Makes an anchor of a frame that was decided as a B frame, because no later frame can be its anchor: the
  // input ends, or an IDR frame follows.
  void make_anchor(QueuedFrame& frame, bool input_ends);

 private:
  bool needs_idr(const QueuedFrame& frame) const;
  bool needs_intra(const QueuedFrame& frame) const;
  bool needs_anchor(const QueuedFrame& frame) const;
  void make_intra(QueuedFrame& frame, bool idr);

  const InternalSettings& settings_;
  // The input numbers of the last frames of each kind.
  int32_t last_intra_ = 0;
  int32_t last_anchor_ = 0;
  int32_t last_idr_ = 0;
  int32_t intra_since_idr_ = 0;  // intra frames since the last IDR frame, itself included
};

}  // namespace h264out

#pragma once

#include <cstdint>

#include "inque/src_frame.h"
#include "settings/internal_settings.h"

namespace h264out {

// Decides the types of frames, which come in display order, by counting and by their type requests.
class TypeDecision {
 public:
  explicit TypeDecision(const InternalSettings& settings) : settings_(settings) { Restart(); }

  void Restart();  // the next intra frame is an IDR frame, and due

  // Sets the type, the IDR mark and the display index.
  void Decide(src_frame_c& frame);
  // A frame was decided as a B frame, but no later one can be its anchor: the input ends, or an IDR frame is
  // next.
  void MakeAnchor(src_frame_c& frame, bool input_ends);

 private:
  bool needs_idr(const src_frame_c& frame) const;
  bool needs_intra(const src_frame_c& frame) const;
  bool needs_anchor(const src_frame_c& frame) const;
  void make_intra(src_frame_c& frame, bool idr);

  const InternalSettings& settings_;
  // Input numbers.
  int32_t last_intra_ = 0;
  int32_t last_anchor_ = 0;
  int32_t last_idr_ = 0;
  int32_t intra_since_idr_ = 0;  // the IDR frame included
};

}  // namespace h264out

#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "inque/frame_analysis.h"
#include "inque/src_frame.h"
#include "settings/internal_settings.h"

namespace h264out {

// Frames that are kept for comparison with later ones.
size_t look_ahead_references(const InternalSettings& settings);

// Brings frames into coding order: every anchor (I or P) goes before the B frames that are shown before it.
// Where B frames are references, each of them goes before those that refer to it.
class CodingOrder {
 public:
  CodingOrder(const InternalSettings& settings, uint32_t tick, frame_analysis_i& analysis,
              std::pmr::memory_resource* memory);

  // Measures a frame against the nearest earlier reference, before its type is decided.
  void Measure(src_frame_c& frame);

  // Takes the next frame in display order. B frames are held until an anchor comes; what is in coding order
  // now is appended to `ready`.
  void Put(src_frame_c& frame, std::pmr::vector<src_frame_c*>& ready);

  // The last of the held B frames, which is to become an anchor, or null. It leaves the held ones.
  src_frame_c* TakeLastHeld();

  // Something else is coded and shown in front of the next frame.
  void SkipTicks(uint32_t ticks) { coded_tick_ += ticks; }

  // No later frame is compared with the ones so far.
  void ForgetReferences();

 private:
  void order_held();
  void append(src_frame_c& frame, std::pmr::vector<src_frame_c*>& ready);
  void settle_anchor(src_frame_c& frame) const;
  void measure_b_frame(src_frame_c& frame, const src_frame_c* reference);
  void add_reference(src_frame_c& frame);
  const src_frame_c* nearest_reference(const src_frame_c& frame, bool later) const;

  const InternalSettings& settings_;
  frame_analysis_i& analysis_;
  const int32_t output_delay_;
  uint32_t coded_tick_;
  std::pmr::vector<src_frame_c*> held_;        // in display order
  std::pmr::vector<src_frame_c*> references_;  // in coding order
  size_t most_references_;
};

}  // namespace h264out

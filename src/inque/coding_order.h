#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "inque/frame_analysis.h"
#include "inque/src_frame.h"
#include "settings/internal_settings.h"

namespace h264out {

// Returns how many frames are kept to compare later ones with.
size_t look_ahead_references(const InternalSettings& settings);

// Brings frames from display order into coding order: every anchor (I or P frame) goes before the B frames
// that are shown before it. Where B frames are references, each of them goes before those that refer to it.
class CodingOrder {
 public:
  CodingOrder(const InternalSettings& settings, uint32_t tick, frame_analysis_i& analysis,
              std::pmr::memory_resource* memory);

  // Estimates what a frame costs when it is predicted from the nearest earlier reference. Called before its
  // type is decided.
  void Measure(src_frame_c& frame);

  // Takes the next frame in display order. B frames are held until their anchor comes. All frames that have
  // got their place in coding order by then are appended to `ready`.
  void Put(src_frame_c& frame, std::pmr::vector<src_frame_c*>& ready);

  // Removes and returns the last of the held B frames, for the caller to make an anchor of it. Returns null
  // if none is held.
  src_frame_c* TakeLastHeld();

  // Leaves room on the time line for something that is coded and shown in front of the next frame without
  // passing through the queue.
  void SkipTicks(uint32_t ticks) { coded_tick_ += ticks; }

  // Forgets all frames so far, so that no later frame is compared with them.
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

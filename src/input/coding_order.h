#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "input/frame_analysis.h"
#include "input/queued_frame.h"
#include "settings/internal_settings.h"

namespace h264out {

// Returns how many frames are kept to compare later ones with.
size_t look_ahead_references(const InternalSettings& settings);

// Brings frames from display order into coding order: every anchor (I or P frame) goes before the B frames
// that are shown before it. Where B frames are references, each of them goes before those that refer to it.
class CodingOrder {
 public:
  CodingOrder(const InternalSettings& settings, FrameAnalysis& analysis, std::pmr::memory_resource* memory);

  // Estimates what a frame costs when it is predicted from the nearest earlier reference. Called before its
  // type is decided.
  void measure(QueuedFrame& frame);

  // Takes the next frame in display order. B frames are held until their anchor comes. All frames that have
  // got their place in coding order by then are appended to `ready`.
  void put(QueuedFrame& frame, std::pmr::vector<QueuedFrame*>& ready);

  // Removes and returns the last of the held B frames, for the caller to make an anchor of it. Returns null
  // if none is held.
  QueuedFrame* take_last_held();

  // Leaves room on the time line for something that is coded and shown in front of the next frame without
  // passing through the queue.
  void skip_ticks(uint32_t ticks) { coded_tick_ += ticks; }

  // Forgets all frames so far, so that no later frame is compared with them.
  void forget_references();

 private:
  void order_held();
  void append(QueuedFrame& frame, std::pmr::vector<QueuedFrame*>& ready);
  void settle_anchor(QueuedFrame& frame) const;
  void measure_b_frame(QueuedFrame& frame, const QueuedFrame* reference);
  void add_reference(QueuedFrame& frame);
  const QueuedFrame* nearest_reference(const QueuedFrame& frame, bool later) const;

  const InternalSettings& settings_;
  FrameAnalysis& analysis_;
  const int32_t output_delay_;
  uint32_t coded_tick_ = 0;
  std::pmr::vector<QueuedFrame*> held_;        // in display order
  std::pmr::vector<QueuedFrame*> references_;  // in coding order
  size_t most_references_;
};

}  // namespace h264out

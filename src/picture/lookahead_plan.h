#pragma once

#include <cstdint>
#include <span>

#include "picture/hrd_state.h"
#include "picture/qscale.h"
#include "records/picture.h"

namespace h264out {

// Shares a varying rate among the frames of the look-ahead. All of them have one level of quality, and a
// picture is finer than that by as much as later ones inherit from it. The level is the one at which the
// frames ahead, and some more like those so far, bring the stream back to its rate and keep the buffer.
class LookaheadPlan {
 public:
  // Whether the settings let it see far enough.
  static bool suits(const InternalSettings& settings);

  // `surplus`: bits that were spent above the rate so far.
  double qscale(const EncPicture& picture, double surplus, const HRD_State& buffer) const;
  // `bits` are those of the macroblocks.
  void learn(const EncPicture& picture, double qscale, double bits);

 private:
  struct Frame {
    double ticks = 0;
    double scale = 1;  // in relation to the level
    double bits = 0;   // at level 1
    bool intra = false;
  };

  // Fills `frames` from the picture's own on, and returns those that it has filled.
  std::span<Frame> survey(const EncPicture& picture, std::span<Frame> frames) const;
  double level_for_rate(const EncPicture& picture, std::span<const Frame> frames, double surplus,
                        double tick_rate) const;
  static bool keeps_buffer(std::span<const Frame> frames, double level, const HRD_State& buffer);

  FadingRatio bits_per_size_[3];  // at scale 1, by the type of the frame
  FadingRatio bits_per_tick_;     // at level 1
};

}  // namespace h264out

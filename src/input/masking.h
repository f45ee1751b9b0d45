#pragma once

#include <array>
#include <cstdint>
#include <memory_resource>

#include "input/queued_frame.h"
#include "runtime/cpu_level.h"
#include "runtime/thread_pool.h"
#include "settings/coding_params.h"

namespace h264out {

// Finds out where coding errors are hard to see (perceptual masking). Each macroblock gets a masking value,
// mixed from its brightness, contrast and texture. Adaptive quantisation derives the macroblock's QP from it.
class Masking {
 public:
  Masking(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
          std::pmr::memory_resource* memory);

  // Sets the strengths for the frames that follow. Once masking values have been measured, they always are,
  // even while every strength is 0. Otherwise a slot of the queue could still hold the values of an earlier
  // frame when the strengths count again.
  void update(const InternalSettings& settings);

  // Fills in the members of the frame that concern masking, as far as the settings need them. Throws
  // OutOfMemory.
  void measure(QueuedFrame& frame) const;

 private:
  // How brightness, contrast or texture enters the masking value.
  struct Part {
    float weight = 0;
    bool inverted = false;

    float of(int32_t measure, int32_t max) const;
  };
  using Energies = std::array<uint64_t, 64>;  // of 8x8 blocks, by frequency

  template <class Pixel>
  void measure(QueuedFrame& frame) const;
  template <class Pixel>
  uint32_t measure_row(QueuedFrame& frame, int y, Energies& energies) const;
  uint32_t high_frequency_ratio(const Energies& energies) const;

  const CodingParams& params_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  const CpuLevel level_;
  Part luma_, contrast_, texture_;
  bool measures_values_ = false;
  bool measures_texture_ = false;
  bool measures_frequencies_ = false;
};

}  // namespace h264out

#pragma once

#include <cstdint>

#include "slice/mb_context.h"

namespace h264out {

// Bits and squared error of a candidate's chroma.
struct ChromaCost {
  uint32_t bits = 0;
  uint32_t distortion = 0;
};

// Measures the chroma candidate in mb.chroma.trial(). With `with_mode` it is intra, and its mode is sent.
// With trial coding the bits are 0: they are counted with those of the luma candidates.
template <class Pixel>
ChromaCost measure_chroma(const SliceMbContext<Pixel>& mb, bool with_mode);

// Measures the luma candidate in mb.luma.trial(), whose residual is coded, together with its chroma, and
// keeps it if it is the best so far. `type` has the MbFlag bits that it brings. Returns false if the best
// cost is not even above ratio / 32 of its own: then similar candidates need no trial.
template <class Pixel>
bool evaluate_candidate(SliceMbContext<Pixel>& mb, uint32_t type, const ChromaCost& chroma, int ratio = 32);

// Does the same with a candidate that has been measured already.
template <class Pixel>
bool keep_if_better(SliceMbContext<Pixel>& mb, uint32_t type, uint32_t bits, uint32_t distortion,
                    int ratio = 32);

// What the rate model counts at least for luma that has any levels, in half bits: a single one, of magnitude
// 1 and in the first place of its block.
template <class Pixel>
uint32_t least_level_cost(const SliceMbContext<Pixel>& mb);

// Whether the luma candidate in mb.luma.trial() costs less as a skipped macroblock than with any levels, even
// if these left no errors.
template <class Pixel>
bool skip_beats_levels(const SliceMbContext<Pixel>& mb, const ChromaCost& chroma);

// Turns the luma candidate in mb.luma.trial() into one without residual.
template <class Pixel>
void take_prediction(SliceMbContext<Pixel>& mb);

}  // namespace h264out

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
ChromaCost mb_chroma_cost(const SliceMbContext<Pixel>& mb, bool with_mode);

// Measures the luma candidate in mb.luma.trial(), whose residual is coded, together with its chroma, and
// keeps it if it is the best so far. `type` has the MbFlag bits that it brings. Returns false if the best
// cost is not even above ratio / 32 of its own: then similar candidates need no trial.
template <class Pixel>
bool mb_evaluate_candidate(SliceMbContext<Pixel>& mb, uint32_t type, const ChromaCost& chroma,
                           int ratio = 32);

// Does the same with a candidate that has been measured already.
template <class Pixel>
bool mb_keep_if_better(SliceMbContext<Pixel>& mb, uint32_t type, uint32_t bits, uint32_t distortion,
                       int ratio = 32);

// The same with the squared error of luma, where that is known.
template <class Pixel>
bool mb_evaluate_measured(SliceMbContext<Pixel>& mb, uint32_t type, const ChromaCost& chroma,
                          uint32_t luma_distortion, int ratio = 32);

// Whether a skipped macroblock with this squared error of luma costs less than any levels would, even if
// these left no error in luma.
template <class Pixel>
bool mb_skip_beats_levels(const SliceMbContext<Pixel>& mb, const ChromaCost& chroma,
                          uint32_t luma_distortion);

// Turns the luma candidate in mb.luma.trial() into one without residual.
template <class Pixel>
void take_prediction(SliceMbContext<Pixel>& mb);

}  // namespace h264out

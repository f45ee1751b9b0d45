#pragma once

#include <cstdint>

#include "slice/mb_context.h"

namespace h264out {

// Bits and squared error of a candidate's chroma.
struct ChromaCost {
  uint32_t bits = 0;
  uint32_t distortion = 0;
};

// Of the chroma candidate at hand. `with_mode`: it is intra, and its mode is sent. With trial coding the bits
// are 0: they are counted with those of the luma candidates.
template <class Pixel>
ChromaCost mb_chroma_cost(const SliceMbContext<Pixel>& mb, bool with_mode);

// Measures the luma candidate at hand, whose residual is coded, with its chroma, and keeps it if it is the
// best so far. `type`: the MbFlag bits that it brings. Returns false if it was far from that: then its
// relatives need no trial. How far is said by `ratio`, in 1 / 32 of its cost.
template <class Pixel>
bool mb_evaluate_candidate(SliceMbContext<Pixel>& mb, uint32_t type, const ChromaCost& chroma,
                           int ratio = 32);

// The same for a candidate that has been measured.
template <class Pixel>
bool mb_keep_if_better(SliceMbContext<Pixel>& mb, uint32_t type, uint32_t bits, uint32_t distortion,
                       int ratio = 32);

// Leaves the luma candidate at hand without residual.
template <class Pixel>
void take_prediction(SliceMbContext<Pixel>& mb);

}  // namespace h264out

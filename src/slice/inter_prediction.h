#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Explicit weights of a reference; neutral where none are sent.
struct RefWeights {
  PredWeight luma{32, 0};
  PredWeight chroma[2] = {{1, 0}, {1, 0}};

  bool changes_luma() const { return luma.weight != 32 || luma.offset != 0; }
  bool changes_chroma(int c) const { return chroma[c].weight != 1 || chroma[c].offset != 0; }
};
template <class Pel>
RefWeights weights_of(const SliceMbContext<Pel>& mb, int list, int ref);

// Luma samples of a reference at a whole-sample position relative to the macroblock.
template <class Pel>
const Pel* reference_luma(const SliceMbContext<Pel>& mb, int list, int ref, int x, int y);

// One block of luma, at quadrant (x8, y8) of a 16x16 block; unweighted.
template <class Pel>
void predict_luma(const SliceMbContext<Pel>& mb, Pel* out, int list, int ref, MotionVector vector, int x8,
                  int y8, int width8, int height8);

// One block of both chroma components, unweighted: the part that belongs to luma quadrants from (x8, y8) on.
// Rows are 8 samples apart, or 16 in 4:4:4.
template <class Pel>
void predict_chroma(const SliceMbContext<Pel>& mb, Pel* const out[2], int list, int ref, MotionVector vector,
                    int x8, int y8, int width8, int height8);

// Turns one or two predictions of a luma block into what a decoder uses, in `out`, which may be `first`.
// References below 0: that list is not used. Rows are 16 samples apart.
template <class Pel>
void combine_luma(const SliceMbContext<Pel>& mb, Pel* out, const Pel* first, const Pel* second,
                  const int ref[2], int width, int height);

// The same for a block of Cb or Cr (component 0 or 1) with rows `stride` samples apart.
template <class Pel>
void combine_chroma(const SliceMbContext<Pel>& mb, Pel* out, const Pel* first, const Pel* second,
                    const int ref[2], int component, int width, int height, int stride);

// The luma of a skipped or direct macroblock, from mb.derived.
template <class Pel>
void predict_derived_luma(SliceMbContext<Pel>& mb, Pel* out);

// The chroma of the inter candidate at hand, for its chroma candidate.
template <class Pel>
void predict_candidate_chroma(SliceMbContext<Pel>& mb);

}  // namespace h264out

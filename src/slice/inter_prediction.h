#pragma once

#include "slice/mb_context.h"

namespace h264out {

// Explicit weights of a reference; neutral where none are sent.
struct RefWeights {
  PredWeight luma{32, 0};
  PredWeight chroma[2] = {{1, 0}, {1, 0}};

  bool changes_luma() const { return luma.weight != 32 || luma.offset != 0; }
};
template <class Pixel>
RefWeights weights_of(const SliceMbContext<Pixel>& mb, int list, int ref);

// Luma samples of a reference at a whole-sample position relative to the macroblock.
template <class Pixel>
const Pixel* reference_luma(const SliceMbContext<Pixel>& mb, int list, int ref, int x, int y);

// Turns one or two unweighted predictions of a partition, at its place in 16x16 blocks, into what a decoder
// uses, in `out`, which may be one of them. References below 0: that list is not used.
template <class Pixel>
void combine_luma(const SliceMbContext<Pixel>& mb, Pixel* out, const Pixel* first, const Pixel* second,
                  const Part& part, const int ref[2]);

// The luma of the inter candidate at hand, for its luma candidates. It lies in mb.prediction[3].
template <class Pixel>
void predict_candidate_luma(SliceMbContext<Pixel>& mb);

// What the chroma of a prediction costs in the picture's metric, at a vector of one or two lists, until it
// reaches `limit`.
template <class Pixel>
uint32_t chroma_prediction_cost(SliceMbContext<Pixel>& mb, const Part& part, const MotionVector vectors[2],
                                const int refs[2], uint32_t limit);

// The chroma of the inter candidate at hand, for its chroma candidate.
template <class Pixel>
void predict_candidate_chroma(SliceMbContext<Pixel>& mb);

}  // namespace h264out

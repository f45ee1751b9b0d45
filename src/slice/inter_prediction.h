#pragma once

#include "slice/mb_context.h"

namespace h264out {

// The explicit weights of a reference. They are neutral where none are sent.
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

// Averages and weights the predictions of a partition as a decoder does. They lie at its place in 16x16
// blocks; `out` may be one of them. A reference below 0 means that the list is not used.
template <class Pixel>
void combine_luma(const SliceMbContext<Pixel>& mb, Pixel* out, const Pixel* first, const Pixel* second,
                  const Part& part, const int ref[2]);

// Predicts the luma of the inter candidate in mb.inter.trial(), and points the luma candidates at it. It lies
// in mb.prediction[3].
template <class Pixel>
void predict_candidate_luma(SliceMbContext<Pixel>& mb);

// Returns what the chroma of a prediction with a vector of one or two lists costs in the picture's metric.
template <class Pixel>
uint32_t chroma_prediction_cost(SliceMbContext<Pixel>& mb, const Part& part, const MotionVector vectors[2],
                                const int refs[2]);

// Predicts the chroma of the inter candidate in mb.inter.trial(), for mb.chroma.trial().
template <class Pixel>
void predict_candidate_chroma(SliceMbContext<Pixel>& mb);

}  // namespace h264out

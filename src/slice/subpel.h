#pragma once

#include "slice/mb_context.h"
#include "slice/motion_search.h"

namespace h264out {

// The prediction of a partition from one list.
struct ListPrediction {
  MotionVector vector{};  // quarter samples
  int ref = -1;
  uint32_t distortion = kNoCost;
  uint32_t vector_cost = 0;

  uint32_t cost() const { return distortion + vector_cost; }
};

// Refines a match to quarter samples, and leaves its prediction in mb.prediction[list] (weighted) and
// mb.plain_prediction[list], at the partition's place.
template <class Pel>
ListPrediction refine_match(SliceMbContext<Pel>& mb, int list, const WholeSampleMatch& match, int x8, int y8,
                            int width8, int height8);

// The cost of predicting the partition from both lists, whose refined predictions stand in
// mb.plain_prediction. Leaves the result in mb.prediction[2].
template <class Pel>
uint32_t bipredict(SliceMbContext<Pel>& mb, const ListPrediction lists[2], int x8, int y8, int width8,
                   int height8);

// The chroma part of the cost of a prediction: both components at a vector of one or two lists, until `limit`
// is reached. 0 unless Hadamard costs include chroma.
template <class Pel>
uint32_t chroma_prediction_cost(SliceMbContext<Pel>& mb, const MotionVector vector[2], const int ref[2],
                                int x8, int y8, int width8, int height8, uint32_t limit);

}  // namespace h264out

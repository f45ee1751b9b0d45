#pragma once

#include <cstdint>

#include "records/picture.h"

namespace h264out {

// A cost and so many 64ths of it.
constexpr uint32_t raised(uint32_t cost, int share) {
  return cost + cost / 8 * static_cast<uint32_t>(share) / 8;
}

// How far decisions go. Shares are in 64ths of the best cost so far, and say how much worse a candidate may
// be and still go on; bits stand for what they would add to the cost of a prediction.
struct Effort {
  int skip_bits;        // a macroblock that can be skipped at less is not searched
  int reference_bits;   // below, no further reference is searched
  int reference_share;  // of a reference, for the next one to be searched
  int refine_share;     // of a whole-sample match, to be refined
  int parting_bits;     // below, partitions are not searched
  int coding_share;     // of a candidate's prediction, to be coded
  int derived_share;    // the same for a skipped or direct macroblock
  int intra_share;      // of the prediction of 4x4 and 8x8 blocks
  int intra_trials;     // modes of such a block that are coded to choose one
};

// What the settings allow for the macroblocks of a picture.
struct DecisionSwitches {
  bool fast_intra, fast_inter, fast_partitions, fast_references;
  bool hasty;  // everything is fast and vectors are whole samples: hardly more than one candidate is coded
  bool trial_coding;  // exact rates
  bool levels_by_rate;
  bool hadamard;
  int subpel;      // 0 whole, 1 half, 2 quarter samples
  int partitions;  // 0 none, 1 halves, 2 also quadrants
  bool intra16x16, intra8x8, intra4x4;
  bool intra_by_choice;             // false: these kinds are only for refreshed macroblocks
  bool transform8x8, transform4x4;  // of inter macroblocks
  Effort effort;
};

DecisionSwitches decision_switches(const EncPicture& picture);

}  // namespace h264out

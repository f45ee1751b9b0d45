#pragma once

#include "records/picture.h"

namespace h264out {

// What the settings allow for the macroblocks of a picture.
struct DecisionSwitches {
  bool fast_intra, fast_inter;
  bool fast_sub_blocks;  // FastSBME
  bool fast_references;  // FastMRME
  bool trial_coding;     // rates are those of trial coding, not of the model
  bool hadamard, chroma_hadamard;
  int subpel;      // VectorPrecision, up to kQuarterSamples
  int sub_blocks;  // PartitionChoice
  bool intra16x16, intra8x8, intra4x4;
  bool intra_by_choice;  // false: only macroblocks that must be intra, as for intra refresh, have these kinds
};

DecisionSwitches decision_switches(const EncoderPicture& picture);

}  // namespace h264out

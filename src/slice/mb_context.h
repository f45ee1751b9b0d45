#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

#include "bitstream/slice_data.h"
#include "h264/mb_info.h"
#include "pixel/dct8x8.h"
#include "pixel/kernels.h"
#include "pixel/vector_search.h"
#include "records/picture.h"
#include "residual/kernels.h"
#include "slice/decision_switches.h"
#include "slice/motion.h"
#include "slice/slice_coder.h"
#include "slice/slice_tools.h"

// The working state of one macroblock row. Everything that decides a macroblock is a function on this
// context; the files are named after the steps, and mode_decision.cpp shows their order.
namespace h264out {

// The best cost before the first candidate. It is above all others, so that the first candidate is always
// kept.
inline constexpr uint32_t kNoCandidate = 0x3FFFFFFF;

// The better of two candidates and the one that is being tried.
template <class T>
class BestOf {
 public:
  T& trial() { return item_[trial_]; }
  const T& trial() const { return item_[trial_]; }
  T& best() { return item_[trial_ ^ 1]; }
  const T& best() const { return item_[trial_ ^ 1]; }
  void keep() { trial_ ^= 1; }

 private:
  T item_[2];
  int trial_ = 0;
};

template <class Pixel>
struct LumaCandidate {
  BlockCodeJob<Pixel> job;
  uint8_t intra_mode[16], intra_mode_pred[16];  // I_NxN, by block_index()
  uint8_t mode16x16;
};

template <class Pixel>
struct ChromaCandidate {
  ChromaCodeJob<Pixel> job;
  uint8_t intra_mode;
};

// Neighbouring macroblocks, or pairs in MBAFF pictures: left, above, above right, above left.
enum { kMbA, kMbB, kMbC, kMbD };

// A neighbouring location: its macroblock and the 4x4 block inside it. The address is -1 if it is not
// available.
struct BlockLocation {
  int32_t address = -1;
  uint8_t x = 0, y = 0;
};

// A half-sample area (pixel/kernels.h), and the whole-sample vector and reference for which it was made. The
// reference is -1 if there is none.
template <class Pixel>
struct HalfSampleArea {
  MotionVector vector{};
  int ref = -1;
  alignas(64) Pixel samples[(kAreaMaxHeight + kAreaExtraRows) * kAreaPitch];
};

template <class Pixel>
struct SliceMbContext {
  // --- the picture ---
  const EncoderPicture* picture = nullptr;
  const CodingParams* params = nullptr;
  const SliceTools* tools = nullptr;
  const SliceInfo* slice = nullptr;
  int slice_index = 0;
  const PixelKernels<Pixel>* pixel = nullptr;
  const ResidualKernels<Pixel>* residual = nullptr;
  const Dct8x8Kernels<Pixel>* dct = nullptr;
  MbRecords records;
  MbMotion* motion = nullptr;  // of the reconstructed picture
  SliceSyntax syntax;
  DecisionSwitches on;
  const BlockMetric<Pixel>* metric = nullptr;  // of predictions: SATD or SAD
  bool is_p = false, is_b = false, is_reference = false, mbaff = false;
  int chroma_format = kChroma420;  // ChromaFormatIdc
  int max_luma = 255, max_chroma = 255;
  uint32_t bit_cap = 0;           // a macroblock above it is coded again at a higher QP
  uint32_t least_level_cost = 0;  // see rd_cost.h

  int lists() const { return is_b ? 2 : is_p ? 1 : 0; }
  int chroma_width() const { return chroma_format == kChroma444 ? 16 : 8; }
  int chroma_height() const { return chroma_format == kChroma420 ? 8 : 16; }

  // --- the macroblock ---
  int32_t address = 0;
  int x = 0, y = 0;    // first luma sample; y in rows of the field for a field macroblock
  bool field = false;  // a field picture, or a field pair
  bool bottom_field = false;
  bool force_intra = false;
  uint32_t flags = 0;         // MbFlag bits that don't depend on the decision
  int32_t neighbour[4] = {};  // by kMbA to kMbD; -1: not available
  const RefLists* refs = nullptr;
  ptrdiff_t step[2] = {};  // from row to row of luma and chroma planes
  Pixel* recon[3] = {};    // first sample in the reconstructed planes
  alignas(64) Pixel source[3][kCbToCr];

  // --- its QP ---
  int qp = -1;
  uint32_t lambda_mode = 0;  // of squared errors, times 16
  uint32_t cost_floor = 0;   // the cost of six bits: no coded candidate takes fewer
  uint32_t lambda_me = 0;    // of vectors and references in the search of whole samples
  uint32_t lambda_pred = 0;  // of modes and motion in the costs of predictions
  // Costs below which a search of whole samples ends, and at or below which a prediction is searched no
  // further. Indexed by size: 16x16, 16x8 and 8x16, 8x8.
  uint32_t me_stop_cap[3] = {}, pred_stop_cost[3] = {};
  QuantParams quant4x4, quant8x8, quant_chroma[2];

  // --- the decision ---
  BestOf<LumaCandidate<Pixel>> luma;
  BestOf<ChromaCandidate<Pixel>> chroma;
  BestOf<InterCandidate> inter;
  uint32_t best_type = 0;  // MbFlag bits of the best candidate
  bool has_rivals = true;  // false: there is only one candidate, whose errors need not be measured
  uint32_t best_cost = 0, best_bits = 0, best_dist = 0;
  uint32_t best_pred_cost = 0;  // lowest cost of an inter prediction
  // With trial coding, these are the states of the entropy coder in front of the macroblock, behind the
  // candidate that is being tried, and behind the best one.
  std::optional<MbRateState> rate_start, rate_trial, rate_best;

  // --- motion search ---
  MotionWindow window;                   // whole-sample vectors that may be searched
  MotionWindow reach;                    // the same without the limit of the search range
  MotionWindow other_parity_window;      // in place of `window`, for references of the other parity
  NeighbourMotion beside[2][7];          // by list; see mv_prediction.cpp
  Motion derived;                        // of a skipped or direct macroblock
  MotionVector predictor[2][kMaxRefs];   // of the partition at hand, by list and reference
  SearchCandidates candidates[2][4];     // by list and reference, the last for all further references
  uint32_t min_neighbour_cost = 0;       // of the neighbours whose vectors are candidates
  PartRecords records_of_whole[2];       // by list
  Match whole[2];                        // of the macroblock as a whole, by list
  alignas(64) Pixel prediction[4][256];  // list 0, list 1, both, and the one that is coded
  alignas(64) Pixel unweighted[2][256];  // of the lists whose prediction is weighted
  HalfSampleArea<Pixel> area[3];         // of the whole macroblock by list, and of the partition at hand
  alignas(64) Pixel chroma_prediction[4][2][kCbToCr];  // by list or intra mode, and by component
};

// The index of a reference's weights: fields of an MBAFF picture share those of their frame.
template <class Pixel>
int weight_index(const SliceMbContext<Pixel>& mb, int ref) {
  return mb.mbaff && mb.field ? ref >> 1 : ref;
}

}  // namespace h264out

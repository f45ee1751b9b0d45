#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

#include "bitstream/slice_data.h"
#include "h264/mb_info.h"
#include "pixel/dct8x8.h"
#include "pixel/kernels.h"
#include "records/picture.h"
#include "residual/kernels.h"
#include "slice/slice_context.h"
#include "slice/slice_tools.h"

// The working state of one macroblock row. Everything that decides a macroblock is a function on this
// context; the files are named after the steps, and mode_decision.cpp shows their order.
namespace h264out {

// Larger than any cost, and small enough for sums of a few.
inline constexpr uint32_t kNoCost = 0xFFFFFFF;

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

// Motion of the four 8x8 quadrants, by list. Where a list is not used, its reference is -1 and its vector 0.
struct Motion {
  MotionVector mv[2][4];
  int8_t ref[2][4];

  void set_list(int list, int first_quadrant, int width8, int height8, MotionVector vector, int reference) {
    for (int y = 0; y < height8; ++y)
      for (int x = 0; x < width8; ++x) {
        mv[list][first_quadrant + x + 2 * y] = vector;
        ref[list][first_quadrant + x + 2 * y] = static_cast<int8_t>(reference);
      }
  }
  bool uniform() const {
    for (int l = 0; l < 2; ++l)
      for (int q = 1; q < 4; ++q)
        if (ref[l][q] != ref[l][0] || (ref[l][0] >= 0 && !(mv[l][q] == mv[l][0]))) return false;
    return true;
  }
};

struct InterCandidate {
  Motion motion;
  MotionVector predictor[2][4];
  PartShape shape;
};

template <class Pel>
struct LumaCandidate {
  BlkCodeJob<Pel> job;
  uint8_t intra_mode[16], intra_mode_pred[16];  // I_NxN, by block_index()
  uint8_t mode16x16;
};

template <class Pel>
struct ChromaCandidate {
  ChromaCodeJob<Pel> job;
  uint8_t intra_mode;
};

// What the settings allow for the macroblocks of a picture.
struct DecisionSwitches {
  bool fast_intra, fast_inter, fast_partitions, fast_references;
  bool trial_coding;  // exact rates
  bool hadamard, chroma_hadamard;
  int subpel;      // 0 whole, 1 half, 2 quarter samples
  int partitions;  // 0 none, 1 halves, 2 also quadrants
  bool intra16x16, intra8x8, intra4x4;
  bool transform8x8, transform4x4;  // of inter macroblocks
};

// Vectors allowed for a macroblock, in whole samples.
struct MotionWindow {
  int min_x, max_x, min_y, max_y;

  MotionVector clamped(int x, int y) const {
    return {static_cast<int16_t>(std::max(min_x, std::min(x, max_x))),
            static_cast<int16_t>(std::max(min_y, std::min(y, max_y)))};
  }
  bool holds(int x, int y, int margin) const {
    return x >= min_x + margin && x <= max_x - margin && y >= min_y + margin && y <= max_y - margin;
  }
};

// Neighbouring macroblocks, or pairs in MBAFF pictures: left, above, above right, above left.
enum { kMbA, kMbB, kMbC, kMbD };

// A neighbouring location: its macroblock and the 4x4 block inside it. Not available: address -1.
struct BlockLocation {
  int32_t address = -1;
  uint8_t x = 0, y = 0;
};

// What the search of the macroblock as a whole leaves for one of its parts: the reference that fits best.
struct PartRecord {
  int16_t ref;
  uint16_t sad;
};

// Whole-sample vectors to begin a search with.
struct SearchStart {
  MotionVector vector[8];
  int count = 0;
};

// A half-sample area and the whole-sample vector for which it was made; reference -1: none.
template <class Pel>
struct HalfSampleArea {
  MotionVector vector{};
  int ref = -1;
  alignas(64) Pel samples[(kAreaMaxHeight + kAreaExtraRows) * kAreaPitch];
};

template <class Pel>
struct SliceMbContext {
  // --- the picture ---
  const EncPicture* picture = nullptr;
  const CodingParams* params = nullptr;
  const SliceTools* tools = nullptr;
  const SliceInfo* slice = nullptr;
  int slice_index = 0;
  const PixelKernels<Pel>* pixel = nullptr;
  const ResidualKernels<Pel>* residual = nullptr;
  const Dct8x8Kernels<Pel>* dct = nullptr;
  MbRecords records;
  MbMotion* motion = nullptr;  // of the reconstructed picture
  SliceSyntax syntax;
  DecisionSwitches on;
  const BlockMetric<Pel>* metric = nullptr;  // of predictions: SATD or SAD
  bool is_p = false, is_b = false, is_reference = false, mbaff = false;
  int chroma_format = 1;  // chroma_format_idc
  int max_luma = 255, max_chroma = 255;
  uint32_t bit_cap = 0;  // a macroblock above it is coded again at a higher QP

  int lists() const { return is_b ? 2 : is_p ? 1 : 0; }
  int chroma_width() const { return chroma_format == 3 ? 16 : 8; }
  int chroma_height() const { return chroma_format == 1 ? 8 : 16; }

  // --- the macroblock ---
  int32_t address = 0;
  int x = 0, y = 0;    // first luma sample; y in rows of the field for a field macroblock
  bool field = false;  // a field picture, or a field pair
  bool bottom_field = false;
  bool force_intra = false;
  uint32_t flags = 0;         // MbFlags that don't depend on the decision
  int32_t neighbour[4] = {};  // by kMbA to kMbD; -1: not available
  const RefLists* refs = nullptr;
  ptrdiff_t step[2] = {};  // from row to row of luma and chroma planes
  Pel* recon[3] = {};      // first sample in the reconstructed planes
  alignas(64) Pel source[3][256];

  // --- its QP ---
  int qp = -1;
  int lambda_mode = 0;      // of squared errors, times 16
  uint32_t cost_floor = 0;  // of six bits: no coded candidate is cheaper
  int lambda_me = 0, lambda_pred = 0;
  uint32_t me_stop_cap[3] = {};  // by size: 16x16, halves, quadrants
  uint32_t pred_stop_cost[3] = {};
  QuantParams quant4x4, quant8x8, quant_chroma[2];

  // --- the decision ---
  BestOf<LumaCandidate<Pel>> luma;
  BestOf<ChromaCandidate<Pel>> chroma;
  BestOf<InterCandidate> inter;
  uint32_t best_type = 0;  // MbFlags of the best candidate
  uint32_t best_cost = 0, best_bits = 0, best_distortion = 0;
  uint32_t best_pred_cost = 0;  // lowest cost of an inter prediction
  // Trial coding: the state in front of the macroblock, behind the candidate at hand, and behind the best
  // one.
  std::optional<MbRateState> rate_start, rate_trial, rate_best;

  // --- motion search ---
  MotionWindow reach;                   // as far as the references have samples
  MotionWindow window;                  // of the search: no further than its range
  Motion derived;                       // of a skipped or direct macroblock
  Motion parts;                         // of the partitions decided so far
  MotionVector predictor[2][kMaxRefs];  // of the partition at hand, by list and reference
  SearchStart start[2][4];              // by list and reference, the last one for all further references
  uint32_t min_neighbour_cost = 0;
  PartRecord found[2][8];  // 8x8 quadrants in raster order, left and right half, upper and lower half
  alignas(64) Pel prediction[4][256];   // list 0, list 1, both, and the one that is coded
  const Pel* plain_prediction[2] = {};  // of the lists, without weights
  alignas(64) Pel unweighted[2][256];   // where they stand if there are weights
  HalfSampleArea<Pel> area[3];          // of the whole macroblock by list, and of the partition at hand
  alignas(64) Pel chroma_prediction[2][2][256];  // by list and component
};

// The index of a reference's weights: fields of an MBAFF picture share those of their frame.
template <class Pel>
int weight_index(const SliceMbContext<Pel>& mb, int ref) {
  return mb.mbaff && mb.field ? ref >> 1 : ref;
}

}  // namespace h264out

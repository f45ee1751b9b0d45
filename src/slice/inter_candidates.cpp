#include "slice/inter_candidates.h"

#include "slice/inter_coding.h"
#include "slice/inter_prediction.h"
#include "slice/motion_search.h"
#include "slice/mv_prediction.h"
#include "slice/part_search.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

void set_part(InterCandidate& inter, const Part& part, const PartChoice& choice) {
  for (int list = 0; list < 2; ++list) {
    inter.motion.set(list, part, choice.list[list].vector, choice.list[list].ref);
    inter.predictor[list][part.quadrant()] = choice.list[list].predictor;
  }
}

struct Searched {
  InterCandidate inter;
  uint32_t cost = kNoCost;
};

// Searches the partitions of a shape one after the other, unless their costs reach `limit`.
template <class Pel>
Searched search_shape(SliceMbContext<Pel>& mb, PartShape shape, uint32_t limit) {
  static constexpr uint8_t kTypeBits[2][4] = {{0, 2, 2, 3}, {0, 4, 4, 14}};  // more than for the whole
  Searched result{{.motion = {}, .predictor = {}, .shape = shape},
                  pred_cost_of(mb, kTypeBits[mb.is_b][shape])};
  for (const Part& part : parts_of(shape)) {
    const PartChoice choice = search_part(mb, result.inter.motion, part).cheapest();
    result.cost += choice.cost;
    if (result.cost >= limit) return {};
    set_part(result.inter, part, choice);
  }
  return result;
}

template <class Pel>
void take_derived(SliceMbContext<Pel>& mb) {
  InterCandidate& inter = mb.inter.trial();
  inter.motion = mb.derived;
  inter.derived = true;
  inter.shape = mb.derived.uniform() ? kPart16x16 : kPart8x8;
  predict_candidate_luma(mb);
}

template <class Pel>
void set_predictors(const SliceMbContext<Pel>& mb, InterCandidate& inter) {
  for (const Part& part : parts_of(inter.shape))
    for (int list = 0; list < mb.lists(); ++list)
      if (const int ref = inter.motion.ref[list][part.quadrant()]; ref >= 0)
        inter.predictor[list][part.quadrant()] = predictors_of(mb, inter.motion, part, list).of(ref);
}

template <class Pel>
uint32_t prediction_error(const SliceMbContext<Pel>& mb) {
  return mb.metric->packed[kWidth16](mb.source[0], mb.prediction[3]);
}

// The vector that predicts best is not always the one that codes best: its predictor and those around it get
// a trial, unless they predict clearly worse.
template <class Pel>
void polish(SliceMbContext<Pel>& mb) {
  mb.inter.trial() = mb.inter.best();
  predict_candidate_luma(mb);
  uint32_t error = prediction_error(mb);
  for (const Part& part : parts_of(mb.inter.best().shape))
    for (int list = 0; list < mb.lists(); ++list) {
      const InterCandidate centre = mb.inter.best();
      const int ref = centre.motion.ref[list][part.quadrant()];
      const MotionVector from = centre.motion.mv[list][part.quadrant()];
      const auto try_vector = [&](MotionVector v, uint32_t allowance) {
        if (ref < 0 || v == from || !is_allowed(mb, v, ref)) return;
        InterCandidate& trial = mb.inter.trial() = centre;
        trial.derived = false;
        trial.motion.set(list, part, v, ref);
        predict_candidate_luma(mb);
        const uint32_t own = prediction_error(mb), before = mb.best_cost;
        if (own > raised(error, part.quadrants()) + allowance) return;
        set_predictors(mb, trial);
        code_inter(mb);
        if (mb.best_cost < before) error = own;
      };
      try_vector(centre.predictor[list][part.quadrant()], pred_cost_of(mb, 6));
      for (int i = 0; i < 9; ++i)
        try_vector({static_cast<int16_t>(from.x + i % 3 - 1), static_cast<int16_t>(from.y + i / 3 - 1)}, 0);
    }
}

// Codes the skipped or direct macroblock, which is the candidate at hand.
template <class Pel>
void code_derived(SliceMbContext<Pel>& mb) {
  if (mb.is_p) set_predictors(mb, mb.inter.trial());  // with levels it is sent as any other
  code_inter(mb);
}

// Codes the candidates that predict nearly as well as the best one.
template <class Pel>
void code_promising(SliceMbContext<Pel>& mb, std::span<const Searched> candidates, bool derived_is_coded) {
  for (const Searched& candidate : candidates)
    mb.best_pred_cost = std::min(mb.best_pred_cost, candidate.cost);
  for (const Searched& candidate : candidates) {
    if (candidate.cost >= kNoCost || candidate.cost > raised(mb.best_pred_cost, mb.on.effort.coding_share))
      continue;
    if (derived_is_coded && candidate.inter.motion == mb.derived) continue;
    mb.inter.trial() = candidate.inter;
    predict_candidate_luma(mb);
    code_inter(mb);
  }
}

// Where its halves are predicted equally well, a macroblock seldom gains by them.
template <class Pel>
void try_partitions(SliceMbContext<Pel>& mb) {
  bool uneven[3] = {false, true, true};  // by shape
  if (mb.on.fast_partitions) {
    const uint32_t* const e = mb.best_errors;
    const auto differ = [&](uint32_t a, uint32_t b) {
      return pays(mb, 10 * kRateUnit, std::min(a, b), std::max(a, b));
    };
    uneven[kPart16x8] = differ(e[0] + e[1], e[2] + e[3]);
    uneven[kPart8x16] = differ(e[0] + e[2], e[1] + e[3]);
  }
  Searched found[3];
  uint32_t least = mb.best_pred_cost;
  for (const PartShape shape : {kPart16x8, kPart8x16, kPart8x8}) {
    // Where halves don't move by themselves, quadrants hardly do.
    const bool halves_gain = raised(least, mb.is_b ? 6 : 2) < mb.best_pred_cost;
    if (shape == kPart8x8 ? mb.on.partitions < 2 || (mb.on.fast_partitions && !halves_gain) : !uneven[shape])
      continue;
    found[shape - 1] = search_shape(mb, shape, raised(least, mb.on.effort.coding_share));
    least = std::min(least, found[shape - 1].cost);
  }
  code_promising(mb, found, false);
}

}  // namespace

template <class Pel>
void decide_inter(SliceMbContext<Pel>& mb, uint32_t hopeless) {
  const Effort& effort = mb.on.effort;
  begin_search(mb);
  read_neighbour_motion(mb);
  uint32_t derived = kNoCost;
  bool derived_is_coded = false;
  if (derive_skip_motion(mb)) {
    take_derived(mb);
    mb.best_pred_cost = derived = smooth_penalty(mb, prediction_error(mb));
    const bool close = derived < pred_cost_of(mb, effort.skip_bits);
    derived_is_coded = close || !mb.on.fast_inter;
    if (derived_is_coded) code_derived(mb);
    if (close && mb.best_type == kMbSkip) {
      mb.records.hints[static_cast<size_t>(mb.address)] = {{mb.derived.mv[0][0], mb.derived.mv[1][0]},
                                                           derived >> 2 * mb.on.hadamard};
      return;
    }
  }

  const PartChoices choices = search_part(mb, mb.derived, kWholeMb);
  mb.best_pred_cost = std::min(derived, choices.cheapest().cost);
  if (mb.best_pred_cost > hopeless && !derived_is_coded) return;
  if (!derived_is_coded && derived < kNoCost && derived <= raised(mb.best_pred_cost, effort.derived_share)) {
    code_derived(mb);
    derived_is_coded = true;
  }
  if (mb.on.hasty && derived_is_coded && derived == mb.best_pred_cost) return;
  Searched whole[3];
  for (int i = 0; i < 3; ++i) {
    whole[i].inter.shape = kPart16x16;
    whole[i].cost = choices.of[i].cost;
    set_part(whole[i].inter, kWholeMb, choices.of[i]);
  }
  code_promising(mb, whole, derived_is_coded);
  if (mb.best_type == 0) return;

  if (mb.on.partitions > 0 && mb.best_pred_cost > pred_cost_of(mb, effort.parting_bits)) try_partitions(mb);
  if (!mb.on.fast_inter && mb.on.subpel > 1 && (mb.best_type & (kMbInterLarge | kMbInter8x8)) != 0)
    polish(mb);
}

template <class Pel>
void take_still(SliceMbContext<Pel>& mb) {
  mb.derived = {};
  if (!mb.is_b) mb.derived.set(1, kWholeMb, {}, -1);
  take_derived(mb);
}

#define H264OUT_INSTANTIATE(Pel)                              \
  template void decide_inter(SliceMbContext<Pel>&, uint32_t); \
  template void take_still(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

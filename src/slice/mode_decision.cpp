#include "slice/mode_decision.h"

#include <optional>

#include "slice/inter_candidates.h"
#include "slice/inter_coding.h"
#include "slice/inter_prediction.h"
#include "slice/intra_candidates.h"
#include "slice/intra_edges.h"
#include "slice/mb_setup.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

template <class Pel>
bool has_levels(const SliceMbContext<Pel>& mb) {
  return mb.luma.best().job.cbp != 0 || (mb.chroma_format != 0 && mb.chroma.best().job.chroma_cbp != 0);
}

// A macroblock that takes less gains too little by sixteen modes.
constexpr uint32_t kBitsWorth4x4 = 80;

struct IntraKinds {
  bool whole, of8x8, of4x4;
};

template <class Pel>
bool intra_is_allowed(const SliceMbContext<Pel>& mb) {
  // Some decoders predict 4:2:2 chroma wrongly from half a column, whatever the mode.
  return mb.on.intra_by_choice &&
         !(mb.mbaff && mb.field && mb.chroma_format == 2 && intra_availability(mb).mixed_left);
}

// After inter prediction, intra candidates are tried only where it did badly. `detail` is what the luma
// differs from the means of its 4x4 blocks.
template <class Pel>
bool intra_is_worth_trying(const SliceMbContext<Pel>& mb, uint32_t detail) {
  if (!mb.on.fast_intra) return true;
  if (sizeof(Pel) == 2 && mb.picture->source->type_request == kRequestWeighted) return true;
  if (mb.best_bits > mb.bit_cap) return true;
  if (!has_levels(mb) && (mb.on.hasty || mb.best_distortion < 192)) return false;
  return (mb.best_pred_cost >> 2 * mb.on.hadamard) > detail * (mb.on.hasty ? 11 : 4) / 16;
}

template <class Pel>
bool neighbours_are_inter(const SliceMbContext<Pel>& mb) {
  for (const int32_t address : {mb.neighbour[0], mb.neighbour[1]})
    if (address < 0 || (mb.records.info[static_cast<size_t>(address)].flags & kMbIntra) != 0) return false;
  return true;
}

// Some decoders scale the DC levels of 8-bit I_16x16 macroblocks (8.5.10) by a factor of 15 bits, and drop
// the lowest bits of a larger one. Only scaling lists with a high first weight have bits there.
template <class Pel>
bool dc_scale_is_safe(const SliceMbContext<Pel>& mb) {
  const int32_t scale = mb.quant4x4.set[0].dequant_mul[0] << mb.quant4x4.qp_per;
  return mb.max_luma > 255 || scale < 8192 || scale % 32 == 0;
}

template <class Pel>
void decide_intra(SliceMbContext<Pel>& mb, IntraKinds kinds) {
  if (kinds.whole && !dc_scale_is_safe(mb)) kinds = {false, kinds.of8x8, kinds.of4x4 || !kinds.of8x8};
  // A decoder takes the intra lists for intra macroblocks, whatever the slice.
  const uint8_t chroma_set = mb.quant_chroma[0].chroma_set;
  if (mb.params->settings.UseScalingMatrix != 0)
    for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = 0;

  // All luma candidates share one prediction of chroma, which waits until there is one.
  std::optional<PartCost> chroma;
  const auto compare = [&](uint32_t type) {
    if (!chroma) {
      choose_intra_chroma(mb);
      chroma = chroma_cost(mb);
    }
    return evaluate(mb, type, intra_luma_cost(mb, type), *chroma);
  };
  // Smaller blocks are tried as long as there are levels to save, and the larger ones came near the best.
  const auto worth_parting = [&] {
    return !mb.on.fast_intra || mb.best_bits == kNoCost || mb.luma.best().job.cbp != 0;
  };
  bool promising = true;
  if (kinds.whole && choose_intra_16x16(mb, kinds.of8x8 || kinds.of4x4)) {
    const uint32_t cost = compare(kMbI16x16);
    promising = !mb.on.fast_intra || cost <= raised(mb.best_cost, 21) || !neighbours_are_inter(mb);
  }
  if (promising && kinds.of8x8 && worth_parting()) {
    const uint32_t cost = choose_intra_nxn<Pel, 8>(mb) ? compare(kMbINxN | kMbTransform8x8) : 0;
    promising = !mb.on.fast_intra || (cost <= raised(mb.best_cost, 8) && mb.best_bits > kBitsWorth4x4);
  }
  if (promising && kinds.of4x4 && worth_parting() && choose_intra_nxn<Pel, 4>(mb)) compare(kMbINxN);
  for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = chroma_set;
  if ((mb.best_type & kMbIntra) != 0) mb.chroma.keep();
}

// Returns whether intra candidates should follow.
template <class Pel>
bool decide_inter_first(SliceMbContext<Pel>& mb) {
  const bool allowed = intra_is_allowed(mb);
  const uint32_t detail = allowed && mb.on.fast_intra ? mb.pixel->deviation4x4(mb.source[0]) : 0;
  // In haste, motion that predicts much worse than the means of the blocks is not even coded.
  const bool may_give_up = allowed && mb.on.hasty && !mb.on.hadamard;
  decide_inter(mb, may_give_up ? detail * 3 / 2 + pred_cost_of(mb, 40) : kNoCost);
  if (mb.best_type != 0) return allowed && intra_is_worth_trying(mb, detail);
  mb.best_pred_cost = kNoCost;
  return true;
}

// How much care goes into the levels and the intra modes of the candidates that follow.
template <class Pel>
void set_care(SliceMbContext<Pel>& mb, bool careful) {
  mb.intra_trials = careful ? mb.on.effort.intra_trials : 1;
  for (QuantParams* quant : {&mb.quant4x4, &mb.quant8x8, &mb.quant_chroma[0], &mb.quant_chroma[1]})
    quant->rates = careful && mb.on.levels_by_rate ? &mb.level_rates : nullptr;
}

// Fast decisions take care of their winner alone.
template <class Pel>
void code_best_with_care(SliceMbContext<Pel>& mb) {
  if (!has_levels(mb)) return;
  const uint32_t type = mb.best_type;
  set_care(mb, true);
  mb.best_cost = kNoCandidate;
  if ((type & kMbIntra) == 0) return code_inter_again(mb);
  mb.best_pred_cost = mb.best_bits = kNoCost;
  const bool large = (type & kMbTransform8x8) != 0;
  decide_intra(mb, {(type & kMbI16x16) != 0, large, (type & kMbINxN) != 0 && !large});
}

// Pictures that rate control has given up: nothing is sent but that they are skipped.
template <class Pel>
void skip(SliceMbContext<Pel>& mb) {
  take_still(mb);
  take_prediction(mb);
  if (mb.chroma_format != 0) {
    predict_candidate_chroma(mb);
    ChromaCodeJob<Pel>& chroma = mb.chroma.trial().job;
    chroma.chroma_cbp = 0;
    for (auto& plane : chroma.plane)
      std::copy_n(plane.pred, mb.chroma_width() * mb.chroma_height(), plane.recon);
  }
  mb.rate_trial = mb.rate_start;
  keep(mb, kMbSkip, 0, 0, 0);
  mb.chroma.keep();
  mb.inter.keep();
}

}  // namespace

template <class Pel>
void decide(SliceMbContext<Pel>& mb) {
  mb.best_type = 0;
  mb.best_cost = kNoCandidate;
  mb.best_bits = mb.best_distortion = mb.best_pred_cost = kNoCost;
  for (LumaCandidate<Pel>* luma : {&mb.luma.trial(), &mb.luma.best()}) luma->job.src = mb.source[0];
  for (ChromaCandidate<Pel>* chroma : {&mb.chroma.trial(), &mb.chroma.best()})
    for (int c = 0; c < 2; ++c) chroma->job.plane[c].src = mb.source[c + 1];
  MbSearchHint& hint = mb.records.hints[static_cast<size_t>(mb.address)];
  hint = {{}, kNoCost};

  if (mb.picture->skip_picture && mb.lists() > 0) return skip(mb);
  set_care(mb, mb.on.trial_coding);
  const bool intra_only = mb.lists() == 0 || mb.force_intra;
  if (intra_only || decide_inter_first(mb))
    decide_intra(mb, {mb.on.intra16x16, mb.on.intra8x8, mb.on.intra4x4});
  // None of the kinds that are allowed was possible here.
  if (mb.best_type == 0) decide_intra(mb, {.whole = true, .of8x8 = false, .of4x4 = false});
  if (mb.on.levels_by_rate && !mb.on.trial_coding) code_best_with_care(mb);
}

template void decide(SliceMbContext<uint8_t>&);
template void decide(SliceMbContext<uint16_t>&);

}  // namespace h264out

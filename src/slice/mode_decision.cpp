#include "slice/mode_decision.h"

#include <optional>

#include "slice/inter_candidates.h"
#include "slice/inter_coding.h"
#include "slice/inter_prediction.h"
#include "slice/intra_candidates.h"
#include "slice/mb_setup.h"
#include "slice/motion_search.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

template <class Pel>
bool has_levels(const LumaCandidate<Pel>& luma) {
  return luma.job.cbp != 0;
}

// Whether it is worth it to search the parts of the macroblock by themselves.
template <class Pel>
bool is_worth_parting(const SliceMbContext<Pel>& mb) {
  return !mb.on.fast_partitions || mb.best_cost >= (16 * mb.cost_floor) << mb.is_b;
}

template <class Pel>
void decide_inter_fast(SliceMbContext<Pel>& mb) {
  const WholeChoice choice = choose_inter_16x16(mb);
  code_inter(mb, choice == WholeChoice::kDerived);
  if (choice == WholeChoice::kEither) {
    take_derived(mb);
    code_inter(mb, true);
  }
  if (mb.on.partitions > 0 && has_levels(mb.luma.best()) && is_worth_parting(mb) && choose_partitions(mb))
    code_inter(mb, false);
}

template <class Pel>
void decide_inter(SliceMbContext<Pel>& mb) {
  if (try_derived(mb)) code_inter(mb, true);
  WholeSearch search;
  if (4 * mb.cost_floor <= mb.best_cost && search_whole(mb, search)) {
    for (int list = 0; list < mb.lists(); ++list)
      if (try_list(mb, search, list)) code_inter(mb, false);
    if (mb.is_b && try_both_lists(mb, search)) code_inter(mb, false);
  }
  if (mb.on.partitions == 0 || mb.cost_floor > mb.best_cost || !is_worth_parting(mb)) return;
  for (int shape = mb.on.partitions == 1 ? kPart8x16 : kPart8x8; shape >= kPart16x8; --shape)
    if (try_partitions(mb, static_cast<PartShape>(shape))) code_inter(mb, false);
}

// After inter prediction, intra candidates are tried only where it did badly.
template <class Pel>
bool intra_is_worth_trying(const SliceMbContext<Pel>& mb) {
  if (!mb.on.intra16x16 && !mb.on.intra8x8 && !mb.on.intra4x4) return false;
  if (!mb.on.fast_intra || (!mb.is_p && !mb.is_b)) return true;
  if (sizeof(Pel) == 2 && mb.picture->source->type_request == kRequestWeighted) return true;
  static constexpr uint32_t kChromaSamples[4] = {0, 64, 128, 256};
  const InternalSettings& settings = mb.params->settings;
  const uint32_t chroma = kChromaSamples[mb.chroma_format];
  if (2 * (chroma * static_cast<uint32_t>(settings.BitDepthChroma) +
           128u * static_cast<uint32_t>(settings.BitDepthLuma)) <
      mb.best_bits)
    return true;
  const bool residual =
      mb.luma.best().job.cbp != 0 || (mb.chroma_format != 0 && mb.chroma.best().job.chroma_cbp != 0);
  if (!residual && mb.best_distortion < 128 + chroma) return false;
  const auto detail = static_cast<int64_t>(mb.pixel->deviation4x4(mb.source[0]));
  return (detail - 2048) * 32 < static_cast<int64_t>(mb.best_cost);
}

template <class Pel>
bool neighbours_are_inter(const SliceMbContext<Pel>& mb) {
  for (const int32_t address : {mb.neighbour[0], mb.neighbour[1]})
    if (address < 0 || (mb.records.info[static_cast<size_t>(address)].flags & kMbIntra) != 0) return false;
  return true;
}

template <class Pel>
void decide_intra(SliceMbContext<Pel>& mb) {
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
  const auto hopeless = [&] {
    return mb.on.fast_intra && mb.best_bits < kNoCost && !has_levels(mb.luma.best());
  };
  const bool far = mb.on.intra16x16 && choose_intra_16x16(mb) && !compare(kMbI16x16);
  if (!(mb.on.fast_intra && far && neighbours_are_inter(mb))) {
    if (mb.on.intra8x8 && !hopeless() && choose_intra_nxn<Pel, 8>(mb)) compare(kMbINxN | kMbTransform8x8);
    if (mb.on.intra4x4 && !hopeless() && choose_intra_nxn<Pel, 4>(mb)) compare(kMbINxN);
  }
  for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = chroma_set;
  if ((mb.best_type & kMbIntra) != 0) mb.chroma.keep();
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
  mb.best_cost = 0x3FFFFFFF;
  mb.best_bits = mb.best_distortion = mb.best_pred_cost = kNoCost;
  for (LumaCandidate<Pel>* luma : {&mb.luma.trial(), &mb.luma.best()}) luma->job.src = mb.source[0];
  for (ChromaCandidate<Pel>* chroma : {&mb.chroma.trial(), &mb.chroma.best()})
    for (int c = 0; c < 2; ++c) chroma->job.plane[c].src = mb.source[c + 1];
  MbSearchHint& hint = mb.records.hints[static_cast<size_t>(mb.address)];
  hint = {{}, kNoCost};

  if (mb.is_p || mb.is_b) begin_search(mb);
  if (mb.picture->skip_picture) return skip(mb);
  if ((mb.is_p || mb.is_b) && !mb.force_intra) {
    if (mb.on.fast_inter)
      decide_inter_fast(mb);
    else
      decide_inter(mb);
    hint.best_cost = mb.best_pred_cost >> (2 * mb.on.hadamard);
    if (!intra_is_worth_trying(mb)) return;
  }
  decide_intra(mb);
}

template void decide(SliceMbContext<uint8_t>&);
template void decide(SliceMbContext<uint16_t>&);

}  // namespace h264out

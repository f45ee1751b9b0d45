#include "slice/mode_decision.h"

#include "slice/inter_candidates.h"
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

// A skipped bottom macroblock of an MBAFF pair whose top one is skipped too leaves the pair's kind to be
// inferred.
template <class Pel>
bool kind_would_be_lost(const SliceMbContext<Pel>& mb) {
  if (!mb.mbaff || (mb.address & 1) == 0 ||
      (mb.records.info[static_cast<size_t>(mb.address) - 1].flags & kMbSkip) == 0)
    return false;
  const int32_t pair = mb.neighbour[0] >= 0 ? mb.neighbour[0] : mb.neighbour[1];
  const bool inferred = pair >= 0 && (mb.records.info[static_cast<size_t>(pair)].flags & kMbField) != 0;
  return inferred != mb.field;
}

// `derived`: the candidate has the motion of a skipped or direct macroblock.
template <class Pel>
uint32_t inter_type(const SliceMbContext<Pel>& mb, BestOf<LumaCandidate<Pel>>& luma,
                    BestOf<ChromaCandidate<Pel>>& chroma, BestOf<InterCandidate>& inter, bool derived) {
  if (!derived) return inter.trial().shape == kPart8x8 ? kMbInter8x8 : kMbInterLarge;
  const bool residual =
      luma.trial().job.cbp != 0 || (mb.chroma_format != 0 && chroma.trial().job.chroma_cbp != 0);
  if (!residual && !kind_would_be_lost(mb)) return kMbSkip;
  return mb.is_b ? kMbDirect : kMbInterLarge;
}

// Codes the residual of the inter candidate at hand in every way that is allowed, and keeps the best.
template <class Pel>
void code_inter(SliceMbContext<Pel>& mb, bool derived) {
  const uint32_t cost_before = mb.best_cost;
  ChromaCost chroma;
  if (mb.chroma_format != 0) {
    predict_candidate_chroma(mb);
    mb.residual->code_chroma[mb.chroma_format - 1](mb.chroma.trial().job, mb.quant_chroma);
    chroma = chroma_cost(mb, false);
  }
  const auto type = [&] { return inter_type(mb, mb.luma, mb.chroma, mb.inter, derived); };
  const Pel* const prediction = mb.luma.trial().job.pred;
  const int32_t transforms = mb.params->settings.TransformType;
  if (transforms >= 1 && mb.cost_floor < mb.best_cost) {
    mb.residual->code_inter_t8(mb.luma.trial().job, mb.quant8x8);
    evaluate(mb, type() | (has_levels(mb.luma.trial()) ? kMbTransform8x8 : 0u), chroma, 16);
  }
  if (transforms < 2 && mb.cost_floor < mb.best_cost) {
    mb.luma.trial().job.pred = prediction;
    mb.residual->code_inter_t4(mb.luma.trial().job, mb.quant4x4);
    evaluate(mb, type(), chroma, 16);
  }
  if (mb.best_cost < cost_before && has_levels(mb.luma.best())) {
    BlkCodeJob<Pel>& job = mb.luma.trial().job;
    job.cbp = 0;
    job.dc_nonzero = false;
    mb.pixel->copy.packed[kWidth16](job.recon, prediction);
    evaluate(mb, type(), chroma);
  }
  if (mb.best_cost < cost_before) {
    mb.chroma.keep();
    mb.inter.keep();
  }
}

// Whether parts of the macroblock move so differently that a search for them is worth it.
template <class Pel>
bool parts_differ(const SliceMbContext<Pel>& mb) {
  const PlaneGeometry& luma = mb.params->luma;
  const int height = luma.aligned_height >> mb.field;
  if (!mb.on.fast_partitions || mb.x < 1 || mb.x > luma.aligned_width - 17 || mb.y < 2 || mb.y > height - 17)
    return true;
  if (mb.best_cost < (16 * mb.cost_floor) << mb.is_b) return false;
  if (std::min(mb.found[0].whole.sad, mb.found[1].whole.sad) < mb.me_stop_cap[0] << mb.is_b) return false;
  uint32_t least = UINT32_MAX, most = 0;
  for (int q = 0; q < 4; ++q) {
    const uint32_t sad = std::min(mb.found[0].part[q].sad, mb.found[1].part[q].sad);
    least = std::min(least, sad);
    most = std::max(most, sad);
  }
  return 28 * most >= 32 * least;
}

template <class Pel>
void decide_inter_fast(SliceMbContext<Pel>& mb) {
  bool derived;
  choose_inter_16x16(mb, derived);
  code_inter(mb, derived);
  if (mb.on.partitions > 0 && has_levels(mb.luma.best()) && parts_differ(mb) && choose_partitions(mb))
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
  if (mb.on.partitions == 0 || mb.cost_floor > mb.best_cost || !parts_differ(mb)) return;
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
void decide_intra_luma(SliceMbContext<Pel>& mb, const ChromaCost& chroma) {
  const auto hopeless = [&] {
    return mb.on.fast_intra && mb.best_bits < kNoCost && !has_levels(mb.luma.best());
  };
  if (mb.on.fast_intra && mb.best_bits < std::max(2 * chroma.bits, 6u)) return;
  if (mb.on.intra16x16) {
    const bool close = !choose_intra_16x16(mb) || evaluate(mb, kMbI16x16, chroma, 24);
    if (mb.on.fast_intra && !close && neighbours_are_inter(mb)) return;
  }
  if (mb.on.intra8x8 && !hopeless() && choose_intra_nxn<Pel, 8>(mb))
    evaluate(mb, kMbINxN | kMbTransform8x8, chroma);
  if (mb.on.intra4x4 && !hopeless() && choose_intra_nxn<Pel, 4>(mb)) evaluate(mb, kMbINxN, chroma);
}

template <class Pel>
void decide_intra(SliceMbContext<Pel>& mb) {
  // A decoder takes the intra lists for intra macroblocks, whatever the slice.
  const uint8_t chroma_set = mb.quant_chroma[0].chroma_set;
  const bool own_lists = mb.params->settings.UseScalingMatrix != 0;
  for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = own_lists ? 0 : chroma_set;
  choose_intra_chroma(mb);
  decide_intra_luma(mb, chroma_cost(mb, true));
  for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = chroma_set;
  if ((mb.best_type & kMbIntra) != 0) mb.chroma.keep();
}

// Pictures that rate control has given up: nothing is sent but that they are skipped.
template <class Pel>
void skip(SliceMbContext<Pel>& mb) {
  take_still(mb);
  BlkCodeJob<Pel>& luma = mb.luma.trial().job;
  luma.cbp = 0;
  luma.dc_nonzero = false;
  mb.pixel->copy.packed[kWidth16](luma.recon, luma.pred);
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

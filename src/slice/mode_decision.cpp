/*
 * Decides how a macroblock is coded by trying candidates in turn and keeping the cheapest. Each
 * candidate is built in the trial slot of a BestOf, and the cost, bits and type of the best one so
 * far decide whether further trials are worth their time. Inter candidates come before intra ones,
 * because the intra tests judge what inter prediction has achieved. Pictures marked as
 * skip_picture bypass this competition and take a single kind. Whatever the path, a macroblock
 * that is still without a type at the end gets an intra candidate.
 */
#include "slice/mode_decision.h"

#include "slice/inter_candidates.h"
#include "slice/inter_coding.h"
#include "slice/inter_prediction.h"
#include "slice/intra_candidates.h"
#include "slice/intra_neighbours.h"
#include "slice/mb_setup.h"
#include "slice/motion_search.h"
#include "slice/mv_prediction.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

// Whether parts of the macroblock move so differently that a search for them is worth it.
template <class Pixel>
bool partitions_are_worth_trying(const SliceMbContext<Pixel>& mb) {
  const PlaneGeometry& luma = mb.params->luma;
  const int frame_row = mb.y << mb.field;
  // Without fast sub-blocks, or at the border of the picture, no estimate is made and the parts
  // are always tried. The row is compared in frame rows, so that of a field macroblock is doubled
  // first.
  if (!mb.on.fast_sub_blocks || mb.x < 1 || mb.x > luma.aligned_width - 17 || frame_row < 2 ||
      frame_row > luma.aligned_height - 17)
    return true;
  constexpr uint32_t kCheap = 16;  // times cost_floor
  // That is the cost of 96 bits, or 192 in B slices. decide_inter_full() skips search_16x16()
  // below 4 times cost_floor, and this return then comes before the records of the search are
  // read.
  if (mb.best_cost < (kCheap * mb.cost_floor) << mb.is_b) return false;
  const PartRecords* const found = mb.records_of_whole;
  // Both lists are read in P slices as well, so the records of the unused list must not hold a
  // lower SAD.
  if (std::min(found[0].whole_sad, found[1].whole_sad) < mb.me_stop_cap[0] << mb.is_b) return false;
  uint32_t least = UINT32_MAX, most = 0;
  for (int q = 0; q < 4; ++q) {
    const uint32_t sad = std::min(found[0].part[q].sad, found[1].part[q].sad);
    least = std::min(least, sad);
    most = std::max(most, sad);
  }
  // With 700 for the best quadrant, the worst one needs at least 800: 28 * 800 = 32 * 700 = 22400.
  return 28 * most >= 32 * least;  // the worst quadrant has at least a seventh more than the best one
}

template <class Pixel>
void decide_inter_fast(SliceMbContext<Pixel>& mb) {
  if (!try_16x16_fast(mb)) return;
  code_inter_candidate(mb);
  // Without luma levels in the best candidate, smaller parts have little to save. The tests run
  // from left to right, so the costly search comes last.
  if (mb.on.sub_blocks != kNoPartitions && mb.luma.best().job.cbp != 0 && partitions_are_worth_trying(mb) &&
      try_partitions_fast(mb))
    code_inter_candidate(mb);
}

template <class Pixel>
void decide_inter_full(SliceMbContext<Pixel>& mb) {
  if (try_skip(mb)) code_inter_candidate(mb);
  // Below the cost of 24 bits the result of try_skip() is good enough. If nothing has been kept
  // yet, best_cost is kNoCandidate and the search goes ahead.
  if (4 * mb.cost_floor <= mb.best_cost && search_16x16(mb)) {
    for (int list = 0; list < mb.lists(); ++list)
      if (try_unipred_16x16(mb, list)) code_inter_candidate(mb);
    if (mb.is_b && try_bipred_16x16(mb)) code_inter_candidate(mb);
  }
  // A coded candidate takes at least six bits, so none can beat a cost below cost_floor.
  if (mb.on.sub_blocks == kNoPartitions || mb.cost_floor > mb.best_cost || !partitions_are_worth_trying(mb))
    return;
  // Counts down from 8x8 to 8x16 and 16x8, which relies on the order of PartShape. With
  // kPartitions8x16 the 8x8 shape is left out.
  for (int shape = mb.on.sub_blocks == kPartitions8x16 ? kPart8x16 : kPart8x8; shape >= kPart16x8; --shape)
    if (try_partition(mb, static_cast<PartShape>(shape))) code_inter_candidate(mb);
}

template <class Pixel>
void decide_inter(SliceMbContext<Pixel>& mb) {
  read_neighbour_motion(mb);
  if (mb.on.fast_inter)
    decide_inter_fast(mb);
  else
    decide_inter_full(mb);
  // SATD costs are stored divided by 4, so 400 becomes 100; SAD costs are stored as they are.
  mb.records.hints[static_cast<size_t>(mb.address)].best_pred_cost = mb.best_pred_cost >> 2 * mb.on.hadamard;
}

struct IntraKinds {
  bool whole, of8x8, of4x4;
};

// Asked only after inter prediction. Macroblocks without a free choice go to decide_intra()
// regardless.
template <class Pixel>
bool intra_is_allowed(const SliceMbContext<Pixel>& mb) {
  // FFmpeg's H.264 decoder (seen in 5.1) predicts 4:2:2 chroma wrongly from half a column, whatever the mode.
  return mb.on.intra_by_choice &&
         !(mb.mbaff && mb.field && mb.chroma_format == kChroma422 && intra_availability(mb).mixed_left);
}

// After inter prediction, intra candidates are tried only where it did badly.
template <class Pixel>
bool intra_is_worth_trying(const SliceMbContext<Pixel>& mb) {
  if (!intra_is_allowed(mb)) return false;
  if (!mb.on.fast_intra) return true;
  constexpr uint32_t kFewestIntraBits = 6;  // that an intra macroblock takes
  if (mb.best_bits < kFewestIntraBits) return false;
  if (sizeof(Pixel) == 2 && mb.picture->source->type_request == kRequestWeighted) return true;
  static constexpr uint32_t kChromaSamples[4] = {0, 64, 128, 256};
  const InternalSettings& settings = mb.params->settings;
  const uint32_t chroma = kChromaSamples[mb.chroma_format];
  // For 8-bit 4:2:0 this is 2 * (64 * 8 + 128 * 8) = 3072, the size of the raw samples. A best
  // candidate above it is bad enough to try intra without further tests.
  const uint32_t raw_bits = 2 * (chroma * static_cast<uint32_t>(settings.BitDepthChroma) +
                                 128 * static_cast<uint32_t>(settings.BitDepthLuma));
  if (raw_bits < mb.best_bits) return true;
  const bool has_levels =
      mb.luma.best().job.cbp != 0 || (mb.chroma_format != kChroma400 && mb.chroma.best().job.chroma_cbp != 0);
  // In 4:2:0 the limit is 192, or half a unit for each of the 384 samples.
  if (!has_levels && mb.best_dist < 128 + chroma) return false;
  // An estimate of what intra prediction costs: nothing where samples lie, on average, within 8 of the mean
  // of their 4x4 block.
  constexpr int kSmooth = 8 * 256, kCostOfDeviation = 32;
  const auto deviation = static_cast<int64_t>(mb.pixel->deviation4x4(mb.source[0]));
  // The difference is signed: a smooth source makes it negative, so intra is tried. A deviation of
  // 3048 gives 1000 * 32 = 32000, and intra is tried only if the best cost is higher.
  return (deviation - kSmooth) * kCostOfDeviation < static_cast<int64_t>(mb.best_cost);
}

// A left or upper neighbour that is not available counts as not inter.
template <class Pixel>
bool neighbours_are_inter(const SliceMbContext<Pixel>& mb) {
  for (const int32_t address : {locate(mb, -1, 0).address, locate(mb, 0, -1).address})
    if (address < 0 || (mb.records.info[static_cast<size_t>(address)].flags & kMbIntra) != 0) return false;
  return true;
}

template <class Pixel>
bool dc_scale_is_safe(const SliceMbContext<Pixel>& mb) {
  const int32_t scale = mb.quant4x4.set[0].dequant_mul[0] << mb.quant4x4.qp_per;
  // The qualified name is needed, because the template here would hide the function with two
  // arguments.
  return h264out::dc_scale_is_safe(scale, mb.max_luma);
}

template <class Pixel>
IntraKinds usable(const SliceMbContext<Pixel>& mb, IntraKinds kinds) {
  if (!kinds.whole || dc_scale_is_safe(mb)) return kinds;
  // Takes 4x4 in place of 16x16 if 8x8 is not allowed, so that at least one kind remains. The last
  // resort of decide_macroblock(), which asks for 16x16 alone, depends on this.
  return {false, kinds.of8x8, kinds.of4x4 || !kinds.of8x8};
}

// All luma candidates share one prediction of chroma.
template <class Pixel>
ChromaCost decide_intra_chroma(SliceMbContext<Pixel>& mb) {
  // A decoder takes the intra lists for intra macroblocks, whatever the slice.
  const uint8_t chroma_set = mb.quant_chroma[0].chroma_set;
  if (mb.params->settings.UseScalingMatrix != 0)
    for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = 0;
  choose_chroma_mode(mb);
  const ChromaCost cost = measure_chroma(mb, true);
  // Has to be undone here: set_macroblock_qp() returns early for an unchanged QP, so the next
  // macroblock would otherwise keep the intra set.
  for (QuantParams& quant : mb.quant_chroma) quant.chroma_set = chroma_set;
  return cost;
}

template <class Pixel>
void decide_intra_luma(SliceMbContext<Pixel>& mb, const IntraKinds& kinds, const ChromaCost& chroma) {
  if (mb.on.fast_intra && mb.best_bits < 2 * chroma.bits) return;
  if (kinds.whole) {
    constexpr int kRatio = 24;
    // If no 16x16 mode can be chosen, this counts as close, so that the smaller blocks are still
    // tried.
    const bool close = !choose_intra_16x16(mb) || evaluate_candidate(mb, kMbI16x16, chroma, kRatio);
    if (mb.on.fast_intra && !close && neighbours_are_inter(mb)) return;
  }
  // Smaller blocks are tried as long as there are levels to save.
  const auto hopeless = [&] {
    // Evaluated anew before each block size, as the best candidate may have changed. Until one has
    // been kept, best() can still hold the job of an earlier macroblock, which the test of
    // best_bits rules out.
    return mb.on.fast_intra && mb.best_bits < kNoCost && mb.luma.best().job.cbp == 0;
  };
  if (kinds.of8x8 && !hopeless() && choose_intra_nxn<Pixel, 8>(mb))
    evaluate_candidate(mb, kMbINxN | kMbTransform8x8, chroma);
  if (kinds.of4x4 && !hopeless() && choose_intra_nxn<Pixel, 4>(mb)) evaluate_candidate(mb, kMbINxN, chroma);
}

template <class Pixel>
void decide_intra(SliceMbContext<Pixel>& mb, IntraKinds kinds) {
  kinds = usable(mb, kinds);
  // Counted after usable() has settled the kinds. A single kind with nothing before it has no
  // rival.
  mb.has_rivals = mb.best_type != 0 || kinds.whole + kinds.of8x8 + kinds.of4x4 > 1;
  const ChromaCost chroma = decide_intra_chroma(mb);
  decide_intra_luma(mb, kinds, chroma);
  // Swapped only now, since all luma candidates share the chroma in the trial slot. If inter stays
  // the best, its chroma remains in place.
  if ((mb.best_type & kMbIntra) != 0) mb.chroma.keep();
}

// For pictures that are too large at any QP: every macroblock is skipped.
template <class Pixel>
void code_skip_only(SliceMbContext<Pixel>& mb) {
  predict_skip_direct(mb);
  take_prediction(mb);
  if (mb.chroma_format != kChroma400) {
    predict_candidate_chroma(mb);
    ChromaCodeJob<Pixel>& chroma = mb.chroma.trial().job;
    // No levels are coded, so the prediction itself becomes the reconstruction.
    chroma.chroma_cbp = 0;
    for (auto& plane : chroma.plane)
      std::copy_n(plane.pred, mb.chroma_width() * mb.chroma_height(), plane.recon);
  }
  // The candidate is not run through the entropy coder, so the state behind it is set to the one
  // in front of the macroblock.
  mb.rate_trial = mb.rate_start;
  keep_if_better(mb, kMbSkip, 0, 0);
  mb.chroma.keep();
  mb.inter.keep();
}

// For such pictures in I slices, where nothing can be skipped: the first allowed kind is taken without trial.
template <class Pixel>
void code_intra_only(SliceMbContext<Pixel>& mb) {
  decide_intra_chroma(mb);
  const IntraKinds kinds = usable(mb, {mb.on.intra16x16, mb.on.intra8x8, mb.on.intra4x4});
  // A kind is tried only if it is allowed and those before it failed. Type 0 leaves best_type
  // unset, and decide_macroblock() then falls back to decide_intra().
  const uint32_t type = kinds.whole && choose_intra_16x16(mb)           ? uint32_t{kMbI16x16}
                        : kinds.of8x8 && choose_intra_nxn<Pixel, 8>(mb) ? kMbINxN | kMbTransform8x8
                        : kinds.of4x4 && choose_intra_nxn<Pixel, 4>(mb) ? uint32_t{kMbINxN}
                                                                        : 0;
  mb.rate_trial = mb.rate_start;
  if (type != 0 && keep_if_better(mb, type, 0, 0)) mb.chroma.keep();
}

}  // namespace

template <class Pixel>
void decide_macroblock(SliceMbContext<Pixel>& mb) {
  mb.best_type = 0;
  mb.has_rivals = true;
  mb.best_cost = kNoCandidate;
  mb.best_bits = mb.best_dist = mb.best_pred_cost = kNoCost;
  // keep() swaps the two slots, so both need the source pointers.
  for (LumaCandidate<Pixel>* luma : {&mb.luma.trial(), &mb.luma.best()}) luma->job.src = mb.source[0];
  for (ChromaCandidate<Pixel>* chroma : {&mb.chroma.trial(), &mb.chroma.best()})
    for (int c = 0; c < 2; ++c) chroma->job.plane[c].src = mb.source[c + 1];
  // Clears the old hint, so that a macroblock without an inter decision leaves kNoCost behind.
  mb.records.hints[static_cast<size_t>(mb.address)] = {{}, kNoCost};

  const bool inter = mb.lists() > 0;
  if (inter) begin_search(mb);
  if (mb.picture->skip_picture && inter) return code_skip_only(mb);
  if (mb.picture->skip_picture) {
    code_intra_only(mb);
  } else {
    // A forced intra macroblock skips the inter decision and also the question whether intra is
    // worth trying.
    const bool free_choice = inter && !mb.force_intra;
    if (free_choice) decide_inter(mb);
    if (!free_choice || intra_is_worth_trying(mb))
      decide_intra(mb, {mb.on.intra16x16, mb.on.intra8x8, mb.on.intra4x4});
  }
  // If none of the allowed kinds was possible here, one that always is possible is taken.
  if (mb.best_type == 0) decide_intra(mb, {.whole = true, .of8x8 = false, .of4x4 = false});
}

template void decide_macroblock(SliceMbContext<uint8_t>&);
template void decide_macroblock(SliceMbContext<uint16_t>&);

}  // namespace h264out

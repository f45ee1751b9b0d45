#include "slice/inter_coding.h"

#include "slice/inter_prediction.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

// mb_field_decoding_flag as a decoder infers it for a skipped pair: that of the pair to the left, else of the
// one above (7.4.4).
template <class Pixel>
bool neighbour_field_flag(const SliceMbContext<Pixel>& mb) {
  const int32_t pair = mb.neighbour[kMbA] >= 0 ? mb.neighbour[kMbA] : mb.neighbour[kMbB];
  return pair >= 0 && (mb.records.info[static_cast<size_t>(pair)].flags & kMbField) != 0;
}

// Whether skipping this macroblock would change its pair from fields to frames, or back: if both macroblocks
// of a pair are skipped, the decoder infers how it is coded.
template <class Pixel>
bool field_flag_would_be_lost(const SliceMbContext<Pixel>& mb) {
  return mb.mbaff && (mb.address & 1) != 0 &&
         (mb.records.info[static_cast<size_t>(mb.address) - 1].flags & kMbSkip) != 0 &&
         neighbour_field_flag(mb) != mb.field;
}

template <class Pixel>
uint32_t inter_type_flags(const SliceMbContext<Pixel>& mb, bool luma_levels) {
  if (!mb.inter.trial().derived) return mb.inter.trial().shape == kPart8x8 ? kMbInter8x8 : kMbInterLarge;
  const bool residual =
      luma_levels || (mb.chroma_format != kChroma400 && mb.chroma.trial().job.chroma_cbp != 0);
  if (!residual && !field_flag_would_be_lost(mb)) return kMbSkip;
  return mb.is_b ? kMbDirect : kMbInterLarge;
}

// Tries the luma candidate with both transforms and without levels.
template <class Pixel>
void code_inter_luma(SliceMbContext<Pixel>& mb, const ChromaCost& chroma) {
  const auto evaluate = [&](uint32_t transform) {
    const bool levels = mb.luma.trial().job.cbp != 0;
    evaluate_candidate(mb, inter_type_flags(mb, levels) | (levels ? transform : 0), chroma);
  };
  // If the best candidate has no levels either, another one is not tried without them.
  const bool rival_has_levels = mb.best_type == 0 || mb.luma.best().job.cbp != 0;
  const bool only_skipped =
      rival_has_levels && inter_type_flags(mb, false) == kMbSkip && skip_beats_levels(mb, chroma);

  const int32_t transforms = mb.params->settings.TransformType;
  if (!only_skipped && transforms != kOnlyTransform4x4 && mb.cost_floor < mb.best_cost) {
    mb.residual->code_inter_t8(mb.luma.trial().job, mb.quant8x8);
    evaluate(kMbTransform8x8);
  }
  if (!only_skipped && transforms != kOnlyTransform8x8 && mb.cost_floor < mb.best_cost) {
    mb.residual->code_inter_t4(mb.luma.trial().job, mb.quant4x4);
    evaluate(0);
  }
  if (only_skipped || mb.luma.best().job.cbp != 0) {
    take_prediction(mb);
    evaluate(0);
  }
}

}  // namespace

template <class Pixel>
void code_inter_candidate(SliceMbContext<Pixel>& mb) {
  const uint32_t cost_before = mb.best_cost;
  ChromaCost chroma;
  if (mb.chroma_format != kChroma400) {
    predict_candidate_chroma(mb);
    mb.residual->code_chroma[mb.chroma_format - 1](mb.chroma.trial().job, mb.quant_chroma);
    chroma = measure_chroma(mb, false);
  }
  code_inter_luma(mb, chroma);
  if (mb.best_cost < cost_before) {
    mb.chroma.keep();
    mb.inter.keep();
  }
}

template void code_inter_candidate(SliceMbContext<uint8_t>&);
template void code_inter_candidate(SliceMbContext<uint16_t>&);

}  // namespace h264out

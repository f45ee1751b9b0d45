#include "slice/inter_coding.h"

#include "slice/inter_prediction.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

// Errors of a quadrant, or of chroma, that are not worth so many bits have no levels that would pay.
constexpr uint32_t kLeastBits = 12 * kRateUnit;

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

template <class Pel>
uint32_t inter_type(const SliceMbContext<Pel>& mb) {
  if (!mb.inter.trial().derived) return mb.inter.trial().shape == kPart8x8 ? kMbInter8x8 : kMbInterLarge;
  const bool residual =
      mb.luma.trial().job.cbp != 0 || (mb.chroma_format != 0 && mb.chroma.trial().job.chroma_cbp != 0);
  if (!residual && !kind_would_be_lost(mb)) return kMbSkip;
  return mb.is_b ? kMbDirect : kMbInterLarge;
}

// Predicts and codes chroma, unless its levels aren't worth their bits.
template <class Pel>
PartCost code_chroma(SliceMbContext<Pel>& mb) {
  if (mb.chroma_format == 0) return {};
  predict_candidate_chroma(mb);
  ChromaCodeJob<Pel>& job = mb.chroma.trial().job;
  const int width = mb.chroma_width(), height = mb.chroma_height();
  uint32_t without = 0;
  for (int c = 0; c < 2; ++c)
    without += mb.pixel->ssd.strided[width >> 3](mb.source[c + 1], job.plane[c].pred, width, width, height);
  if (pays(mb, kLeastBits, 0, without)) {
    mb.residual->code_chroma[mb.chroma_format - 1](job, mb.quant_chroma);
    const PartCost cost = chroma_cost(mb);
    // coded_block_pattern takes more, too.
    if (job.chroma_cbp != 0 && pays(mb, cost.bits + 2 * kRateUnit, cost.distortion, without)) return cost;
  }
  job.chroma_cbp = 0;
  for (auto& plane : job.plane)
    mb.pixel->copy.strided[width >> 3](plane.recon, plane.pred, width, width, height);
  return {0, without};
}

// Takes the residual out of quadrants where it is not worth its bits. `without`: their errors then.
template <class Pel>
PartCost drop_weak_quadrants(SliceMbContext<Pel>& mb, bool transform8x8, const uint32_t without[4]) {
  static constexpr uint16_t kBlocks[4] = {0xCC00, 0x3300, 0x00CC, 0x0033};  // of a quadrant in nz_mask
  BlkCodeJob<Pel>& job = mb.luma.trial().job;
  uint32_t with[4], bits[4];
  mb.residual->quadrant_errors(with, mb.source[0], job.recon);
  luma_level_bits(mb, transform8x8, bits);
  PartCost cost;
  for (int q = 0; q < 4; ++q) {
    // Levels that were chosen by their rate take fewer bits than the model says.
    if ((job.cbp >> q & 1) != 0 &&
        !pays(mb, mb.quant4x4.rates ? bits[q] * 5 / 8 : bits[q], with[q], without[q])) {
      job.cbp &= static_cast<uint8_t>(~(1 << q));
      job.nz_mask &= static_cast<uint16_t>(~kBlocks[q]);
      const int at = 8 * (q & 1) + 64 * (q & 2);
      mb.pixel->copy.strided[kWidth8](job.recon + at, job.pred + at, 16, 16, 8);
      bits[q] = 0;
      with[q] = without[q];
    }
    cost.bits += bits[q];
    cost.distortion += with[q];
  }
  return cost;
}

// Codes the luma in a transform. Returns the cost without headers; kNoCost if no level was worth it.
template <class Pel>
uint32_t code_luma(SliceMbContext<Pel>& mb, bool transform8x8, const uint32_t without[4],
                   const PartCost& chroma) {
  BlkCodeJob<Pel>& job = mb.luma.trial().job;
  if (transform8x8)
    mb.residual->code_inter_t8(job, mb.quant8x8);
  else
    mb.residual->code_inter_t4(job, mb.quant4x4);
  if (job.cbp == 0) return kNoCost;
  const PartCost luma = drop_weak_quadrants(mb, transform8x8, without);
  if (job.cbp == 0) return kNoCost;
  evaluate(mb, inter_type(mb) | (transform8x8 ? kMbTransform8x8 : 0u), luma, chroma);
  return cost_of(mb, luma.bits + chroma.bits, luma.distortion + chroma.distortion);
}

template <class Pel>
void code_forms(SliceMbContext<Pel>& mb, bool transform8x8, bool transform4x4) {
  const uint32_t cost_before = mb.best_cost;
  const PartCost chroma = code_chroma(mb);
  uint32_t without[4];
  mb.residual->quadrant_errors(without, mb.source[0], mb.luma.trial().job.pred);

  take_prediction(mb);
  evaluate(mb, inter_type(mb), {0, without[0] + without[1] + without[2] + without[3]}, chroma);
  if (pays(mb, kLeastBits, 0, *std::max_element(without, without + 4))) {
    const uint32_t large = transform8x8 ? code_luma(mb, true, without, chroma) : 0;
    // What an 8x8 transform doesn't catch is mostly noise.
    const bool promising =
        large == kNoCost ? !mb.on.fast_inter : large < raised(mb.best_cost, mb.on.fast_inter ? 4 : 16);
    if (transform4x4 && promising) code_luma(mb, false, without, chroma);
  }
  if (mb.best_cost < cost_before) {
    std::copy_n(without, 4, mb.best_errors);
    mb.chroma.keep();
    mb.inter.keep();
  }
}

}  // namespace

template <class Pel>
void code_inter(SliceMbContext<Pel>& mb) {
  code_forms(mb, mb.on.transform8x8, mb.on.transform4x4);
}

template <class Pel>
void code_inter_again(SliceMbContext<Pel>& mb) {
  const bool small =
      !mb.on.transform8x8 || (mb.luma.best().job.cbp != 0 && (mb.best_type & kMbTransform8x8) == 0);
  mb.inter.trial() = mb.inter.best();
  predict_candidate_luma(mb);
  code_forms(mb, !small, small);
}

#define H264OUT_INSTANTIATE(Pel)                  \
  template void code_inter(SliceMbContext<Pel>&); \
  template void code_inter_again(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

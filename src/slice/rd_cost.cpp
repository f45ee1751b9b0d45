#include "slice/rd_cost.h"

#include "slice/mb_commit.h"
#include "slice/motion_search.h"

namespace h264out {
namespace {

template <class Pel>
uint32_t motion_bits(const SliceMbContext<Pel>& mb, const InterCandidate& inter) {
  uint32_t bits = 0;
  for (int list = 0; list < mb.lists(); ++list)
    for (const Part& part : parts_of(inter.shape)) {
      const int q = part.quadrant(), ref = inter.motion.ref[list][q];
      if (ref >= 0)
        bits +=
            mb.tools->vector_bits(inter.motion.mv[list][q], inter.predictor[list][q]) + reference_bits(ref);
    }
  return bits;
}

template <class Pel>
uint32_t intra_mode_bits(const LumaCandidate<Pel>& luma, bool transform8x8) {
  uint32_t bits = transform8x8 ? 80 : 152;
  for (int block = 0; block < 16; ++block) {
    if (transform8x8 && (block & 5) != 0) continue;
    if (luma.intra_mode[block] != luma.intra_mode_pred[block]) bits += 32;
  }
  return bits;
}

// Everything but levels, in 1 / kRateUnit. The constants are what CABAC spends on natural pictures.
template <class Pel>
uint32_t header_bits(const SliceMbContext<Pel>& mb, uint32_t type) {
  static constexpr uint8_t kShapes[2][4] = {{28, 44, 52, 56}, {44, 84, 92, 168}};
  if ((type & kMbSkip) != 0) return 8;
  if ((type & kMbDirect) != 0) return 48;
  if ((type & (kMbInterLarge | kMbInter8x8)) != 0)
    return kShapes[mb.is_b][mb.inter.trial().shape] + motion_bits(mb, mb.inter.trial());
  const uint32_t announced = mb.is_b ? 48 : 0;  // intra macroblocks are rare there
  if ((type & kMbI16x16) != 0) return announced + 48;
  return announced + intra_mode_bits(mb.luma.trial(), (type & kMbTransform8x8) != 0);
}

template <class Pel>
uint32_t counted_bits(SliceMbContext<Pel>& mb, uint32_t type) {
  int16_t levels[kMbCoeffs444];
  MbInfo info;
  write_syntax(mb, CodedCandidate<Pel>{type, mb.luma.trial(), mb.chroma.trial(), mb.inter.trial()}, info,
               levels);
  mb.rate_trial = mb.rate_start;
  return count_macroblock_bits(mb.syntax, *mb.rate_trial, info, mb.address, levels);
}

// What looks smooth is hard to tell from film grain that was lost: such candidates count as worse than they
// are.
template <class Pel>
uint32_t with_grain_penalty(const SliceMbContext<Pel>& mb, uint32_t type, uint32_t distortion) {
  const auto strength = static_cast<uint32_t>(mb.params->settings.FGOStrength);
  if (strength == 0) return distortion;
  if (mb.is_b && mb.picture->source->type_request != kRequestWeighted && (type & kMbIntra) == 0) {
    uint32_t both = 0;
    for (int q = 0; q < 4; ++q)
      both += mb.inter.trial().motion.ref[0][q] >= 0 && mb.inter.trial().motion.ref[1][q] >= 0;
    if (both > 0)
      return distortion + static_cast<uint32_t>(uint64_t{both + 1} * strength * distortion / 1024);
  } else if ((mb.is_p || mb.is_b) && (type & kMbIntra) != 0) {
    return distortion + static_cast<uint32_t>(uint64_t{strength} * distortion / (sizeof(Pel) == 1 ? 64 : 32));
  }
  return distortion;
}

}  // namespace

template <class Pel>
void luma_level_bits(const SliceMbContext<Pel>& mb, bool transform8x8, uint32_t bits[4]) {
  const bool cabac = mb.quant4x4.cabac;
  mb.residual->luma_bits(bits, mb.luma.trial().job, transform8x8 && cabac, transform8x8 && !cabac);
}

template <class Pel>
PartCost chroma_cost(const SliceMbContext<Pel>& mb) {
  if (mb.chroma_format == 0) return {};
  const ChromaCodeJob<Pel>& job = mb.chroma.trial().job;
  const int width = mb.chroma_width(), height = mb.chroma_height();
  PartCost cost{mb.residual->chroma_bits(job, 2 << mb.chroma_format), 0};
  for (int c = 0; c < 2; ++c)
    cost.distortion +=
        mb.pixel->ssd.strided[width >> 3](mb.source[c + 1], job.plane[c].recon, width, width, height);
  return cost;
}

template <class Pel>
PartCost intra_luma_cost(const SliceMbContext<Pel>& mb, uint32_t type) {
  const BlkCodeJob<Pel>& job = mb.luma.trial().job;
  uint32_t bits[4];
  luma_level_bits(mb, (type & kMbTransform8x8) != 0, bits);
  const uint32_t dc = (type & kMbI16x16) != 0 && job.dc_nonzero ? mb.residual->dc_bits(job) : 0;
  return {dc + bits[0] + bits[1] + bits[2] + bits[3],
          mb.pixel->ssd.packed[kWidth16](mb.source[0], job.recon)};
}

template <class Pel>
void take_prediction(SliceMbContext<Pel>& mb) {
  BlkCodeJob<Pel>& job = mb.luma.trial().job;
  job.cbp = 0;
  job.nz_mask = 0;
  job.dc_nonzero = false;
  mb.pixel->copy.packed[kWidth16](job.recon, job.pred);
}

template <class Pel>
void keep(SliceMbContext<Pel>& mb, uint32_t type, uint32_t cost, uint32_t bits, uint32_t distortion) {
  mb.luma.keep();
  mb.best_type = type;
  mb.best_cost = cost;
  mb.best_bits = bits;
  mb.best_distortion = distortion;
  if (mb.on.trial_coding) std::swap(mb.rate_best, mb.rate_trial);
}

template <class Pel>
uint32_t evaluate(SliceMbContext<Pel>& mb, uint32_t type, const PartCost& luma, const PartCost& chroma) {
  const uint32_t distortion = with_grain_penalty(mb, type, luma.distortion) + chroma.distortion;
  const uint32_t modelled = luma.bits + chroma.bits + header_bits(mb, type);
  // Trial coding seldom finds much less than the model.
  const uint32_t least = cost_of(mb, modelled * 7 / 8, distortion);
  if (mb.on.trial_coding && mb.best_cost <= least) return least;
  const uint32_t bits = mb.on.trial_coding ? counted_bits(mb, type) : modelled;
  const uint32_t cost = cost_of(mb, bits, distortion);
  if (cost < mb.best_cost) keep(mb, type, cost, (bits + kRateUnit / 2) / kRateUnit, distortion);
  return cost;
}

#define H264OUT_INSTANTIATE(Pel)                                                                \
  template void luma_level_bits(const SliceMbContext<Pel>&, bool, uint32_t[4]);                 \
  template PartCost chroma_cost(const SliceMbContext<Pel>&);                                    \
  template PartCost intra_luma_cost(const SliceMbContext<Pel>&, uint32_t);                      \
  template uint32_t evaluate(SliceMbContext<Pel>&, uint32_t, const PartCost&, const PartCost&); \
  template void keep(SliceMbContext<Pel>&, uint32_t, uint32_t, uint32_t, uint32_t);             \
  template void take_prediction(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

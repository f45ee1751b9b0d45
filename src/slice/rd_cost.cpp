#include "slice/rd_cost.h"

#include "slice/bit_lengths.h"
#include "slice/mb_commit.h"

namespace h264out {
namespace {

// The model counts half bits.
int level_cost(const int16_t* levels, int count) {
  while (count > 0 && levels[count - 1] == 0) --count;
  int cost = 0;
  for (int i = 0; i < count; ++i) cost += 2 * se_bits(levels[i]) + 1;
  return cost;
}

template <class Pel>
int motion_cost(const SliceMbContext<Pel>& mb, const InterCandidate& inter) {
  static constexpr uint8_t kFirstQuadrants[4] = {0b0001, 0b0101, 0b0011, 0b1111};
  int bits = 0;
  for (int list = 0; list < mb.lists(); ++list)
    for (int q = 0; q < 4; ++q) {
      const int ref = inter.motion.ref[list][q];
      if ((kFirstQuadrants[inter.shape] >> q & 1) == 0 || ref < 0) continue;
      const MotionVector v = inter.motion.mv[list][q], p = inter.predictor[list][q];
      bits += se_bits(v.x - p.x) + se_bits(v.y - p.y) + 2 * ref_bits(ref);
    }
  return 2 * bits;
}

template <class Pel>
int header_cost(const SliceMbContext<Pel>& mb, uint32_t type, const LumaCandidate<Pel>& luma,
                const InterCandidate& inter) {
  const bool i16x16 = (type & kMbI16x16) != 0, intra = (type & kMbIntra) != 0;
  int cost = i16x16 ? 4 : 14;
  if (i16x16 && luma.job.dc_nonzero) cost += level_cost(luma.job.dc_levels, 16);
  if (mb.is_p || mb.is_b)
    cost += (intra ? 6 << mb.is_b : 0) + ((type & kMbInter8x8) != 0 ? 12 << mb.is_b : 2);
  else
    cost += i16x16 ? 8 : 2;
  if ((type & kMbINxN) != 0) {
    const bool t8 = (type & kMbTransform8x8) != 0;
    cost += t8 ? 8 : 32;
    for (int block = 0; block < 16; ++block) {
      if (t8 && (block & 5) != 0) continue;
      cost += luma.intra_mode[block] != luma.intra_mode_pred[block] ? 6 : 0;
    }
  }
  if ((type & (kMbInterLarge | kMbInter8x8)) != 0) cost += motion_cost(mb, inter);
  return cost;
}

template <class Pel>
int luma_level_cost(const LumaCandidate<Pel>& luma, uint32_t type, bool cabac) {
  const BlkCodeJob<Pel>& job = luma.job;
  const bool t8 = (type & kMbTransform8x8) != 0;
  const int first = (type & kMbI16x16) != 0;
  int cost = 0;
  for (int q = 0; q < 4; ++q) {
    if ((job.cbp >> q & 1) == 0) continue;
    if (t8 && cabac) {
      cost += 2 + level_cost(job.ac_levels + 64 * q, 64);
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      const int block = block_index(2 * (q & 1) + (i & 1), (q & 2) + (i >> 1));
      cost += 2;
      if ((job.nz_mask >> (15 - block) & 1) == 0) continue;
      cost += t8 ? level_cost(job.ac_levels + 64 * q + 16 * i, 16)
                 : level_cost(job.ac_levels + 16 * block + first, 16 - first);
    }
  }
  return cost;
}

template <class Pel>
uint32_t estimated_bits(const SliceMbContext<Pel>& mb, uint32_t type, const LumaCandidate<Pel>& luma,
                        const InterCandidate& inter, uint32_t known_cost) {
  if ((type & kMbSkip) != 0) return 1;
  const int header = header_cost(mb, type, luma, inter);
  if (mb.best_cost < static_cast<uint32_t>(mb.lambda_mode) * static_cast<uint32_t>(header >> 1) + known_cost)
    return static_cast<uint32_t>(header >> 1);
  return static_cast<uint32_t>(header + luma_level_cost(luma, type, mb.quant4x4.cabac)) >> 1;
}

template <class Pel>
uint32_t counted_bits(SliceMbContext<Pel>& mb, uint32_t type) {
  int16_t levels[kMbCoeffs444];
  MbInfo info;
  write_syntax(mb, CodedCandidate<Pel>{type, mb.luma.trial(), mb.chroma.trial(), mb.inter.trial()}, info,
               levels);
  mb.rate_trial = mb.rate_start;
  return std::max(1u, count_macroblock_bits(mb.syntax, *mb.rate_trial, info, mb.address, levels));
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

uint32_t saturated(uint64_t cost) {
  return static_cast<uint32_t>(std::min<uint64_t>(cost, kNoCost));
}

}  // namespace

template <class Pel>
ChromaCost chroma_cost(SliceMbContext<Pel>& mb, bool with_mode) {
  if (mb.chroma_format == 0) return {};
  const ChromaCandidate<Pel>& candidate = mb.chroma.trial();
  const ChromaCodeJob<Pel>& job = candidate.job;
  ChromaCost cost;
  for (int c = 0; c < 2; ++c)
    cost.distortion += mb.pixel->ssd.strided[mb.chroma_width() >> 3](
        mb.source[c + 1], job.plane[c].recon, mb.chroma_width(), mb.chroma_width(), mb.chroma_height());
  if (mb.on.trial_coding) return cost;

  const int blocks = 2 << mb.chroma_format;
  int half_bits = with_mode ? 4 * ue_bits(candidate.intra_mode) : 0;
  for (int c = 0; c < 2 && job.chroma_cbp >= 16; ++c)
    half_bits += 2 + (job.plane[c].dc_nonzero ? level_cost(job.plane[c].dc_levels, blocks) : 0);
  if (job.chroma_cbp >= 32) half_bits += 2;
  for (int c = 0; c < 2 && job.chroma_cbp >= 32; ++c)
    for (int k = 0; k < blocks; ++k)
      half_bits += 2 + ((job.plane[c].ac_mask >> (blocks - 1 - k) & 1) != 0
                            ? level_cost(job.plane[c].ac_levels + 16 * k + 1, 15)
                            : 0);
  cost.bits = static_cast<uint32_t>(half_bits >> 1);
  return cost;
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
bool evaluate(SliceMbContext<Pel>& mb, uint32_t type, const ChromaCost& chroma, int ratio) {
  const LumaCandidate<Pel>& luma = mb.luma.trial();
  const uint32_t distortion =
      with_grain_penalty(mb, type, mb.pixel->ssd.packed[kWidth16](mb.source[0], luma.job.recon)) +
      chroma.distortion;
  const auto lambda = static_cast<uint64_t>(mb.lambda_mode);
  const uint32_t known = saturated(lambda * chroma.bits + uint64_t{16} * distortion);
  if (mb.best_cost <= known + mb.cost_floor) return false;

  const uint32_t bits =
      chroma.bits +
      (mb.on.trial_coding ? counted_bits(mb, type) : estimated_bits(mb, type, luma, mb.inter.trial(), known));
  const uint32_t cost = saturated(lambda * bits + uint64_t{16} * distortion);
  if (mb.best_cost <= cost)
    return mb.best_cost > static_cast<uint32_t>(uint64_t{cost} * static_cast<uint32_t>(ratio) / 32);
  keep(mb, type, cost, bits, distortion);
  return true;
}

#define H264OUT_INSTANTIATE(Pel)                                                  \
  template ChromaCost chroma_cost(SliceMbContext<Pel>&, bool);                    \
  template bool evaluate(SliceMbContext<Pel>&, uint32_t, const ChromaCost&, int); \
  template void keep(SliceMbContext<Pel>&, uint32_t, uint32_t, uint32_t, uint32_t);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

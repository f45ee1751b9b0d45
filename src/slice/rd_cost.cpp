/*
 * Weighs candidates for a macroblock by a cost: lambda_mode times the bits plus sixteen times the
 * squared error. measure_chroma() comes first, and its result goes into evaluate_candidate()
 * together with a luma candidate. The bits come from a rate model or, with mb.on.trial_coding,
 * from coding the macroblock on trial. Either way keep_if_better() decides and updates the best
 * candidate in the context. The model adds up half bits and halves the sum, so that ChromaCost and
 * best_bits hold whole bits.
 */
#include "slice/rd_cost.h"

#include "slice/bit_lengths.h"
#include "slice/mb_commit.h"

namespace h264out {
namespace {

// --- The rate model. Costs are in half bits.

template <class Pixel>
uint32_t motion_cost(const SliceMbContext<Pixel>& mb, const InterCandidate& inter) {
  uint32_t bits = 0;
  for (int list = 0; list < mb.lists(); ++list)
    for (const Part& part : parts_of(inter.shape)) {
      const int q = part.quadrant(), ref = inter.motion.ref[list][q];
      // This list is not used here, so its vector and predictor must not add bits.
      if (ref < 0) continue;
      const MotionVector v = inter.motion.mv[list][q], p = inter.predictor[list][q];
      bits += se_bits(v.x - p.x) + se_bits(v.y - p.y) + 2 * ref_bits(ref);
    }
  return 2 * bits;
}

// Each block has a flag. A mode other than the expected one takes three bits more. An 8x8 block has its modes
// in four places.
template <class Pixel>
uint32_t intra_modes_cost(const LumaCandidate<Pixel>& luma, bool transform8x8) {
  uint32_t unexpected = 0;
  for (int block = 0; block < 16; ++block)
    unexpected += luma.intra_mode[block] != luma.intra_mode_pred[block];
  // In half bits, the flags make 32 and each unexpected mode 6. With 8x8 blocks all of it is there
  // four times, hence the shift by 2: one unexpected 8x8 mode gives (32 + 24) >> 2 = 14, which is
  // four flags and three bits.
  return (32 + 6 * unexpected) >> 2 * transform8x8;
}

// Besides motion, modes and the DC levels of I_16x16, these are usual lengths of mb_type, coded_block_pattern
// and mb_qp_delta. The types of intra macroblocks and of quadrants are longer in B slices.
template <class Pixel>
uint32_t header_cost(const SliceMbContext<Pixel>& mb, uint32_t type) {
  const LumaCandidate<Pixel>& luma = mb.luma.trial();
  const bool whole = (type & kMbI16x16) != 0;
  // For example, I_16x16 without DC levels in a B slice costs 4 + 12 + 2 = 18 half bits, or nine
  // bits.
  uint32_t cost = whole ? 4 : 14;
  if (whole && luma.job.dc_nonzero) cost += mb.residual->dc_bits(luma.job);
  if (mb.is_p || mb.is_b) {
    if ((type & kMbIntra) != 0) cost += 6 << mb.is_b;
    cost += (type & kMbInter8x8) != 0 ? 12 << mb.is_b : 2;
  } else {
    cost += whole ? 8 : 2;
  }
  if ((type & kMbINxN) != 0) cost += intra_modes_cost(luma, (type & kMbTransform8x8) != 0);
  if ((type & (kMbInterLarge | kMbInter8x8)) != 0) cost += motion_cost(mb, mb.inter.trial());
  return cost;
}

template <class Pixel>
LevelGroups level_groups(const SliceMbContext<Pixel>& mb, uint32_t type) {
  // The DC levels are left out because header_cost() has counted them.
  if ((type & kMbI16x16) != 0) return LevelGroups::without_dc;
  if ((type & kMbTransform8x8) == 0) return LevelGroups::of4x4;
  return mb.quant4x4.cabac ? LevelGroups::of8x8 : LevelGroups::split8x8;
}

// `known_cost` is that of the errors and of the chroma bits.
template <class Pixel>
uint32_t estimate_bits(const SliceMbContext<Pixel>& mb, uint32_t type, uint32_t known_cost) {
  if ((type & kMbSkip) != 0) return 1;
  const uint32_t header = header_cost(mb, type);
  // The header alone makes the candidate lose, so its levels need no count. The result is too low
  // then, but still enough for keep_if_better() to reject the candidate.
  if (mb.best_cost < mb.lambda_mode * (header / 2) + known_cost) return header / 2;
  return (header + mb.residual->luma_bits(mb.luma.trial().job, level_groups(mb, type))) / 2;
}

template <class Pixel>
uint32_t estimate_chroma_bits(const SliceMbContext<Pixel>& mb, bool with_mode) {
  const ChromaCandidate<Pixel>& chroma = mb.chroma.trial();
  // The shift gives 4 for 4:2:0 and 8 for 4:2:2, the number of 4x4 blocks in a chroma plane.
  return (mb.residual->chroma_bits(chroma.job, 2 << mb.chroma_format) +
          (with_mode ? 4 * ue_bits(chroma.intra_mode) : 0)) /
         2;
}

// --- Trial coding

// With so many bits, a candidate's cost times ratio / 32 is that of the best candidate or more.
template <class Pixel>
uint32_t bits_of_loser(const SliceMbContext<Pixel>& mb, uint32_t distortion, int ratio) {
  // Divisions round up, so that the limit does reach the best cost. With a best cost of 1000,
  // ratio 32, squared error 50 and lambda 30, the errors make 800, and (200 + 29) / 30 gives 7
  // bits: 7 * 30 + 800 = 1010.
  const uint64_t cost = (uint64_t{mb.best_cost} * 32 + ratio - 1) / ratio, errors = uint64_t{16} * distortion;
  // cost_of() stops at kNoCost, so no number of bits could reach this cost.
  if (cost > kNoCost) return UINT32_MAX;
  return cost <= errors ? 0 : static_cast<uint32_t>((cost - errors + mb.lambda_mode - 1) / mb.lambda_mode);
}

template <class Pixel>
uint32_t trial_code_bits(SliceMbContext<Pixel>& mb, uint32_t type, uint32_t enough_bits) {
  int16_t levels[kMbCoeffs444];
  MbInfo info;
  write_syntax(mb, CodedCandidate<Pixel>{type, mb.luma.trial(), mb.chroma.trial(), mb.inter.trial()}, info,
               levels);
  // Each trial begins with the same state, or an earlier candidate would influence the count. The
  // state that the count leaves in rate_trial is kept by keep_if_better() if the candidate wins.
  mb.rate_trial = mb.rate_start;
  const uint32_t bits =
      count_macroblock_bits(mb.syntax, *mb.rate_trial, info, mb.address, levels, enough_bits);
  // Rounds to the nearest whole bit, with one bit as the least.
  return std::max((bits + kRateUnit / 2) / kRateUnit, 1u);
}

// --- Errors

// Smooth predictions lose film grain at little cost in squared error, so the errors of such candidates count
// for more.
template <class Pixel>
uint32_t with_grain_penalty(const SliceMbContext<Pixel>& mb, uint32_t type, uint32_t distortion) {
  const auto strength = static_cast<uint32_t>(mb.params->settings.FGOStrength);
  if (strength == 0) return distortion;
  if (mb.is_b && mb.picture->source->type_request != kRequestWeighted && (type & kMbIntra) == 0) {
    // The penalty grows with the quadrants that average two references. At strength 64 with all
    // four, an error of 1000 becomes 1000 + 5 * 64 * 1000 / 1024 = 1312.
    uint32_t both = 0;
    for (int q = 0; q < 4; ++q)
      both += mb.inter.trial().motion.ref[0][q] >= 0 && mb.inter.trial().motion.ref[1][q] >= 0;
    if (both > 0)
      return distortion + static_cast<uint32_t>(uint64_t{both + 1} * strength * distortion / 1024);
  } else if ((mb.is_p || mb.is_b) && (type & kMbIntra) != 0) {
    // Strength 16 adds a quarter for 8-bit samples and a half for wider ones.
    return distortion +
           static_cast<uint32_t>(uint64_t{strength} * distortion / (sizeof(Pixel) == 1 ? 64 : 32));
  }
  return distortion;
}

// Squared errors count sixteen times, as lambda_mode does.
template <class Pixel>
uint32_t cost_of(const SliceMbContext<Pixel>& mb, uint32_t bits, uint32_t distortion) {
  // The sum may exceed 32 bits, so it is formed in 64 and capped before the conversion.
  const uint64_t cost = uint64_t{mb.lambda_mode} * bits + uint64_t{16} * distortion;
  return static_cast<uint32_t>(std::min<uint64_t>(cost, kNoCost));
}

}  // namespace

template <class Pixel>
ChromaCost measure_chroma(const SliceMbContext<Pixel>& mb, bool with_mode) {
  if (mb.chroma_format == kChroma400) return {};
  const int width = mb.chroma_width(), height = mb.chroma_height();
  ChromaCost cost;
  // Without rivals the errors are not measured and stay 0, as in evaluate_candidate().
  for (int c = 0; c < 2 && mb.has_rivals; ++c)
    cost.distortion += mb.pixel->ssd.strided[width >> 3](
        mb.source[c + 1], mb.chroma.trial().job.plane[c].recon, width, width, height);
  if (!mb.on.trial_coding) cost.bits = estimate_chroma_bits(mb, with_mode);
  return cost;
}

template <class Pixel>
uint32_t least_level_cost(const SliceMbContext<Pixel>& mb) {
  BlockCodeJob<Pixel> job = {};
  job.ac_levels[0] = 1;
  job.cbp = 1;
  job.nz_mask = 1 << 15;
  // Takes the cheaper transform, so that the bound holds for both.
  return std::min(mb.residual->luma_bits(job, level_groups(mb, 0)),
                  mb.residual->luma_bits(job, level_groups(mb, kMbTransform8x8)));
}

template <class Pixel>
bool skip_beats_levels(const SliceMbContext<Pixel>& mb, const ChromaCost& chroma) {
  // The bound rests on modelled lengths, which say nothing certain about trial-coded bits.
  if (mb.on.trial_coding) return false;
  const uint32_t luma = mb.pixel->ssd.packed[kWidth16](mb.source[0], mb.luma.trial().job.pred);
  const uint32_t skipped = cost_of(mb, 0, with_grain_penalty(mb, kMbSkip, luma) + chroma.distortion);
  const uint32_t type = mb.is_b ? kMbDirect : kMbInterLarge;  // with levels
  // The best case for a rival with levels: the shortest levels, no luma errors and no chroma bits.
  const uint32_t fewest_bits = (header_cost(mb, type) + mb.least_level_cost) / 2;
  // Behind a candidate with levels, the skipped macroblock would have to be cheaper by the floor.
  return skipped + mb.cost_floor < cost_of(mb, fewest_bits, chroma.distortion);
}

template <class Pixel>
void take_prediction(SliceMbContext<Pixel>& mb) {
  BlockCodeJob<Pixel>& job = mb.luma.trial().job;
  job.cbp = 0;
  job.nz_mask = 0;
  job.dc_nonzero = false;
  // The reconstruction has to change too, because evaluate_candidate() measures the errors there.
  mb.pixel->copy.packed[kWidth16](job.recon, job.pred);
}

template <class Pixel>
bool keep_if_better(SliceMbContext<Pixel>& mb, uint32_t type, uint32_t bits, uint32_t distortion, int ratio) {
  const uint32_t cost = cost_of(mb, bits, distortion);
  // A tie leaves the earlier candidate in place. True can also mean a near miss: with best cost
  // 1000 and ratio 28, a cost of 1100 scales to 962 and gives true, but 1200 scales to 1050 and
  // gives false.
  if (mb.best_cost <= cost) return mb.best_cost > uint64_t{cost} * static_cast<uint32_t>(ratio) / 32;
  // Of the candidates, just luma is kept here; mb.chroma and mb.inter are not touched.
  mb.luma.keep();
  mb.best_type = type;
  mb.best_cost = cost;
  mb.best_bits = bits;
  mb.best_dist = distortion;
  // A direct caller with trial coding must have the candidate's own state in rate_trial.
  if (mb.on.trial_coding) std::swap(mb.rate_best, mb.rate_trial);
  return true;
}

template <class Pixel>
bool evaluate_candidate(SliceMbContext<Pixel>& mb, uint32_t type, const ChromaCost& chroma, int ratio) {
  const uint32_t luma =
      mb.has_rivals ? mb.pixel->ssd.packed[kWidth16](mb.source[0], mb.luma.trial().job.recon) : 0;
  const uint32_t distortion = with_grain_penalty(mb, type, luma) + chroma.distortion;
  const uint32_t known_cost = cost_of(mb, chroma.bits, distortion);
  // Errors and chroma bits alone already come too close to the best cost, so the costly count of
  // luma bits is spared.
  if (mb.best_cost <= known_cost + mb.cost_floor) return false;

  const uint32_t bits =
      chroma.bits + (mb.on.trial_coding ? trial_code_bits(mb, type, bits_of_loser(mb, distortion, ratio))
                                        : estimate_bits(mb, type, known_cost));
  return keep_if_better(mb, type, bits, distortion, ratio);
}

// The templates are defined in this source file, so each one that rd_cost.h declares needs an
// instantiation here for both sample types, or other files fail to link.
#define H264OUT_INSTANTIATE(Pixel)                                                            \
  template ChromaCost measure_chroma(const SliceMbContext<Pixel>&, bool);                     \
  template bool evaluate_candidate(SliceMbContext<Pixel>&, uint32_t, const ChromaCost&, int); \
  template bool keep_if_better(SliceMbContext<Pixel>&, uint32_t, uint32_t, uint32_t, int);    \
  template uint32_t least_level_cost(const SliceMbContext<Pixel>&);                           \
  template bool skip_beats_levels(const SliceMbContext<Pixel>&, const ChromaCost&);           \
  template void take_prediction(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

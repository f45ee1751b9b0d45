/*
 * Turns the candidate that won a macroblock into what later stages need: its syntax elements,
 * packed levels, motion and reconstructed samples. write_syntax() fills an MbInfo and appends
 * levels to a buffer without changing the context, so it can serve any candidate. commit() calls
 * it for the best one, then takes flags and references for the motion record from that MbInfo, and
 * copies the samples into the picture, where the edges of later macroblocks are read. Both return
 * the end of the levels written, which is where the next macroblock's levels go.
 */
#include "slice/mb_commit.h"

#include <bit>
#include <cstring>

#include "slice/mb_setup.h"

namespace h264out {
namespace {

// The masks of nonzero blocks have block 0 at the top, in bit 15, unlike coded_bits.
constexpr uint32_t nz_bit(int block) {
  return 1u << (15 - block);
}

// Packs levels in the order in which they are sent: DC first, then the quadrants that have their
// bit in cbp. In coded_bits, bit 0 is for DC and bit 1 + n for block n. Counts of blocks left out
// stay at the zeros set by write_syntax().
template <class Pixel>
void pack_luma(const SliceMbContext<Pixel>& mb, const BlockCodeJob<Pixel>& job, uint32_t type, MbInfo& info,
               int16_t*& out) {
  const auto pack = mb.residual->pack_4x4;
  if ((type & kMbI16x16) != 0 && job.dc_nonzero) {
    info.coded_bits[0] |= 1;
    info.total_coeff_dc[0] = pack(out, job.dc_levels, 0);
  }
  for (uint32_t quadrants = job.cbp; quadrants != 0; quadrants &= quadrants - 1) {
    const int q = std::countr_zero(quadrants), first = decoded_block(4 * q);
    uint8_t* const counts = info.total_coeff[0];
    if ((type & kMbTransform8x8) != 0) {
      // With first = 10, this sets bits 11, 12, 15 and 16, for blocks 10, 11, 14 and 15.
      info.coded_bits[0] |= 0b110011u << (first + 1);  // all four of its 4x4 blocks
      const int16_t* const levels = job.ac_levels + 64 * q;
      // CABAC sends the 64 levels as one block, with one count. CAVLC sends four blocks of 16, so
      // the levels must already lie in four such groups here.
      if (mb.quant4x4.cabac) {
        counts[first] = mb.residual->pack_8x8(out, levels);
      } else {
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) counts[first + decoded_block(i)] = pack(out, levels + 16 * i, 0);
      }
      continue;
    }
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const int block = first + decoded_block(i);
      if ((job.nz_mask & nz_bit(block)) == 0) continue;
      info.coded_bits[0] |= 2u << block;
      // In 16x16 prediction the DC level has been sent apart, so packing starts at level 1.
      counts[block] = pack(out, job.ac_levels + 16 * block, (type & kMbI16x16) != 0);
    }
  }
}

// The DC levels of both components come before any AC levels. chroma_cbp is already shifted to its
// place in cbp: from 16 on there is DC, from 32 on also AC.
template <class Pixel>
void pack_chroma(const SliceMbContext<Pixel>& mb, const ChromaCodeJob<Pixel>& job, MbInfo& info,
                 int16_t*& out) {
  static constexpr uint8_t kSentOrder422[8] = {0, 1, 4, 2, 3, 5, 6, 7};
  const auto pack = mb.residual->pack_4x4;
  const int format = mb.chroma_format, blocks = 2 << format;
  for (int c = 0; c < 2 && job.chroma_cbp >= 16; ++c) {
    const auto& plane = job.plane[c];
    if (!plane.dc_nonzero) continue;
    // Four or eight levels are padded with zeros, since the packer takes a block of 16.
    int16_t sent[16] = {};
    if (format == kChroma420) std::copy_n(plane.dc_levels, 4, sent);
    for (int i = 0; i < 8 && format == kChroma422; ++i) sent[i] = plane.dc_levels[kSentOrder422[i]];
    info.coded_bits[c + 1] |= 1;
    info.total_coeff_dc[c + 1] = pack(out, format == kChroma444 ? plane.dc_levels : sent, 0);
  }
  for (int c = 0; c < 2 && job.chroma_cbp >= 32; ++c)
    for (int i = 0; i < blocks; ++i) {
      const int source = format == kChroma444 ? decoded_block(i) : i;
      // Except in 4:4:4, blocks are two to a row: i = 3 is column 1 of row 1.
      const int block = format == kChroma444 ? source : block_index(i & 1, i >> 1);
      // Here too block 0 has the highest bit in use, which is bit 3 with four blocks.
      if ((job.plane[c].ac_mask >> (blocks - 1 - source) & 1) == 0) continue;
      info.coded_bits[c + 1] |= 2u << block;
      info.total_coeff[c + 1][block] = pack(out, job.plane[c].ac_levels + 16 * source, 1);
    }
}

template <class Pixel>
int16_t* pack_samples(const SliceMbContext<Pixel>& mb, MbInfo& info, int16_t* out) {
  // CAVLC predicts the counts of neighbouring blocks from these, and PCM has to count as 16 there.
  std::memset(info.total_coeff, 16, sizeof(info.total_coeff));
  std::memset(info.total_coeff_dc, 16, sizeof(info.total_coeff_dc));
  out = std::copy_n(mb.source[0], 256, out);
  for (int c = 1; c < 3 && mb.chroma_format != kChroma400; ++c)
    out = std::copy_n(mb.source[c], mb.chroma_width() * mb.chroma_height(), out);
  return out;
}

// Which lists a quadrant uses: 0 list 0, 1 list 1, 2 both.
int direction(const Motion& motion, int quadrant) {
  // At least one list must be in use; with none, this would return 1.
  return motion.ref[0][quadrant] < 0 ? 1 : motion.ref[1][quadrant] < 0 ? 0 : 2;
}

// MbInfo::mb_type, which follows from Tables 7-11, 7-13 and 7-14.
template <class Pixel>
uint8_t mb_type(const SliceMbContext<Pixel>& mb, const CodedCandidate<Pixel>& c, uint8_t cbp) {
  // Indexed by 3 * direction of the first part + direction of the second.
  static constexpr uint8_t kTwoParts[9] = {0, 4, 8, 6, 2, 10, 12, 14, 16};
  const Motion& motion = c.inter.motion;
  if ((c.type & (kMbSkip | kMbDirect)) != 0) return 0;
  if ((c.type & kMbInter8x8) != 0) return mb.is_b ? 22 : 4;
  if ((c.type & kMbInterLarge) != 0) {
    const PartShape shape = c.inter.shape;
    // In P slices 0 is left to skipped macroblocks, so the types are one higher than in the table,
    // and intra types start at 6.
    if (!mb.is_b) return static_cast<uint8_t>(1 + shape);
    if (shape == kPart16x16) return static_cast<uint8_t>(1 + direction(motion, 0));
    const int second = shape == kPart16x8 ? 2 : 1;
    // For 16x8 with list 0 above and both lists below, this is 8 + 1 + 3 = 12.
    return static_cast<uint8_t>(kTwoParts[3 * direction(motion, 0) + direction(motion, second)] + shape + 3);
  }
  const int first = mb.is_b ? 23 : mb.is_p ? 6 : 0;
  if ((c.type & kMbINxN) != 0) return static_cast<uint8_t>(first);
  if ((c.type & kMbIPcm) != 0) return static_cast<uint8_t>(first + 25);
  // Mode 2 with a cbp of 31 gives first + 1 + 2 + 4 + 12.
  return static_cast<uint8_t>(first + 1 + c.luma.mode16x16 + 4 * (cbp >> 4) + ((cbp & 15) != 0 ? 12 : 0));
}

void write_vector_differences(const InterCandidate& inter, MbInfo& info) {
  for (const Part& part : parts_of(inter.shape))
    for (int list = 0; list < 2; ++list) {
      const int first = part.quadrant();
      if (inter.motion.ref[list][first] < 0) continue;
      const MotionVector v = inter.motion.mv[list][first], p = inter.predictor[list][first];
      const MotionVector difference = {static_cast<int16_t>(v.x - p.x), static_cast<int16_t>(v.y - p.y)};
      // Each quadrant of the part gets the difference, so that a neighbour finds it whichever
      // quadrant it touches. Lists not in use keep zero.
      for (const int q : part.corners()) info.mvd[list][q] = difference;
    }
}

template <class Pixel>
void copy_out(SliceMbContext<Pixel>& mb, int component, const Pixel* samples) {
  const int c = component != 0;
  const int width = c ? mb.chroma_width() : 16, height = c ? mb.chroma_height() : 16;
  mb.pixel->copy.strided[width >> 3](mb.recon[component], samples, mb.step[c], width, height);
}

}  // namespace

template <class Pixel>
int16_t* write_syntax(const SliceMbContext<Pixel>& mb, const CodedCandidate<Pixel>& c, MbInfo& info,
                      int16_t* levels) {
  const bool skipped = (c.type & kMbSkip) != 0, intra = (c.type & kMbIntra) != 0;
  const bool pcm = (c.type & kMbIPcm) != 0;
  // The steps below rely on this: what they skip, such as counts and vector differences, must read
  // as zero.
  info = {};
  info.flags = mb.flags | c.type;
  info.cbp = skipped || pcm ? 0 : static_cast<uint8_t>(c.luma.job.cbp | c.chroma.job.chroma_cbp);
  // Without chroma, no chroma candidate is coded, so its bits mean nothing. They must go before
  // mb_type() reads cbp.
  if (mb.chroma_format == kChroma400) info.cbp &= 15;
  info.mb_type = mb_type(mb, c, info.cbp);
  info.part_shape = intra ? kPart16x16 : c.inter.shape;
  info.chroma_pred_mode = intra && !pcm && mb.chroma_format != kChroma400 ? c.chroma.intra_mode : 0;
  info.qp = static_cast<int8_t>(mb.qp);
  info.mb_a = locate(mb, -1, 0).address;
  info.mb_b = locate(mb, 0, -1).address;
  if ((c.type & kMbINxN) != 0) {
    std::memcpy(info.intra_mode, c.luma.intra_mode, 16);
    std::memcpy(info.intra_mode_pred, c.luma.intra_mode_pred, 16);
  } else {
    // Neighbours predict their 4x4 and 8x8 modes from this entry, and must find DC in other
    // macroblocks.
    std::memset(info.intra_mode, kDc, 16);
    std::memset(info.intra_mode_pred, kDc, 16);
  }
  if (intra)
    std::memset(info.ref_idx, -1, sizeof(info.ref_idx));
  else
    std::memcpy(info.ref_idx, c.inter.motion.ref, sizeof(info.ref_idx));
  // Skipped and direct macroblocks send no differences.
  if ((c.type & (kMbInterLarge | kMbInter8x8)) != 0) write_vector_differences(c.inter, info);

  if (skipped) return levels;
  if (pcm) return pack_samples(mb, info, levels);
  pack_luma(mb, c.luma.job, c.type, info, levels);
  if (mb.chroma_format != kChroma400) pack_chroma(mb, c.chroma.job, info, levels);
  return levels;
}

template <class Pixel>
int16_t* commit(SliceMbContext<Pixel>& mb, int16_t* levels) {
  const CodedCandidate<Pixel> best{mb.best_type, mb.luma.best(), mb.chroma.best(), mb.inter.best()};
  MbInfo& info = mb.records.info[static_cast<size_t>(mb.address)];
  levels = write_syntax(mb, best, info, levels);

  MbMotion& motion = mb.motion[mb.address];
  motion.flags = info.flags;
  std::memcpy(motion.ref_idx, info.ref_idx, sizeof(motion.ref_idx));
  // Intra macroblocks have references of -1; their vectors are cleared so that none remain from
  // earlier use.
  if ((best.type & kMbIntra) != 0)
    std::memset(motion.mv, 0, sizeof(motion.mv));
  else
    std::memcpy(motion.mv, best.inter.motion.mv, sizeof(motion.mv));

  const bool pcm = (best.type & kMbIPcm) != 0;
  // PCM has no reconstruction of its own: the source samples are the decoded ones.
  copy_out(mb, 0, pcm ? mb.source[0] : best.luma.job.recon);
  for (int c = 0; c < 2 && mb.chroma_format != kChroma400; ++c)
    copy_out(mb, c + 1, pcm ? mb.source[c + 1] : best.chroma.job.plane[c].recon);
  // Trials of the next macroblock start from the state that the chosen candidate has left.
  if (mb.on.trial_coding) mb.rate_start = mb.rate_best;
  return levels;
}

#define H264OUT_INSTANTIATE(Pixel)                                                                    \
  template int16_t* write_syntax(const SliceMbContext<Pixel>&, const CodedCandidate<Pixel>&, MbInfo&, \
                                 int16_t*);                                                           \
  template int16_t* commit(SliceMbContext<Pixel>&, int16_t*);
// The templates are defined in this source file, so other sample types would not link.
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

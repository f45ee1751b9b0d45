#include "slice/mb_commit.h"

#include <cstring>

#include "slice/mb_setup.h"

namespace h264out {
namespace {

constexpr uint32_t nz_bit(int block) {
  return 1u << (15 - block);
}

// Appends levels up to the last one that is not zero, and returns how many are not.
uint8_t pack(const int16_t* levels, int count, int16_t*& out) {
  while (count > 0 && levels[count - 1] == 0) --count;
  uint8_t nonzero = 0;
  for (int i = 0; i < count; ++i) nonzero = static_cast<uint8_t>(nonzero + (levels[i] != 0));
  std::memcpy(out, levels, static_cast<size_t>(count) * sizeof(*levels));
  out += count;
  return nonzero;
}

// Decoding order of the 4x4 blocks (6.4.3).
constexpr int decoded_block(int i) {
  return block_index((i & 1) + (i >> 2 & 1) * 2, (i >> 1 & 1) + (i >> 3) * 2);
}

template <class Pel>
void pack_luma(const BlkCodeJob<Pel>& job, uint32_t type, bool cabac, MbInfo& info, int16_t*& out) {
  if ((type & kMbI16x16) != 0 && job.dc_nonzero) {
    info.coded_bits[0] |= 1;
    info.total_coeff_dc[0] = pack(job.dc_levels, 16, out);
  }
  const int first = (type & kMbI16x16) != 0;
  const bool t8 = (type & kMbTransform8x8) != 0;
  for (int i = 0; i < 16; ++i) {
    const int block = decoded_block(i);
    if ((job.cbp >> (i >> 2) & 1) == 0) continue;
    if (t8) {
      // An 8x8 block marks all four of its 4x4 blocks.
      info.coded_bits[0] |= 2u << block;
      const int16_t* levels = job.ac_levels + 64 * (i >> 2);
      if (!cabac)
        info.total_coeff[0][block] = pack(levels + 16 * (i & 3), 16, out);
      else if ((i & 3) == 0)
        info.total_coeff[0][block] = pack(levels, 64, out);
    } else if ((job.nz_mask & nz_bit(block)) != 0) {
      info.coded_bits[0] |= 2u << block;
      info.total_coeff[0][block] = pack(job.ac_levels + 16 * block + first, 16 - first, out);
    }
  }
}

template <class Pel>
void pack_chroma(const ChromaCodeJob<Pel>& job, int format, MbInfo& info, int16_t*& out) {
  static constexpr uint8_t kSentOrder422[8] = {0, 1, 4, 2, 3, 5, 6, 7};
  const int blocks = format == 1 ? 4 : format == 2 ? 8 : 16;
  for (int c = 0; c < 2 && job.chroma_cbp >= 16; ++c) {
    const auto& plane = job.plane[c];
    if (!plane.dc_nonzero) continue;
    int16_t sent[8];
    for (int i = 0; i < 8 && format == 2; ++i) sent[i] = plane.dc_levels[kSentOrder422[i]];
    info.coded_bits[c + 1] |= 1;
    info.total_coeff_dc[c + 1] = pack(format == 2 ? sent : plane.dc_levels, blocks, out);
  }
  for (int c = 0; c < 2 && job.chroma_cbp >= 32; ++c)
    for (int i = 0; i < blocks; ++i) {
      const int source = format == 3 ? decoded_block(i) : i;
      const int block = format == 3 ? source : block_index(i & 1, i >> 1);
      if ((job.plane[c].ac_mask >> (blocks - 1 - source) & 1) == 0) continue;
      info.coded_bits[c + 1] |= 2u << block;
      info.total_coeff[c + 1][block] = pack(job.plane[c].ac_levels + 16 * source + 1, 15, out);
    }
}

// Which lists a quadrant uses: 0 list 0, 1 list 1, 2 both.
int direction(const Motion& motion, int quadrant) {
  return motion.ref[0][quadrant] < 0 ? 1 : motion.ref[1][quadrant] < 0 ? 0 : 2;
}

// Table 7-11, 7-13 and 7-14, as MbInfo has the values.
template <class Pel>
uint8_t mb_type(const SliceMbContext<Pel>& mb, const CodedCandidate<Pel>& c, uint8_t cbp) {
  static constexpr uint8_t kTwoParts[9] = {0, 4, 8, 6, 2, 10, 12, 14, 16};
  const Motion& motion = c.inter.motion;
  if ((c.type & (kMbSkip | kMbDirect)) != 0) return 0;
  if ((c.type & kMbInter8x8) != 0) return mb.is_b ? 22 : 4;
  if ((c.type & kMbInterLarge) != 0) {
    const PartShape shape = c.inter.shape;
    if (!mb.is_b) return static_cast<uint8_t>(1 + shape);
    if (shape == kPart16x16) return static_cast<uint8_t>(1 + direction(motion, 0));
    const int second = shape == kPart16x8 ? 2 : 1;
    return static_cast<uint8_t>(kTwoParts[3 * direction(motion, 0) + direction(motion, second)] + shape + 3);
  }
  const int first = mb.is_b ? 23 : mb.is_p ? 6 : 0;
  if ((c.type & kMbINxN) != 0) return static_cast<uint8_t>(first);
  return static_cast<uint8_t>(first + 1 + c.luma.mode16x16 + 4 * (cbp >> 4) + ((cbp & 15) != 0 ? 12 : 0));
}

void write_vector_differences(const InterCandidate& inter, MbInfo& info) {
  for (int list = 0; list < 2; ++list)
    for (int q = 0; q < 4; ++q) {
      if (inter.motion.ref[list][q] < 0) continue;
      const MotionVector v = inter.motion.mv[list][q], p = inter.predictor[list][q];
      info.mvd[list][q] = {static_cast<int16_t>(v.x - p.x), static_cast<int16_t>(v.y - p.y)};
    }
}

template <class Pel>
void copy_out(SliceMbContext<Pel>& mb, int component, const Pel* samples) {
  const int c = component != 0;
  const int width = c ? mb.chroma_width() : 16, height = c ? mb.chroma_height() : 16;
  mb.pixel->copy.strided[width >> 3](mb.recon[component], samples, mb.step[c], width, height);
}

}  // namespace

template <class Pel>
int16_t* write_syntax(const SliceMbContext<Pel>& mb, const CodedCandidate<Pel>& c, MbInfo& info,
                      int16_t* levels) {
  const bool skipped = (c.type & kMbSkip) != 0, intra = (c.type & kMbIntra) != 0;
  info = {};
  info.flags = mb.flags | c.type;
  info.cbp = skipped ? 0 : static_cast<uint8_t>(c.luma.job.cbp | c.chroma.job.chroma_cbp);
  if (mb.chroma_format == 0) info.cbp &= 15;
  info.mb_type = mb_type(mb, c, info.cbp);
  info.part_shape = intra ? kPart16x16 : c.inter.shape;
  info.chroma_pred_mode = intra && mb.chroma_format != 0 ? c.chroma.intra_mode : 0;
  info.qp = static_cast<int8_t>(mb.qp);
  info.mb_a = locate(mb, -1, 0).address;
  info.mb_b = locate(mb, 0, -1).address;
  if ((c.type & kMbINxN) != 0) {
    std::memcpy(info.intra_mode, c.luma.intra_mode, 16);
    std::memcpy(info.intra_mode_pred, c.luma.intra_mode_pred, 16);
  } else {
    std::memset(info.intra_mode, kDc, 16);
    std::memset(info.intra_mode_pred, kDc, 16);
  }
  if (intra)
    std::memset(info.ref_idx, -1, sizeof(info.ref_idx));
  else
    std::memcpy(info.ref_idx, c.inter.motion.ref, sizeof(info.ref_idx));
  if ((c.type & (kMbInterLarge | kMbInter8x8)) != 0) write_vector_differences(c.inter, info);

  if (skipped) return levels;
  pack_luma(c.luma.job, c.type, mb.quant4x4.cabac, info, levels);
  if (mb.chroma_format != 0) pack_chroma(c.chroma.job, mb.chroma_format, info, levels);
  return levels;
}

template <class Pel>
int16_t* commit(SliceMbContext<Pel>& mb, int16_t* levels) {
  const CodedCandidate<Pel> best{mb.best_type, mb.luma.best(), mb.chroma.best(), mb.inter.best()};
  MbInfo& info = mb.records.info[static_cast<size_t>(mb.address)];
  levels = write_syntax(mb, best, info, levels);

  MbMotion& motion = mb.motion[mb.address];
  motion.flags = info.flags;
  std::memcpy(motion.ref_idx, info.ref_idx, sizeof(motion.ref_idx));
  if ((best.type & kMbIntra) != 0)
    std::memset(motion.mv, 0, sizeof(motion.mv));
  else
    std::memcpy(motion.mv, best.inter.motion.mv, sizeof(motion.mv));

  copy_out(mb, 0, best.luma.job.recon);
  for (int c = 0; c < 2 && mb.chroma_format != 0; ++c) copy_out(mb, c + 1, best.chroma.job.plane[c].recon);
  if (mb.on.trial_coding) mb.rate_start = mb.rate_best;
  return levels;
}

#define H264OUT_INSTANTIATE(Pel)                                                                             \
  template int16_t* write_syntax(const SliceMbContext<Pel>&, const CodedCandidate<Pel>&, MbInfo&, int16_t*); \
  template int16_t* commit(SliceMbContext<Pel>&, int16_t*);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

/*
 * Packs the levels of one macroblock into a run of 16-bit entries and then trims its syntax to
 * match what was packed. pack_levels() clears the counters and has a Packer append the blocks that
 * `cbp` names: luma DC, luma, chroma DC, chroma AC. Levels are put in scan order on the way, and
 * coded_bits records which blocks are not empty. settle_pattern() derives `cbp` from those bits,
 * so it has to run second.
 */
#include "reader/level_packing.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "h264/scans.h"

namespace h264out {
namespace {

// Returns a mask of sixteen levels: bit i is set if level i is not 0.
uint32_t nonzero_levels(const int16_t* levels) {
  // The saturating pack keeps nonzero levels nonzero: 256 becomes 127, where plain truncation to a
  // byte would give 0.
  const auto* const halves = reinterpret_cast<const __m128i*>(levels);
  const __m128i bytes = _mm_packs_epi16(_mm_loadu_si128(halves), _mm_loadu_si128(halves + 1));
  return 0xffff & ~static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, __m128i{})));
}

// Appends a block to the coefficient stream, and returns how many levels it has.
uint8_t append(const int16_t* levels, int size, int16_t*& out) {
  // A block is one mask word per sixteen positions, followed by its nonzero levels. The levels 5,
  // 0, -1 and then zeros become the mask 0b101, 5, -1, and `out` moves on by three.
  const int sets = (size + 15) / 16;
  int16_t* const begin = out + sets;
  int16_t* end = begin;
  std::fill_n(out, sets, int16_t{0});
  for (int i = 0; i < size; ++i) {
    if (levels[i] == 0) continue;
    out[i / 16] |= static_cast<int16_t>(1 << i % 16);
    *end++ = levels[i];
  }
  // An empty block takes no space: `out` stays, and the next block overwrites the cleared mask
  // words.
  if (end != begin) out = end;
  return static_cast<uint8_t>(end - begin);
}

class Packer {
 public:
  Packer(MbInfo& mb, bool cabac, int16_t* out)
      : mb_(mb), cabac_(cabac), field_((mb.flags & kMbField) != 0), out_(out) {}

  void luma(const MbLevels& levels) {
    const bool whole = (mb_.flags & kMbI16x16) != 0;
    if (whole) dc(0, levels.luma_dc, 16);
    // Each turn clears the lowest set bit, so 0b1010 visits quadrants 1 and 3.
    for (uint32_t rest = mb_.cbp & 15u; rest != 0; rest &= rest - 1) {
      const int q = std::countr_zero(rest);
      if ((mb_.flags & kMbTransform8x8) != 0) {
        quadrant8x8(q, levels.luma + 64 * q);
        continue;
      }
      for (int i = 4 * q; i < 4 * q + 4; ++i) block4x4(0, decoded_block(i), levels.luma + 16 * i, whole);
    }
  }

  void chroma(const MbLevels& levels, int blocks) {
    for (int c = 0; c < 2 && mb_.cbp >= 16; ++c) dc(c + 1, levels.chroma_dc[c], blocks);
    for (int c = 0; c < 2 && mb_.cbp >= 32; ++c)
      for (int i = 0; i < blocks; ++i) block4x4(c + 1, block_index(i & 1, i >> 1), levels.chroma[c][i], true);
  }

  int16_t* samples(const MbLevels& levels, int chroma_samples) {
    std::memset(mb_.total_coeff, 16, sizeof(mb_.total_coeff));
    std::memset(mb_.total_coeff_dc, 16, sizeof(mb_.total_coeff_dc));
    out_ = std::copy_n(levels.luma, 256, out_);
    for (const auto& plane : levels.chroma) out_ = std::copy_n(plane[0], chroma_samples, out_);
    return out_;
  }

  int16_t* end() const { return out_; }

 private:
  void dc(int plane, const int16_t* sent, int count) {
    int16_t levels[16] = {};
    std::copy_n(sent, count, levels);
    mb_.total_coeff_dc[plane] = append(levels, 16, out_);
    mb_.coded_bits[plane] |= mb_.total_coeff_dc[plane] != 0;
  }

  void block4x4(int plane, int block, const int16_t* levels, bool dc_apart) {
    if (nonzero_levels(levels) == 0) return;
    const uint8_t* const scan = h264::kScan4x4[field_];
    int16_t scanned[17];
    scanned[16] = 0;
    for (int i = 0; i < 16; ++i) scanned[i] = levels[scan[i]];
    // With the DC level sent apart, the block starts at scan position 1, and the extra zero in
    // scanned[16] fills its sixteenth place.
    mb_.total_coeff[plane][block] = append(scanned + dc_apart, 16, out_);
    mb_.coded_bits[plane] |= 2u << block;
  }

  void quadrant8x8(int q, const int16_t* levels) {
    if ((nonzero_levels(levels) | nonzero_levels(levels + 16) | nonzero_levels(levels + 32) |
         nonzero_levels(levels + 48)) == 0)
      return;
    const int first = decoded_block(4 * q);
    const uint8_t* const scan = h264::kScan8x8[field_];
    int16_t scanned[64];
    // Bit 0 stands for the DC block and bit b + 1 for block b. The mask covers blocks 0, 1, 4 and
    // 5 from `first`, a 2x2 square in rows of four.
    mb_.coded_bits[0] |= 0b110011u << (first + 1);
    if (cabac_) {
      for (int i = 0; i < 64; ++i) scanned[i] = levels[scan[i]];
      mb_.total_coeff[0][first] = append(scanned, 64, out_);
      return;
    }
    // Part i has the scan positions i, i + 4, ... (7.3.5.3.3).
    for (int i = 0; i < 64; ++i) scanned[i] = levels[scan[i % 16 * 4 + i / 16]];
    // A part may be empty and count 0 although coded_bits marks the whole quadrant.
    for (int i = 0; i < 4; ++i)
      mb_.total_coeff[0][first + decoded_block(i)] = append(scanned + 16 * i, 16, out_);
  }

  MbInfo& mb_;
  const bool cabac_, field_;
  int16_t* out_;
};

}  // namespace

int16_t* pack_levels(MbInfo& mb, const MbLevels& levels, int chroma_format_idc, bool cabac, int16_t* out) {
  std::memset(mb.coded_bits, 0, sizeof(mb.coded_bits));
  std::memset(mb.total_coeff, 0, sizeof(mb.total_coeff));
  std::memset(mb.total_coeff_dc, 0, sizeof(mb.total_coeff_dc));
  Packer packer(mb, cabac, out);
  if ((mb.flags & kMbIPcm) != 0) return packer.samples(levels, 32 << chroma_format_idc);
  packer.luma(levels);
  if (chroma_format_idc != kChroma400) packer.chroma(levels, 2 << chroma_format_idc);
  return packer.end();
}

void settle_pattern(MbInfo& mb, SliceType slice, bool keep_qp) {
  if ((mb.flags & (kMbIPcm | kMbSkip)) != 0) return;
  const bool had_pattern = mb.cbp != 0;
  // The shift drops the DC bit. In chroma, a value of 1 means DC only, and anything above it means
  // AC levels.
  const uint32_t luma = mb.coded_bits[0] >> 1, chroma = mb.coded_bits[1] | mb.coded_bits[2];
  int cbp = chroma > 1 ? 32 : chroma != 0 ? 16 : 0;
  if ((mb.flags & kMbI16x16) != 0) {
    // In I_16x16 macroblocks, the coded block pattern is part of mb_type (Table 7-11).
    const int first = slice == kSliceI ? 1 : slice == kSliceP ? 7 : 24;
    if (luma != 0) cbp |= 15;
    mb.mb_type =
        static_cast<uint8_t>(first + (mb.mb_type - first) % 4 + 4 * (cbp >> 4) + (luma != 0 ? 12 : 0));
  } else {
    for (int q = 0; q < 4; ++q)
      if ((luma >> decoded_block(4 * q) & 0b110011) != 0) cbp |= 1 << q;
    // Outside I_16x16, a QP difference is only sent with a pattern that is not 0, so an empty
    // chroma DC pattern stands in to carry it.
    if (cbp == 0 && had_pattern && keep_qp) cbp = 16;
    if ((cbp & 15) == 0 && (mb.flags & kMbIntra) == 0) mb.flags &= ~uint32_t{kMbTransform8x8};
  }
  mb.cbp = static_cast<uint8_t>(cbp);
}

}  // namespace h264out

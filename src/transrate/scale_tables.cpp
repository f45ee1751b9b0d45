/*
 * Prepares the scaling factors of a picture parameter set for the whole range of QPs, so that a
 * lookup is all that a macroblock costs. build() first multiplies the scaling lists by the norm
 * factors for the six remainders of QP / 6, then fills the chroma QPs, and last the rows, which
 * read both. It returns early if its inputs equal those of the last call.
 */
#include "transrate/scale_tables.h"

#include <algorithm>

#include "h264/quant_constants.h"

namespace h264out {
namespace {

int chroma_qp_of(const SeqParams& seq, const PicParams& pic, int component, int qp) {
  const int offset = component == 0 ? pic.chroma_qp_index_offset : pic.second_chroma_qp_index_offset;
  const int index = std::clamp(qp + offset, -6 * seq.bit_depth_chroma_minus8, kMaxQp);
  // The table starts at 0. Negative indices, which occur with more than 8 bits, stand for
  // themselves.
  return index < 0 ? index : h264::kChromaQp[index];
}

}  // namespace

void ScaleTables::fill_factors() {
  for (int rem = 0; rem < 6; ++rem) {
    for (size_t list = 0; list < 6; ++list)
      for (size_t i = 0; i < 16; ++i)
        factors4x4_[list][rem][i] =
            static_cast<uint16_t>(source_.list4x4[list][i] * h264::kNormAdjust4x4[rem][i]);
    for (size_t list = 0; list < 2; ++list)
      for (size_t i = 0; i < 64; ++i)
        factors8x8_[list][rem][i] =
            static_cast<uint16_t>(source_.list8x8[list][i] * h264::kNormAdjust8x8[rem][i]);
  }
}

MbScales ScaleTables::scales_at(int qp, int set) const {
  const auto factor4x4 = [this](int list, int qp_prime) {
    return LevelScales{factors4x4_[list][qp_prime % 6], qp_prime / 6};
  };
  const auto dc = [](const LevelScales& scales) { return scales.factor[0] << scales.qp_per; };
  // The rows begin at QP -12 for any bit depth. With 8 bits such a QP would make a negative index,
  // so it counts as 0.
  const int luma = std::max(qp + 6 * (source_.bit_depth[0] - 8), 0);
  MbScales scales = {.luma4x4 = factor4x4(3 * set, luma),
                     .luma8x8 = {factors8x8_[set][luma % 6], luma / 6},
                     .chroma = {},
                     .luma_dc = dc(factor4x4(3 * set, luma)),
                     .chroma_dc = {}};
  for (int c = 0; c < 2; ++c) {
    // Each set has three lists, for Y, Cb and Cr: Cr of the inter set takes list 3 + 1 + 1 = 5.
    const int chroma = chroma_qp(c, qp) + 6 * (source_.bit_depth[1] - 8), list = 3 * set + 1 + c;
    scales.chroma[c] = factor4x4(list, chroma);
    scales.chroma_dc[c] = dc(factor4x4(list, source_.chroma_format_idc == kChroma422 ? chroma + 3 : chroma));
  }
  return scales;
}

void ScaleTables::build(const SeqParams& seq, const PicParams& pic) {
  const Source source = {.list4x4 = pic.scaling.list4x4,
                         .list8x8 = pic.scaling.list8x8,
                         .chroma_offset = {pic.chroma_qp_index_offset, pic.second_chroma_qp_index_offset},
                         .bit_depth = {seq.bit_depth_luma_minus8 + 8, seq.bit_depth_chroma_minus8 + 8},
                         .chroma_format_idc = seq.chroma_format_idc};
  // Without built_, a first call whose inputs equal the initial source_ would leave the tables
  // unfilled.
  if (built_ && source == source_) return;
  source_ = source;
  built_ = true;
  fill_factors();
  for (int i = 0; i < kQps; ++i) {
    for (int c = 0; c < 2; ++c)
      chroma_qp_[c][i] = static_cast<int8_t>(chroma_qp_of(seq, pic, c, i + kLowestQp));
    for (int set = 0; set < 2; ++set) rows_[set][i] = scales_at(i + kLowestQp, set);
  }
}

}  // namespace h264out

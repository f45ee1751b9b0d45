#include "slice/row_encoder.h"

#include "settings/video_types.h"
#include "slice/mb_commit.h"
#include "slice/mb_setup.h"
#include "slice/mode_decision.h"

namespace h264out {
namespace {

// Whether intra refresh includes a macroblock row. Pairs of an MBAFF picture belong to their upper row.
template <class Pixel>
bool must_be_intra(const SliceMbContext<Pixel>& mb, int row) {
  const int first = mb.picture->refresh_row;
  return first >= 0 && mb.is_reference && refresh_band(*mb.params).contains(first, row);
}

// The QP that rate control has planned for a macroblock, with the offset for intra refresh.
template <class Pixel>
int mapped_qp(const SliceMbContext<Pixel>& mb, int column, int row) {
  const InternalSettings& settings = mb.params->settings;
  const int qp = mb.picture->mb_qp_map[row * mb.syntax.width + column];
  return mb.force_intra ? std::max(std::min(qp + settings.AIRQPOffset, settings.QuantMax), settings.QuantMin)
                        : qp;
}

// A lossless sequence has no transform, so levels are of no use: a macroblock is either predicted exactly, or
// sent as it is.
template <class Pixel>
void decide_without_loss(SliceMbContext<Pixel>& mb) {
  set_macroblock_qp(mb, 0);
  decide_macroblock(mb);
  const BlockCodeJob<Pixel>& luma = mb.luma.best().job;
  const ChromaCodeJob<Pixel>& chroma = mb.chroma.best().job;
  const int chroma_samples = mb.chroma_format != kChroma400 ? mb.chroma_width() * mb.chroma_height() : 0;
  bool exact = luma.cbp == 0 && !luma.dc_nonzero && std::equal(luma.recon, luma.recon + 256, mb.source[0]);
  for (int c = 0; c < 2 && chroma_samples != 0; ++c)
    exact = exact && chroma.chroma_cbp == 0 &&
            std::equal(mb.source[c + 1], mb.source[c + 1] + chroma_samples, chroma.plane[c].recon);
  if (exact || (mb.picture->skip_picture && mb.lists() != 0)) return;
  mb.best_type = kMbIPcm;
  mb.best_bits = 256u * mb.syntax.bit_depth_luma + 2u * chroma_samples * mb.syntax.bit_depth_chroma;
}

// The size of the macroblock, to compare it with the cap. Near the cap modelled rates are not exact enough,
// and the macroblock is coded on trial.
template <class Pixel>
uint32_t bits_to_cap(const SliceMbContext<Pixel>& mb) {
  if (mb.on.trial_coding || mb.best_bits < mb.bit_cap * 2 / 3) return mb.best_bits;
  int16_t levels[kMbCoeffs444];
  MbInfo info;
  write_syntax(mb, CodedCandidate<Pixel>{mb.best_type, mb.luma.best(), mb.chroma.best(), mb.inter.best()},
               info, levels);
  MbRateState state(mb.syntax);
  return count_macroblock_bits(mb.syntax, state, info, mb.address, levels) / kRateUnit;
}

template <class Pixel>
void decide_under_cap(SliceMbContext<Pixel>& mb, int qp) {
  for (;;) {
    set_macroblock_qp(mb, qp);
    decide_macroblock(mb);
    const uint32_t bits = bits_to_cap(mb);
    if (bits <= mb.bit_cap || mb.qp == kMaxQp || mb.picture->skip_picture) return;
    // The further above the cap, the larger the step.
    qp = mb.qp + (bits > mb.bit_cap * 9 / 8 ? 8 : bits > mb.bit_cap * 33 / 32 ? 3 : 1);
  }
}

template <class Pixel>
int16_t* encode_macroblock(SliceMbContext<Pixel>& mb, int qp, RowTotals& totals, int16_t* levels) {
  if (mb.params->seq.qpprime_y_zero_transform_bypass_flag)
    decide_without_loss(mb);
  else
    decide_under_cap(mb, qp);
  if (!mb.picture->skip_picture) totals.bits += mb.best_bits;
  totals.qp_sum += static_cast<uint32_t>(mb.qp);
  totals.min_qp = std::min(totals.min_qp, static_cast<uint32_t>(mb.qp));
  totals.max_qp = std::max(totals.max_qp, static_cast<uint32_t>(mb.qp));
  return commit(mb, levels);
}

// Whether lines of the same field resemble each other more than neighbouring lines do.
template <class Pixel>
bool is_field_pair(SliceMbContext<Pixel>& mb, int column, int pair_row) {
  const CodingParams& params = *mb.params;
  const int x = 16 * column, y = 32 * pair_row;
  if (mb.picture->skip_picture || y >= params.luma.height - 31) return false;
  if (video_type_has(params.settings.VideoType, kTypeCheapMbaff) && params.settings.RDOMode == kModelledRates)
    return false;
  const ptrdiff_t stride = params.luma.stride;
  const Pixel* const lines = mb.picture->source_planes.template plane<Pixel>(0) + y * stride + x;
  const auto difference = [&](int line, int distance, int step, int count) {
    const Pixel* const from = lines + line * stride;
    return static_cast<int32_t>(
        mb.pixel->sad.strided[kWidth16](from, from + distance * stride, step * stride, step * stride, count));
  };
  const int32_t neighbours = (difference(0, 1, 1, 16) >> 1) + (difference(16, 1, 1, 16) >> 1);
  return neighbours - difference(0, 2, 2, 8) - difference(17, 2, 2, 8) > 0;
}

}  // namespace

template <class Pixel>
RowTotals encode_row(SliceMbContext<Pixel>& mb, WavefrontRow& row, int16_t* levels) {
  RowTotals totals;
  const int unit = mb.mbaff ? 2 : 1;
  const int32_t first = mb.slice->first_mb + row.first_cell() * unit;
  const int picture_row = first / unit / mb.syntax.width;
  for (int column = row.first_column(); column < row.end_column(); ++column) {
    row.wait_for_above(column);
    const int32_t address = first + (column - row.first_column()) * unit;
    const bool field_pair = mb.mbaff && is_field_pair(mb, column, picture_row);
    mb.force_intra = must_be_intra(mb, unit * picture_row);
    for (int i = 0; i < unit; ++i) {
      begin_macroblock(mb, address + i, field_pair);
      levels = encode_macroblock(mb, mapped_qp(mb, column, unit * picture_row + i), totals, levels);
    }
    row.publish(column);
  }
  return totals;
}

template RowTotals encode_row(SliceMbContext<uint8_t>&, WavefrontRow&, int16_t*);
template RowTotals encode_row(SliceMbContext<uint16_t>&, WavefrontRow&, int16_t*);

}  // namespace h264out

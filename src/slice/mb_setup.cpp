#include "slice/mb_setup.h"

#include <cmath>

#include "h264/mbaff_neighbours.h"
#include "h264/quant_constants.h"
#include "settings/video_types.h"
#include "slice/source_cleanup.h"

namespace h264out {
namespace {

DecisionSwitches switches(const CodingParams& params, const EncPicture& picture) {
  const InternalSettings& s = params.settings;
  const bool reference = picture.is(kPicReference);
  // 2: in pictures that are not referred to.
  const auto in_force = [&](int32_t setting) { return setting == 2 ? !reference : setting != 0; };
  const bool intra = picture.type == kPictureI;
  DecisionSwitches on;
  on.fast_intra = in_force(s.FastIntraDecision);
  on.fast_inter = in_force(s.FastInterDecision);
  on.fast_partitions = in_force(s.FastSBME);
  on.fast_references = in_force(s.FastMRME);
  on.trial_coding = s.RDOMode == 3 || (s.RDOMode == 2 && reference);
  on.hadamard = in_force(s.HadamardTransform);
  on.chroma_hadamard = on.hadamard && params.seq.chroma_format_idc != 0;
  on.subpel = s.SubPelMode != 3 ? s.SubPelMode : reference ? 2 : 1;
  on.partitions = video_type_has(s.VideoType, kTypeShallowPartitions) ? 1 : s.SubBlockMode;
  on.intra16x16 = (intra ? s.EnableIntra_16x16 : s.EnableInter_16x16) != 0;
  on.intra8x8 = (intra ? s.EnableIntra_8x8 : s.EnableInter_8x8) != 0;
  on.intra4x4 = (intra ? s.EnableIntra_4x4 : s.EnableInter_4x4) != 0;
  on.transform8x8 = s.TransformType >= 1;
  on.transform4x4 = s.TransformType <= 1;
  // Where vectors are whole samples, speed is what counts: one transform will do.
  if (on.subpel == 0 && on.fast_inter && on.fast_intra && on.transform8x8) {
    on.transform4x4 = false;
    on.intra4x4 &= intra || !on.intra8x8;
  }
  // Intra refresh needs at least one kind.
  if (!on.intra16x16 && !on.intra8x8 && !on.intra4x4)
    (s.TransformType == 2 ? on.intra8x8 : on.intra16x16) = true;
  return on;
}

// Slices are runs of addresses, so what lies before the slice is another one's.
template <class Pel>
void find_neighbours(SliceMbContext<Pel>& mb, int column) {
  const int32_t width = mb.syntax.width;
  const int32_t unit = mb.mbaff ? 2 : 1;
  const int32_t current = mb.address & ~(unit - 1);
  const bool first = column == 0, last = column == width - 1;
  const int32_t above = current - width * unit;
  const int32_t at[4] = {first ? -1 : current - unit, above, last ? -1 : above + unit,
                         first ? -1 : above - unit};
  for (int n = 0; n < 4; ++n) {
    const bool available = at[n] >= mb.slice->first_mb;
    mb.neighbour[n] = available ? at[n] : -1;
    if (available) mb.flags |= kMbHasA << n;
  }
}

template <class Pel>
Pel* plane_row(const Planes& planes, int component, ptrdiff_t stride, int line) {
  return planes.plane<Pel>(component) + line * stride;
}

}  // namespace

template <class Pel>
void begin_picture(SliceMbContext<Pel>& mb, const EncPicture& picture, const SliceTools& tools,
                   const SliceInfo& slice, int slice_index, const SliceSyntax& syntax) {
  const CodingParams& params = *picture.params;
  mb.picture = &picture;
  mb.params = &params;
  mb.tools = &tools;
  mb.slice = &slice;
  mb.slice_index = slice_index;
  mb.syntax = syntax;
  mb.motion = picture.recon->motion;
  mb.on = switches(params, picture);
  mb.metric = mb.on.hadamard ? &mb.pixel->satd : &mb.pixel->sad;
  mb.is_p = picture.type == kPictureP;
  mb.is_b = picture.type >= kPictureB;
  mb.is_reference = picture.is(kPicReference);
  mb.mbaff = params.seq.mb_adaptive_frame_field_flag;
  mb.chroma_format = params.seq.chroma_format_idc;
  mb.max_luma = (1 << params.settings.BitDepthLuma) - 1;
  mb.max_chroma = (1 << params.settings.BitDepthChroma) - 1;

  // The largest size that A.3.1 allows, with some room where the rates are only modelled.
  static constexpr int kChromaSamples[4] = {0, 128, 256, 512};
  const int raw_bits =
      256 * params.settings.BitDepthLuma + kChromaSamples[mb.chroma_format] * params.settings.BitDepthChroma;
  mb.bit_cap = static_cast<uint32_t>(mb.on.trial_coding ? raw_bits : raw_bits * 105 / 100);

  const bool cabac = picture.pps->entropy_coding_mode_flag;
  const bool small_levels = !cabac && params.seq.profile_idc < 100;
  for (QuantParams* quant : {&mb.quant4x4, &mb.quant8x8, &mb.quant_chroma[0], &mb.quant_chroma[1]}) {
    const bool luma = quant == &mb.quant4x4 || quant == &mb.quant8x8;
    quant->max_sample = static_cast<uint16_t>(luma ? mb.max_luma : mb.max_chroma);
    quant->cabac = cabac;
    quant->max_dc_level = small_levels ? kMaxDcLevelPrefix15 : kMaxLevel;
  }
  mb.qp = -1;
  if (mb.on.trial_coding)
    mb.rate_start.emplace(mb.syntax);
  else
    mb.rate_start.reset();
}

template <class Pel>
void begin_macroblock(SliceMbContext<Pel>& mb, int32_t address, bool field_pair) {
  const CodingParams& params = *mb.params;
  const EncPicture& picture = *mb.picture;
  const int32_t width = mb.syntax.width;
  const int32_t cell = mb.mbaff ? address >> 1 : address;
  const int column = cell % width, row = cell / width;
  const bool bottom_of_pair = mb.mbaff && (address & 1) != 0;
  mb.address = address;
  mb.field = picture.is_field() || field_pair;
  mb.bottom_field = picture.is_bottom() || (field_pair && bottom_of_pair);
  mb.flags = static_cast<uint32_t>(mb.slice_index) << kMbSliceShift;
  if (mb.field) mb.flags |= kMbField;
  find_neighbours(mb, column);
  mb.refs = &picture.refs[field_pair ? 1 + bottom_of_pair : mb.field];
  for (QuantParams* quant : {&mb.quant4x4, &mb.quant8x8, &mb.quant_chroma[0], &mb.quant_chroma[1]})
    quant->field_scan = mb.field;

  mb.x = 16 * column;
  mb.y = !mb.mbaff ? 16 * row : field_pair ? 16 * row : 32 * row + 16 * bottom_of_pair;
  const PlaneGeometry* geometry[2] = {&params.luma, &params.chroma};
  const int height[2] = {16, mb.chroma_height()}, cell_width[2] = {16, mb.chroma_width()};
  const Pel* from[3] = {};
  for (int component = 0; component < (mb.chroma_format == 0 ? 1 : 3); ++component) {
    const int c = component != 0;
    const ptrdiff_t stride = geometry[c]->stride;
    mb.step[c] = stride << mb.field;
    const int pair_line = 2 * row * height[c] + (field_pair ? bottom_of_pair : height[c] * bottom_of_pair);
    const int line = mb.mbaff ? pair_line : (row * height[c]) << mb.field;
    mb.recon[component] =
        plane_row<Pel>(picture.recon->planes, component, stride, line) + column * cell_width[c];
    from[component] = plane_row<Pel>(picture.source_planes, component, stride, line) + column * cell_width[c];
    mb.pixel->copy.strided[cell_width[c] >> 3](mb.source[component], from[component], cell_width[c],
                                               mb.step[c], height[c]);
  }
  clean_source(mb);
}

template <class Pel>
void set_qp(SliceMbContext<Pel>& mb, int qp) {
  // 2^(k / 6), rounded, for QPs from 12 on.
  static constexpr uint8_t kPredictionLambda[40] = {1,  1,  1,  1,  2,  2,  2,  2,  3,  3,  3,  4,  4,  4,
                                                    5,  6,  6,  7,  8,  9,  10, 11, 13, 14, 16, 18, 20, 23,
                                                    25, 29, 32, 36, 40, 45, 51, 57, 64, 72, 81, 91};
  const CodingParams& params = *mb.params;
  const InternalSettings& settings = params.settings;
  qp = std::clamp(qp, 0, 51);
  if (qp == mb.qp) return;
  mb.qp = qp;
  mb.lambda_me = motion_lambda(qp);
  const int lambda = mb.on.hadamard ? kPredictionLambda[std::max(qp - 12, 0)] : mb.lambda_me;
  mb.lambda_pred = mb.on.hadamard ? 2 * lambda : lambda;
  const auto smaller = [&](uint32_t cost) { return mb.on.fast_partitions ? cost * 170 >> 8 : cost >> 1; };
  mb.me_stop_cap[0] = 64u * static_cast<uint32_t>(mb.lambda_me);
  mb.pred_stop_cost[0] = std::min(64u * static_cast<uint32_t>(lambda), 200u);
  for (int size = 1; size < 3; ++size) {
    mb.me_stop_cap[size] = smaller(mb.me_stop_cap[size - 1]);
    mb.pred_stop_cost[size] = smaller(mb.pred_stop_cost[size - 1]);
  }

  // Pictures that others are predicted from deserve more bits.
  mb.lambda_mode = CodingParams::lambda[static_cast<size_t>(qp)];
  const bool precious = mb.is_b ? false : mb.is_p ? settings.BFramesCount > 0 : settings.MaxIntraPeriod != 1;
  if (precious) mb.lambda_mode = 2 * mb.lambda_mode / 3;
  mb.cost_floor = 6u * static_cast<uint32_t>(mb.lambda_mode);

  const QuantSlice slice = mb.is_b ? QuantSlice::b : mb.is_p ? QuantSlice::p : QuantSlice::i;
  const QuantTables& tables =
      mb.tools->quant[static_cast<size_t>(mb.picture->pps - params.pic_params.data())];
  tables.select_luma4x4(mb.quant4x4, qp, slice);
  tables.select_luma8x8(mb.quant8x8, qp, slice);
  for (int c = 0; c < 2 && mb.chroma_format != 0; ++c) {
    tables.select_chroma(mb.quant_chroma[c], c, chroma_qp(*mb.picture, c, qp), slice,
                         mb.picture->coarse_chroma);
    mb.quant_chroma[c].chroma_set = slice != QuantSlice::i;
  }
}

template <class Pel>
BlockLocation locate_in_pairs(const SliceMbContext<Pel>& mb, int x, int y) {
  const bool bottom = (mb.address & 1) != 0;
  const h264::MbaffPair pair = h264::mbaff_pair(mb.field, bottom, x, y, 16, 16);
  int32_t top = -1;
  switch (pair) {
    case h264::MbaffPair::current:
      top = mb.address & ~1;
      break;
    case h264::MbaffPair::a:
      top = mb.neighbour[kMbA];
      break;
    case h264::MbaffPair::b:
      top = mb.neighbour[kMbB];
      break;
    case h264::MbaffPair::c:
      top = mb.neighbour[kMbC];
      break;
    case h264::MbaffPair::d:
      top = mb.neighbour[kMbD];
      break;
    case h264::MbaffPair::none:
      break;
  }
  if (top < 0) return {};
  const bool pair_field = pair == h264::MbaffPair::current
                              ? mb.field
                              : (mb.records.info[static_cast<size_t>(top)].flags & kMbField) != 0;
  const h264::MbaffLocation location = h264::mbaff_location(mb.field, bottom, pair_field, pair, y, 16);
  return {top + location.bottom, static_cast<uint8_t>((x & 15) >> 2),
          static_cast<uint8_t>(location.row >> 2)};
}

int chroma_qp(const EncPicture& picture, int component, int qp) {
  const PicParams& pps = *picture.pps;
  const int offset = component == 0 ? pps.chroma_qp_index_offset : pps.second_chroma_qp_index_offset;
  const int index = std::clamp(qp + offset, -6 * picture.params->seq.bit_depth_chroma_minus8, 51);
  return index < 0 ? index : h264::kChromaQp[index];
}

#define H264OUT_INSTANTIATE(Pel)                                                                            \
  template void begin_picture(SliceMbContext<Pel>&, const EncPicture&, const SliceTools&, const SliceInfo&, \
                              int, const SliceSyntax&);                                                     \
  template void begin_macroblock(SliceMbContext<Pel>&, int32_t, bool);                                      \
  template void set_qp(SliceMbContext<Pel>&, int);                                                          \
  template BlockLocation locate_in_pairs(const SliceMbContext<Pel>&, int, int);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

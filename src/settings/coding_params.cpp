/*
 * Turns clamped settings and a frame size into the complete record that pictures are coded with.
 * Geometry and level come first, the sequence parameter set is built from them, and the picture
 * parameter sets read that sequence set, so the steps cannot be swapped. An update of the coding
 * tools alone copies an existing record and leaves its parameter sets as they were.
 */
#include "settings/coding_params.h"

#include <algorithm>

#include "settings/level_choice.h"
#include "settings/scaling_lists.h"
#include "settings/sequence_params.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

// 10.88 x 2^((QP - 12) / 3), rounded in two steps. Up to QP 12 it is constant.
constexpr std::array<int32_t, kMaxQp + 1> mode_lambdas() {
  constexpr double kCubeRoots[3] = {1.0, 1.2599210498948732, 1.5874010519681994};
  std::array<int32_t, kMaxQp + 1> lambdas{};
  for (int qp = 0; qp <= kMaxQp; ++qp) {
    const int steps = std::max(qp - 12, 0);
    // The first step rounds to a whole number of hundredths, the second scales and truncates. QP
    // 13 has one step: 125.99 becomes 126, and 126 x 1088 / 10000 gives 13. QP 15 has three steps:
    // 200 gives 21.
    const auto scaled = static_cast<int64_t>(100.0 * (1 << steps / 3) * kCubeRoots[steps % 3] + 0.5);
    lambdas[qp] = static_cast<int32_t>(scaled * 1088 / 10000);
  }
  return lambdas;
}

SeqExtParams sequence_extension(const InternalSettings& settings) {
  SeqExtParams ext;
  ext.aux_format_idc = settings.AuxFormatIdc;
  ext.bit_depth_aux_minus8 = settings.BitDepthAux - 8;
  ext.alpha_incr_flag = settings.AlphaIncrFlag;
  ext.alpha_opaque_value = settings.AlphaOpaqueValue;
  ext.alpha_transparent_value = settings.AlphaTransparentValue;
  return ext;
}

// num_ref_idx_lX_default_active_minus1; `limit` is the host's in the same unit, -1 for none.
int32_t default_active_minus1(int32_t frames, bool fields, int32_t limit) {
  // A frame counts as two references when pictures are fields: 4 frames give 8 - 1 = 7, and a
  // limit of 3 lowers that to 3. No frames would give -1, so the result is held at 0.
  const int32_t active = std::max((frames << (fields ? 1 : 0)) - 1, 0);
  return limit < 0 ? active : std::min(active, limit);
}

PicParams picture_params(const InternalSettings& settings, const SeqParams& seq) {
  PicParams pps;
  pps.entropy_coding_mode_flag = settings.EntropyMode == kEntropyCabac;
  pps.bottom_field_pic_order_in_frame_present_flag = settings.BottomFieldPocPresent != 0;
  pps.num_ref_idx_l0_default_active_minus1 =
      default_active_minus1(settings.NumRefFrames, seq.field_pic_coding, settings.MaxL0Active);
  pps.num_ref_idx_l1_default_active_minus1 = default_active_minus1(
      settings.BFramesCount > 0 ? settings.NumRefFrames : 0, seq.field_pic_coding, settings.MaxL1Active);
  pps.weighted_pred_flag = settings.WeightedPred != 0 || settings.WeightedBiPred != 0;
  pps.weighted_bipred_idc = settings.WeightedBiPred != 0 ? kExplicitWeights : kDefaultWeights;
  pps.pic_init_qp_minus26 = settings.PicInitQpMinus26;
  pps.pic_init_qs_minus26 = settings.PicInitQsMinus26;
  pps.chroma_qp_index_offset = settings.CbOffset;
  // Below High profile the syntax has no second offset and a decoder uses the first one for Cr
  // too, so CrOffset must not take effect there.
  pps.second_chroma_qp_index_offset =
      settings.Profile >= kProfileHigh ? settings.CrOffset : settings.CbOffset;
  pps.constrained_intra_pred_flag = settings.ConstrainedIntraPred != 0;
  pps.transform_8x8_mode_flag = settings.TransformType != kOnlyTransform4x4;
  // If the sequence set already sends the matrix, this set sends none and its present flag stays
  // false. The lists are filled in all the same, because pictures are quantised with them.
  if (settings.UseScalingMatrix != 0 && !seq.scaling.present) {
    pps.scaling = sent_scaling_matrix(settings);
  } else {
    pps.scaling.list4x4 = seq.scaling.list4x4;
    pps.scaling.list8x8 = seq.scaling.list8x8;
  }
  return pps;
}

std::shared_ptr<CodingParams> make_params(std::pmr::memory_resource* memory) {
  return std::allocate_shared<CodingParams>(std::pmr::polymorphic_allocator<CodingParams>(memory), memory);
}

}  // namespace

const std::array<int32_t, kMaxQp + 1> CodingParams::lambda = mode_lambdas();

std::shared_ptr<const CodingParams> derive_coding_params(const InternalSettings& settings,
                                                         const FrameInfo& frame,
                                                         std::span<const uint8_t> config_param_set,
                                                         std::pmr::memory_resource* memory) {
  const std::shared_ptr<CodingParams> params = make_params(memory);
  params->settings = settings;
  params->frame = frame;
  params->config_param_set.assign(config_param_set.begin(), config_param_set.end());
  InternalSettings& in_force = params->settings;

  const FrameGeometry geometry = frame_geometry(in_force, frame);
  params->luma = geometry.luma;
  params->chroma = geometry.chroma;
  params->mb_map = geometry.mb_map;
  const int32_t level = in_force.Level == kAutoLevel ? choose_level(in_force, frame) : in_force.Level;
  params->level_row = &level_rows()[level_row_index(level)];

  SeqParams& seq = params->seq;
  seq = derive_sequence_params(in_force, frame, geometry, level);
  params->seq_ext = sequence_extension(in_force);
  // CPB delays and pic_struct travel in picture timing SEI messages, so these are switched on when
  // the VUI announces either. Only the record's own copy of the settings changes.
  if (seq.vui.has_hrd() || seq.vui.pic_struct_present_flag) in_force.SeiMask |= kSeiPicTiming;

  const int32_t count = video_type_has(in_force.VideoType, kTypeFourPps) ? 4 : 1;
  params->pic_params.assign(count, picture_params(in_force, seq));
  for (int32_t id = 0; id < count; ++id) params->pic_params[id].pic_parameter_set_id = id;
  return params;
}

std::shared_ptr<const CodingParams> with_tools(const CodingParams& params, const InternalSettings& update,
                                               std::pmr::memory_resource* memory) {
  // Assigning to a record made on the given resource keeps its vectors there, as assignment does
  // not carry a polymorphic allocator over.
  const std::shared_ptr<CodingParams> changed = make_params(memory);
  *changed = params;
  copy_tools(update, changed->settings);
  return changed;
}

int32_t raw_mb_bits(const SeqParams& seq) {
  // 4:0:0 needs its own case, as the shift would give 64 samples. 4:2:0 has 64 << 1 = 128, so 8
  // bits give 2048 + 1024 = 3072.
  const int32_t chroma_samples = seq.chroma_format_idc != kChroma400 ? 64 << seq.chroma_format_idc : 0;
  return 256 * (seq.bit_depth_luma_minus8 + 8) + chroma_samples * (seq.bit_depth_chroma_minus8 + 8);
}

RefreshBand refresh_band(const CodingParams& params) {
  const InternalSettings& settings = params.settings;
  const int32_t rows = params.mb_map.aligned_height >> params.seq.field_pic_coding;
  const bool tall = rows >= 45;
  if (settings.AIRMode != kIntraRefreshSingleRows) return {settings.AIRMode * (tall ? 2 : 1), rows};
  const int32_t period = settings.AIRSplitFrequency != 0 ? settings.AIRSplitFrequency : tall ? 6 : 4;
  // The start of the band runs through the whole period. With a period longer than the picture it
  // would sometimes lie below the last row, and that picture would refresh nothing.
  return {1, std::min(period, rows)};
}

}  // namespace h264out

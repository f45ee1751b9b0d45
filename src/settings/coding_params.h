#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "settings/internal_settings.h"
#include "settings/levels.h"
#include "settings/plane_geometry.h"

// Everything that follows from the settings. Records named after a parameter set mirror its syntax; members
// named as the standard's syntax elements have their values unless said otherwise.
namespace h264out {

// Weights of the quantiser in raster order: Intra Y, Cb, Cr, Inter Y, Cb, Cr; Intra Y, Inter Y. They are
// always complete, as a decoder would have them: flat where no matrix is sent, filled up by fall-back rule A
// (Table 7-2) where a list is left out of one.
struct ScalingMatrix {
  bool present = false;       // this parameter set sends the matrix
  bool list_present[8] = {};  // 4x4 lists, then 8x8 lists
  bool use_default[8] = {};   // sent as "use the default list"
  ScalingLists4x4 list4x4;
  ScalingLists8x8 list8x8;

  friend bool operator==(const ScalingMatrix&, const ScalingMatrix&) = default;
};

// A further schedule of hrd_parameters().
struct HrdSchedule {
  int64_t bit_rate_value = 0;  // 1 more than bit_rate_value_minus1
  int64_t cpb_size_value = 0;  // 1 more than cpb_size_value_minus1
  bool cbr_flag = false;

  friend bool operator==(const HrdSchedule&, const HrdSchedule&) = default;
};

// hrd_parameters(). Our own streams have one schedule.
struct HrdParams {
  int32_t bit_rate_scale = 0;
  int32_t cpb_size_scale = 0;
  int64_t bit_rate_value = 0;  // 1 more than bit_rate_value_minus1[0]
  int64_t cpb_size_value = 0;  // 1 more than cpb_size_value_minus1[0]
  bool cbr_flag = false;
  int32_t initial_cpb_removal_delay_length_minus1 = 31;
  int32_t cpb_removal_delay_length_minus1 = 17;
  int32_t dpb_output_delay_length_minus1 = 17;
  int32_t time_offset_length = 24;
  int32_t cpb_cnt_minus1 = 0;
  std::array<HrdSchedule, 31> more = {};  // schedules 1 to cpb_cnt_minus1

  int64_t bit_rate() const { return bit_rate_value << (6 + bit_rate_scale); }  // BitRate[0]
  int64_t cpb_size() const { return cpb_size_value << (4 + cpb_size_scale); }  // CpbSize[0]

  friend bool operator==(const HrdParams&, const HrdParams&) = default;
};

struct VuiParams {
  bool aspect_ratio_info_present_flag = false;
  int32_t aspect_ratio_idc = 0;
  int32_t sar_width = 0;
  int32_t sar_height = 0;
  bool overscan_info_present_flag = false;
  bool overscan_appropriate_flag = false;
  bool video_signal_type_present_flag = false;
  int32_t video_format = kUnspecifiedSystem;
  bool video_full_range_flag = false;
  bool colour_description_present_flag = false;
  int32_t colour_primaries = kColourUnspecified;
  int32_t transfer_characteristics = kColourUnspecified;
  int32_t matrix_coefficients = kColourUnspecified;
  bool chroma_loc_info_present_flag = false;
  int32_t chroma_sample_loc_type_top_field = 0;
  int32_t chroma_sample_loc_type_bottom_field = 0;
  bool timing_info_present_flag = false;
  uint32_t num_units_in_tick = 0;  // with time_scale the rate of fields, without common divisor
  uint32_t time_scale = 0;
  bool fixed_frame_rate_flag = false;
  bool field_timing = false;  // num_units_in_tick is written doubled
  bool nal_hrd_parameters_present_flag = false;
  HrdParams nal_hrd;
  bool vcl_hrd_parameters_present_flag = false;
  HrdParams vcl_hrd;
  bool low_delay_hrd_flag = false;
  bool pic_struct_present_flag = false;
  bool bitstream_restriction_flag = false;
  bool motion_vectors_over_pic_boundaries_flag = false;
  int32_t max_bytes_per_pic_denom = 2;
  int32_t max_bits_per_mb_denom = 1;
  int32_t log2_max_mv_length_horizontal = 0;
  int32_t log2_max_mv_length_vertical = 0;
  int32_t max_num_reorder_frames = 0;
  int32_t max_dec_frame_buffering = 0;

  bool has_hrd() const { return nal_hrd_parameters_present_flag || vcl_hrd_parameters_present_flag; }

  friend bool operator==(const VuiParams&, const VuiParams&) = default;
};

// Sequence parameter set.
struct SeqParams {
  int32_t profile_idc = 0;
  bool constraint_set0_flag = false;
  bool constraint_set1_flag = false;
  bool constraint_set2_flag = false;
  bool constraint_set3_flag = false;
  int32_t constraint_set4_to_7 = 0;  // constraint_set4_flag, constraint_set5_flag, reserved_zero_2bits
  int32_t level_idc = 0;             // as written: level 1b is 11 or 9
  int32_t seq_parameter_set_id = 0;
  int32_t chroma_format_idc = kChroma420;
  bool separate_colour_plane_flag = false;
  int32_t bit_depth_luma_minus8 = 0;
  int32_t bit_depth_chroma_minus8 = 0;
  bool qpprime_y_zero_transform_bypass_flag = false;
  ScalingMatrix scaling;
  int32_t log2_max_frame_num_minus4 = 0;
  int32_t pic_order_cnt_type = 0;  // our own streams have 0 or 2
  int32_t log2_max_pic_order_cnt_lsb_minus4 = 0;
  bool delta_pic_order_always_zero_flag = false;  // this and the next four belong to pic_order_cnt_type 1
  int32_t offset_for_non_ref_pic = 0;
  int32_t offset_for_top_to_bottom_field = 0;
  int32_t num_ref_frames_in_pic_order_cnt_cycle = 0;
  std::array<int32_t, 255> offset_for_ref_frame = {};
  int32_t max_num_ref_frames = 0;
  bool gaps_in_frame_num_value_allowed_flag = false;
  int32_t pic_width_in_mbs_minus1 = 0;
  int32_t pic_height_in_map_units_minus1 = 0;
  bool frame_mbs_only_flag = true;
  bool field_pic_coding = false;              // every picture is a field; not a syntax element
  bool mb_adaptive_frame_field_flag = false;  // every picture is an MBAFF frame
  bool direct_8x8_inference_flag = true;
  bool frame_cropping_flag = false;
  int32_t frame_crop_left_offset = 0;
  int32_t frame_crop_right_offset = 0;
  int32_t frame_crop_top_offset = 0;
  int32_t frame_crop_bottom_offset = 0;
  bool vui_parameters_present_flag = false;
  VuiParams vui;

  friend bool operator==(const SeqParams&, const SeqParams&) = default;
};

// Returns the bits of a macroblock's uncompressed samples (RawMbBits of clause A.3.1).
int32_t raw_mb_bits(const SeqParams& seq);
inline constexpr int32_t kRawMbBits420 = 8 * 384;  // the same for 4:2:0 with 8 bits

// Sequence parameter set extension. It is sent when aux_format_idc is above 0.
struct SeqExtParams {
  int32_t seq_parameter_set_id = 0;
  int32_t aux_format_idc = -1;
  int32_t bit_depth_aux_minus8 = 0;
  int32_t alpha_incr_flag = 0;
  int32_t alpha_opaque_value = 0;
  int32_t alpha_transparent_value = 0;
  bool additional_extension_flag = false;
};

// weighted_bipred_idc.
enum BipredWeights : int32_t { kDefaultWeights = 0, kExplicitWeights = 1, kImplicitWeights = 2 };

// Picture parameter set. The encoder's own have a single slice group.
struct PicParams {
  int32_t pic_parameter_set_id = 0;
  int32_t seq_parameter_set_id = 0;
  bool entropy_coding_mode_flag = false;
  bool bottom_field_pic_order_in_frame_present_flag = false;
  int32_t num_slice_groups_minus1 = 0;
  int32_t num_ref_idx_l0_default_active_minus1 = 0;
  int32_t num_ref_idx_l1_default_active_minus1 = 0;
  bool weighted_pred_flag = false;
  int32_t weighted_bipred_idc = kDefaultWeights;
  int32_t pic_init_qp_minus26 = 0;
  int32_t pic_init_qs_minus26 = 0;
  int32_t chroma_qp_index_offset = 0;
  int32_t second_chroma_qp_index_offset = 0;
  bool deblocking_filter_control_present_flag = true;
  bool constrained_intra_pred_flag = false;
  bool redundant_pic_cnt_present_flag = false;
  bool transform_8x8_mode_flag = false;
  ScalingMatrix scaling;  // what pictures with this set are quantised with, whichever set sends it

  friend bool operator==(const PicParams&, const PicParams&) = default;
};

// What pictures are coded with. Immutable: a change of settings makes a new record, and every picture keeps
// the one that it was started with.
struct CodingParams {
  explicit CodingParams(std::pmr::memory_resource* memory) : pic_params(memory), config_param_set(memory) {}
  CodingParams(const CodingParams&) = delete;  // a copy would take its memory from elsewhere
  CodingParams& operator=(const CodingParams&) = default;

  InternalSettings settings;
  FrameInfo frame;
  SeqParams seq;
  SeqExtParams seq_ext;
  std::pmr::vector<PicParams> pic_params;  // by pic_parameter_set_id; at least one
  PlaneGeometry luma, chroma, mb_map;
  const LevelLimitsRow* level_row = nullptr;
  std::pmr::vector<uint8_t> config_param_set;  // what the configuration module adds to the stream, or empty

  static const std::array<int32_t, kMaxQp + 1> lambda;  // weighs bits against errors in mode decision, by QP
};

// Derives the parameters from clamped settings and a codable frame size. The result's settings may ask for
// more SEI messages, so keep the given ones to compare a later update with. Throws std::bad_alloc.
std::shared_ptr<const CodingParams> derive_coding_params(const InternalSettings& settings,
                                                         const FrameInfo& frame,
                                                         std::span<const uint8_t> config_param_set,
                                                         std::pmr::memory_resource* memory);

// Returns the same parameters with the coding tools of an update. Parameter sets do not change, as they have
// been sent already.
std::shared_ptr<const CodingParams> with_tools(const CodingParams& params, const InternalSettings& update,
                                               std::pmr::memory_resource* memory);

// The band of macroblock rows that intra refresh codes as intra macroblocks. It travels over the pictures.
struct RefreshBand {
  int32_t height;  // rows
  int32_t period;  // how many rows further it comes again in the same picture

  // For a band that begins in row `first`: whether a row belongs to it, and where the next one begins.
  bool contains(int32_t first, int32_t row) const { return row >= first && (row - first) % period < height; }
  int32_t first_of_next(int32_t first) const { return first + height < period ? first + height : 0; }
};
RefreshBand refresh_band(const CodingParams& params);  // for AIRMode above kNoIntraRefresh

}  // namespace h264out

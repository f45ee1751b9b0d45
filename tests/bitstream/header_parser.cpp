/*
 * Reads parameter sets and slice headers into the same records that the writers take, so that a
 * test can write them again and compare the bits. Nothing in the stream marks where an element
 * begins, so one read too many or too few shifts all that follow. Control runs from the SPS to the
 * PPS to the slice header, as each decides which elements the next has and how long they are.
 * Elements read without being stored only keep the position right.
 */
#include "header_parser.h"

#include "h264/scans.h"

namespace h264out::test {
namespace {

// Reads a scaling list. Returns true if it asks for the default list.
bool parse_scaling_list(RbspReader& r, uint8_t* list, int size, const uint8_t* scan) {
  // Both start at 8, the value that the first difference is relative to.
  int last = 8, next = 8;
  for (int i = 0; i < size; ++i) {
    // Once next is 0 no more differences are read, and the rest of the list repeats the last
    // value.
    if (next != 0) {
      // Adding 256 keeps the sum from going negative before the modulo: 8 - 10 gives 254, and 200
      // + 100 gives 44.
      next = (last + r.se() + 256) % 256;
      // Only a zero at the first entry asks for the default list, as with a difference of -8; the
      // list is left as it was.
      if (i == 0 && next == 0) return true;
    }
    // Entries come in scan order and are stored at their raster position. If next turns 0 at entry
    // 5, entries 5 to 15 of a 4x4 list get the value of entry 4.
    last = list[scan[i]] = next == 0 ? last : next;
  }
  return false;
}

// The first six lists are 4x4 and those after them 8x8. Without the present flag no list is read
// and the whole matrix stays zero.
ScalingMatrix parse_scaling_matrix(RbspReader& r, int lists) {
  ScalingMatrix matrix = {};
  matrix.present = r.flag();
  for (int i = 0; matrix.present && i < lists; ++i) {
    matrix.list_present[i] = r.flag();
    if (!matrix.list_present[i]) continue;
    matrix.use_default[i] = i < 6
                                ? parse_scaling_list(r, matrix.list4x4[i].data(), 16, h264::kScan4x4[0])
                                : parse_scaling_list(r, matrix.list8x8[i - 6].data(), 64, h264::kScan8x8[0]);
  }
  return matrix;
}

// Reads one set of rates, so cpb_cnt_minus1, the element dropped first, has to be 0.
HrdParams parse_hrd(RbspReader& r) {
  HrdParams hrd;
  r.ue();
  hrd.bit_rate_scale = r.u(4);
  hrd.cpb_size_scale = r.u(4);
  // The stream holds the value minus one, the record the value itself.
  hrd.bit_rate_value = r.ue() + 1;
  hrd.cpb_size_value = r.ue() + 1;
  hrd.cbr_flag = r.flag();
  hrd.initial_cpb_removal_delay_length_minus1 = r.u(5);
  hrd.cpb_removal_delay_length_minus1 = r.u(5);
  hrd.dpb_output_delay_length_minus1 = r.u(5);
  hrd.time_offset_length = r.u(5);
  return hrd;
}

VuiParams parse_vui(RbspReader& r) {
  VuiParams v;
  if ((v.aspect_ratio_info_present_flag = r.flag())) {
    v.aspect_ratio_idc = r.u(8);
    // 255 is Extended_SAR, the only value that is followed by an explicit width and height.
    if (v.aspect_ratio_idc == 255) v.sar_width = r.u(16), v.sar_height = r.u(16);
  }
  if ((v.overscan_info_present_flag = r.flag())) v.overscan_appropriate_flag = r.flag();
  if ((v.video_signal_type_present_flag = r.flag())) {
    v.video_format = r.u(3);
    v.video_full_range_flag = r.flag();
    if ((v.colour_description_present_flag = r.flag())) {
      v.colour_primaries = r.u(8);
      v.transfer_characteristics = r.u(8);
      v.matrix_coefficients = r.u(8);
    }
  }
  v.chroma_loc_info_present_flag = r.flag();
  if ((v.timing_info_present_flag = r.flag())) {
    // This is the tick as sent. field_timing isn't part of the syntax, so a tick that the writer
    // doubled is returned doubled.
    v.num_units_in_tick = r.u(32);
    v.time_scale = r.u(32);
    v.fixed_frame_rate_flag = r.flag();
  }
  if ((v.nal_hrd_parameters_present_flag = r.flag())) v.nal_hrd = parse_hrd(r);
  if ((v.vcl_hrd_parameters_present_flag = r.flag())) v.vcl_hrd = parse_hrd(r);
  // Sent once if either kind of HRD parameters is there, after both.
  if (v.nal_hrd_parameters_present_flag || v.vcl_hrd_parameters_present_flag) v.low_delay_hrd_flag = r.flag();
  v.pic_struct_present_flag = r.flag();
  if ((v.bitstream_restriction_flag = r.flag())) {
    v.motion_vectors_over_pic_boundaries_flag = r.flag();
    v.max_bytes_per_pic_denom = r.ue();
    v.max_bits_per_mb_denom = r.ue();
    v.log2_max_mv_length_horizontal = r.ue();
    v.log2_max_mv_length_vertical = r.ue();
    v.max_num_reorder_frames = r.ue();
    v.max_dec_frame_buffering = r.ue();
  }
  return v;
}

// Profiles whose SPS has chroma format, bit depths and scaling lists, and whose PPS has the
// elements after redundant_pic_cnt_present_flag. The writers must draw the same line.
bool has_high_syntax(int profile) {
  return profile == 100 || profile == 110 || profile == 122 || profile == 144;
}

}  // namespace

SeqParams parse_sps(RbspReader& r) {
  SeqParams s;
  s.profile_idc = r.u(8);
  s.constraint_set0_flag = r.flag();
  s.constraint_set1_flag = r.flag();
  s.constraint_set2_flag = r.flag();
  s.constraint_set3_flag = r.flag();
  // The two remaining constraint flags and the two reserved bits, which are not kept.
  r.u(4);
  s.level_idc = r.u(8);
  s.seq_parameter_set_id = r.ue();
  if (has_high_syntax(s.profile_idc)) {
    s.chroma_format_idc = r.ue();
    if (s.chroma_format_idc == kChroma444) s.separate_colour_plane_flag = r.flag();
    s.bit_depth_luma_minus8 = r.ue();
    s.bit_depth_chroma_minus8 = r.ue();
    s.qpprime_y_zero_transform_bypass_flag = r.flag();
    s.scaling = parse_scaling_matrix(r, 8);
  }
  s.log2_max_frame_num_minus4 = r.ue();
  s.pic_order_cnt_type = r.ue();
  // Expects type 0 or 2. Type 2 has no further elements.
  if (s.pic_order_cnt_type == 0) s.log2_max_pic_order_cnt_lsb_minus4 = r.ue();
  s.max_num_ref_frames = r.ue();
  s.gaps_in_frame_num_value_allowed_flag = r.flag();
  s.pic_width_in_mbs_minus1 = r.ue();
  s.pic_height_in_map_units_minus1 = r.ue();
  s.frame_mbs_only_flag = r.flag();
  if (!s.frame_mbs_only_flag) s.mb_adaptive_frame_field_flag = r.flag();
  s.direct_8x8_inference_flag = r.flag();
  if ((s.frame_cropping_flag = r.flag())) {
    s.frame_crop_left_offset = r.ue();
    s.frame_crop_right_offset = r.ue();
    s.frame_crop_top_offset = r.ue();
    s.frame_crop_bottom_offset = r.ue();
  }
  if ((s.vui_parameters_present_flag = r.flag())) s.vui = parse_vui(r);
  return s;
}

// The caller passes the SPS that this PPS refers to, since its profile decides where the syntax
// ends.
PicParams parse_pps(RbspReader& r, const SeqParams& seq) {
  PicParams p;
  p.pic_parameter_set_id = r.ue();
  p.seq_parameter_set_id = r.ue();
  p.entropy_coding_mode_flag = r.flag();
  p.bottom_field_pic_order_in_frame_present_flag = r.flag();
  // num_slice_groups_minus1 has to be 0, as no slice group map is read after it.
  r.ue();
  p.num_ref_idx_l0_default_active_minus1 = r.ue();
  p.num_ref_idx_l1_default_active_minus1 = r.ue();
  p.weighted_pred_flag = r.flag();
  p.weighted_bipred_idc = r.u(2);
  p.pic_init_qp_minus26 = r.se();
  p.pic_init_qs_minus26 = r.se();
  // The second offset equals the first unless the longer syntax below brings its own.
  p.chroma_qp_index_offset = p.second_chroma_qp_index_offset = r.se();
  p.deblocking_filter_control_present_flag = r.flag();
  p.constrained_intra_pred_flag = r.flag();
  p.redundant_pic_cnt_present_flag = r.flag();
  if (!has_high_syntax(seq.profile_idc)) return p;
  p.transform_8x8_mode_flag = r.flag();
  // Without the 8x8 transform only the six 4x4 lists have flags.
  p.scaling = parse_scaling_matrix(r, p.transform_8x8_mode_flag ? 8 : 6);
  p.second_chroma_qp_index_offset = r.se();
  return p;
}

SliceHeaderFields parse_slice_header(RbspReader& r, const SeqParams& seq, const PicParams& pic, int nal_type,
                                     int nal_ref_idc) {
  SliceHeaderFields f;
  f.first_mb_in_slice = r.ue();
  f.slice_type = static_cast<SliceType>(r.ue() % 5);
  // The id of the PPS, dropped because the caller has already chosen it.
  r.ue();
  f.frame_num = r.u(seq.log2_max_frame_num_minus4 + 4);
  // The order of the conditions matters: the flag is read only if the sequence allows fields.
  if (!seq.frame_mbs_only_flag && (f.field_pic_flag = r.flag())) f.bottom_field_flag = r.flag();
  if (nal_type == 5) f.idr_pic_id = r.ue();
  if (seq.pic_order_cnt_type == 0) {
    f.pic_order_cnt_lsb = r.u(seq.log2_max_pic_order_cnt_lsb_minus4 + 4);
    if (pic.bottom_field_pic_order_in_frame_present_flag && !f.field_pic_flag)
      f.delta_pic_order_cnt_bottom = r.se();
  }
  const int lists = f.slice_type == kSliceI ? 0 : f.slice_type == kSliceP ? 1 : 2;
  if (lists == 2) f.direct_spatial_mv_pred_flag = r.flag();
  f.num_ref_idx_active[0] = pic.num_ref_idx_l0_default_active_minus1 + 1;
  f.num_ref_idx_active[1] = pic.num_ref_idx_l1_default_active_minus1 + 1;
  // The flag read here is num_ref_idx_active_override_flag. Without it the defaults of the PPS
  // stand.
  if (lists > 0 && r.flag())
    for (int list = 0; list < lists; ++list) f.num_ref_idx_active[list] = r.ue() + 1;
  for (int list = 0; list < lists; ++list) {
    f.ref_pic_list_modification_flag[list] = r.flag();
    // The limit leaves room for kMaxRefs commands and the closing 3, which is stored as well.
    for (int i = 0; f.ref_pic_list_modification_flag[list] && i <= kMaxRefs; ++i) {
      const uint8_t idc = r.ue();
      f.modifications[list][i].modification_of_pic_nums_idc = idc;
      if (idc == 3) break;
      f.modifications[list][i].abs_diff_pic_num_minus1 = r.ue();
    }
  }
  // P slices have weights if the PPS says so, B slices only with explicit weights, since implicit
  // ones are derived and not sent.
  if (lists == 1 ? pic.weighted_pred_flag : lists == 2 && pic.weighted_bipred_idc == kExplicitWeights) {
    f.luma_log2_weight_denom = r.ue();
    if (seq.chroma_format_idc != kChroma400) f.chroma_log2_weight_denom = r.ue();
    for (int list = 0; list < lists; ++list) {
      for (int i = 0; i < f.num_ref_idx_active[list]; ++i) {
        RefWeightSyntax& w = f.weights[list][i];
        if ((w.luma_flag = r.flag())) w.luma_weight = r.se(), w.luma_offset = r.se();
        // With monochrome video the first condition keeps the chroma flag from being read.
        if (seq.chroma_format_idc == kChroma400 || !(w.chroma_flag = r.flag())) continue;
        for (int c = 0; c < 2; ++c) w.chroma_weight[c] = r.se(), w.chroma_offset[c] = r.se();
      }
    }
  }
  if (nal_ref_idc != 0 && nal_type == 5) {
    // no_output_of_prior_pics_flag and long_term_reference_flag, which an IDR picture has instead
    // of marking operations.
    r.u(2);
  } else if (nal_ref_idc != 0 && (f.adaptive_ref_pic_marking_mode_flag = r.flag())) {
    // Reads one value for each operation, which fits operation 1 as the tests write it.
    for (RefMarking& marking : f.marking) {
      marking.operation = r.ue();
      if (marking.operation == kEndOfMarking) break;
      marking.value = r.ue();
    }
  }
  if (pic.entropy_coding_mode_flag && lists > 0) r.ue();
  f.slice_qp_delta = r.se();
  // A value of 1 turns the filter off, so no offsets follow.
  if (pic.deblocking_filter_control_present_flag && (f.disable_deblocking_filter_idc = r.ue()) != 1) {
    f.slice_alpha_c0_offset_div2 = r.se();
    f.slice_beta_offset_div2 = r.se();
  }
  return f;
}

}  // namespace h264out::test

/*
 * Serialises sequence and picture settings bit by bit in the order of the H.264 syntax, where each
 * flag decides whether the fields behind it follow. The writers of parameter sets clear `scratch`,
 * fill it through the put_ helpers, and let finish_unit() close the payload and copy it to `out`
 * with a header and emulation prevention. `scratch` and `out` must therefore be different writers.
 * The delimiter and the end of sequence are so short that they go to `out` directly. Values are
 * sent as given, so the settings must already be consistent.
 */
#include "bitstream/parameter_sets.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "bitstream/nal.h"
#include "h264/chroma_format.h"
#include "h264/scans.h"
#include "settings/aspect_ratio.h"

namespace h264out {
namespace {

constexpr int kLists4x4 = 6;  // scaling lists for 4x4 blocks, which come first
constexpr int kLists = 8;     // all of them; the last two are for 8x8 blocks

void put_flag(BitWriter& out, bool flag) {
  put_bits(out, flag, 1);
}

// Sends each entry as its difference from the one before, in scan order, starting from 8. An entry
// of 0 must not occur, because a decoder takes it as the end of the list, or as the default list
// if it comes first.
void put_scaling_list(BitWriter& out, bool use_default, std::span<const uint8_t> list, const uint8_t* scan) {
  // 8 - 8 gives 0 as the first entry, which is the signal for the default list.
  if (use_default) return put_se(out, -8);
  int last = 8;
  for (size_t i = 0; i < list.size(); ++i) {
    const int entry = list[scan[i]];
    // Decoders add the difference modulo 256, so the cast wraps it into the permitted range of
    // -128 to 127: 250 after 8 is sent as -14 instead of 242.
    put_se(out, static_cast<int8_t>(entry - last));
    last = entry;
  }
}

void put_scaling_matrix(BitWriter& out, const ScalingMatrix& matrix, int lists) {
  put_flag(out, matrix.present);
  if (!matrix.present) return;
  for (int i = 0; i < lists; ++i) {
    put_flag(out, matrix.list_present[i]);
    // For a list that is not present, the zero flag is all that is sent, and the decoder applies
    // the fall-back rule of the standard.
    if (!matrix.list_present[i]) continue;
    if (i < kLists4x4)
      put_scaling_list(out, matrix.use_default[i], matrix.list4x4[i], h264::kScan4x4[0]);
    else
      put_scaling_list(out, matrix.use_default[i], matrix.list8x8[i - kLists4x4], h264::kScan8x8[0]);
  }
}

void put_hrd(BitWriter& out, const HrdParams& hrd) {
  put_ue(out, hrd.cpb_cnt_minus1);
  put_bits(out, hrd.bit_rate_scale, 4);
  put_bits(out, hrd.cpb_size_scale, 4);
  const auto put_schedule = [&](int64_t bit_rate_value, int64_t cpb_size_value, bool cbr_flag) {
    // Rates and sizes are sent minus one, so they must be at least 1; a 0 would wrap to the
    // largest 32-bit number.
    put_ue(out, static_cast<uint32_t>(bit_rate_value - 1));
    put_ue(out, static_cast<uint32_t>(cpb_size_value - 1));
    put_flag(out, cbr_flag);
  };
  // The first schedule lies in HrdParams itself and the others in `more`, so a cpb_cnt_minus1 of 2
  // sends this one and two from the loop.
  put_schedule(hrd.bit_rate_value, hrd.cpb_size_value, hrd.cbr_flag);
  for (int i = 0; i < hrd.cpb_cnt_minus1; ++i)
    put_schedule(hrd.more[i].bit_rate_value, hrd.more[i].cpb_size_value, hrd.more[i].cbr_flag);
  put_bits(out, hrd.initial_cpb_removal_delay_length_minus1, 5);
  put_bits(out, hrd.cpb_removal_delay_length_minus1, 5);
  put_bits(out, hrd.dpb_output_delay_length_minus1, 5);
  put_bits(out, hrd.time_offset_length, 5);
}

void put_video_signal(BitWriter& out, const VuiParams& vui) {
  put_flag(out, vui.aspect_ratio_info_present_flag);
  if (vui.aspect_ratio_info_present_flag) {
    put_bits(out, vui.aspect_ratio_idc, 8);
    if (vui.aspect_ratio_idc == kExtendedSar) {
      put_bits(out, vui.sar_width, 16);
      put_bits(out, vui.sar_height, 16);
    }
  }
  put_flag(out, vui.overscan_info_present_flag);
  if (vui.overscan_info_present_flag) put_flag(out, vui.overscan_appropriate_flag);
  put_flag(out, vui.video_signal_type_present_flag);
  if (vui.video_signal_type_present_flag) {
    put_bits(out, vui.video_format, 3);
    put_flag(out, vui.video_full_range_flag);
    put_flag(out, vui.colour_description_present_flag);
    if (vui.colour_description_present_flag) {
      put_bits(out, vui.colour_primaries, 8);
      put_bits(out, vui.transfer_characteristics, 8);
      put_bits(out, vui.matrix_coefficients, 8);
    }
  }
  put_flag(out, vui.chroma_loc_info_present_flag);
  if (vui.chroma_loc_info_present_flag) {
    put_ue(out, vui.chroma_sample_loc_type_top_field);
    put_ue(out, vui.chroma_sample_loc_type_bottom_field);
  }
}

void put_vui(BitWriter& out, const VuiParams& vui) {
  put_video_signal(out, vui);
  put_flag(out, vui.timing_info_present_flag);
  if (vui.timing_info_present_flag) {
    // Doubling the units while time_scale stays makes a tick last a frame instead of a field: 1 /
    // 50 s becomes 2 / 50 s. put_pic_timing() halves its delays to match, so the two must change
    // together. The doubled number has to fit in 32 bits.
    put_bits(out, vui.field_timing ? 2 * vui.num_units_in_tick : vui.num_units_in_tick, 32);
    put_bits(out, vui.time_scale, 32);
    put_flag(out, vui.fixed_frame_rate_flag);
  }
  put_flag(out, vui.nal_hrd_parameters_present_flag);
  if (vui.nal_hrd_parameters_present_flag) put_hrd(out, vui.nal_hrd);
  put_flag(out, vui.vcl_hrd_parameters_present_flag);
  if (vui.vcl_hrd_parameters_present_flag) put_hrd(out, vui.vcl_hrd);
  // A decoder expects this flag if either set of HRD parameters was sent, so has_hrd() has to
  // agree with the two flags above.
  if (vui.has_hrd()) put_flag(out, vui.low_delay_hrd_flag);
  put_flag(out, vui.pic_struct_present_flag);
  put_flag(out, vui.bitstream_restriction_flag);
  if (vui.bitstream_restriction_flag) {
    put_flag(out, vui.motion_vectors_over_pic_boundaries_flag);
    put_ue(out, vui.max_bytes_per_pic_denom);
    put_ue(out, vui.max_bits_per_mb_denom);
    put_ue(out, vui.log2_max_mv_length_horizontal);
    put_ue(out, vui.log2_max_mv_length_vertical);
    put_ue(out, vui.max_num_reorder_frames);
    put_ue(out, vui.max_dec_frame_buffering);
  }
}

void put_profile(BitWriter& out, const SeqParams& seq) {
  put_bits(out, seq.profile_idc, 8);
  put_flag(out, seq.constraint_set0_flag);
  put_flag(out, seq.constraint_set1_flag);
  put_flag(out, seq.constraint_set2_flag);
  put_flag(out, seq.constraint_set3_flag);
  // Together with the four flags before, these bits fill one byte between profile_idc and
  // level_idc.
  put_bits(out, seq.constraint_set4_to_7, 4);
  put_bits(out, seq.level_idc, 8);
  put_ue(out, seq.seq_parameter_set_id);
  // The other profiles have no such fields. Their decoders infer 4:2:0 and 8 bits, so the settings
  // must not say anything else.
  if (!has_high_syntax(seq)) return;
  put_ue(out, seq.chroma_format_idc);
  if (seq.chroma_format_idc == kChroma444) put_flag(out, seq.separate_colour_plane_flag);
  put_ue(out, seq.bit_depth_luma_minus8);
  put_ue(out, seq.bit_depth_chroma_minus8);
  put_flag(out, seq.qpprime_y_zero_transform_bypass_flag);
  put_scaling_matrix(out, seq.scaling, kLists);
}

void put_picture_format(BitWriter& out, const SeqParams& seq) {
  put_ue(out, seq.log2_max_frame_num_minus4);
  put_ue(out, seq.pic_order_cnt_type);
  // Type 2 needs no further fields, because there the output order follows from the decoding
  // order.
  if (seq.pic_order_cnt_type == 0) put_ue(out, seq.log2_max_pic_order_cnt_lsb_minus4);
  if (seq.pic_order_cnt_type == 1) {
    put_flag(out, seq.delta_pic_order_always_zero_flag);
    put_se(out, seq.offset_for_non_ref_pic);
    put_se(out, seq.offset_for_top_to_bottom_field);
    put_ue(out, seq.num_ref_frames_in_pic_order_cnt_cycle);
    for (int i = 0; i < seq.num_ref_frames_in_pic_order_cnt_cycle; ++i)
      put_se(out, seq.offset_for_ref_frame[i]);
  }
  put_ue(out, seq.max_num_ref_frames);
  put_flag(out, seq.gaps_in_frame_num_value_allowed_flag);
  put_ue(out, seq.pic_width_in_mbs_minus1);
  // Without frame_mbs_only_flag a map unit is two macroblock rows high. 1080 lines take 68 rows,
  // so this is 33 then, and 67 for a sequence of frames only.
  put_ue(out, seq.pic_height_in_map_units_minus1);
  put_flag(out, seq.frame_mbs_only_flag);
  if (!seq.frame_mbs_only_flag) put_flag(out, seq.mb_adaptive_frame_field_flag);
  // The standard demands 1 here if frame_mbs_only_flag is 0.
  put_flag(out, seq.direct_8x8_inference_flag);
  put_flag(out, seq.frame_cropping_flag);
  // The offsets count crop units, not samples. In 4:2:0 a unit is two luma rows high, or four
  // without frame_mbs_only_flag, so cutting 1088 lines to 1080 takes a bottom offset of 4 or 2.
  if (seq.frame_cropping_flag) {
    put_ue(out, seq.frame_crop_left_offset);
    put_ue(out, seq.frame_crop_right_offset);
    put_ue(out, seq.frame_crop_top_offset);
    put_ue(out, seq.frame_crop_bottom_offset);
  }
}

// Ends the payload with its stop bit before the copy, since write_nal_unit() expects complete
// bytes. The ref_idc is 3 because the standard forbids 0 for parameter sets; an SPS thus gets the
// header byte 0x67.
void finish_unit(BitWriter& rbsp, BitWriter& out, NalUnitType type, bool start_code) {
  put_trailing_bits(rbsp);
  write_nal_unit(rbsp.bytes(), out, {.ref_idc = 3, .type = type, .start_code = start_code});
}

}  // namespace

bool has_high_syntax(const SeqParams& seq) {
  static constexpr uint8_t kProfiles[] = {100, 110, 122, 144, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
  return std::ranges::find(kProfiles, seq.profile_idc) != std::end(kProfiles);
}

void write_sps(BitWriter& scratch, BitWriter& out, const SeqParams& seq, bool start_code) {
  clear_bits(scratch);
  put_profile(scratch, seq);
  put_picture_format(scratch, seq);
  put_flag(scratch, seq.vui_parameters_present_flag);
  if (seq.vui_parameters_present_flag) put_vui(scratch, seq.vui);
  finish_unit(scratch, out, kNalSps, start_code);
}

void write_sps_extension(BitWriter& scratch, BitWriter& out, const SeqExtParams& ext, bool start_code) {
  // A negative format stands for no extension at all, while 0 still sends a unit, only without the
  // alpha fields.
  if (ext.aux_format_idc < 0) return;
  clear_bits(scratch);
  put_ue(scratch, ext.seq_parameter_set_id);
  put_ue(scratch, ext.aux_format_idc);
  if (ext.aux_format_idc != 0) {
    put_ue(scratch, ext.bit_depth_aux_minus8);
    put_flag(scratch, ext.alpha_incr_flag);
    // The alpha values have one bit more than the auxiliary samples: 9 bits for samples of 8.
    put_bits(scratch, ext.alpha_opaque_value, ext.bit_depth_aux_minus8 + 9);
    put_bits(scratch, ext.alpha_transparent_value, ext.bit_depth_aux_minus8 + 9);
  }
  put_flag(scratch, ext.additional_extension_flag);
  finish_unit(scratch, out, kNalSpsExtension, start_code);
}

void write_pps(BitWriter& scratch, BitWriter& out, const SeqParams& seq, const PicParams& pic,
               bool start_code) {
  clear_bits(scratch);
  put_ue(scratch, pic.pic_parameter_set_id);
  put_ue(scratch, pic.seq_parameter_set_id);
  put_flag(scratch, pic.entropy_coding_mode_flag);
  put_flag(scratch, pic.bottom_field_pic_order_in_frame_present_flag);
  // With a single slice group, the fields that would describe a map of groups are left out.
  put_ue(scratch, 0);  // num_slice_groups_minus1
  put_ue(scratch, pic.num_ref_idx_l0_default_active_minus1);
  put_ue(scratch, pic.num_ref_idx_l1_default_active_minus1);
  put_flag(scratch, pic.weighted_pred_flag);
  put_bits(scratch, pic.weighted_bipred_idc, 2);
  put_se(scratch, pic.pic_init_qp_minus26);
  put_se(scratch, pic.pic_init_qs_minus26);
  put_se(scratch, pic.chroma_qp_index_offset);
  put_flag(scratch, pic.deblocking_filter_control_present_flag);
  put_flag(scratch, pic.constrained_intra_pred_flag);
  put_flag(scratch, pic.redundant_pic_cnt_present_flag);
  // For other profiles the PPS ends here, and decoders infer no 8x8 transform and the same QP
  // offset for both chroma planes. `seq` must be the SPS that this PPS refers to, or the two
  // disagree on the syntax.
  if (has_high_syntax(seq)) {
    put_flag(scratch, pic.transform_8x8_mode_flag);
    put_scaling_matrix(scratch, pic.scaling, pic.transform_8x8_mode_flag ? kLists : kLists4x4);
    put_se(scratch, pic.second_chroma_qp_index_offset);
  }
  finish_unit(scratch, out, kNalPps, start_code);
}

void write_access_unit_delimiter(BitWriter& out, PictureType type, bool start_code) {
  const uint8_t primary_pic_type = type == kPictureI ? 0 : type == kPictureP ? 1 : 2;
  // Three bits of type, then the stop bit and four zeros, make a complete payload: 0x30 for a P
  // picture. No scratch writer is needed.
  const uint8_t rbsp = primary_pic_type << 5 | 0x10;
  write_nal_unit({&rbsp, 1}, out, {.type = kNalAccessUnitDelimiter, .start_code = start_code});
}

void write_end_of_sequence(BitWriter& out, bool start_code) {
  // This unit has no payload, not even trailing bits, so only the start code and the header byte
  // are written.
  write_nal_unit({}, out, {.type = kNalEndOfSequence, .start_code = start_code});
}

}  // namespace h264out

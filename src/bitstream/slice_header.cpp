/*
 * Makes slice headers in two steps. slice_header_fields() collects the values from the picture,
 * the slice and the settings, and write_slice_header() sends those that the parameter sets and the
 * NAL unit header call for. Both steps have to use the same sequence parameters, because values
 * are cut to the field widths in the first and written with these widths in the second. The NAL
 * unit header matters too, as it decides whether the IDR syntax and the marking syntax are sent.
 */
#include "bitstream/slice_header.h"

#include <algorithm>
#include <cstdlib>

#include "h264/chroma_format.h"
#include "settings/frame_timing.h"
#include "settings/internal_settings.h"

namespace h264out {
namespace {

constexpr int kLumaWeightShift = 5;  // weights of luma are in 1 / 32

// `n` must be less than 32, or the shift is undefined. With n = 4, the value 18 becomes 2.
constexpr uint32_t low_bits(uint32_t value, int n) {
  return value & ((1u << n) - 1);
}

// Returns PicNum of a reference (clause 8.2.4.1). Pictures keep their full frame numbers, so nothing has to
// wrap.
int32_t pic_num(const EncoderPicture& current, const DpbPicture& reference) {
  const int32_t frame_num = static_cast<int32_t>(reference.frame_num);
  if (!current.is_field()) return frame_num;
  // A field of the same parity gets the odd number: with frame number 7 it is 15, and the field of
  // opposite parity is 14.
  const bool same_parity = current.is_bottom() == ((reference.flags & kPicBottomField) != 0);
  return 2 * frame_num + same_parity;
}

// Fills in ref_pic_list_modification() so that it names every active entry of the list, in order.
void describe_list(const EncoderPicture& picture, const RefLists& refs, int list, SliceHeaderFields& fields) {
  // Each entry is sent as its difference from the entry before, and the first as its difference
  // from the current picture's own number. In frame 10, the references 9, 7, 8 become subtract 1,
  // subtract 2, add 1, so abs_diff_pic_num_minus1 is 0, 1, 0.
  int32_t predicted = static_cast<int32_t>(picture.frame_num);
  if (picture.is_field()) predicted = 2 * predicted + 1;
  // The end of the list needs no assignment. The entry behind the last one still has its default,
  // kEndOfModifications, and the array has one entry more than kMaxRefs to leave room for it.
  for (int i = 0; i < refs.count[list]; ++i) {
    const int32_t number = pic_num(picture, *refs.list[list][i]);
    fields.modifications[list][i] = {
        .modification_of_pic_nums_idc = number > predicted ? kAddPicNum : kSubtractPicNum,
        .abs_diff_pic_num_minus1 = std::abs(number - predicted) - 1u};
    predicted = number;
  }
}

void set_references(const EncoderPicture& picture, SliceHeaderFields& fields) {
  const RefLists& refs = picture.refs[picture.is_field() ? 1 : 0];
  // P slices spell out their list whenever BFramesReference is set, even if list_modified is
  // false.
  const bool always_described =
      fields.slice_type == kSliceP && picture.params->settings.BFramesReference != 0;
  for (int list = 0; list < fields.lists(); ++list) {
    fields.num_ref_idx_active[list] = refs.count[list];
    fields.ref_pic_list_modification_flag[list] = picture.list_modified[list] || always_described;
    if (fields.ref_pic_list_modification_flag[list]) describe_list(picture, refs, list, fields);
  }
}

void set_weights(const EncoderPicture& picture, SliceHeaderFields& fields) {
  const WeightTables& tables = picture.weights;
  const InternalSettings& settings = picture.params->settings;
  const bool weighted =
      fields.slice_type == kSliceP ? settings.WeightedPred != 0 : settings.WeightedBiPred != 0;
  // All weight flags then stay false. If the PPS calls for a table nevertheless,
  // put_weight_table() writes one in which no reference has weights of its own.
  if (!tables.used || !weighted) return;
  // A luma weight of 32 is thus a factor of 1. The chroma denominator keeps its default of 0, so a
  // chroma weight of 1 is a factor of 1.
  fields.luma_log2_weight_denom = kLumaWeightShift;
  for (int list = 0; list < fields.lists(); ++list) {
    for (int i = 0; i < fields.num_ref_idx_active[list]; ++i) {
      RefWeightSyntax& weight = fields.weights[list][i];
      weight.luma_flag = weight.chroma_flag = true;
      weight.luma_weight = tables.luma_weight[list][i];
      weight.luma_offset = tables.luma_offset[list][i];
      for (int c = 0; c < 2; ++c) {
        weight.chroma_weight[c] = tables.chroma_weight[c][list][i];
        weight.chroma_offset[c] = tables.chroma_offset[c][list][i];
      }
    }
  }
}

void put_list_modification(BitWriter& out, const SliceHeaderFields& fields, int list) {
  put_bits(out, fields.ref_pic_list_modification_flag[list], 1);
  if (!fields.ref_pic_list_modification_flag[list]) return;
  for (const RefModification& entry : fields.modifications[list]) {
    put_ue(out, entry.modification_of_pic_nums_idc);
    // The end mark is itself part of the syntax, so the loop stops only after writing it.
    if (entry.modification_of_pic_nums_idc == kEndOfModifications) break;
    put_ue(out, entry.abs_diff_pic_num_minus1);
  }
}

void put_weight_table(BitWriter& out, const SliceHeaderFields& fields, const SeqParams& seq) {
  const bool has_chroma = seq.chroma_format_idc != kChroma400;
  put_ue(out, fields.luma_log2_weight_denom);
  if (has_chroma) put_ue(out, fields.chroma_log2_weight_denom);
  for (int list = 0; list < fields.lists(); ++list) {
    for (int i = 0; i < fields.num_ref_idx_active[list]; ++i) {
      const RefWeightSyntax& weight = fields.weights[list][i];
      put_bits(out, weight.luma_flag, 1);
      if (weight.luma_flag) {
        put_se(out, weight.luma_weight);
        // At 10 bits the shift is 2, so an offset of -20 is sent as -5. The shift rounds down: -6
        // becomes -2.
        put_se(out, weight.luma_offset >> seq.bit_depth_luma_minus8);
      }
      if (!has_chroma) continue;
      put_bits(out, weight.chroma_flag, 1);
      for (int c = 0; weight.chroma_flag && c < 2; ++c) {
        put_se(out, weight.chroma_weight[c]);
        put_se(out, weight.chroma_offset[c] >> seq.bit_depth_chroma_minus8);
      }
    }
  }
}

void put_reference_syntax(BitWriter& out, const SliceHeaderFields& fields, const SeqParams& seq,
                          const PicParams& pic) {
  const int defaults[2] = {pic.num_ref_idx_l0_default_active_minus1 + 1,
                           pic.num_ref_idx_l1_default_active_minus1 + 1};
  if (fields.slice_type == kSliceB) put_bits(out, fields.direct_spatial_mv_pred_flag, 1);
  // Counts are sent only if they differ from the defaults of the PPS, but then for every list of
  // the slice. With defaults of 2 and 1, a B slice with 3 and 1 references sends both, as 2 and 0.
  // A P slice must not look at list 1, which it does not have.
  const bool override_counts = fields.num_ref_idx_active[0] != defaults[0] ||
                               (fields.slice_type == kSliceB && fields.num_ref_idx_active[1] != defaults[1]);
  put_bits(out, override_counts, 1);
  for (int list = 0; override_counts && list < fields.lists(); ++list)
    put_ue(out, fields.num_ref_idx_active[list] - 1);
  for (int list = 0; list < fields.lists(); ++list) put_list_modification(out, fields, list);
  // The PPS alone decides this, since a decoder expects the table whenever the PPS announces it.
  // Implicit weights of B slices have no table, as the decoder derives them itself.
  if (fields.slice_type == kSliceP ? pic.weighted_pred_flag : pic.weighted_bipred_idc == kExplicitWeights)
    put_weight_table(out, fields, seq);
}

void put_marking(BitWriter& out, const SliceHeaderFields& fields, bool idr) {
  if (idr) {
    put_bits(out, fields.no_output_of_prior_pics_flag, 1);
    put_bits(out, fields.long_term_reference_flag, 1);
    return;
  }
  put_bits(out, fields.adaptive_ref_pic_marking_mode_flag, 1);
  if (!fields.adaptive_ref_pic_marking_mode_flag) return;
  for (const RefMarking& marking : fields.marking) {
    put_ue(out, marking.operation);
    if (marking.operation == kEndOfMarking) break;
    // kDropAll has no operand, and kShortToLongTerm has a second one. A decoder would misread the
    // rest of the header if an operand were missing or added.
    if (marking.operation != kDropAll) put_ue(out, marking.value);
    if (marking.operation == kShortToLongTerm) put_ue(out, marking.long_term_frame_idx);
  }
}

}  // namespace

// A bottom field that is shown first must not have the higher order count (Table D-1).
int32_t bottom_field_poc_delta(const EncoderPicture& frame) {
  const bool bottom_first = frame.pic_struct == kShowBottomTop || frame.pic_struct == kShowBottomTopBottom;
  // Without the PPS flag the difference is not sent and a decoder takes it as 0, so 0 is the only
  // value that agrees with it.
  return frame.pps->bottom_field_pic_order_in_frame_present_flag && !bottom_first ? 1 : 0;
}

SliceHeaderFields slice_header_fields(const EncoderPicture& picture, const SliceInfo& slice) {
  const SeqParams& seq = picture.params->seq;
  SliceHeaderFields fields;
  // With MBAFF the syntax counts pairs of macroblocks, so address 240 is sent as 120.
  fields.first_mb_in_slice = slice.first_mb >> seq.mb_adaptive_frame_field_flag;
  fields.slice_type = slice_type(picture.type);
  fields.frame_num = low_bits(picture.frame_num, seq.log2_max_frame_num_minus4 + 4);
  fields.field_pic_flag = picture.is_field();
  fields.bottom_field_flag = picture.is_bottom();
  // The id goes back to 0 after 1023. IDR pictures that follow each other still get different ids,
  // as the standard demands, if their full ids differ by 1.
  fields.idr_pic_id = picture.idr_pic_id & 0x3FF;
  // The cast lets negative order counts wrap: with 4 bits, -2 is sent as 14.
  fields.pic_order_cnt_lsb =
      low_bits(static_cast<uint32_t>(picture.poc), seq.log2_max_pic_order_cnt_lsb_minus4 + 4);
  fields.delta_pic_order_cnt_bottom = bottom_field_poc_delta(picture);
  if (fields.slice_type != kSliceI) {
    set_references(picture, fields);
    // This has to come after set_references(), whose num_ref_idx_active says how many weights to
    // copy.
    set_weights(picture, fields);
  }
  fields.adaptive_ref_pic_marking_mode_flag = picture.adaptive_marking;
  // picture.marking must not have more than kMaxMarkings entries.
  std::copy(std::begin(picture.marking), std::end(picture.marking), fields.marking.begin());
  // A decoder adds the difference to 26 + pic_init_qp_minus26. For a QP of 30 and a
  // pic_init_qp_minus26 of 2, it is 2.
  fields.slice_qp_delta = slice.qp - 26 - picture.pps->pic_init_qp_minus26;
  fields.disable_deblocking_filter_idc = picture.params->settings.DeblockMode;
  // The syntax has half the offset, so only even offsets are kept exactly: -3 would be sent as -1,
  // which means -2.
  fields.slice_alpha_c0_offset_div2 = slice.alpha_offset / 2;
  fields.slice_beta_offset_div2 = slice.beta_offset / 2;
  return fields;
}

NalUnitHeader slice_nal_header(const EncoderPicture& picture) {
  const bool idr = picture.is(kPicIdr);
  // The type of an auxiliary slice does not show whether it is IDR, so write_slice_header() relies
  // on 3 being given to IDR pictures only.
  return {.ref_idc = static_cast<uint8_t>(idr                         ? 3
                                          : picture.is(kPicReference) ? 2
                                                                      : 0),
          .type = picture.is(kPicAuxiliary) ? kNalAuxiliarySlice
                  : idr                     ? kNalIdrSlice
                                            : kNalSlice,
          .start_code = picture.params->settings.AnnexB != 0};
}

void write_slice_header(BitWriter& out, const SliceHeaderFields& fields, const SeqParams& seq,
                        const PicParams& pic, const NalUnitHeader& nal) {
  // An auxiliary picture is an IDR picture where its primary picture is one; only those have nal_ref_idc 3.
  const bool idr = nal.type == kNalIdrSlice || (nal.type == kNalAuxiliarySlice && nal.ref_idc == 3);
  clear_bits(out);
  put_ue(out, fields.first_mb_in_slice);
  put_ue(out, fields.slice_type + (fields.one_slice_type ? 5 : 0));
  put_ue(out, pic.pic_parameter_set_id);
  put_bits(out, fields.frame_num, seq.log2_max_frame_num_minus4 + 4);
  if (!seq.frame_mbs_only_flag) {
    put_bits(out, fields.field_pic_flag, 1);
    if (fields.field_pic_flag) put_bits(out, fields.bottom_field_flag, 1);
  }
  if (idr) put_ue(out, fields.idr_pic_id);
  if (seq.pic_order_cnt_type == 0) {
    put_bits(out, fields.pic_order_cnt_lsb, seq.log2_max_pic_order_cnt_lsb_minus4 + 4);
    if (pic.bottom_field_pic_order_in_frame_present_flag && !fields.field_pic_flag)
      put_se(out, fields.delta_pic_order_cnt_bottom);
  }
  if (seq.pic_order_cnt_type == 1 && !seq.delta_pic_order_always_zero_flag) {
    put_se(out, fields.delta_pic_order_cnt[0]);
    if (pic.bottom_field_pic_order_in_frame_present_flag && !fields.field_pic_flag)
      put_se(out, fields.delta_pic_order_cnt[1]);
  }
  if (pic.redundant_pic_cnt_present_flag) put_ue(out, 0);  // redundant_pic_cnt
  if (fields.slice_type != kSliceI) put_reference_syntax(out, fields, seq, pic);
  if (nal.ref_idc != 0) put_marking(out, fields, idr);
  if (pic.entropy_coding_mode_flag && fields.slice_type != kSliceI) put_ue(out, fields.cabac_init_idc);
  put_se(out, fields.slice_qp_delta);
  if (pic.deblocking_filter_control_present_flag) {
    put_ue(out, fields.disable_deblocking_filter_idc);
    if (fields.disable_deblocking_filter_idc != kFilterOff) {
      put_se(out, fields.slice_alpha_c0_offset_div2);
      put_se(out, fields.slice_beta_offset_div2);
    }
  }
  if (pic.entropy_coding_mode_flag) {
    // After 13 bits, -13 & 7 gives 3 bits of padding; after 16 bits it gives none.
    put_bits(out, 0xFF, -out.bits_written() & 7);  // cabac_alignment_one_bit
    flush_bits(out);
  }
}

}  // namespace h264out

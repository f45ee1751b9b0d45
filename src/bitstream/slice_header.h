#pragma once

#include <array>
#include <cstdint>

#include "bitstream/bit_writer.h"
#include "bitstream/nal.h"
#include "h264/reference_syntax.h"
#include "records/picture.h"
#include "settings/coding_params.h"

namespace h264out {

enum SliceType : uint8_t { kSliceP = 0, kSliceB = 1, kSliceI = 2 };

constexpr SliceType slice_type(PictureType type) {
  return type == kPictureI ? kSliceI : type == kPictureP ? kSliceP : kSliceB;
}

// An entry of ref_pic_list_modification().
struct RefModification {
  uint8_t modification_of_pic_nums_idc = kEndOfModifications;
  uint32_t abs_diff_pic_num_minus1 = 0;
};

// An entry of pred_weight_table(). Offsets are in units of a sample value. Above 8 bits, the syntax has them
// in coarser units.
struct RefWeightSyntax {
  bool luma_flag = false;
  bool chroma_flag = false;
  int16_t luma_weight = 0;
  int16_t luma_offset = 0;
  int16_t chroma_weight[2] = {};
  int16_t chroma_offset[2] = {};
};

// More marking operations than a picture can need, even if it unmarks all fields of a full buffer.
inline constexpr int kMaxMarkings = 128;

// The values of slice_header(). Which of them are sent follows from the parameter sets and the NAL unit.
struct SliceHeaderFields {
  uint32_t first_mb_in_slice = 0;
  SliceType slice_type = kSliceI;
  bool one_slice_type = true;  // all slices of the picture have this type, so 5 is added to slice_type
  uint32_t frame_num = 0;
  bool field_pic_flag = false;
  bool bottom_field_flag = false;
  uint32_t idr_pic_id = 0;
  uint32_t pic_order_cnt_lsb = 0;
  int32_t delta_pic_order_cnt_bottom = 1;
  int32_t delta_pic_order_cnt[2] = {};  // only sent if pic_order_cnt_type is 1
  bool direct_spatial_mv_pred_flag = true;
  uint8_t num_ref_idx_active[2] = {1, 1};
  bool ref_pic_list_modification_flag[2] = {};
  std::array<RefModification, kMaxRefs + 1> modifications[2];
  uint8_t luma_log2_weight_denom = 0;
  uint8_t chroma_log2_weight_denom = 0;
  std::array<RefWeightSyntax, kMaxRefs> weights[2];
  bool no_output_of_prior_pics_flag = false;  // this flag and the next are those of IDR pictures
  bool long_term_reference_flag = false;
  bool adaptive_ref_pic_marking_mode_flag = false;
  std::array<RefMarking, kMaxMarkings> marking;  // operation 0 ends the list
  uint8_t cabac_init_idc = 0;
  int32_t slice_qp_delta = 0;
  uint8_t disable_deblocking_filter_idc = 0;
  int8_t slice_alpha_c0_offset_div2 = 0;
  int8_t slice_beta_offset_div2 = 0;

  int lists() const { return slice_type == kSliceI ? 0 : slice_type == kSliceP ? 1 : 2; }
};

// Returns how much higher the order count of a frame's bottom field is than that of its top field.
int32_t bottom_field_poc_delta(const EncoderPicture& frame);

SliceHeaderFields slice_header_fields(const EncoderPicture& picture, const SliceInfo& slice);

// Returns the header of the NAL units that hold the picture's slices.
NalUnitHeader slice_nal_header(const EncoderPicture& picture);

// Begins the slice in an empty writer. In front of CABAC slice data it leaves the writer on a byte boundary.
void write_slice_header(BitWriter& out, const SliceHeaderFields& fields, const SeqParams& seq,
                        const PicParams& pic, const NalUnitHeader& nal);

}  // namespace h264out

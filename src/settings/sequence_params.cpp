/*
 * Turns the encoder's settings, the picture geometry and a level into the H.264 sequence parameter
 * set with its VUI. derive_sequence_params starts from default values and lets one helper after
 * another fill in its share, with no state kept between calls. The order matters: the buffer count
 * needs the picture size and the reference count, and the VUI choices need the aspect ratio found
 * earlier. Intra-only camera types take a fixed VUI, while the others go through the host's
 * choices. The flag that announces the VUI is derived last, from what the helpers left in it.
 */
#include "settings/sequence_params.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "settings/aspect_ratio.h"
#include "settings/frame_buffers.h"
#include "settings/frame_timing.h"
#include "settings/hrd_scale.h"
#include "settings/levels.h"
#include "settings/scaling_lists.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

// The level arrives as a code of its own for 1b, which is no value to write. With a profile below
// kProfileHigh it becomes level_idc 11 plus constraint_set3_flag, otherwise level_idc 9.
void set_profile_and_level(SeqParams& seq, const InternalSettings& settings, int32_t level) {
  const auto has = [&](TypeFlag flag) { return video_type_has(settings.VideoType, flag); };
  seq.profile_idc = settings.Profile;
  // Of the encoder's profiles, only Baseline streams also keep the rules of another one.
  const bool baseline = settings.Profile == kProfileBaseline;
  seq.constraint_set0_flag = baseline;
  seq.constraint_set1_flag = settings.Profile == kProfileMain || (baseline && has(kTypeConstraintSet1));
  seq.constraint_set2_flag = settings.Profile == kProfileExtended || (baseline && has(kTypeOneSeg));
  seq.constraint_set3_flag = has(kTypeAllIntra);
  seq.level_idc = level;
  if (level == kLevel1b) {
    // Profiles below High tell it from level 1.1 by a flag; the others write 9.
    const bool by_flag = settings.Profile < kProfileHigh;
    seq.level_idc = by_flag ? 11 : 9;
    // Or-ing keeps the flag that an all-intra type has set above; a plain assignment would clear
    // it for the higher profiles.
    seq.constraint_set3_flag |= by_flag;
  }
}

void set_picture_size(SeqParams& seq, const InternalSettings& settings, const FrameGeometry& geometry) {
  seq.frame_mbs_only_flag = settings.InterlaceMode == kFrameCoding;
  seq.field_pic_coding = settings.InterlaceMode == kFieldCoding;
  seq.mb_adaptive_frame_field_flag = settings.InterlaceMode == kMbaffCoding;
  // Field and MBAFF streams count the height in pairs of macroblock rows. 1088 coded lines are 68
  // rows: frame coding writes 67, the others 34 - 1 = 33. The row count must be even there, as the
  // shift drops a remainder.
  const int32_t field_shift = seq.frame_mbs_only_flag ? 0 : 1;
  seq.pic_width_in_mbs_minus1 = geometry.mb_map.width - 1;
  seq.pic_height_in_map_units_minus1 = (geometry.mb_map.height >> field_shift) - 1;

  const PlaneGeometry& luma = geometry.luma;
  // The padding sits at the right and bottom, so only those offsets are set. They count in chroma
  // samples, and in line pairs if fields are possible: 1080 lines coded as 1088 leave 8, which
  // gives 8 >> 1 = 4 for 4:2:0 frames and 8 >> 2 = 2 for 4:2:0 fields.
  const int32_t spare_columns = luma.aligned_width - luma.width;
  const int32_t spare_lines = luma.aligned_height - luma.height;
  seq.frame_cropping_flag = spare_columns != 0 || spare_lines != 0;
  const bool half_width = settings.ChromaFormat == kChroma420 || settings.ChromaFormat == kChroma422;
  const bool half_height = settings.ChromaFormat == kChroma420;
  seq.frame_crop_right_offset = spare_columns >> half_width;
  seq.frame_crop_bottom_offset = spare_lines >> (half_height + field_shift);
}

// A scale of 0 in the settings asks for one that suits the size of the number. The shift rounds
// rate and buffer down, and the lower limit of 1 is there because the stream stores these values
// minus 1.
HrdParams hrd_params(const InternalSettings& settings) {
  HrdParams hrd;
  hrd.bit_rate_scale =
      settings.BitRateScale != 0 ? settings.BitRateScale : scale_to_fit(settings.HssRate, kBitRateShift);
  hrd.cpb_size_scale =
      settings.CpbSizeScale != 0 ? settings.CpbSizeScale : scale_to_fit(settings.CpbSize, kCpbSizeShift);
  hrd.bit_rate_value = std::max(1, settings.HssRate >> (kBitRateShift + hrd.bit_rate_scale));
  hrd.cpb_size_value = std::max(1, settings.CpbSize >> (kCpbSizeShift + hrd.cpb_size_scale));
  hrd.cbr_flag = settings.RCMode == kConstantRate;
  return hrd;
}

// Whether every picture is shown for whole frame periods.
bool shows_whole_frames(const InternalSettings& settings) {
  return settings.InterlaceMode != kFieldCoding && !pulldown_from_24_to_30(settings.PulldownMode) &&
         settings.PulldownMode != kPulldownByFrame;
}

void set_timing(VuiParams& vui, const InternalSettings& settings) {
  vui.num_units_in_tick = settings.NumUnitsInTick;
  // A tick lasts one field, so the scale is twice that of the frame rate. With 1000 units and a
  // scale of 25000, 50000 / 1000 is reduced by the divisor 1000 to 50 / 1. The 1seg type keeps the
  // unreduced pair.
  vui.time_scale = 2u * settings.TimeScale;
  if (!video_type_has(settings.VideoType, kTypeOneSeg)) {
    // Units and scale must not both be 0, or the divisor would be 0 too.
    const uint32_t divisor = std::gcd(vui.num_units_in_tick, vui.time_scale);
    vui.num_units_in_tick /= divisor;
    vui.time_scale /= divisor;
  }
  vui.fixed_frame_rate_flag = settings.FixedFrameRate != 0;
  // Delays count ticks, so none may last half a frame.
  vui.field_timing = settings.FieldTiming != 0 && shows_whole_frames(settings);
}

void set_hrd(VuiParams& vui, const InternalSettings& settings) {
  vui.nal_hrd = vui.vcl_hrd = hrd_params(settings);
  if (video_type_has(settings.VideoType, kTypeOneSeg)) {
    vui.nal_hrd.time_offset_length = vui.vcl_hrd.time_offset_length = 0;
  }
  if (video_type_has(settings.VideoType, kTypeLongG)) {
    // The longest initial delay is the time to fill the buffer, in units of 1/90000 second. A
    // buffer of one second gives 90000, which needs 17 bits, so 16 is written; two seconds give
    // 180000 and 18 bits.
    const uint64_t longest_delay = vui.nal_hrd.cpb_size() * 90000 / vui.nal_hrd.bit_rate();
    vui.nal_hrd.initial_cpb_removal_delay_length_minus1 =
        std::clamp<int32_t>(std::bit_width(longest_delay), 17, 32) - 1;
    vui.nal_hrd.cpb_removal_delay_length_minus1 = 23;
    vui.nal_hrd.dpb_output_delay_length_minus1 = 7;
    vui.nal_hrd.time_offset_length = 0;
    vui.vcl_hrd = vui.nal_hrd;  // both must have the same lengths (E.2.2)
  }
  // Without parameter sets and SEI messages (C.1), the rate is not constant.
  vui.vcl_hrd.cbr_flag = false;
}

// max_dec_frame_buffering: what the pictures need, but at most what the level has room for (A.3.1).
int32_t frame_buffers(const SeqParams& seq, const InternalSettings& settings, int32_t level) {
  // Counted in macroblocks of a whole frame, hence the factor 2 where map units are row pairs: 120
  // * 34 * 2 = 8160 for 1920x1088. A level with room for 32768 macroblocks then holds 4 such
  // frames.
  const int32_t frame_size = (seq.pic_width_in_mbs_minus1 + 1) * (seq.pic_height_in_map_units_minus1 + 1) *
                             (2 - seq.frame_mbs_only_flag);
  const int32_t room = std::min(level_max_dpb_mbs(level) / frame_size, 16);
  const int32_t references = seq.max_num_ref_frames;
  // The references win over the room, so the result is never below max_num_ref_frames. As
  // set_restrictions caps the reordered frames at that same number, they always fit in the buffer.
  return std::max(std::min(needed_frame_buffers(settings, references), room), references);
}

void set_restrictions(VuiParams& vui, const InternalSettings& settings, int32_t max_num_ref_frames) {
  vui.motion_vectors_over_pic_boundaries_flag = settings.OutOfPicMVs != 0;
  // Vectors count quarter samples. A range of 128 gives 512, which has 10 bits, so lengths up to
  // 2^10 are announced.
  const int32_t mv_length = std::bit_width(4u * static_cast<uint32_t>(settings.SearchRange));
  vui.log2_max_mv_length_horizontal = vui.log2_max_mv_length_vertical = mv_length;

  // The later rule replaces the earlier one. For 3 B frames the result is 1 if they are no
  // references, 3 if they are, and 2 with pyramid coding, before the cap.
  int32_t reordered = settings.BFramesCount > 0 ? 1 : 0;
  if (settings.BFramesReference != 0) reordered = settings.BFramesCount;
  if (settings.PyramidCoding != 0) reordered = settings.BFramesCount / 2 + 1;
  vui.max_num_reorder_frames = std::min(reordered, max_num_ref_frames);
}

void set_colours(VuiParams& vui, ColourCode code) {
  vui.colour_primaries = vui.transfer_characteristics = vui.matrix_coefficients = code;
}

// HDTV colours for large pictures, else those of the television system.
void set_colours_by_format(VuiParams& vui, int32_t coded_width) {
  // The width is a multiple of 16, and 720 itself still counts as television size. Small pictures
  // in another video format keep the colours that set_colours_by_type gave them.
  if (coded_width > 720) {
    set_colours(vui, kColourBt709);
  } else if (vui.video_format == kPal) {
    set_colours(vui, kColourBt470BG);
  } else if (vui.video_format == kNtsc) {
    set_colours(vui, kColourSmpte170M);
  }
}

void set_colours_by_type(VuiParams& vui, const InternalSettings& settings) {
  const auto has = [&](TypeFlag flag) { return video_type_has(settings.VideoType, flag); };
  if (has(kTypeIptv)) vui.colour_description_present_flag = true;
  if (has(kTypeIptv) || has(kTypeCff)) set_colours(vui, kColourBt709);
  // This refines the BT.709 colours set just before for the CFF types. The transfer
  // characteristics stay at BT.709, and any other aspect ratio code changes nothing.
  if (has(kTypeCffSd)) {
    // In Table E-1, 2 and 4 are the sample aspect ratios of 625 lines, 3 and 5 those of 525 lines.
    const int32_t idc = vui.aspect_ratio_idc;
    if (idc == 2 || idc == 4) vui.colour_primaries = vui.matrix_coefficients = kColourBt470BG;
    if (idc == 3 || idc == 5) vui.colour_primaries = vui.matrix_coefficients = kColourSmpte170M;
  }
}

// Takes the colours that the host names.
void set_colours_by_host(VuiParams& vui, const InternalSettings& settings) {
  const auto take = [](int32_t& colour, int32_t wanted, int32_t highest) {
    // An unusable wish leaves the derived colour in place instead of failing.
    if (wanted >= kColourBt709 && wanted != kColourUnspecified && wanted <= highest) colour = wanted;
  };
  take(vui.colour_primaries, settings.ColourPrimaries, 9);
  take(vui.matrix_coefficients, settings.MatrixCoefficients, 9);
  take(vui.transfer_characteristics, settings.TransferCharacteristics, 14);
}

void choose_content(VuiParams& vui, const InternalSettings& settings) {
  const int32_t flags = settings.VUIFlags;
  const bool chosen = (flags & kVuiChosen) != 0;
  const auto wants = [&](VuiFlag flag) { return !chosen || (flags & flag) != 0; };
  // Without a choice by the host, wants() is true for everything, so these three flags are touched
  // only after a choice. Otherwise it would undo what the aspect ratio, the profile and the type
  // decided.
  if (chosen) {
    vui.aspect_ratio_info_present_flag = wants(kVuiAspectRatio);
    vui.overscan_info_present_flag = wants(kVuiOverscan);
    vui.colour_description_present_flag = wants(kVuiColour);
  }
  vui.video_signal_type_present_flag = wants(kVuiVideoSignal);
  vui.timing_info_present_flag = wants(kVuiTiming);
  vui.nal_hrd_parameters_present_flag = settings.UseNalHRD != 0 && wants(kVuiNalHrd);
  // IPTV types leave out the VCL parameters by default, but a host that chooses the content itself
  // can still have them.
  const bool never_vcl = !chosen && video_type_has(settings.VideoType, kTypeIptv);
  vui.vcl_hrd_parameters_present_flag = settings.UseVclHRD != 0 && wants(kVuiVclHrd) && !never_vcl;
  vui.pic_struct_present_flag = wants(kVuiPicStruct);
  vui.bitstream_restriction_flag = wants(kVuiRestriction);
}

// The intra-only camera formats have one fixed VUI.
void set_intra_vui(VuiParams& vui) {
  // This path bypasses choose_content and set_colours_by_host, so the host's VUIFlags, HRD
  // switches and colours have no effect here. The aspect ratio and the timing values set earlier
  // remain.
  vui.video_format = kComponentVideo;
  vui.video_signal_type_present_flag = true;
  vui.overscan_info_present_flag = vui.overscan_appropriate_flag = true;
  vui.colour_description_present_flag = true;
  set_colours(vui, kColourBt709);
  vui.timing_info_present_flag = true;
}

void set_vui(VuiParams& vui, const InternalSettings& settings, int32_t coded_width) {
  vui.video_format = settings.VideoFormat;
  vui.colour_description_present_flag = settings.Profile >= kProfileHigh;
  set_colours_by_type(vui, settings);
  choose_content(vui, settings);
  // The syntax nests the colour description inside the video signal type, so it is written only if
  // both flags are set.
  if (vui.video_signal_type_present_flag && vui.colour_description_present_flag) {
    set_colours_by_format(vui, coded_width);
  } else {
    set_colours(vui, kColourUnspecified);  // those of the type are not written
  }
  // Coming last, the host's colours replace both the derived and the unspecified ones.
  set_colours_by_host(vui, settings);
  vui.overscan_appropriate_flag =
      settings.OverscanAppropriate != 0 && !video_type_has(settings.VideoType, kTypeNoOverscan);
}

bool says_anything(const VuiParams& vui) {
  // Only presence flags count. A value such as video_full_range_flag is written under one of them
  // and cannot call for a VUI by itself.
  return vui.aspect_ratio_info_present_flag || vui.overscan_info_present_flag ||
         vui.video_signal_type_present_flag || vui.colour_description_present_flag ||
         vui.chroma_loc_info_present_flag || vui.timing_info_present_flag || vui.has_hrd() ||
         vui.pic_struct_present_flag || vui.bitstream_restriction_flag;
}

}  // namespace

SeqParams derive_sequence_params(const InternalSettings& settings, const FrameInfo& frame,
                                 const FrameGeometry& geometry, int32_t level) {
  SeqParams seq;
  set_profile_and_level(seq, settings, level);
  set_picture_size(seq, settings, geometry);
  seq.chroma_format_idc = settings.ChromaFormat;
  seq.bit_depth_luma_minus8 = settings.BitDepthLuma - 8;
  seq.bit_depth_chroma_minus8 = settings.BitDepthChroma - 8;
  seq.qpprime_y_zero_transform_bypass_flag = settings.LosslessCompression != 0;
  // Types that carry their scaling lists in the picture parameter sets get flat matrices here.
  const bool lists_in_sps =
      settings.UseScalingMatrix != 0 && !video_type_has(settings.VideoType, kTypeListsInPps);
  seq.scaling = lists_in_sps ? sent_scaling_matrix(settings) : flat_scaling_matrix();
  seq.log2_max_frame_num_minus4 = settings.Log2MaxFrameNum - 4;
  seq.pic_order_cnt_type = settings.PicOrderCntType;
  seq.log2_max_pic_order_cnt_lsb_minus4 = settings.Log2MaxPOC - 4;
  seq.max_num_ref_frames = std::clamp(settings.NumRefFrames, 0, 16);
  seq.gaps_in_frame_num_value_allowed_flag =
      settings.AllowedGapsInFrameNum != 0 || video_type_has(settings.VideoType, kTypeFrameNumGaps);

  VuiParams& vui = seq.vui;
  const AspectRatio ratio = derive_aspect_ratio(settings, frame);
  const bool wide = ratio.idc == kExtendedSar && video_type_has(settings.VideoType, kTypeCffWide);
  vui.aspect_ratio_info_present_flag = ratio.idc != 0;
  vui.aspect_ratio_idc = ratio.idc;
  vui.sar_width = wide ? 9 : ratio.sar_width;
  vui.sar_height = wide ? 8 : ratio.sar_height;
  vui.video_full_range_flag = settings.VideoFullRange != 0;
  set_timing(vui, settings);
  set_hrd(vui, settings);
  set_restrictions(vui, settings, seq.max_num_ref_frames);
  // Needs the picture size and max_num_ref_frames, so both must be set by now.
  vui.max_dec_frame_buffering = frame_buffers(seq, settings, level);
  if (video_type_has(settings.VideoType, kTypeIntraVui)) {
    set_intra_vui(vui);
  } else {
    set_vui(vui, settings, 16 * (seq.pic_width_in_mbs_minus1 + 1));
  }
  seq.vui_parameters_present_flag = says_anything(vui);
  return seq;
}

}  // namespace h264out

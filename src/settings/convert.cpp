/*
 * Translates the host's settings record into the encoder's own and back. Fields with the same form
 * in both are listed in tables of member pointers, which one loop per table copies in either
 * direction. What differs in unit, sign or coding goes through the take functions on the way in
 * and the report functions on the way out. On the way in the tables must run first, since some
 * take functions replace values that a table has just copied. Apart from saturation, most numbers
 * pass unchecked, so the result still has to be clamped.
 */
#include "settings/convert.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>

#include "settings/frame_rate.h"
#include "settings/frame_timing.h"
#include "settings/levels.h"
#include "settings/saturate.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

// A setting that the host's record and the encoder's own have in the same form.
struct SharedSetting {
  int32_t InternalSettings::*own;
  int32_t EncoderSettings::*host;
  int32_t host_offset = 0;  // the host's value is larger by this
};

using Own = InternalSettings;
using Host = EncoderSettings;

// Used in both directions, so an entry added here is also reported back. The offsets turn counts
// into the minus-one form and QPs into distances from 26: a max_l0_active of 0 becomes -1, which
// means no limit, and a pic_init_qp of 30 becomes 4. The entries for VideoFormat, VideoType and
// LeadingBFrames are only a first value, which the take functions may replace.
constexpr SharedSetting kSharedValues[] = {
    {&Own::EntropyMode, &Host::entropy_coding_mode},
    {&Own::SliceArgument, &Host::slice_arg},
    {&Own::MaxIntraPeriod, &Host::idr_interval},
    {&Own::MinIntraPeriod, &Host::min_idr_interval},
    {&Own::BFramesReference, &Host::b_slice_reference},
    {&Own::PyramidCoding, &Host::b_slice_pyramid},
    {&Own::IDRPeriod, &Host::idr_frequency},
    {&Own::FixedIntraGrid, &Host::gop_flag},
    {&Own::IsolatedGops, &Host::isolated_gops},
    {&Own::LeadingBFrames, &Host::leading_b_frames},
    {&Own::QuantI, &Host::quant_pI},
    {&Own::QuantP, &Host::quant_pP},
    {&Own::QuantB, &Host::quant_pB},
    {&Own::QuantMin, &Host::min_quant},
    {&Own::QuantMax, &Host::max_quant},
    {&Own::CbOffset, &Host::cb_offset},
    {&Own::CrOffset, &Host::cr_offset},
    {&Own::AvgBitrate, &Host::bit_rate},
    {&Own::HssRate, &Host::max_bit_rate},
    {&Own::BitRateScale, &Host::bit_rate_scale},
    {&Own::CpbSizeScale, &Host::cpb_size_scale},
    {&Own::CpbFullnessUnits, &Host::vbv_buffer_units},
    {&Own::CpbRemovalDelay, &Host::cpb_removal_delay},
    {&Own::MaxSliceSize, &Host::max_slice_size},
    {&Own::PulseReduction, &Host::pulse_reduction},
    {&Own::VBVPreview, &Host::hrd_preview},
    {&Own::SubPelMode, &Host::me_subpel_mode},
    {&Own::NumRefFrames, &Host::num_reference_frames},
    {&Own::SearchRange, &Host::search_range},
    {&Own::MaxL0Active, &Host::max_l0_active, 1},
    {&Own::MaxL1Active, &Host::max_l1_active, 1},
    {&Own::AlphaC0Offset, &Host::deblocking_alphaC0_offset},
    {&Own::BetaOffset, &Host::deblocking_beta_offset},
    {&Own::AdaptiveStrength, &Host::adaptive_deblocking},
    {&Own::PicInitQpMinus26, &Host::pic_init_qp, 26},
    {&Own::PicInitQsMinus26, &Host::pic_init_qs, 26},
    {&Own::FastIntraDecision, &Host::enable_fast_intra_decisions},
    {&Own::FastInterDecision, &Host::enable_fast_inter_decisions},
    {&Own::FastMRME, &Host::fast_multi_ref_me},
    {&Own::FastSBME, &Host::fast_sub_block_me},
    {&Own::HadamardTransform, &Host::use_hadamard_transform},
    {&Own::QuantOptimization, &Host::quant_mode},
    {&Own::GrainOptimization, &Host::grain_mode},
    {&Own::FGOStrength, &Host::grain_opt_strength},
    {&Own::PAR_Width, &Host::pic_ar_x},
    {&Own::PAR_Height, &Host::pic_ar_y},
    {&Own::SAR_Width, &Host::sar_width},
    {&Own::SAR_Height, &Host::sar_height},
    {&Own::ExtendedSar, &Host::extended_sar},
    {&Own::OverscanAppropriate, &Host::overscan_appropriate},
    {&Own::ColourPrimaries, &Host::colour_primaries},
    {&Own::TransferCharacteristics, &Host::transfer_characteristics},
    {&Own::MatrixCoefficients, &Host::matrix_coefficients},
    {&Own::TimeScale, &Host::time_scale},
    {&Own::NumUnitsInTick, &Host::num_units_in_tick},
    {&Own::FixedFrameRate, &Host::fixed_frame_rate},
    {&Own::FieldTiming, &Host::fixed_frame_rate_2},
    {&Own::VideoFormat, &Host::video_format},
    {&Own::DenoiseStrengthY, &Host::denoise_strength_y},
    {&Own::DenoiseStrengthC, &Host::denoise_strength_c},
    {&Own::BlackLevel, &Host::black_norm_level},
    {&Own::PixelRangeConversion, &Host::convert_pixel_range},
    {&Own::DeinterlaceSource, &Host::deinterlacing_mode},
    {&Own::WriteTS, &Host::write_timestamps},
    {&Own::FramePackingArrangementMode, &Host::frame_packing_arrangement_mode},
    {&Own::StreamCreationProductInfo, &Host::stream_creation_product_info},
    {&Own::WriteSettingsInfo, &Host::write_settings_info},
    {&Own::WriteSPS, &Host::write_seq_par_set},
    {&Own::WritePPS, &Host::write_pic_par_set},
    {&Own::Log2MaxPOC, &Host::log2_max_poc},
    {&Own::Log2MaxFrameNum, &Host::log2_max_frame_num},
    {&Own::PicOrderCntType, &Host::pic_order_cnt_type},
    {&Own::StreamType, &Host::stream_type},
    {&Own::PulldownMode, &Host::video_pulldown_flag},
    {&Own::VideoType, &Host::video_type},
    {&Own::NonStandardRate, &Host::timestamp_flag},
    {&Own::CpuOpt, &Host::cpu_opt},
    {&Own::NumThreads, &Host::num_threads},
    {&Own::NumParallelPics, &Host::num_parallel_pics},
    {&Own::LiveMode, &Host::live_mode},
    {&Own::Buffering, &Host::buffering},
    {&Own::EncodingBuffering, &Host::encoding_buffering},
    {&Own::DetachThreads, &Host::detach_thread},
    {&Own::AIRMode, &Host::air_mode},
    {&Own::AIRSplitFrequency, &Host::air_split_frequency},
    {&Own::AIRQPOffset, &Host::air_qp_offset},
    {&Own::ConstrainedIntraPred, &Host::air_flag},
    {&Own::AllowedGapsInFrameNum, &Host::frame_num_gaps_allowed_flag},
};

// Flags: any value of the host but 0 becomes 1.
constexpr SharedSetting kSharedFlags[] = {
    {&Own::EnableSCD, &Host::vcsd_mode},
    {&Own::AdaptiveB, &Host::adaptive_b_frames},
    {&Own::RcExtraFlag, &Host::cpb_flag},
    {&Own::WeightedPred, &Host::me_weighted_p_mode},
    {&Own::WeightedBiPred, &Host::me_weighted_b_mode},
    {&Own::OutOfPicMVs, &Host::out_of_pic_mvs},
    {&Own::ConstrainedME, &Host::constrained_ref_list},
    {&Own::EnableIntra_16x16, &Host::enable_intra_big},
    {&Own::EnableIntra_8x8, &Host::enable_intra_8x8},
    {&Own::EnableIntra_4x4, &Host::enable_intra_4x4},
    {&Own::EnableIntra_PCM, &Host::enable_intra_pcm},
    {&Own::EnableInter_16x16, &Host::enable_inter_big},
    {&Own::EnableInter_8x8, &Host::enable_inter_8x8},
    {&Own::EnableInter_4x4, &Host::enable_inter_4x4},
    {&Own::EnableInter_PCM, &Host::enable_inter_pcm},
    {&Own::WriteAUD, &Host::write_au_delimiters},
    {&Own::WriteEOS, &Host::write_seq_end_code},
    {&Own::WriteSingleSEI, &Host::write_single_sei},
    {&Own::WritePicTimingSEI, &Host::write_pic_timing_sei},
    {&Own::BottomFieldPocPresent, &Host::poc_flag},
};

// These settings are taken from the host, but not reported back.
constexpr SharedSetting kHostOnlyValues[] = {
    {&Own::BitDepthLuma, &Host::bit_depth_luma},
    {&Own::BitDepthChroma, &Host::bit_depth_chroma},
    {&Own::AuxFormatIdc, &Host::aux_format_idc},
    {&Own::BitDepthAux, &Host::bit_depth_aux},
    {&Own::AlphaIncrFlag, &Host::alpha_incr_flag},
    {&Own::AlphaOpaqueValue, &Host::alpha_opaque_value},
    {&Own::AlphaTransparentValue, &Host::alpha_transparent_value},
    {&Own::CalcQuality, &Host::calc_quality},
};

// One rate control mode under both its numbers. The table is searched by host on the way in and by
// own on the way out; a mode that is not found becomes constant QP in either direction.
struct RateModePair {
  int32_t own, host;
};
constexpr RateModePair kRateModes[] = {{kConstantQp, H264OUT_RATE_CONSTANT_QUANT},
                                       {kVariableRate, H264OUT_RATE_VBR},
                                       {kConstantRate, H264OUT_RATE_CBR},
                                       {kQuantiserRatio, H264OUT_RATE_QUANT_RATIO},
                                       {kIntraSize, H264OUT_RATE_INTRA}};

// The scaling lists of a record, in the order of the encoder's own.
template <class Host>
auto lists_4x4(Host& host) {
  // The elements are pointers into the record itself, so a const record can be read through them
  // and a mutable one also written. The order has to match the first index of ScalingList4x4:
  // intra Y, Cb, Cr, then inter Y, Cb, Cr.
  return std::array{host.intra_y_4x4_scaling_list,  host.intra_cb_4x4_scaling_list,
                    host.intra_cr_4x4_scaling_list, host.inter_y_4x4_scaling_list,
                    host.inter_cb_4x4_scaling_list, host.inter_cr_4x4_scaling_list};
}
template <class Host>
auto lists_8x8(Host& host) {
  // Intra first, then inter, as in ScalingList8x8.
  return std::array{host.intra_y_8x8_scaling_list, host.inter_y_8x8_scaling_list};
}

// --- from the host ---

void take_format(InternalSettings& own, const EncoderSettings& host) {
  // The Extended profile is replaced by Main. The other profiles come as an index and are stored
  // as their profile_idc.
  own.Profile = host.profile_id == kExtendedProfileIndex ? kProfileMain : level_profile_idc(host.profile_id);
  own.Level = host.level_id == 0 ? kAutoLevel : host.level_id;
  // The host's numbers are one above chroma_format_idc, so 4:2:0 arrives as 2 and is stored as 1.
  // A value outside the host's range becomes 4:2:0 instead of an invalid format.
  own.ChromaFormat = host.chroma_format >= H264OUT_CHROMA_400 && host.chroma_format <= H264OUT_CHROMA_444
                         ? host.chroma_format - 1
                         : kChroma420;
  // Reads the profile set above, so it has to follow it: the 8x8 transform exists only from High
  // profile on.
  own.TransformType = own.Profile >= kProfileHigh ? kBothTransforms : kOnlyTransform4x4;
  own.InterlaceMode = host.interlace_mode == H264OUT_INTERLACED || host.interlace_mode == H264OUT_MBAFF
                          ? host.interlace_mode
                          : kFrameCoding;
  // The sense is inverted: the host writes 0 for top field first.
  own.TopFieldFirst = host.field_order == 0 ? 1 : 0;
  // The host gives the distance between reference frames, one more than the B frames between them:
  // 3 means two B frames. Taking the maximum first makes 1, 0 and negative values all mean none,
  // and keeps the subtraction from overflowing.
  own.BFramesCount = std::max(host.reordering_delay, 1) - 1;
}

void take_buffer(InternalSettings& own, const EncoderSettings& host) {
  constexpr uint64_t kLargest = 1'000'000'000;
  const int32_t size = host.bit_rate_buffer_size;
  const int32_t start = host.vbv_buffer_fullness;
  const int32_t end = host.vbv_buffer_fullness_trg;
  own.CpbSize = size;
  own.CpbFullness = start;
  own.CpbFullnessTarget = end;
  // In per cent and in bits the host counts the free part of the buffer, in ticks the filled one.
  if (host.vbv_buffer_units == H264OUT_BUFFER_PERCENT) {
    // In per cent mode the size is stored eightfold: 250000 becomes 2000000. The product is formed
    // in 64 bits and capped at the largest size. A negative size turns into a huge unsigned number
    // and so ends at the cap too.
    own.CpbSize = static_cast<int32_t>(std::min(uint64_t{8} * static_cast<uint32_t>(size), kLargest));
    // 90 per cent free becomes 10 per cent filled. The difference is taken in 64 bits, as an
    // extreme host value would overflow 32.
    own.CpbFullness = saturate(int64_t{100} - start);
    own.CpbFullnessTarget = saturate(int64_t{100} - end);
  } else if (host.vbv_buffer_units == H264OUT_BUFFER_BITS) {
    // With a size of 2000000 bits, 200000 free bits become 1800000 filled ones.
    own.CpbFullness = saturate(int64_t{size} - start);
    own.CpbFullnessTarget = saturate(int64_t{size} - end);
  }
}

void take_rate_control(InternalSettings& own, const EncoderSettings& host) {
  const auto* mode = std::ranges::find(kRateModes, host.bit_rate_mode, &RateModePair::host);
  own.RCMode = mode != std::end(kRateModes) ? mode->own : kConstantQp;
  const bool hrd = host.hrd_maintain != 0;
  own.UseVclHRD = hrd && (host.vui_presentation & H264OUT_VUI_VCL_HRD) != 0;
  // Needs UseVclHRD from the line before. If the host asks for an HRD but names no kind, the NAL
  // one is used; if it names only the VCL kind, that stays alone; if it names both, both are set.
  // Without hrd_maintain neither is set, whatever the VUI flags say.
  own.UseNalHRD = hrd && ((host.vui_presentation & H264OUT_VUI_NAL_HRD) != 0 || own.UseVclHRD == 0);
  std::ranges::copy(host.max_frame_size, own.MaxFrameSize.begin());
  std::ranges::copy(host.min_frame_size, own.MinFrameSize.begin());
  std::ranges::copy(host.adaptive_quant_strength, own.MaskingStrength.begin());
}

void take_tools(InternalSettings& own, const EncoderSettings& host) {
  own.SubBlockMode = host.inter_search_shape == 1 ? kPartitions8x8 : kNoPartitions;
  own.DeblockMode = host.use_deblocking_filter == 0 ? kFilterOff : kFilterAllEdges;
  // The fast mode counts only when rate-distortion optimisation is on. A value other than the two
  // trial modes selects modelled rates.
  own.RDOMode = host.rd_optimization == 0                                           ? kRdoOff
                : host.fast_rd_optimization == H264OUT_RATES_BY_TRIAL               ? kTrialRates
                : host.fast_rd_optimization == H264OUT_RATES_BY_TRIAL_IN_REFERENCES ? kTrialRatesInReferences
                                                                                    : kModelledRates;
  // Only exactly 1 switches the matrix on. The lists below are copied in either case.
  own.UseScalingMatrix = host.use_scaling_matrix == 1 ? 1 : 0;
  std::ranges::copy(host.scaling_list_present, own.ScalingListPresent.begin());
  for (size_t i = 0; i < 6; ++i) std::copy_n(lists_4x4(host)[i], 16, own.ScalingList4x4[i].begin());
  for (size_t i = 0; i < 2; ++i) std::copy_n(lists_8x8(host)[i], 64, own.ScalingList8x8[i].begin());
}

void take_stream(InternalSettings& own, const EncoderSettings& host) {
  own.VUIFlags = static_cast<int32_t>(host.vui_presentation);
  own.CustomBitFlags = static_cast<int32_t>(host.custom_bit_flags);
  // The table has already copied the -1, which asks for a choice by picture format, so it is
  // replaced here.
  if (host.video_format == -1) own.VideoFormat = tv_system_of_picture(host);
  // The range flag follows from the conversion that the host chose: samples are full range if they
  // are converted to it or kept in it. The host's video_full_range is not read here, only filled
  // in on the way back.
  own.VideoFullRange = host.convert_pixel_range == H264OUT_RANGE_LIMITED_TO_FULL ||
                               host.convert_pixel_range == H264OUT_RANGE_KEEP_FULL
                           ? 1
                           : 0;
  // Counted in fields, two for each frame, so an offset of 5 becomes 10. The product is formed in
  // 64 bits and saturated; the way back halves it.
  own.PicNumOffset = saturate(int64_t{2} * host.timestamp_offset);
  own.PulldownFieldOffset = displayed_fields(host.video_pulldown_flag, host.timestamp_offset);
}

void take_type(InternalSettings& own, const EncoderSettings& host) {
  // Replaces the host's raw code, which the table has copied, by the encoder's form. The tests
  // below read this form, so it has to be set first.
  own.VideoType = video_type_from_code(host.video_type);
  // -1 stands for no fixed length.
  own.FixedGopLength = video_type_has(own.VideoType, kTypeCff) ? host.idr_interval : -1;
  if (video_type_has(own.VideoType, kTypeLeadingB)) own.LeadingBFrames = 1;
  own.FormatClassCode = format_class_code(host);
}

// --- back to the host ---

void report_format(EncoderSettings& host, const InternalSettings& own) {
  // A negative index, for a profile that has none, is reported as 0.
  host.profile_id = std::max(level_profile_index(own.Profile), 0);
  host.level_id = own.Level;
  host.chroma_format = own.ChromaFormat + 1;
  host.interlace_mode = own.InterlaceMode;
  host.field_order = own.TopFieldFirst == 0 ? 1 : 0;
  host.reordering_delay = saturate(int64_t{own.BFramesCount} + 1);
  // The cast keeps the fraction: 30000 / 1001 gives 29.97, where integer division would give 29.
  host.frame_rate = static_cast<double>(own.TimeScale) / own.NumUnitsInTick;
}

void report_buffer(EncoderSettings& host, const InternalSettings& own) {
  host.bit_rate_buffer_size = own.CpbSize;
  host.vbv_buffer_fullness = own.CpbFullness;
  host.vbv_buffer_fullness_trg = own.CpbFullnessTarget;
  // In ticks both records count the filled part, so the plain copies above are already right.
  if (own.CpbFullnessUnits == H264OUT_BUFFER_90KHZ) return;
  const bool percent = own.CpbFullnessUnits == H264OUT_BUFFER_PERCENT;
  // The whole that the filled part is subtracted from: 100 in per cent mode, else the buffer size.
  // 10 per cent filled is reported as 90 free, which undoes the conversion on the way in.
  const int64_t full = percent ? 100 : own.CpbSize;
  if (percent) host.bit_rate_buffer_size = own.CpbSize / 8;
  host.vbv_buffer_fullness = saturate(full - own.CpbFullness);
  host.vbv_buffer_fullness_trg = saturate(full - own.CpbFullnessTarget);
}

void report_tools(EncoderSettings& host, const InternalSettings& own) {
  host.inter_search_shape = own.SubBlockMode > kNoPartitions ? 1 : 0;
  host.use_deblocking_filter = own.DeblockMode == kFilterAllEdges ? 1 : 0;
  host.rd_optimization = own.RDOMode != kRdoOff ? 1 : 0;
  // With optimisation off, trial rates are reported as a mere filler: rd_optimization is 0 then,
  // and reading the record back gives off again.
  host.fast_rd_optimization = own.RDOMode == kRdoOff || own.RDOMode == kTrialRates ? H264OUT_RATES_BY_TRIAL
                              : own.RDOMode == kTrialRatesInReferences ? H264OUT_RATES_BY_TRIAL_IN_REFERENCES
                                                                       : H264OUT_RATES_ESTIMATED;
  host.use_scaling_matrix = own.UseScalingMatrix;
  std::ranges::copy(own.ScalingListPresent, host.scaling_list_present);
  for (size_t i = 0; i < 6; ++i) std::ranges::copy(own.ScalingList4x4[i], lists_4x4(host)[i]);
  for (size_t i = 0; i < 2; ++i) std::ranges::copy(own.ScalingList8x8[i], lists_8x8(host)[i]);
}

}  // namespace

InternalSettings to_internal_settings(const EncoderSettings& host) {
  InternalSettings own;
  for (const SharedSetting& setting : kSharedValues) {
    // Widened before the offset is subtracted, so that the lowest int32_t value saturates instead
    // of overflowing.
    own.*setting.own = saturate(int64_t{host.*setting.host} - setting.host_offset);
  }
  for (const SharedSetting& setting : kHostOnlyValues) own.*setting.own = host.*setting.host;
  for (const SharedSetting& setting : kSharedFlags) own.*setting.own = host.*setting.host != 0 ? 1 : 0;
  take_format(own, host);
  take_rate_control(own, host);
  take_buffer(own, host);
  take_tools(own, host);
  take_stream(own, host);
  take_type(own, host);
  // If either number is missing, both are replaced, as they only make sense as a pair. The host's
  // record is const, so a copy is normalised and only these two results are taken from it.
  if (host.time_scale < 1 || host.num_units_in_tick < 1) {
    EncoderSettings timed = host;
    normalise_frame_rate(timed);
    own.TimeScale = timed.time_scale;
    own.NumUnitsInTick = timed.num_units_in_tick;
  }
  return own;
}

EncoderSettings to_encoder_settings(const InternalSettings& own, const FrameInfo& frame) {
  // Cleared at the start, so settings that are not reported back, such as the bit depths and the
  // frame size limits, read as 0.
  EncoderSettings host{};
  for (const SharedSetting& setting : kSharedValues) {
    host.*setting.host = saturate(int64_t{own.*setting.own} + setting.host_offset);
  }
  for (const SharedSetting& setting : kSharedFlags) host.*setting.host = own.*setting.own;
  const auto* mode = std::ranges::find(kRateModes, own.RCMode, &RateModePair::own);
  host.bit_rate_mode = mode != std::end(kRateModes) ? mode->host : H264OUT_RATE_CONSTANT_QUANT;
  // Tells only that some HRD is in use; which kind has to be read from the VUI flags.
  host.hrd_maintain = own.uses_hrd() ? 1 : 0;
  std::ranges::copy(own.MaskingStrength, host.adaptive_quant_strength);
  // The picture size is not among the settings and comes from the frame information.
  host.width = frame.Width;
  host.height = frame.Height;
  host.vui_presentation = static_cast<uint32_t>(own.VUIFlags);
  host.custom_bit_flags = static_cast<uint32_t>(own.CustomBitFlags);
  host.video_full_range = own.VideoFullRange;
  host.timestamp_offset = own.PicNumOffset / 2;
  report_format(host, own);
  report_buffer(host, own);
  report_tools(host, own);
  return host;
}

}  // namespace h264out

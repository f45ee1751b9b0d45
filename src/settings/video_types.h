#pragma once

#include <h264out/video_types.h>

#include <cstdint>

namespace h264out {

// Rules that a video type brings with it beyond the settings of its preset: one flag for each, so
// that nobody compares type numbers.
enum TypeFlag : uint8_t {
  // Families of formats, for what all of one family have in common.
  kTypeAllIntra,      // intra-only camera formats: forced settings, constraint_set3_flag
  kTypeP2Intra,       // of these: P2 Intra
  kTypeRp2027Intra,   // of these: RP2027 Intra
  kTypeAvcIntra,      // of these: AVC-Intra HD, 2K and 4K 4:2:2
  kTypeXavcIntraCbg,  // of these: XAVC Intra with pictures of one size
  kTypeXavcIntraVbr,  // of these: XAVC Intra with pictures of varying size
  kTypeLongG,         // AVC-LongG: own HRD lengths, macroblock modes and header layout
  kTypeXavcLongGop,   // XAVC long GOP: access unit delimiters, VBR, no referenced B pictures
  kTypeHdDvd,         // own order of SEI messages, a pan-scan rectangle with every picture
  kTypeIptv,          // HDTV colours, no VCL HRD, recovery point after the buffering period
  kTypeCff,           // HDTV colours, fixed GOP length
  kTypeOneSeg,        // constraint_set2_flag, own frame rates, unreduced time_scale, POC type 2

  // Settings and parameter sets.
  kTypeHigh10Intra,      // all-intra in High 10, 4:2:0 and CABAC; the others have 4:2:2 and CAVLC
  kTypeIntra4x4,         // all-intra, yet with intra 4x4 prediction
  kTypeLimitedRange,     // all-intra, yet video_full_range_flag is 0
  kTypeIntraVui,         // all-intra with one fixed VUI
  kTypeXavcHigh,         // XAVC long GOP in High, 4:2:0, 8 bits and progressive
  kTypeHighSpeed,        // up to 240 frames a second, more than H.264 allows (A.3.1)
  kTypeLeadingB,         // B pictures may always precede an I picture
  kTypeFourPps,          // a picture parameter set for each kind of picture: I, referenced B, B, P
  kTypeListsInPps,       // scaling lists travel in the picture parameter sets
  kTypeConstraintSet1,   // constraint_set1_flag, whatever the profile
  kTypeFrameNumGaps,     // gaps_in_frame_num_value_allowed_flag
  kTypePanScan,          // pan-scan rectangles are allowed
  kTypeCffSd,            // colour primaries and matrix follow the aspect ratio
  kTypeCffWide,          // an aspect ratio that Table E-1 lacks is written as 9:8
  kTypeNoOverscan,       // overscan_appropriate_flag is 0
  kTypeFixedTools,       // performance levels change nothing
  kTypeFixedReferences,  // performance levels keep the number of reference frames

  // Pictures, slices and macroblocks.
  kTypeShortOutputDelay,   // pictures leave at most 4 fields after they were decoded
  kTypeCyclicIdrPicId,     // idr_pic_id runs 3, 4, 5, 3, ...
  kTypeSlicesInsideRows,   // slices of equal size, which may start inside a macroblock row
  kTypeAlternatingSlices,  // short and long slices take turns
  kTypeShallowPartitions,  // no motion partitions below 16x8 and 8x16
  kTypeCheapMbaff,         // with the fastest mode decision, macroblock pairs are coded as frames
  kTypePicStructFrame,     // pic_struct is always 0
  kTypeBrandTag,           // a brand tag in the user data

  // Sizes.
  kTypeConstantSize,       // every picture is filled up to the size of its class
  kTypeReservedBits,       // size checks count 48 bits more than a picture has
  kTypeRawBitsLimit,       // P and B pictures are limited by the raw size of 4:2:0 pictures
  kTypeAlignedUnits,       // access units fill words of 4 bytes; P and B pictures count as 4:2:0
  kTypeShortInitialDelay,  // at most one second in the coded picture buffer

  kTypeFlagCount
};

// False for numbers that name no type.
bool video_type_has(int32_t video_type, TypeFlag flag);

// "UNKNOWN video type" for numbers that name no type.
const char* video_type_name(int32_t video_type);

// The video type of a preset code. Any other value stands for itself.
int32_t video_type_from_code(int32_t code);

// Slices in a picture of an intra-only camera format, 0 for other types.
int32_t video_type_intra_slices(int32_t video_type);

// Size in bytes of a picture, for the formats that fix it, else 0. They distinguish frame rates
// (whole frames per second) that are multiples of 25 from the others.
int32_t video_type_picture_bytes(int32_t video_type, int32_t height, int32_t frame_rate);

// Bit rate that no single picture may exceed, 0 for no limit.
int32_t video_type_peak_bit_rate(int32_t video_type);

// The compression ratio that the format asks for, 0 where MinCR of the level is enough.
int32_t video_type_min_cr(int32_t video_type, int32_t level_idc, int32_t height);

// The Mbit/s in the name of an AVC-LongG class, 0 for other types.
int32_t video_type_mbit_class(int32_t video_type);

// What the type adds to the class code of its format.
int32_t video_type_class_code_offset(int32_t video_type);

}  // namespace h264out

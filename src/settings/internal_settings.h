#pragma once

#include <h264out/encoder_settings.h>
#include <h264out/video_types.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "h264/chroma_format.h"

// The settings that the encoder works on. They come from the host's EncoderSettings (convert.h), are brought
// into range once (clamp.h), and reach every module inside CodingParams.
namespace h264out {

template <size_t N>
using Ints = std::array<int32_t, N>;
template <size_t N>
using Text = std::array<char, N>;  // ends with 0
using ScalingLists4x4 = std::array<std::array<uint8_t, 16>, 6>;
using ScalingLists8x8 = std::array<std::array<uint8_t, 64>, 2>;

inline constexpr int32_t kAutoLevel = 100;  // Level: the lowest one that holds the settings
inline constexpr int32_t kAutoSar = 300;    // SAR_IDC: derived, as with 0
inline constexpr int32_t kMaxQp = 51;
inline constexpr int32_t kMaxIntraPeriod = 300;

// Profile: profile_idc (Annex A).
enum ProfileIdc : int32_t {
  kProfileCavlc444Intra = 44,
  kProfileBaseline = 66,
  kProfileMain = 77,
  kProfileExtended = 88,
  kProfileHigh = 100,  // this and the following have the 8x8 transform and scaling lists
  kProfileHigh10 = 110,
  kProfileHigh422 = 122,
  kProfileHigh444 = 144,  // withdrawn from the standard in 2006
  kProfileHigh444Predictive = 244,
};

// EntropyMode.
enum EntropyCoding : int32_t { kEntropyCavlc = 0, kEntropyCabac = 1 };

// TransformType.
enum TransformChoice : int32_t { kOnlyTransform4x4 = 0, kBothTransforms = 1, kOnlyTransform8x8 = 2 };

// InterlaceMode.
enum PictureCoding : int32_t { kFrameCoding = 0, kFieldCoding = 1, kMbaffCoding = 2 };

// RCMode.
enum RateMode : int32_t {
  kConstantQp = 0,
  kVariableRate = 1,
  kConstantRate = 2,
  kQuantiserRatio = 3,
  kIntraSize = 4,  // intra-only formats: a size for every picture
};

// Pass.
enum Pass : int32_t { kOnePass = 0, kFirstPass = 1, kSecondPass = 2 };

// SubPelMode: the finest motion vectors.
enum VectorPrecision : int32_t {
  kWholeSamples = 0,
  kHalfSamples = 1,
  kQuarterSamples = 2,
  kQuarterSamplesInReferences = 3,  // half samples in other pictures
};

// SubBlockMode: the smallest partitions of inter macroblocks.
enum PartitionChoice : int32_t { kNoPartitions = 0, kPartitions8x16 = 1, kPartitions8x8 = 2 };

// RDOMode: where the rates of candidates come from in mode decision.
enum RateSource : int32_t {
  kRdoOff = 0,  // rates are modelled, too
  kModelledRates = 1,
  kTrialRatesInReferences = 2,  // modelled in other pictures
  kTrialRates = 3,
};

// DeblockMode: disable_deblocking_filter_idc.
enum LoopFilter : int32_t { kFilterAllEdges = 0, kFilterOff = 1, kFilterInsideSlices = 2 };

// AIRMode: 1 to 3 are the macroblock rows that are refreshed together.
enum IntraRefresh : int32_t { kNoIntraRefresh = 0, kIntraRefreshSingleRows = 4 };

// DeinterlaceSource.
enum Deinterlacing : int32_t {
  kKeepInterlaced = 0,
  kKeepEvenLines = 1,
  kKeepOddLines = 2,
  kBlendFields = 3,
  kNoDeinterlacing = 4,  // the same as kKeepInterlaced
};

// VideoFormat: video_format of Table E-2.
enum TvSystem : int32_t { kComponentVideo = 0, kPal = 1, kNtsc = 2, kUnspecifiedSystem = 5 };

// ColourPrimaries, TransferCharacteristics and MatrixCoefficients: the values of Tables E-3 to E-5. Most
// standards have the same number in all three.
enum ColourCode : int32_t {
  kColourBt709 = 1,  // HDTV
  kColourUnspecified = 2,
  kColourBt470M = 4,     // the matrix is that of the FCC
  kColourBt470BG = 5,    // television with 625 lines
  kColourSmpte170M = 6,  // television with 525 lines
  kColourSmpte240M = 7,
  kColourBt2020 = 9,  // primaries and matrix
  kTransferLinear = 8,
  kTransferBt2020 = 14,
};

// PulldownMode: how long frames are displayed. Modes 1 and 2 make 30 frames a second of 24, modes 4 and 5
// make 60. What each means in numbers is in frame_timing.h.
enum Pulldown : int32_t {
  kNoPulldown = 0,            // 3 means the same
  kPulldownTwoThree = 1,      // two and three fields in turn
  kPulldownThreeTwo = 2,      // the same, beginning with three
  kPulldownDoubleTriple = 4,  // two and three frame periods in turn
  kPulldownTripleDouble = 5,  // the same, beginning with three
  kPulldownByFrame = 6,       // the host tells it with each frame
  kPulldownDouble = 7,
  kPulldownTriple = 8,
};

// WriteTS: the clock timestamps of picture timing messages.
enum ClockTimestamps : int32_t { kNoTimestamps = 0, kShortTimestamps = 1, kFullTimestamps = 2 };

// WritePPS: the pictures in front of which picture parameter sets are sent again.
enum PpsRepetition : int32_t { kPpsWithIdr = 0, kPpsWithIntra = 1, kPpsWithAll = 2 };

// CalcQuality: bits.
enum QualityMeasure : int32_t { kMeasurePsnr = 1, kMeasureSsim = 2 };

// The Fast settings and HadamardTransform.
enum ToolUse : int32_t { kToolOff = 0, kToolOn = 1, kToolOutsideReferences = 2 };

// StreamType: what is sent beside slices.
enum StreamContent : int32_t {
  kSlicesOnly = 0,
  kSendSei = 1,
  kSendSeiAndParameterSets = 2,
  kSendParameterSets = 3,
};

// VUIFlags: with kVuiChosen the other bits say what the VUI holds.
enum VuiFlag : int32_t {
  kVuiChosen = 1 << 0,
  kVuiAspectRatio = 1 << 1,
  kVuiOverscan = 1 << 2,
  kVuiVideoSignal = 1 << 3,
  kVuiColour = 1 << 4,
  kVuiTiming = 1 << 6,
  kVuiNalHrd = 1 << 7,
  kVuiVclHrd = 1 << 8,
  kVuiPicStruct = 1 << 9,
  kVuiRestriction = 1 << 10,
};

// SeiMask, and the masks of single pictures.
enum SeiMessage : uint32_t {
  kSeiBufferingPeriod = 1u << 0,
  kSeiPicTiming = 1u << 1,
  kSeiPanScan = 1u << 2,
  kSeiRegisteredData = 1u << 4,
  kSeiUnregisteredData = 1u << 5,
  kSeiRecoveryPoint = 1u << 6,
  kSeiFramePacking = 1u << 24,
  kSeiSettingsInfo = 1u << 25,
};

// Members, defaults and meanings are in internal_settings.def.
struct InternalSettings {
#define H264OUT_SETTING(type, member, initial, key, change) type member{initial};
#define H264OUT_KEY(key, member)
#include "settings/internal_settings.def"

  friend bool operator==(const InternalSettings&, const InternalSettings&) = default;

  bool uses_hrd() const {
    return UseNalHRD != 0 || UseVclHRD != 0;
  }
  bool sends_sei() const {
    return StreamType == kSendSei || StreamType == kSendSeiAndParameterSets;
  }
  bool sends_parameter_sets() const {
    return StreamType == kSendParameterSets || StreamType == kSendSeiAndParameterSets;
  }
};

// Returns the number of frames from one I picture to the next. Without a limit, it is longer than any limit.
inline int32_t intra_period(const InternalSettings& settings) {
  return settings.MaxIntraPeriod > 0 ? settings.MaxIntraPeriod : kMaxIntraPeriod + 1;
}

// The size of the source frames.
struct FrameInfo {
  int32_t Width = 352;
  int32_t Height = 288;

  friend bool operator==(const FrameInfo&, const FrameInfo&) = default;
};

// Changes while the encoder runs. An update of the host starts as a copy of the settings in force, into which
// take_update() brings what may change; it is then clamped and waits. Coding tools take effect with the next
// picture (tools_differ, copy_tools), everything else with the next IDR picture, if anything else differs.
void take_update(const InternalSettings& from, InternalSettings& to);
bool tools_differ(const InternalSettings& a, const InternalSettings& b);
void copy_tools(const InternalSettings& from, InternalSettings& to);

}  // namespace h264out

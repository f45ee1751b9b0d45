/*
 * Fits the internal settings to the profile, the level tables and the rules between fields. A
 * ClampPass edits the settings in place, one group of fields after another, and its ChangeTracker
 * notes whether anything moved. Because a late step can upset what an early one relied on,
 * clamp_settings repeats the pass until one finds nothing to change, and gives up after four. A
 * few fields are assigned directly and don't count as changes.
 */
#include "settings/clamp.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <initializer_list>

#include "settings/change_tracker.h"
#include "settings/hrd_scale.h"
#include "settings/level_choice.h"
#include "settings/levels.h"
#include "settings/plane_geometry.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr int32_t kMinBitRate = 1024;
constexpr int32_t kMaxFramesPerSecond = 172;  // A.3.1
constexpr int32_t kMaxFramesPerSecondHighSpeed = 240;

// One pass over the settings. The steps build on one another: each takes its bounds from what the earlier
// ones have left.
class ClampPass {
 public:
  ClampPass(InternalSettings& settings, const FrameInfo& frame)
      : s_(settings), frame_(frame), all_intra_(has(kTypeAllIntra)) {}

  // Keep the order of the steps: rates come before the buffer size, the buffer size before
  // fullness and picture sizes, and the rules of single video types last, so that they override
  // the general ones.
  ClampResult run() {
    // Tested before the first write, so a frame size that can't be coded leaves the settings
    // untouched.
    if (!frame_size_is_codable(frame_.Width, frame_.Height)) return ClampResult::kImpossible;
    time_base();
    coding_format();
    slices();
    picture_types();
    references_of_b_pictures();
    picture_order();
    rate_mode();
    quantisers();
    if (models_buffer()) bit_rates();
    if (s_.RCMode == kConstantRate) set(s_.UseNalHRD, 1);
    // Asked again because the line before may have switched the NAL HRD on for constant rate.
    if (models_buffer()) buffer_size();
    if (s_.uses_hrd()) representable_rates();
    // Follows the rounding, which may have altered the average. At a constant rate the peak must
    // equal it, also where representable_rates returned early.
    if (s_.RCMode == kConstantRate) set(s_.HssRate, s_.AvgBitrate);
    if (models_buffer()) buffer_fullness();
    picture_sizes();
    sei_messages();
    motion_search();
    macroblock_kinds();
    filter_and_parameter_sets();
    video_information();
    decisions_and_source();
    operation();
    if (has(kTypeXavcLongGop)) xavc_long_gop();
    // Intra-only formats get fixed values and skip apply_level_limits, so for them the frame size
    // is the one thing that can make the result kImpossible.
    if (all_intra_) {
      intra_formats();
    } else {
      if (has(kTypeLongG)) long_g();
      if (!apply_level_limits(change_, s_, frame_)) return ClampResult::kImpossible;
    }
    return change_.any() ? ClampResult::kChanged : ClampResult::kUnchanged;
  }

 private:
  void set(int32_t& setting, int32_t value) { change_.set(setting, value); }
  void clamp(int32_t& setting, int64_t low, int64_t high) { change_.clamp(setting, low, high); }
  // The lists hold pointers because an initializer_list can't hold references.
  void clamp_all(int64_t low, int64_t high, std::initializer_list<int32_t*> settings) {
    for (int32_t* setting : settings) clamp(*setting, low, high);
  }
  void set_all(int32_t value, std::initializer_list<int32_t*> settings) {
    for (int32_t* setting : settings) set(*setting, value);
  }
  bool has(TypeFlag flag) const { return video_type_has(s_.VideoType, flag); }
  // Relies on the order of the rate modes: those from kVariableRate to kQuantiserRatio count, and
  // only with an HRD in use.
  bool models_buffer() const {
    return s_.RCMode >= kVariableRate && s_.RCMode <= kQuantiserRatio && s_.uses_hrd();
  }

  // Later steps divide by these two.
  void time_base() { clamp_all(1, INT32_MAX, {&s_.TimeScale, &s_.NumUnitsInTick}); }

  void coding_format() {
    // High 4:4:4 is turned away even if the level tables know it. It becomes Main like any unknown
    // profile, and the steps below then take their bounds from the new profile.
    const bool known_profile = s_.Profile != kProfileHigh444 && level_profile_index(s_.Profile) >= 0;
    if (!known_profile) set(s_.Profile, kProfileMain);
    apply_profile_limits(change_, s_);
    if (level_row_index(s_.Level) < 0) set(s_.Level, kAutoLevel);
    clamp(s_.ChromaFormat, kChroma420, s_.Profile < kProfileHigh ? kChroma420 : kChroma422);
    clamp(s_.EntropyMode, kEntropyCavlc, kEntropyCabac);
    clamp(s_.TransformType, kOnlyTransform4x4,
          s_.Profile < kProfileHigh ? kOnlyTransform4x4 : kOnlyTransform8x8);
    clamp(s_.InterlaceMode, kFrameCoding, kMbaffCoding);
  }

  void slices() {
    set(s_.SliceMode, 0);
    // With interlaced coding a row of macroblocks, or of macroblock pairs, covers 32 frame lines.
    // A height of 1080 thus allows up to 68 slices in frame coding and 34 otherwise.
    const int32_t row_height = s_.InterlaceMode != kFrameCoding ? 32 : 16;
    clamp(s_.SliceArgument, 0, (frame_.Height + row_height - 1) / row_height);
  }

  void picture_types() {
    clamp(s_.MaxIntraPeriod, 0, kMaxIntraPeriod);
    // Computed after MaxIntraPeriod has been clamped, because it bounds the two fields that
    // follow.
    const int32_t period = intra_period(s_);
    clamp(s_.MinIntraPeriod, 1, period);
    // One picture of each period is intra, so a period of 5 leaves room for 4 B pictures and a
    // period of 1 for none.
    clamp(s_.BFramesCount, 0, std::min(period - 1, 7));
    if (s_.MaxIntraPeriod == 1) set(s_.EnableSCD, 0);
    clamp(s_.IDRPeriod, 0, INT32_MAX);
    clamp_all(0, 1, {&s_.FixedIntraGrid, &s_.IsolatedGops, &s_.LeadingBFrames});
    if (s_.IsolatedGops != 0) set(s_.LeadingBFrames, 0);
  }

  void references_of_b_pictures() {
    clamp(s_.BFramesReference, 0, s_.BFramesCount > 0 ? 1 : 0);
    clamp(s_.PyramidCoding, 0, s_.BFramesCount >= 3 && s_.BFramesReference != 0 ? 1 : 0);
    // The pyramid is given up first, and the level is then asked again. With 7 B pictures the need
    // drops from 4 references to 3, so a level that holds 3 can still keep BFramesReference.
    if (!level_holds_references_of_b_pictures()) set(s_.PyramidCoding, 0);
    if (!level_holds_references_of_b_pictures()) set(s_.BFramesReference, 0);
  }

  // With fewer references some B pictures would find no earlier picture left.
  bool level_holds_references_of_b_pictures() const {
    const int32_t needed = s_.PyramidCoding != 0 && s_.BFramesCount == 7 ? 4 : 3;
    return level_reference_capacity(s_, frame_) >= needed;
  }

  void picture_order() {
    // Half the range of picture order counts has to span the way from one anchor to the next, or from the
    // first B picture to the anchor after the next where B pictures are references (clause 8.2.1.1). A frame
    // takes two counts.
    const int32_t frames = s_.BFramesReference != 0 ? 2 * s_.BFramesCount + 1 : s_.BFramesCount + 1;
    // Two B pictures that aren't references give 3 frames, a largest distance of 5 and so 4 bits.
    // Seven that are references give 15 frames, 29 and 6 bits, so the lower bound stays well under
    // 16.
    const int32_t needed = std::bit_width(static_cast<uint32_t>(2 * frames - 1)) + 1;
    clamp(s_.Log2MaxPOC, std::max(needed, 4), 16);
    clamp(s_.Log2MaxFrameNum, 4, 16);
    if (s_.PicOrderCntType != 0 && s_.PicOrderCntType != 2) {
      set(s_.PicOrderCntType, has(kTypeOneSeg) ? 2 : 0);
    }
    // Comes after the choice above, because B pictures rule out type 2 whatever the video type
    // prefers.
    if (s_.BFramesCount > 0) set(s_.PicOrderCntType, 0);
  }

  void rate_mode() {
    // The intra-only formats have a size for every picture in place of a rate; nothing else has.
    if (all_intra_) {
      // Written directly, so these fixed values don't by themselves ask for another pass.
      s_.RCMode = kIntraSize;
      s_.UseNalHRD = s_.UseVclHRD = 0;
    } else if (s_.RCMode == kIntraSize) {
      s_.RCMode = kConstantQp;
    }
    clamp(s_.RCMode, kConstantQp, kIntraSize);
    // Passes beyond a single one exist just for variable and constant rate. The statistics below
    // follow the pass: StatPass1Value must be 0 in the second pass, and StatPass2Values must be 0
    // outside it.
    clamp(s_.Pass, kOnePass,
          s_.RCMode == kVariableRate || s_.RCMode == kConstantRate ? kSecondPass : kOnePass);
    clamp(s_.StatPass1Value, 0, s_.Pass == kSecondPass ? 0 : INT32_MAX);
    for (int32_t& value : s_.StatPass2Values) clamp(value, 0, s_.Pass == kSecondPass ? INT32_MAX : 0);
    // A constant quantiser has no rate to describe, so both HRD flags go off.
    clamp_all(0, s_.RCMode != kConstantQp ? 1 : 0, {&s_.UseNalHRD, &s_.UseVclHRD});
    clamp(s_.CpbFullnessUnits, H264OUT_BUFFER_PERCENT, H264OUT_BUFFER_90KHZ);
    clamp_all(0, 15, {&s_.BitRateScale, &s_.CpbSizeScale});
    // At least 1, because buffer_fullness divides by HssRate.
    clamp_all(1, INT32_MAX, {&s_.AvgBitrate, &s_.HssRate});
    clamp(s_.CpbSize, 0, INT32_MAX);
  }

  void quantisers() {
    // QuantMax decides when the two cross: a minimum of 30 with a maximum of 20 becomes 20.
    clamp(s_.QuantMin, 0, std::min(s_.QuantMax, kMaxQp));
    clamp(s_.QuantMax, s_.QuantMin, kMaxQp);
    clamp_all(0, kMaxQp, {&s_.QuantI, &s_.QuantP, &s_.QuantB, &s_.QuantAlt});
    clamp_all(-12, 12, {&s_.CbOffset, &s_.CrOffset});
    for (int32_t& strength : s_.MaskingStrength) clamp(strength, -100, 100);
  }

  int32_t highest_bit_rate() const {
    return level_max_bit_rate(s_.UseVclHRD != 0, level_profile_index(s_.Profile), highest_level());
  }
  int32_t highest_cpb_size() const {
    return level_max_cpb(s_.UseVclHRD != 0, level_profile_index(s_.Profile), highest_level());
  }
  // Takes the last row for the highest, so the level table has to stay in ascending order. The
  // chosen level plays no part in these bounds.
  static int32_t highest_level() { return level_rows().back().level_idc; }

  void bit_rates() {
    clamp(s_.AvgBitrate, kMinBitRate, highest_bit_rate());
    // An average that is only just above the highest rate was most likely rounded differently.
    if (s_.HssRate >= kMinBitRate && s_.HssRate < s_.AvgBitrate && s_.AvgBitrate - s_.HssRate <= 256) {
      set(s_.AvgBitrate, s_.HssRate);
    }
    // The peak can't be below the average. If the average is 1000 above it, the peak is raised; if
    // just 100 above, the average has already been lowered to the peak.
    clamp(s_.HssRate, s_.AvgBitrate, highest_bit_rate());
  }

  // The buffer holds at least four frames at the highest rate, but for what rounding took from it.
  void buffer_size() {
    const int64_t largest = highest_cpb_size();
    // Bits in one frame at the highest rate: 10,000,000 bits per second at 30000/1001 gives
    // 333,666. The minimum with the largest buffer on the next line keeps the multiplication from
    // overflowing.
    const int64_t frame = int64_t{s_.HssRate} * s_.NumUnitsInTick / s_.TimeScale;
    int64_t least = kFramesInBuffer * std::min(frame, largest);
    if (least > largest) {
      // Four such frames don't fit into the largest buffer, so the rates are lowered to what does
      // fit. With that done, the buffer size needs no lower bound of its own.
      const int64_t rate = std::max<int64_t>(largest / kFramesInBuffer * s_.TimeScale / s_.NumUnitsInTick, 1);
      clamp_all(1, rate, {&s_.AvgBitrate, &s_.HssRate});
      least = 0;
    }
    const int64_t rounding = std::max(least / 32, int64_t{1} << (kCpbSizeShift + s_.CpbSizeScale));
    // A size short of the minimum by less than the tolerance is kept. For a minimum of 1,334,664
    // and a tolerance of 41,708, anything above 1,292,956 stays. Without this, the next pass would
    // raise a size that representable_rates had just rounded, and the passes might not settle.
    clamp(s_.CpbSize, s_.CpbSize > least - rounding ? 0 : least, largest);
  }

  // Rounds rate and size to what the HRD parameters can express.
  void representable_rates() {
    // At a constant rate the average is what counts and the peak follows it; in the other modes
    // the peak is the rate that the HRD describes.
    int32_t& governing = s_.RCMode == kConstantRate ? s_.AvgBitrate : s_.HssRate;
    // A scale of 0 leaves the choice to scale_to_fit, while a given scale is used even if it makes
    // the rounding coarser.
    const int32_t rate_scale =
        s_.BitRateScale != 0 ? s_.BitRateScale : scale_to_fit(governing, kBitRateShift);
    const int32_t size_scale =
        s_.CpbSizeScale != 0 ? s_.CpbSizeScale : scale_to_fit(s_.CpbSize, kCpbSizeShift);
    const int32_t rate = hrd_rounded(governing, kBitRateShift, rate_scale);
    const int32_t size = hrd_rounded(s_.CpbSize, kCpbSizeShift, size_scale);
    if (governing == rate && s_.CpbSize == size) return;
    set(s_.HssRate, rate);
    set(s_.CpbSize, size);
    // Outside constant rate the average moves only if the rounded peak has fallen below it.
    if (s_.RCMode == kConstantRate || s_.AvgBitrate > rate) set(s_.AvgBitrate, rate);
  }

  void buffer_fullness() {
    // A full buffer is 100 in percent, CpbSize in bits, or in 90 kHz ticks the time it takes to
    // fill: 2,000,000 bits at 4,000,000 bits per second give 45,000.
    int64_t full = 100;
    if (s_.CpbFullnessUnits == H264OUT_BUFFER_BITS) full = s_.CpbSize;
    if (s_.CpbFullnessUnits == H264OUT_BUFFER_90KHZ) full = int64_t{s_.CpbSize} * 90000 / s_.HssRate;
    // The upper bound is raised to at least 1, so that it can't fall below the lower one when the
    // buffer size is 0.
    clamp(s_.CpbFullness, 1, std::max<int64_t>(full, 1));
    clamp(s_.CpbFullnessTarget, 0, full);
  }

  void picture_sizes() {
    // Average bits of a slice: 6,000,000 bits per second at 30 frames gives 200,000 per frame, and
    // 50,000 with four slices. A field counts as half a frame.
    int64_t average = int64_t{s_.AvgBitrate} * s_.NumUnitsInTick / s_.TimeScale;
    if (s_.InterlaceMode == kFieldCoding) average /= 2;
    if (s_.SliceArgument > 1) average /= s_.SliceArgument;
    // A limit below 125% of the average slice could not be met at the chosen rate, so for 50,000
    // it is raised to 62,500. A limit of 0 stays 0.
    const int64_t smallest_slice = s_.MaxSliceSize > 0 ? average + average / 4 : 0;
    clamp(s_.MaxSliceSize, smallest_slice, INT32_MAX);
    for (size_t type = 0; type < s_.MaxFrameSize.size(); ++type) {
      clamp(s_.MaxFrameSize[type], 0, s_.CpbSize);
      // Uses the maximum just clamped. MinFrameSize needs at least as many entries as
      // MaxFrameSize, whose size drives the loop.
      clamp(s_.MinFrameSize[type], 0, s_.MaxFrameSize[type]);
    }
    if (s_.VBVPreview != 0) {
      // These minimums hold, because operation() later cuts Buffering at 30 and EncodingBuffering
      // at Buffering, which is then at least 3.
      s_.Buffering = std::max(s_.Buffering, 3);
      s_.EncodingBuffering = std::max(s_.EncodingBuffering, 2);
    }
  }

  void sei_messages() {
    // The mask is built anew in each pass, so whatever the caller had stored in it is lost.
    s_.SeiMask = kSeiRegisteredData | kSeiUnregisteredData | kSeiRecoveryPoint;
    // True if the VUI flags were chosen explicitly and name neither HRD. The timing messages are
    // then left out even though an HRD is in use.
    const bool vui_without_hrd =
        (s_.VUIFlags & kVuiChosen) != 0 && (s_.VUIFlags & (kVuiNalHrd | kVuiVclHrd)) == 0;
    if (s_.uses_hrd() && !vui_without_hrd) {
      s_.SeiMask |= kSeiPicTiming;
      if (s_.LiveMode == 0) s_.SeiMask |= kSeiBufferingPeriod;
    }
    if (has(kTypePanScan)) s_.SeiMask |= kSeiPanScan;
    if (s_.WriteSettingsInfo != 0) s_.SeiMask |= kSeiSettingsInfo;
    if (s_.FramePackingArrangementMode > 0) s_.SeiMask |= kSeiFramePacking;
  }

  void motion_search() {
    clamp(s_.SubPelMode, kWholeSamples, kQuarterSamplesInReferences);
    clamp(s_.SubBlockMode, kNoPartitions, kPartitions8x8);
    clamp_all(0, 1, {&s_.WeightedPred, &s_.WeightedBiPred});
    // With a MaxIntraPeriod of 1 both bounds are 0, as nothing is predicted from other pictures.
    clamp(s_.NumRefFrames, fewest_references(), s_.MaxIntraPeriod == 1 ? 0 : 16);
    clamp(s_.SearchRange, 0, 511);
    if (s_.SearchRange == 0) set_all(0, {&s_.SubPelMode, &s_.SubBlockMode});
    if (s_.InterlaceMode == kMbaffCoding) set(s_.WeightedPred, 0);
  }

  int32_t fewest_references() const {
    if (s_.MaxIntraPeriod == 1) return 0;
    if (s_.BFramesReference == 0) return s_.BFramesCount > 0 ? 2 : 1;
    // Seven B pictures ask for 5 references with the pyramid and 4 without it, five without it for
    // 3. The level's capacity caps the result, so the lower bound can't demand more than the level
    // holds.
    const int32_t wanted = s_.PyramidCoding != 0 ? s_.BFramesCount / 2 + 2 : s_.BFramesCount / 6 + 3;
    return std::min(wanted, level_reference_capacity(s_, frame_));
  }

  void macroblock_kinds() {
    if (s_.TransformType == kOnlyTransform4x4) set_all(0, {&s_.EnableIntra_8x8, &s_.EnableInter_8x8});
    if (s_.TransformType == kOnlyTransform8x8) {
      set_all(0, {&s_.EnableIntra_16x16, &s_.EnableInter_16x16, &s_.EnableIntra_4x4, &s_.EnableInter_4x4});
    }
    // Some intra kind has to remain. The one switched on has to match the transform, or the next
    // pass would clear it again.
    if (s_.EnableIntra_16x16 == 0 && s_.EnableIntra_8x8 == 0 && s_.EnableIntra_4x4 == 0) {
      set(s_.TransformType == kOnlyTransform8x8 ? s_.EnableIntra_8x8 : s_.EnableIntra_16x16, 1);
    }
  }

  void filter_and_parameter_sets() {
    clamp(s_.DeblockMode, kFilterAllEdges, kFilterInsideSlices);
    clamp_all(-6, 6, {&s_.AlphaC0Offset, &s_.BetaOffset});
    // An offset of -26..25 corresponds to a starting quantiser of 0..51.
    clamp_all(-26, 25, {&s_.PicInitQpMinus26, &s_.PicInitQsMinus26});
    if (s_.Profile < kProfileHigh) set(s_.UseScalingMatrix, 0);
    // Decoders that don't know how far B pictures reorder would have to guess.
    if ((s_.VUIFlags & kVuiChosen) != 0 && s_.BFramesReference != 0 && !has(kTypeLongG)) {
      set(s_.VUIFlags, s_.VUIFlags | kVuiRestriction);
    }
    clamp(s_.BitDepthAux, 8, 12);
  }

  void video_information() {
    // These limits leave room for the numbers of all later fields in 32 bits.
    clamp(s_.PicNumOffset, 0, 1 << 29);
    clamp(s_.PulldownFieldOffset, 0, 1 << 30);
    const int64_t most = has(kTypeHighSpeed) ? kMaxFramesPerSecondHighSpeed : kMaxFramesPerSecond;
    // Limits the frame rate by way of the time base: with NumUnitsInTick at 1001, the usual 172
    // frames per second allow a TimeScale of up to 172,172. The bound is computed in 64 bits.
    clamp(s_.TimeScale, 1, most * s_.NumUnitsInTick);
    clamp_all(-1, 1 << 20, {&s_.PAR_Width, &s_.PAR_Height});
    clamp_all(-1, 65535, {&s_.SAR_Width, &s_.SAR_Height});
    clamp(s_.VideoFormat, kComponentVideo, kUnspecifiedSystem);
    clamp(s_.VideoFullRange, 0, 1);
    clamp(s_.StreamType, kSlicesOnly, kSendParameterSets);
    if (s_.PulldownMode < kNoPulldown || s_.PulldownMode > kPulldownTriple)
      set(s_.PulldownMode, kPulldownTriple);
    if (s_.InterlaceMode == kFieldCoding) set(s_.PulldownMode, kNoPulldown);
  }

  void decisions_and_source() {
    clamp(s_.RDOMode, kRdoOff, kTrialRates);
    clamp_all(0, 2,
              {&s_.FastIntraDecision, &s_.FastInterDecision, &s_.FastMRME, &s_.FastSBME,
               &s_.HadamardTransform, &s_.QuantOptimization, &s_.GrainOptimization});
    clamp(s_.FGOStrength, 0, 100);
    clamp(s_.Lambda, 10, 150);
    clamp_all(0, 100, {&s_.DenoiseStrengthY, &s_.DenoiseStrengthC});
    // The highest sample value of the luma depth, 1023 for 10 bits.
    clamp(s_.BlackLevel, 0, (1 << s_.BitDepthLuma) - 1);
    // A value off either end goes to the same fallback, not to the nearer bound. The deinterlacing
    // source below is treated alike.
    if (s_.PixelRangeConversion < H264OUT_RANGE_BY_FORMAT ||
        s_.PixelRangeConversion > H264OUT_RANGE_KEEP_FULL)
      set(s_.PixelRangeConversion, H264OUT_RANGE_KEEP_FULL);
    if (s_.DeinterlaceSource < kKeepInterlaced || s_.DeinterlaceSource > kNoDeinterlacing)
      set(s_.DeinterlaceSource, kNoDeinterlacing);
    clamp(s_.PulseReduction, 0, 10);
  }

  void operation() {
    clamp(s_.CalcQuality, 0, 3);
    clamp(s_.CpuOpt, 0, 8);
    clamp(s_.DetachThreads, 0, 1);
    clamp(s_.NumThreads, 0, 64);
    clamp(s_.NumParallelPics, 0, 4);
    clamp(s_.Buffering, 0, 30);
    // Needs Buffering in its final form, which the line before provides.
    clamp(s_.EncodingBuffering, 0, s_.Buffering);
    if (s_.AIRMode < kNoIntraRefresh || s_.AIRMode > kIntraRefreshSingleRows)
      set(s_.AIRMode, kNoIntraRefresh);
    clamp(s_.AIRSplitFrequency, 0, 64);
    clamp(s_.AIRQPOffset, -10, 10);
    clamp(s_.ConstrainedIntraPred, 0, 1);
  }

  // Streams with kTypeXavcHigh are High, 4:2:0 and 8 bits; the others are High 4:2:2, 4:2:2 and 10
  // bits. One mismatch resets the whole group. For the High kind a rate mode other than variable
  // counts as a mismatch too, and frame coding is then forced.
  void xavc_long_gop() {
    const bool high = has(kTypeXavcHigh);
    const int32_t depth = high ? 8 : 10;
    const int32_t chroma = high ? kChroma420 : kChroma422;
    const bool as_wanted = s_.Profile == (high ? kProfileHigh : kProfileHigh422) &&
                           s_.ChromaFormat == chroma && s_.BitDepthLuma == depth &&
                           s_.BitDepthChroma == depth && (!high || s_.RCMode == kVariableRate);
    if (!as_wanted) {
      set(s_.Profile, high ? kProfileHigh : kProfileHigh422);
      set(s_.ChromaFormat, chroma);
      set_all(depth, {&s_.BitDepthLuma, &s_.BitDepthChroma});
      if (high) set(s_.InterlaceMode, kFrameCoding);
    }
    set(s_.WriteAUD, 1);
    set(s_.RCMode, kVariableRate);
    set(s_.LeadingBFrames, 1);
    // IsolatedGops must go off together with LeadingBFrames going on; otherwise picture_types
    // would clear LeadingBFrames in the next pass.
    set_all(0, {&s_.IsolatedGops, &s_.PyramidCoding, &s_.BFramesReference, &s_.AdaptiveB});
  }

  void long_g() {
    set_all(0, {&s_.EnableIntra_16x16, &s_.EnableInter_16x16, &s_.EnableSCD});
    set_all(1, {&s_.EnableIntra_8x8, &s_.EnableIntra_4x4, &s_.EnableIntra_PCM, &s_.EnableInter_8x8,
                &s_.EnableInter_4x4, &s_.EnableInter_PCM});
  }

  // Overrides the general steps with the fixed values of the intra-only formats: High 10 with
  // 4:2:0 and CABAC, or High 4:2:2 with 4:2:2 and CAVLC.
  void intra_formats() {
    const bool high10 = has(kTypeHigh10Intra);
    set(s_.Profile, high10 ? kProfileHigh10 : kProfileHigh422);
    set(s_.ChromaFormat, high10 ? kChroma420 : kChroma422);
    set(s_.EntropyMode, high10 ? kEntropyCabac : kEntropyCavlc);
    set_all(10, {&s_.BitDepthLuma, &s_.BitDepthChroma});
    if (s_.InterlaceMode == kFieldCoding) set(s_.InterlaceMode, kFrameCoding);

    set_all(1, {&s_.MaxIntraPeriod, &s_.MinIntraPeriod, &s_.IDRPeriod, &s_.WriteAUD});
    set(s_.DeblockMode, kFilterOff);
    if (s_.Pass == kSecondPass) set(s_.Pass, kFirstPass);
    set(s_.SliceArgument, video_type_intra_slices(s_.VideoType));
    set(s_.SliceQPDeltaMin, -38);
    set(s_.SliceQPDeltaMax, 25);
    set(s_.VideoFullRange, has(kTypeLimitedRange) ? 0 : 1);
    // 4 is the lowest value that picture_order accepts. Without B pictures it needs just 2 bits,
    // so the next pass leaves both fields alone.
    set_all(4, {&s_.Log2MaxFrameNum, &s_.Log2MaxPOC});
    set(s_.LiveMode, 0);

    set(s_.EnableIntra_16x16, 0);
    if (!has(kTypeIntra4x4)) set(s_.EnableIntra_4x4, 0);
    if (s_.EnableIntra_4x4 == 0) {
      set(s_.EnableIntra_8x8, 1);
      // The 8x8 kind is the only one left besides PCM. With the 4x4 transform alone,
      // macroblock_kinds would switch it off again in the next pass.
      if (s_.TransformType == kOnlyTransform4x4) set(s_.TransformType, kBothTransforms);
    }
  }

  // s_ has to stay declared before all_intra_, whose initialiser reads the video type through it.
  // Both references must outlive the pass.
  InternalSettings& s_;
  const FrameInfo& frame_;
  const bool all_intra_;
  ChangeTracker change_;
};

}  // namespace

// Makes a single pass, so kChanged means that the settings may still not agree with one another.
ClampResult clamp_settings_once(InternalSettings& settings, const FrameInfo& frame) {
  return ClampPass(settings, frame).run();
}

// Returns true once a pass changes nothing, and false if the settings are impossible or still
// moving after the last pass. Even then the settings may have been edited, so a caller that needs
// the originals must keep a copy.
bool clamp_settings(InternalSettings& settings, const FrameInfo& frame) {
  constexpr int kPasses = 4;  // the last one has to find nothing to change
  for (int pass = 0; pass < kPasses; ++pass) {
    const ClampResult result = clamp_settings_once(settings, frame);
    if (result != ClampResult::kChanged) return result == ClampResult::kUnchanged;
  }
  return false;
}

}  // namespace h264out

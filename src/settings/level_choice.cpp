/*
 * Weighs what the settings demand of a decoder (frame size, macroblock rate, picture buffer, bit
 * rate, vector range) against the rows of the level table. choose_level() finds the first row that
 * holds all of it. apply_level_limits() compares that row with the level the host asked for and,
 * if the host's is lower, has cut_to_level() reduce the settings. Changes go through the
 * ChangeTracker. The divisions need a frame of at least one macroblock and a NumUnitsInTick above
 * 0.
 */
#include "settings/level_choice.h"

#include <algorithm>

#include "settings/frame_buffers.h"
#include "settings/hrd_scale.h"
#include "settings/levels.h"

namespace h264out {
namespace {

constexpr int32_t kMaxReferences = 16;
constexpr int32_t kLowestInterlacedLevel = 21;
constexpr int32_t kLowestProgressiveOnlyLevel = 42;

// The macroblocks of a frame as it is coded: each field of interlaced video has whole macroblock rows.
int32_t frame_size_mbs(const InternalSettings& settings, const FrameInfo& frame) {
  return level_frame_size_mbs(frame.Width, frame.Height, settings.InterlaceMode == kFrameCoding);
}

int64_t mbs_per_second(const InternalSettings& settings, int32_t frame_size) {
  // The product is taken in 64 bits before the division: 1620 macroblocks at 25 / 1 are 40500 a
  // second.
  return int64_t{frame_size} * settings.TimeScale / settings.NumUnitsInTick;
}

int64_t level_factor(const InternalSettings& settings) {
  // VCL factors are the smaller ones, so they decide as soon as the VCL HRD is in use, even if the
  // NAL HRD is, too.
  return level_cpb_br_factor(settings.UseVclHRD != 0, level_profile_index(settings.Profile));
}

int32_t needed_bit_rate(const InternalSettings& settings) {
  if (settings.RCMode == kConstantQp) return 0;
  return settings.uses_hrd() ? std::max(settings.AvgBitrate, settings.HssRate) : settings.AvgBitrate;
}

int32_t fewest_references(const InternalSettings& settings) {
  return (settings.BFramesCount > 0 ? 1 : 0) + (settings.MaxIntraPeriod != 1 ? 1 : 0);
}

// The most references for which a decoder of this level has room, beside the pictures that wait for their
// output.
int32_t references_that_fit(const InternalSettings& settings, const FrameInfo& frame, int32_t level) {
  const int32_t frames = std::min(level_max_dpb_mbs(level) / frame_size_mbs(settings, frame), kMaxReferences);
  // Starts with the whole buffer and gives up references until those left and the waiting pictures
  // fit together. At level 30 a frame of 1620 macroblocks starts with 8100 / 1620 = 5.
  int32_t references = frames;
  while (references > 0 && needed_frame_buffers(settings, references) > frames) --references;
  return references;
}

// Returns false if frames of this size are too large for any frame rate at this level.
bool lower_frame_rate(ChangeTracker& change, InternalSettings& settings, int32_t frame_size,
                      int32_t max_mbps) {
  if (mbs_per_second(settings, frame_size) <= max_mbps) return true;
  // Rounded up, so that the new rate does not exceed the limit. With 3600 macroblocks, a TimeScale
  // of 60 and a limit of 108000, 216000 / 108000 gives 2 units, which is 30 frames a second.
  const int64_t units = (int64_t{frame_size} * settings.TimeScale + max_mbps - 1) / max_mbps;
  if (units > INT32_MAX) return false;
  change.set(settings.NumUnitsInTick, static_cast<int32_t>(units));
  return true;
}

// Level must have a row in the table, as its index is used directly. Frame size cannot be cut
// here, so it is tested first. After a return of false, the changes made up to then remain in the
// settings.
bool cut_to_level(ChangeTracker& change, InternalSettings& settings, const FrameInfo& frame) {
  const LevelLimitsRow& level = level_rows()[level_row_index(settings.Level)];
  const int32_t frame_size = frame_size_mbs(settings, frame);
  if (level.MaxFS < frame_size || !lower_frame_rate(change, settings, frame_size, level.MaxMBPS))
    return false;

  const int32_t references = std::clamp(settings.NumRefFrames + settings.PyramidCoding, 0, kMaxReferences);
  if (level.MaxDpbMbs < int64_t{references} * frame_size) {
    change.set(settings.NumRefFrames, level.MaxDpbMbs / frame_size);
    if (settings.NumRefFrames < fewest_references(settings)) return false;
  }
  if (settings.RCMode != kConstantQp) {
    const int64_t factor = level_factor(settings);
    const int64_t buffer = level.MaxCPB * factor;
    int64_t rate = level.MaxBR * factor;
    // At a few frames a second the level's buffer is too small for the level's rate.
    if (settings.uses_hrd() && settings.CpbSize > buffer) {
      // Keeps kFramesInBuffer frames in the buffer. At level 10 with a factor of 1200 the buffer
      // is 210000 bits: one frame a second allows 210000 / 4 = 52500 bits a second instead of the
      // level's 76800.
      rate = std::min(rate, buffer / kFramesInBuffer * settings.TimeScale / settings.NumUnitsInTick);
    }
    change.clamp(settings.AvgBitrate, 0, rate);
    change.clamp(settings.HssRate, 0, rate);
    change.clamp(settings.CpbSize, 0, buffer);
  }
  change.clamp(settings.SearchRange, 0, level.MaxVmvR);
  if (settings.Level < kLowestInterlacedLevel) change.set(settings.InterlaceMode, kFrameCoding);
  return true;
}

}  // namespace

void apply_profile_limits(ChangeTracker& change, InternalSettings& settings) {
  const int32_t profile = settings.Profile;
  if (profile == kProfileBaseline) {
    change.set(settings.BFramesCount, 0);
    change.set(settings.InterlaceMode, kFrameCoding);
    change.set(settings.WeightedPred, 0);
    change.set(settings.WeightedBiPred, 0);
  }
  if (profile == kProfileBaseline || profile == kProfileExtended)
    change.set(settings.EntropyMode, kEntropyCavlc);
  // The comparisons in this function rely on the numeric order of the profile_idc values.
  const int32_t max_depth = profile <= kProfileHigh ? 8 : 10;
  change.clamp(settings.BitDepthLuma, 8, max_depth);
  change.clamp(settings.BitDepthChroma, 8, max_depth);
  if (profile < kProfileHigh422) change.clamp(settings.ChromaFormat, 0, 1);
  if (profile != kProfileHigh444) change.set(settings.LosslessCompression, 0);
}

// Rows are tried from the lowest up. A progressive 720x576 frame has 1620 macroblocks; at 25
// frames a second it needs 40500, so level 22 with 20250 is passed over and level 30 is the first
// candidate.
int32_t choose_level(const InternalSettings& settings, const FrameInfo& frame) {
  const int32_t frame_size = frame_size_mbs(settings, frame);
  const int64_t mbps = mbs_per_second(settings, frame_size);
  const int32_t references = std::clamp(settings.NumRefFrames, 0, kMaxReferences);
  const int32_t frames = std::min(needed_frame_buffers(settings, references), kMaxReferences);
  const int64_t dpb = int64_t{frames} * frame_size;
  const int64_t cpb = settings.uses_hrd() ? settings.CpbSize : 0;
  const int64_t bit_rate = needed_bit_rate(settings);
  const int64_t factor = level_factor(settings);
  // The limit of the frame's sides only counts where the level is chosen here, not by the host.
  const int32_t for_sides =
      settings.Level == kAutoLevel
          ? level_fs_for_sides(frame.Width, frame.Height, settings.InterlaceMode == kFrameCoding)
          : 0;
  for (const LevelLimitsRow& level : level_rows()) {
    if (level.MaxFS >= std::max(frame_size, for_sides) && level.MaxMBPS >= mbps && level.MaxDpbMbs >= dpb &&
        level.MaxCPB * factor >= cpb && level.MaxBR * factor >= bit_rate &&
        level.MaxVmvR >= settings.SearchRange) {
      // Interlaced video that would fit a lower row, such as level 13, is still given level 21.
      return settings.InterlaceMode != kFrameCoding ? std::max(level.level_idc, kLowestInterlacedLevel)
                                                    : level.level_idc;
    }
  }
  return level_rows().back().level_idc;
}

int32_t level_reference_capacity(const InternalSettings& settings, const FrameInfo& frame) {
  const int32_t highest = level_rows().back().level_idc;
  return references_that_fit(settings, frame, settings.Level == kAutoLevel ? highest : settings.Level);
}

bool apply_level_limits(ChangeTracker& change, InternalSettings& settings, const FrameInfo& frame) {
  const int32_t needed = choose_level(settings, frame);
  const bool automatic = settings.Level == kAutoLevel;
  if (!automatic && level_order(settings.Level) < level_order(needed) &&
      !cut_to_level(change, settings, frame)) {
    return false;
  }
  const int32_t level = automatic ? needed : settings.Level;
  // Also done when the level was high enough or automatic. The lower bound keeps the references
  // that B and P pictures cannot do without, even if fewer fit.
  change.clamp(settings.NumRefFrames, 0,
               std::max(references_that_fit(settings, frame, level), fewest_references(settings)));
  // Baseline is left out here; apply_profile_limits() already sets it to frame coding.
  if (settings.Profile != kProfileBaseline && level >= kLowestProgressiveOnlyLevel)
    change.set(settings.InterlaceMode, kFrameCoding);
  return true;
}

}  // namespace h264out

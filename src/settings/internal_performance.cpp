/*
 * Maps one number from 0 to 15 to a whole set of coding tools. A ToolLadder built from the number
 * answers for some tools, plain comparisons for others, a table gives the reference frames, and
 * search_range() scales motion search with the picture. The range check has to come first because
 * the level indexes that table, and the clamp comes last so that it sees the finished combination.
 */
#include "settings/internal_performance.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "settings/clamp.h"
#include "settings/tool_ladder.h"

namespace h264out {
namespace {

constexpr int32_t kReferences[16] = {1, 1, 2, 2, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 5, 7};

// The range is 2^n - 1, from a share of the picture's larger side that doubles every three levels.
int32_t search_range(const InternalSettings& settings, const FrameInfo& frame, int32_t level) {
  if (level == 0) return 0;
  const int32_t height = settings.InterlaceMode == kFieldCoding ? frame.Height / 2 : frame.Height;
  // The shift falls from 7 at level 1 to 2 at level 15. At level 8 a width of 1920 gives 1920 >> 4
  // = 120, which is rounded up to 128 and yields a range of 127.
  const int32_t share = std::max({frame.Width, height, 0}) >> (7 - (level + 1) / 3);
  const uint32_t power = std::bit_ceil(static_cast<uint32_t>(std::max(share, 4)));
  const int32_t range = static_cast<int32_t>(std::min(power - 1, 511u));
  // Levels 1 to 3 stay within 3, 7 and 15, however large the picture is.
  return level < 4 ? std::min(range, (2 << level) - 1) : range;
}

}  // namespace

bool apply_internal_performance_level(InternalSettings& s, const FrameInfo& frame) {
  const int32_t level = s.PerformanceLevel;
  if (s.PerformanceLevelOff != 0 || level < 0 || level > 15) return false;
  const ToolLadder tools{level};

  const bool has_cabac = s.Profile != kProfileBaseline && s.Profile != kProfileExtended;
  s.EntropyMode = tools.cabac() && has_cabac ? kEntropyCabac : kEntropyCavlc;
  s.SubPelMode = tools.subpel_mode();
  s.SubBlockMode = tools.partitions() ? kPartitions8x8 : kNoPartitions;
  s.SearchRange = search_range(s, frame, level);
  s.NumRefFrames = kReferences[level];
  // This concerns levels 0 and 1, which have a single reference.
  if (s.NumRefFrames < 2) s.BFramesCount = 0;
  s.WeightedPred = level >= 8;

  s.FastSBME = tools.fast_partitions();
  s.FastMRME = tools.fast_references();
  s.FastInterDecision = tools.fast_inter();
  s.FastIntraDecision = tools.fast_intra();
  s.HadamardTransform = tools.hadamard();
  s.RDOMode = tools.trial_coding() ? kTrialRates : kModelledRates;

  s.EnableIntra_16x16 = 1;
  s.EnableIntra_8x8 = level >= 3;
  s.EnableIntra_4x4 = level >= 9;
  s.EnableInter_16x16 = level >= 7;
  s.EnableInter_8x8 = level >= 6;
  s.EnableInter_4x4 = level >= 8;

  s.DeblockMode = level <= 8 ? kFilterOff : kFilterAllEdges;
  s.LiveMode = tools.live();
  if (level < 12) s.MaskingStrength[2] = 0;

  clamp_settings_once(s, frame);
  return true;
}

}  // namespace h264out

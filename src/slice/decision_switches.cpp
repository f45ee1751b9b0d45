#include "slice/decision_switches.h"

#include "settings/video_types.h"

namespace h264out {
namespace {

// Measured on natural video, for the fewest bits that the time of each setting can buy.
Effort effort_of(const DecisionSwitches& on, const EncPicture& picture) {
  const bool b = picture.type >= kPictureB;
  Effort effort;
  effort.skip_bits = on.hasty ? 120 : on.fast_inter ? (b ? 70 : 80) : 20;
  effort.reference_bits = on.fast_references ? 120 : 0;
  effort.reference_share = on.fast_references ? 6 : 64;
  effort.refine_share = on.fast_references ? 4 : 16;
  effort.parting_bits = on.fast_partitions ? (b ? 120 : 160) : 30;
  effort.coding_share = on.hasty ? 0 : on.fast_inter ? (on.trial_coding ? 6 : 3) : 10;
  effort.derived_share = on.hasty ? 0 : 16;
  effort.intra_share = on.hasty ? 6 : on.fast_intra ? 20 : 28;
  effort.intra_trials = on.hasty ? 1 : !on.fast_intra ? 4 : picture.type == kPictureI ? 3 : 2;
  return effort;
}

}  // namespace

DecisionSwitches decision_switches(const EncPicture& picture) {
  const InternalSettings& s = picture.params->settings;
  const bool reference = picture.is(kPicReference);
  // 2: in pictures that are not referred to.
  const auto in_force = [&](int32_t setting) { return setting == 2 ? !reference : setting != 0; };
  const bool intra = picture.type == kPictureI;
  DecisionSwitches on;
  on.fast_intra = in_force(s.FastIntraDecision);
  on.fast_inter = in_force(s.FastInterDecision);
  on.fast_partitions = in_force(s.FastSBME);
  on.fast_references = in_force(s.FastMRME);
  on.trial_coding = s.RDOMode == 3 || (s.RDOMode == 2 && reference);
  on.hadamard = in_force(s.HadamardTransform);
  on.subpel = s.SubPelMode != 3 ? s.SubPelMode : reference ? 2 : 1;
  on.partitions = video_type_has(s.VideoType, kTypeShallowPartitions) ? 1 : s.SubBlockMode;
  on.intra16x16 = (intra ? s.EnableIntra_16x16 : s.EnableInter_16x16) != 0;
  on.intra8x8 = (intra ? s.EnableIntra_8x8 : s.EnableInter_8x8) != 0;
  on.intra4x4 = (intra ? s.EnableIntra_4x4 : s.EnableInter_4x4) != 0;
  on.transform8x8 = s.TransformType >= 1;
  on.transform4x4 = s.TransformType <= 1;
  on.hasty = on.subpel == 0 && on.fast_inter && on.fast_intra && !on.trial_coding;
  on.levels_by_rate = s.QuantOptimization == 2 && !on.hasty;
  // One transform will do.
  if (on.hasty && on.transform8x8) {
    on.transform4x4 = false;
    on.intra4x4 &= intra || !on.intra8x8;
  }
  // Intra refresh needs at least one kind.
  on.intra_by_choice = on.intra16x16 || on.intra8x8 || on.intra4x4;
  if (!on.intra_by_choice) (s.TransformType == 2 ? on.intra8x8 : on.intra16x16) = true;
  // Without decisions, the first kind is taken.
  if (picture.skip_picture) {
    on.intra8x8 &= !on.intra16x16;
    on.intra4x4 &= !on.intra16x16 && !on.intra8x8;
  }
  on.effort = effort_of(on, picture);
  return on;
}

}  // namespace h264out

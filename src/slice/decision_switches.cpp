/*
 * Resolves the encoder settings into plain switches for one picture, by its type and by whether it
 * is a reference.
 */
#include "slice/decision_switches.h"

#include "settings/video_types.h"

namespace h264out {

DecisionSwitches decision_switches(const EncoderPicture& picture) {
  const InternalSettings& s = picture.params->settings;
  const bool reference = picture.is(kPicReference);
  // kToolOutsideReferences is true just for pictures that are not references; any other value than
  // kToolOff switches the tool on.
  const auto in_force = [&](int32_t setting) {
    return setting == kToolOutsideReferences ? !reference : setting != kToolOff;
  };
  const bool intra = picture.type == kPictureI;
  DecisionSwitches on;
  on.fast_intra = in_force(s.FastIntraDecision);
  on.fast_inter = in_force(s.FastInterDecision);
  on.fast_sub_blocks = in_force(s.FastSBME);
  on.fast_references = in_force(s.FastMRME);
  on.trial_coding = s.RDOMode == kTrialRates || (s.RDOMode == kTrialRatesInReferences && reference);
  on.hadamard = in_force(s.HadamardTransform);
  on.chroma_hadamard = on.hadamard && picture.params->seq.chroma_format_idc != kChroma400;
  // Reference pictures get quarter samples and others half samples, so the mixed setting itself
  // never ends up in subpel.
  on.subpel = s.SubPelMode != kQuarterSamplesInReferences ? s.SubPelMode
              : reference                                 ? kQuarterSamples
                                                          : kHalfSamples;
  on.sub_blocks = video_type_has(s.VideoType, kTypeShallowPartitions) ? kPartitions8x16 : s.SubBlockMode;
  on.intra16x16 = (intra ? s.EnableIntra_16x16 : s.EnableInter_16x16) != 0;
  on.intra8x8 = (intra ? s.EnableIntra_8x8 : s.EnableInter_8x8) != 0;
  on.intra4x4 = (intra ? s.EnableIntra_4x4 : s.EnableInter_4x4) != 0;
  // Macroblocks that must be intra need at least one kind.
  on.intra_by_choice = on.intra16x16 || on.intra8x8 || on.intra4x4;
  // Comes after intra_by_choice is set, which has to stay false here. Intra 16x16 uses 4x4
  // transforms, so it cannot serve where only 8x8 is allowed.
  if (!on.intra_by_choice) (s.TransformType == kOnlyTransform8x8 ? on.intra8x8 : on.intra16x16) = true;
  return on;
}

}  // namespace h264out

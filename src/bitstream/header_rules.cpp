/*
 * Decides from the video type and the settings which headers a picture gets. The constructor looks
 * up the layout once, has_messages() depends on it, and sends_recovery_point() builds on
 * has_messages() and sends_pps().
 */
#include "bitstream/header_rules.h"

namespace h264out {
namespace {

HeaderLayout layout_of(int32_t video_type) {
  static constexpr struct {
    TypeFlag family;
    HeaderLayout layout;
  } kLayouts[] = {
      {kTypeP2Intra, {256, 0, true, UserDataSource::fixed}},
      {kTypeAvcIntra, {0, 512, false, UserDataSource::fixed}},
      {kTypeRp2027Intra, {0, 512, false, UserDataSource::host_in_area}},
      {kTypeXavcIntraCbg, {256, 0, false, UserDataSource::host_in_area}},
      {kTypeLongG, {0, 2048, false, UserDataSource::fixed}},
  };
  // The first match wins, so the order counts for a type with several of these flags. Without a
  // match there is no padding, and the host's messages are sent as they are.
  for (const auto& entry : kLayouts)
    if (video_type_has(video_type, entry.family)) return entry.layout;
  return {};
}

// The pictures with which a parameter set is sent again: the first one of new parameter sets, IDR pictures, I
// pictures, or all pictures.
enum Repetition { kWithFirst, kWithIdr, kWithIntra, kWithAll };

bool is_due(int repetition, const EncoderPicture& picture) {
  switch (repetition) {
    case kWithFirst:
      return picture.is(kPicNewParameterSets);
    case kWithIdr:
      return picture.is(kPicIdr);
    case kWithIntra:
      return picture.type == kPictureI;
    default:
      return true;
  }
}

}  // namespace

HeaderRules::HeaderRules(const EncoderPicture& picture)
    : picture_(picture), settings_(picture.params->settings), layout_(layout_of(settings_.VideoType)) {}

bool HeaderRules::has_messages() const {
  return has_sei() && (layout_.user_data == UserDataSource::host || is_type(kTypeLongG));
}

bool HeaderRules::sends_sps() const {
  // Adding 1 moves to the next Repetition, so the enumerators must keep their order: all-intra
  // types go from kWithFirst to kWithIdr, others from kWithIdr to kWithIntra.
  const int repetition = (is_type(kTypeAllIntra) ? kWithFirst : kWithIdr) + (settings_.WriteSPS != 0 ? 1 : 0);
  return has_parameter_sets() && picture_.is_first() && is_due(repetition, picture_);
}

bool HeaderRules::sends_pps() const {
  int repetition = settings_.WritePPS == kPpsWithIdr     ? kWithIdr
                   : settings_.WritePPS == kPpsWithIntra ? kWithIntra
                                                         : kWithAll;
  if (is_type(kTypeAllIntra)) repetition = settings_.WritePPS != kPpsWithIdr ? kWithIdr : kWithFirst;
  return has_parameter_sets() && is_due(repetition, picture_);
}

bool HeaderRules::sends_recovery_point() const {
  if (!has_messages() || !sends(kSeiRecoveryPoint) || !picture_.is_first() || picture_.type != kPictureI)
    return false;
  // These types get one with IDR pictures too, and without a picture parameter set.
  if (is_type(kTypeXavcLongGop)) return true;
  return sends_pps() && !picture_.is(kPicIdr) && !is_type(kTypeLongG) && !is_type(kTypeHdDvd);
}

}  // namespace h264out

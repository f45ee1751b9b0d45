#include "bitstream/composer.h"

#include <array>
#include <cstdio>

#include "bitstream/camera_user_data.h"
#include "bitstream/nal.h"
#include "bitstream/parameter_sets.h"
#include "settings/video_types.h"

namespace h264out {
namespace {

constexpr size_t kUuidSize = 16;
using Uuid = uint8_t[kUuidSize];
constexpr Uuid kBrandUuid = {0xFA, 0x5E, 0xFE, 0x40, 0xA6, 0xAF, 0x11, 0xDD,
                             0xA6, 0x59, 0x00, 0x02, 0xA5, 0xD5, 0xC5, 0x1B};
constexpr Uuid kProductUuid = {0x3B, 0x91, 0x0C, 0x6E, 0x52, 0xD7, 0x4F, 0x08,
                               0x9A, 0x63, 0xE4, 0x1D, 0x77, 0xB0, 0x2C, 0x85};

// With which pictures a parameter set is sent again.
enum Repetition { kWithFirst, kWithIdr, kWithIntra, kWithAll };

// Who fills the user data of a picture.
enum class UserData { host, host_in_area, fixed };

// How a format wants its headers.
struct HeaderLayout {
  size_t parameter_set_area = 0;  // each set is padded to this
  size_t header_area = 0;         // and everything up to the picture parameter sets to this
  bool filler = false;            // a filler unit follows the sets
  UserData user_data = UserData::host;
};

HeaderLayout header_layout(int32_t video_type) {
  static constexpr struct {
    TypeFlag family;
    HeaderLayout layout;
  } kLayouts[] = {
      {kTypeP2Intra, {256, 0, true, UserData::fixed}},
      {kTypeAvcIntra, {0, 512, false, UserData::fixed}},
      {kTypeRp2027Intra, {0, 512, false, UserData::host_in_area}},
      {kTypeXavcIntraCbg, {256, 0, false, UserData::host_in_area}},
      {kTypeLongG, {0, 2048, false, UserData::fixed}},
  };
  for (const auto& entry : kLayouts)
    if (video_type_has(video_type, entry.family)) return entry.layout;
  return {};
}

// Decides what a picture gets.
class HeaderPlan {
 public:
  explicit HeaderPlan(const EncPicture& picture)
      : picture_(picture),
        settings_(picture.params->settings),
        layout(header_layout(settings_.VideoType)),
        intra_format_(is_type(kTypeAllIntra)) {}

 private:
  const EncPicture& picture_;
  const InternalSettings& settings_;

 public:
  const HeaderLayout layout;

  bool is_type(TypeFlag flag) const { return video_type_has(settings_.VideoType, flag); }
  bool has_parameter_sets() const { return settings_.StreamType >= 2; }
  bool has_sei() const { return settings_.StreamType != 0 && settings_.StreamType != 3; }

  bool sends_sps() const {
    const int repetition = (intra_format_ ? kWithFirst : kWithIdr) + (settings_.WriteSPS != 0);
    return has_parameter_sets() && picture_.is_first() && is_due(repetition);
  }
  bool sends_pps() const {
    const int repetition = intra_format_           ? kWithFirst + (settings_.WritePPS != 0)
                           : settings_.WritePPS == 0 ? kWithIdr
                           : settings_.WritePPS == 1 ? kWithIntra
                                                     : kWithAll;
    return has_parameter_sets() && is_due(repetition);
  }

  // Decoding can start at I pictures that bring their parameter sets along.
  bool sends_recovery_point() const {
    if (!sends_messages() || !picture_.is_first() || picture_.type != kPictureI) return false;
    if (is_type(kTypeXavcLongGop)) return true;
    return sends_pps() && !picture_.is(kPicIdr) && !is_type(kTypeLongG) && !is_type(kTypeHdDvd);
  }

  // False for the camera formats that have nothing but their own user data.
  bool sends_messages() const {
    return has_sei() && (layout.user_data == UserData::host || is_type(kTypeLongG));
  }

 private:
  bool is_due(int repetition) const {
    switch (repetition) {
      case kWithFirst:
        return picture_.coding_number == 0;
      case kWithIdr:
        return picture_.is(kPicIdr);
      case kWithIntra:
        return picture_.type == kPictureI;
      default:
        return true;
    }
  }

  const bool intra_format_;
};

}  // namespace
}  // namespace h264out

#pragma once

#include "records/picture.h"
#include "settings/video_types.h"

namespace h264out {

// Who fills the user data of a picture: the host, in messages as they are or in an area of fixed size, or the
// encoder itself, with fixed messages.
enum class UserDataSource { host, host_in_area, fixed };

// How a format wants the headers of an access unit laid out.
struct HeaderLayout {
  size_t parameter_set_area = 0;  // each parameter set is padded to this size
  size_t header_area = 0;         // everything up to the picture parameter sets is padded to this size
  bool filler = false;            // a filler unit follows the parameter sets
  UserDataSource user_data = UserDataSource::host;
};

// Decides from the settings and the video type what stands in front of a picture's slices.
class HeaderRules {
 public:
  explicit HeaderRules(const EncoderPicture& picture);

  const HeaderLayout& layout() const { return layout_; }
  bool is_type(TypeFlag flag) const { return video_type_has(settings_.VideoType, flag); }
  bool sends(SeiMessage message) const { return (settings_.SeiMask & message) != 0; }

  bool has_parameter_sets() const { return settings_.sends_parameter_sets(); }
  bool has_sei() const { return settings_.sends_sei(); }
  // Most camera formats have no SEI messages except user data. For them this is false.
  bool has_messages() const;

  bool sends_sps() const;
  bool sends_pps() const;
  bool sends_recovery_point() const;

 private:
  const EncoderPicture& picture_;
  const InternalSettings& settings_;
  const HeaderLayout layout_;
};

}  // namespace h264out

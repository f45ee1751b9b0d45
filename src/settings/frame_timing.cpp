#include "settings/frame_timing.h"

#include <algorithm>

#include "settings/video_types.h"

namespace h264out {

uint8_t pic_struct_of_frame(const InternalSettings& settings, int32_t input_number, uint8_t wish) {
  // Two and three fields in turn: top bottom top, bottom top, bottom top bottom, top bottom.
  static constexpr uint8_t kPulldown[2][4] = {{4, 6, 3, 5}, {3, 5, 4, 6}};  // bottom or top field first
  const int32_t phase = settings.PicNumOffset / 2 + input_number;
  const int top_first = settings.TopFieldFirst != 0;
  switch (settings.PulldownMode) {
    case 1:
      return kPulldown[top_first][phase & 3];
    case 2:
      return kPulldown[top_first][(phase + 1) & 3];
    case 4:
      return (phase & 1) != 0 ? 8 : 7;
    case 5:
      return (phase & 1) != 0 ? 7 : 8;
    case 6:
      return wish;
    case 7:
      return 7;
    case 8:
      return 8;
    default:
      return settings.InterlaceMode == 0 ? 0 : top_first ? 3 : 4;
  }
}

uint32_t field_count_of(uint8_t pic_struct) {
  static constexpr uint8_t kFields[] = {2, 1, 1, 2, 2, 3, 3, 4, 6};
  return kFields[pic_struct];
}

int32_t initial_output_delay(const InternalSettings& settings) {
  int32_t fields = 0;
  if (settings.BFramesCount > 0) fields = 2;
  if (settings.BFramesReference != 0) {
    // The first B frame of a group waits for the references among the others.
    if (settings.PyramidCoding != 0)
      fields = (settings.BFramesCount + 2) & ~1;
    else if (settings.BFramesCount >= 3)
      fields = 4;
  }
  switch (settings.PulldownMode) {
    case 1:
    case 2:
      fields = (3 * fields + 1) / 2;
      break;
    case 4:
    case 5:
    case 6:
    case 8:
      fields *= 3;
      break;
    case 7:
      fields *= 2;
      break;
    default:
      break;
  }
  return video_type_has(settings.VideoType, kTypeShortOutputDelay) ? std::min(fields, 4) : fields;
}

}  // namespace h264out

/*
 * Works out which fields each frame displays under a pull-down mode, and how far display lags
 * behind decoding. pic_struct_of_frame picks the pattern for one frame and field_count_of gives
 * its length, while displayed_fields sums such lengths directly for a run from phase 0. The
 * cadences in both must therefore change together. Nothing is stored between calls.
 */
#include "settings/frame_timing.h"

#include <algorithm>

#include "settings/saturate.h"
#include "settings/video_types.h"

namespace h264out {

bool pulldown_from_24_to_30(int32_t mode) {
  return mode == kPulldownTwoThree || mode == kPulldownThreeTwo;
}

bool pulldown_from_24_to_60(int32_t mode) {
  return mode == kPulldownDoubleTriple || mode == kPulldownTripleDouble;
}

bool pulldown_triples_frames(int32_t mode) {
  // kPulldownByFrame counts because the host may wish for any frame to be shown three times.
  return pulldown_from_24_to_60(mode) || mode == kPulldownByFrame || mode == kPulldownTriple;
}

int32_t displayed_fields(int32_t pulldown_mode, int32_t frames) {
  // Cadences repeat every two frames, so whole pairs are multiplied and an odd last frame adds the
  // length of a first one: five frames of kPulldownTwoThree last 2 * 5 + 2 = 12 fields. The
  // product is 64 bits wide because large frame counts would overflow 32.
  const auto fields = [&](int32_t of_pair, int32_t of_first) {
    return saturate(int64_t{frames / 2} * of_pair + frames % 2 * of_first);
  };
  switch (pulldown_mode) {
    case kPulldownTwoThree:
      return fields(5, 2);
    case kPulldownThreeTwo:
      return fields(5, 3);
    case kPulldownDoubleTriple:
      return fields(10, 4);
    case kPulldownTripleDouble:
      return fields(10, 6);
    case kPulldownDouble:
      return fields(8, 4);
    case kPulldownTriple:
      return fields(12, 6);
    default:
      return fields(4, 2);
  }
}

uint8_t pic_struct_of_frame(const InternalSettings& settings, int32_t frame, uint8_t wish) {
  // Frames show two and three fields in turn, and top and bottom fields alternate all the time. The first row
  // begins with a bottom field, the second one with a top field.
  static constexpr uint8_t kPulldown[2][4] = {
      {kShowBottomTop, kShowBottomTopBottom, kShowTopBottom, kShowTopBottomTop},
      {kShowTopBottom, kShowTopBottomTop, kShowBottomTop, kShowBottomTopBottom}};
  // The field order repeats after four frames, which show ten fields. An offset of 6 and frame 1
  // give phase 4, which is the start of the cycle again.
  const int32_t phase = settings.PicNumOffset / 2 + frame;
  const int top_first = settings.TopFieldFirst != 0;
  switch (settings.PulldownMode) {
    case kPulldownTwoThree:
      return kPulldown[top_first][phase & 3];
    case kPulldownThreeTwo:
      // One step further on, so that phase 0 shows three fields.
      return kPulldown[top_first][(phase + 1) & 3];
    case kPulldownDoubleTriple:
      return (phase & 1) != 0 ? kShowFrameThrice : kShowFrameTwice;
    case kPulldownTripleDouble:
      return (phase & 1) != 0 ? kShowFrameTwice : kShowFrameThrice;
    case kPulldownByFrame:
      return wish;
    case kPulldownDouble:
      return kShowFrameTwice;
    case kPulldownTriple:
      return kShowFrameThrice;
    default:
      if (settings.InterlaceMode == kFrameCoding) return kShowFrame;
      return top_first ? kShowTopBottom : kShowBottomTop;
  }
}

uint32_t field_count_of(uint8_t pic_struct) {
  // Indexed by PicStruct in the order of its values, so pic_struct must not exceed 8.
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
  // Scales the delay for frames of up to three fields instead of two: 2 becomes 3, and 4 becomes
  // 6.
  if (pulldown_from_24_to_30(settings.PulldownMode)) fields = (3 * fields + 1) / 2;
  if (pulldown_triples_frames(settings.PulldownMode)) fields *= 3;
  if (settings.PulldownMode == kPulldownDouble) fields *= 2;
  // The limit of 4 comes after the scaling, so it holds for the pull-down modes too.
  return video_type_has(settings.VideoType, kTypeShortOutputDelay) ? std::min(fields, 4) : fields;
}

}  // namespace h264out

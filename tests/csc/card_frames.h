/*
 * Describes pictures of the test card as frames of the converter: describe() passes size, planes
 * and fourcc to csc_frame_from_fourcc() and throws if the layout is refused.
 */
#pragma once

#include <stdexcept>

#include "csc/csc.h"
#include "csc/test_card.h"

// The test card's pictures as frames of the converter.
namespace h264out {

using test_card::format_named;

inline void set_range(CscFrame& frame, bool full) {
  // Other flags of the frame stay as they are.
  frame.flags = full ? frame.flags | kCscFrameFullRange : frame.flags & ~kCscFrameFullRange;
}

inline CscFrame describe(test_card::Picture& picture, bool full_range) {
  CscFourccFrame frame{static_cast<uint32_t>(picture.width()), static_cast<uint32_t>(picture.height()),
                       test_card::fourcc(picture.format().name)};
  for (int i = 0; i < picture.plane_count(); i++) {
    frame.plane[i] = picture.plane(i);
    frame.line_size[i] = picture.stride(i);
  }
  CscFrame desc;
  if (csc_frame_from_fourcc(desc, frame) != CscResult::kOk)
    throw std::invalid_argument(picture.format().name);
  set_range(desc, full_range);
  return desc;
}

}  // namespace h264out

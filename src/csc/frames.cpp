/*
 * Turns a host's description of a picture, which names its layout by a code, into a CscFrame. Both
 * exported functions let begin_frame reset the frame and fill in what follows from the code, then
 * copy pointers and line sizes in the host's order, and call order_planes last, since it swaps
 * what has been copied.
 */
#include <utility>

#include "csc/csc.h"

namespace h264out {
namespace {

// What both descriptions have in common. Null for an unknown code.
const CscFourcc* begin_frame(CscFrame& frame, uint32_t width, uint32_t height, uint32_t fourcc) {
  const CscFourcc* code = find_csc_fourcc(fourcc);
  // Cleared before the code is judged, so a failed call leaves no old pointers in the frame.
  frame = {};
  if (code == nullptr) return nullptr;
  frame.format = code->format;
  frame.width = width;
  frame.height = height;
  frame.flags = kCscFrameProgressive;
  if (!code->limited_range) frame.flags |= kCscFrameFullRange;
  return code;
}

void order_planes(CscFrame& frame, const CscFourcc& code) {
  if (!code.exchanged) return;
  // A CscFrame has Cr in plane 1 and Cb in plane 2. Each line size must move with its pointer.
  std::swap(frame.plane[1], frame.plane[2]);
  std::swap(frame.line_size[1], frame.line_size[2]);
}

}  // namespace

CscResult csc_frame_from_fourcc(CscFrame& frame, const CscFourccFrame& picture) {
  const CscFourcc* code = begin_frame(frame, picture.width, picture.height, picture.fourcc);
  if (code == nullptr) return CscResult::kInvalid;
  for (uint32_t plane = 0; plane < csc_format_info(code->format).planes(); plane++) {
    frame.plane[plane] = picture.plane[plane];
    frame.line_size[plane] = picture.line_size[plane];
  }
  order_planes(frame, *code);
  return CscResult::kOk;
}

CscResult csc_frame_from_layout(CscFrame& frame, uint8_t* base, const CscPlaneLayout& layout) {
  const CscFourcc* code = begin_frame(frame, layout.width, layout.height, layout.fourcc);
  if (code == nullptr) return CscResult::kInvalid;
  for (uint32_t plane = 0; plane < layout.planes; plane++) {
    // Offsets count from the first line of the picture, so `base` must point there even if line
    // sizes are negative and that line is the last in memory.
    frame.plane[plane] = base + layout.offset[plane];
    frame.line_size[plane] = layout.line_size[plane];
  }
  order_planes(frame, *code);
  return CscResult::kOk;
}

}  // namespace h264out

/*
 * Works out how large the encoder's planes are in memory. Luma is rounded up to whole macroblocks,
 * or to macroblock pairs in height where fields are coded; chroma and the macroblock map are
 * derived from that rounded size, so the three agree. frame_geometry() counts in 32 bits and
 * relies on frame_size_is_codable() having accepted the size.
 */
#include "settings/plane_geometry.h"

#include <algorithm>
#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {
namespace {

constexpr int32_t kMargin = 32;  // of the luma plane

// `align_x` and `align_y` are powers of two.
PlaneGeometry plane_geometry(int32_t width, int32_t height, int32_t align_x, int32_t align_y, int32_t margin,
                             int32_t field_shift) {
  PlaneGeometry plane;
  plane.width = width;
  plane.height = height;
  // Minus a power of two is a mask that clears the low bits: 1080 + 15 = 1095 becomes 1088.
  plane.aligned_width = (width + align_x - 1) & -align_x;
  plane.aligned_height = (height + align_y - 1) & -align_y;
  plane.margin = margin;
  plane.stride = plane.aligned_width + 2 * margin;
  plane.area = plane.aligned_width * plane.aligned_height;
  plane.alloc_size = (((2 * margin) << field_shift) + plane.aligned_height) * plane.stride;
  return plane;
}

}  // namespace

bool frame_size_is_codable(int32_t width, int32_t height) {
  if (width < 2 || height < 2) return false;
  const int64_t stride = ((int64_t{width} + 15) & -16) + 2 * kMargin;
  // Counts with the larger alignment and margins of field coding, so the answer holds for either
  // mode.
  const int64_t lines = ((int64_t{height} + 31) & -32) + 4 * kMargin;
  return stride <= INT32_MAX / lines;
}

FrameGeometry frame_geometry(const InternalSettings& settings, const FrameInfo& frame) {
  const int32_t field_shift = settings.InterlaceMode != kFrameCoding ? 1 : 0;
  const int32_t align_y = 16 << field_shift;
  FrameGeometry geometry;
  geometry.luma = plane_geometry(frame.Width & ~1, frame.Height & ~1, 16, align_y, kMargin, field_shift);

  const PlaneGeometry& luma = geometry.luma;
  if (settings.ChromaFormat != kChroma400) {
    const int32_t divide_x = settings.ChromaFormat == kChroma444 ? 1 : 2;
    const int32_t divide_y = settings.ChromaFormat == kChroma420 ? 2 : 1;
    // Already aligned through luma, hence 1, 1. The margin is 16 for 4:2:0, otherwise 32.
    geometry.chroma = plane_geometry(luma.aligned_width / divide_x, luma.aligned_height / divide_y, 1, 1,
                                     kMargin / std::min(divide_x, divide_y), field_shift);
  }
  geometry.mb_map = plane_geometry(luma.aligned_width / 16, luma.aligned_height / 16, 1, 1, 0, field_shift);
  return geometry;
}

}  // namespace h264out

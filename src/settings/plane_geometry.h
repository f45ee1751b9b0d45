#pragma once

#include <cstdint>

namespace h264out {

struct InternalSettings;
struct FrameInfo;

// Layout of a plane that an encoder allocates, in samples. That of the macroblock map is in macroblocks.
struct PlaneGeometry {
  int32_t width = 0;
  int32_t height = 0;
  int32_t aligned_width = 0;
  int32_t aligned_height = 0;
  int32_t margin = 0;  // on each side
  int32_t stride = 0;
  int32_t area = 0;        // of the aligned plane
  int32_t alloc_size = 0;  // with margins above and below, which are twice as high where fields are coded
};

struct FrameGeometry {
  PlaneGeometry luma, chroma, mb_map;
};

// Whether both sizes are at least 2 and the samples of a plane can be counted in 31 bits.
bool frame_size_is_codable(int32_t width, int32_t height);

// The layout of the planes for a codable frame size.
FrameGeometry frame_geometry(const InternalSettings& settings, const FrameInfo& frame);

}  // namespace h264out

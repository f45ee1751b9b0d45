/*
 * Decides whether a conversion can start, judging both frame descriptions and the options without
 * changing them. Each frame is tested alone first, then the flags of the pair, then the options,
 * and last the margins, which look up the destination's layout and so rely on its format having
 * passed. The first test that fails ends the check with false.
 */
#include "csc/frame_checks.h"

#include <algorithm>
#include <cstdlib>

namespace h264out {
namespace {

// NaN makes both comparisons false and so is refused.
bool is_fraction(float value) {
  return value >= 0 && value <= 1;
}

bool colour_is_valid(const CscColour& colour) {
  if (colour.primaries == kCscPrimariesOwn && !std::ranges::all_of(colour.primary_xy, is_fraction))
    return false;
  return colour.matrix != kCscMatrixOwn || (is_fraction(colour.kr) && is_fraction(colour.kb));
}

bool siting_is_valid(const CscSiting& siting) {
  return std::abs(siting.vertical) <= 0.5f && std::abs(siting.horizontal) <= 0.5f;
}

bool frame_is_valid(const CscFrame& frame) {
  // Sizes that a host has as negative numbers arrive here as very large ones.
  const uint64_t width = uint64_t{frame.width} + frame.extra_left + frame.extra_right;
  const uint64_t height = uint64_t{frame.height} + frame.extra_top + frame.extra_bottom;
  // The format is tested before it serves to look up the layout below. The sums have 64 bits, so a
  // width of 4294967295 with extra_left of 1 gives 4294967296 and is refused instead of wrapping
  // to 0.
  if (static_cast<uint32_t>(frame.format) >= kCscFormatCount || frame.width == 0 || width > INT32_MAX ||
      frame.height == 0 || height > INT32_MAX) {
    return false;
  }
  const CscFormatInfo& info = csc_format_info(frame.format);
  if (width % info.chroma_h != 0 || frame.height % info.chroma_v != 0) return false;
  for (uint32_t plane = 0; plane < info.planes(); plane++) {
    // Negative line sizes belong to pictures that lie upside down. Widening comes first because
    // -2147483648 has no positive counterpart in 32 bits.
    const uint64_t line_size = std::abs(int64_t{frame.line_size[plane]});
    if (frame.plane[plane] == nullptr || line_size < info.row_bytes(plane, static_cast<uint32_t>(width))) {
      return false;
    }
  }
  return colour_is_valid(frame.colour) && std::ranges::all_of(frame.sample_pos, siting_is_valid);
}

// Margins must leave a picture, and begin and end where samples and groups of all planes do.
bool margins_are_valid(const CscFrame& frame, const CscOptions& options) {
  const uint64_t across = uint64_t{options.margin_left} + options.margin_right;
  const uint64_t down = uint64_t{options.margin_top} + options.margin_bottom;
  if (across == 0 && down == 0) return true;
  // Also keeps the unsigned subtractions below from wrapping.
  if (frame.width <= across || frame.height <= down) return false;
  const CscFormatInfo& info = csc_format_info(frame.format);
  const uint32_t width = frame.width - static_cast<uint32_t>(across);
  const uint32_t height = frame.height - static_cast<uint32_t>(down);
  uint32_t unit = std::max(info.group_pixels, info.chroma_h);
  uint32_t width_unit = unit;
  if (frame.format == CscFormat::kV210) {
    unit = 48;
    // Without a right margin the picture ends where the frame does, and an even width is enough:
    // 100 passes then, but fails beside a right margin, as 100 % 48 is 4.
    width_unit = options.margin_right != 0 ? 48 : 2;
  }
  return options.margin_left % unit == 0 && width % width_unit == 0 &&
         options.margin_top % info.chroma_v == 0 && height % info.chroma_v == 0;
}

}  // namespace

bool frames_are_valid(const CscFrame& destination, const CscFrame& source, const CscOptions& options) {
  if (!frame_is_valid(source) || !frame_is_valid(destination)) return false;
  // Refuses a progressive source for a destination that isn't marked progressive; the reverse is
  // allowed.
  if ((source.flags & ~destination.flags & kCscFrameProgressive) != 0) return false;
  if (options.chroma_v_mode > kCscFieldsOddRows) return false;
  if (options.ref_white_mode == kCscWhiteUnknown) return false;
  if (options.ref_white_mode != kCscWhiteCinema && !(options.ref_white > 0)) return false;
  return margins_are_valid(destination, options);
}

}  // namespace h264out

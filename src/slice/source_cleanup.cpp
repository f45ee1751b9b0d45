/*
 * Cleans a copy of one source macroblock in place. clean_source() first sets dark luma to black,
 * then filters luma and, where the format has it, chroma in 8x8 blocks through a transform. A
 * setting of 0 switches its step off, and the filter's thresholds come from the picture's
 * SliceTools.
 */
#include "slice/source_cleanup.h"

#include <cstdlib>

namespace h264out {
namespace {

// Makes dark samples black. From kNeighbourLevel on, only those change that have other dark samples around
// them.
template <class Pixel>
void lift_black(SliceMbContext<Pixel>& mb) {
  constexpr int kBlack = 16, kNeighbourLevel = 30;
  const int shift = mb.params->seq.bit_depth_luma_minus8;
  const int level = mb.params->settings.BlackLevel;
  // The two constants are for 8 bits and are shifted to the stream's depth, but BlackLevel is not:
  // at 10 bits, levels up to 64 change nothing.
  if (level <= kBlack << shift) return;
  const auto black = static_cast<Pixel>(kBlack << shift);
  Pixel* const luma = mb.source[0];
  // The border stays false, so samples outside the macroblock never count as dark. A corner has
  // only three neighbours inside, so from kNeighbourLevel on it is never changed.
  bool dark[18][18] = {};
  for (int i = 0; i < 256; ++i) dark[1 + i / 16][1 + i % 16] = luma[i] <= level;
  for (int i = 0; i < 256; ++i) {
    const int y = 1 + i / 16, x = 1 + i % 16;
    if (!dark[y][x]) continue;
    int around = -1;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) around += dark[y + dy][x + dx];
    if (level < kNeighbourLevel << shift || around >= 4) luma[i] = black;
  }
}

// Small coefficients are mostly noise: the smallest become 0, and somewhat larger ones become smaller.
void shrink(int16_t coefficients[64], const DenoiseThresholds& thresholds) {
  for (int i = 0; i < 64; ++i) {
    const int c = coefficients[i], size = std::abs(c), high = thresholds.high[i];
    if (size > high) continue;
    // With low 2 and high 10, a size of 6 becomes 6 - (4 >> 2) = 5, while 10 stays 10, so there is
    // no jump at the upper end. Coefficient 0 has thresholds of 0 and keeps its value.
    const int shrunk = size < thresholds.low[i] ? 0 : size - ((high - size) >> 2);
    coefficients[i] = static_cast<int16_t>(c < 0 ? -shrunk : shrunk);
  }
}

template <class Pixel>
void denoise(SliceMbContext<Pixel>& mb, int component, const DenoiseThresholds& thresholds) {
  const int width = component == 0 ? 16 : mb.chroma_width(),
            height = component == 0 ? 16 : mb.chroma_height();
  for (int y = 0; y < height; y += 8)
    for (int x = 0; x < width; x += 8) {
      Pixel* const block = mb.source[component] + y * width + x;
      alignas(64) int16_t coefficients[64];
      mb.dct->forward(coefficients, block, width);
      shrink(coefficients, thresholds);
      mb.dct->inverse(block, coefficients, width, component == 0 ? mb.max_luma : mb.max_chroma);
    }
}

}  // namespace

template <class Pixel>
void clean_source(SliceMbContext<Pixel>& mb) {
  const InternalSettings& settings = mb.params->settings;
  if (settings.BlackLevel != 0) lift_black(mb);
  if (settings.DenoiseStrengthY != 0) denoise(mb, 0, mb.tools->denoise_luma);
  for (int c = 1; c < 3 && settings.DenoiseStrengthC != 0 && mb.chroma_format != kChroma400; ++c)
    denoise(mb, c, mb.tools->denoise_chroma);
}

template void clean_source(SliceMbContext<uint8_t>&);
template void clean_source(SliceMbContext<uint16_t>&);

}  // namespace h264out

#include "slice/source_cleanup.h"

namespace h264out {
namespace {

// Dark samples become black; from kNeighbourLevel on only where others around them are dark too.
template <class Pel>
void lift_black(SliceMbContext<Pel>& mb) {
  constexpr int kBlack = 16, kNeighbourLevel = 30;
  const int shift = mb.params->seq.bit_depth_luma_minus8;
  const int level = mb.params->settings.BlackLevel;
  if (level <= kBlack << shift) return;
  const auto black = static_cast<Pel>(kBlack << shift);
  Pel* const luma = mb.source[0];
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

}  // namespace

template <class Pel>
void clean_source(SliceMbContext<Pel>& mb) {
  if (mb.params->settings.BlackLevel != 0) lift_black(mb);
}

template void clean_source(SliceMbContext<uint8_t>&);
template void clean_source(SliceMbContext<uint16_t>&);

}  // namespace h264out

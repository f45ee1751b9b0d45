/*
 * Gives a macroblock a higher QP by working on its levels alone. CodedLevels gathers the levels
 * that are not 0 together with their scaled values, and requantise() has them divided again at one
 * QP after another, from the highest down, until the loss is small enough. Each attempt starts
 * from the values first gathered, so that failed attempts add no error of their own.
 */
#include "transrate/requantise.h"

#include <algorithm>
#include <cstdlib>

namespace h264out {
namespace {

// Names the factors in MbScales that a level is scaled with.
enum Component : uint8_t { kLuma4x4, kLuma8x8, kCb, kCr };

int32_t scale_of(const MbScales& scales, Component component, int position) {
  const LevelScales& of = component == kLuma4x4   ? scales.luma4x4
                          : component == kLuma8x8 ? scales.luma8x8
                                                  : scales.chroma[component - kCb];
  return of.factor[position] << of.qp_per;
}

// The levels of a macroblock that are not 0.
class CodedLevels {
 public:
  CodedLevels(const MbInfo& mb, MbLevels& levels, const MbScales& scales, int chroma_format_idc)
      : scales_(scales) {
    const bool whole8x8 = (mb.flags & kMbTransform8x8) != 0;
    if ((mb.coded_bits[0] & 1) != 0) add(kLuma4x4, levels.luma_dc, 16, 1);
    for (int q = 0; q < 4; ++q)
      if ((mb.cbp >> q & 1) != 0)
        add(whole8x8 ? kLuma8x8 : kLuma4x4, levels.luma + 64 * q, 64, whole8x8 ? 64 : 16);
    for (int c = 0; c < 2; ++c) {
      const auto component = static_cast<Component>(kCb + c);
      if ((mb.coded_bits[c + 1] & 1) != 0) add(component, levels.chroma_dc[c], 4 * chroma_format_idc, 1);
      // Bit 0 stands for the DC levels, so a value above 1 means that AC levels are coded, too.
      if (mb.coded_bits[c + 1] > 1) add(component, levels.chroma[c][0], 64 * chroma_format_idc, 16);
    }
  }

  // Finds the levels at another QP. Returns what is lost, in units of scaled levels.
  int64_t move_to(const MbScales& scales, int chroma_format_idc) {
    int64_t lost = 0;
    for (int i = 0; i < count_; ++i) {
      const Item& item = items_[i];
      // With a scale of 100, a size of 174 becomes level 1 and a size of 175 becomes level 2.
      const int64_t scale = scale_of(scales, item.component, item.position), size = std::abs(item.value);
      // Levels are rounded down below three quarters.
      const int64_t level = (2 * size + scale / 2) / (2 * scale);
      *item.level = static_cast<int16_t>(item.value < 0 ? -level : level);
      const int64_t error = std::abs(level * scale - size);
      // A chroma component has a quarter of the luma samples in 4:2:0 and half of them in 4:2:2,
      // hence the weights 4 and 2. Monochrome adds no chroma items, so it doesn't divide by 0.
      lost += item.component < kCb ? error : 4 / chroma_format_idc * error;
    }
    return lost;
  }

 private:
  struct Item {
    int16_t* level;
    int64_t value;  // scaled
    Component component;
    uint8_t position;
  };

  // Adds the levels of blocks with `size` levels in raster order. DC levels all have the position 0: their
  // size is 1.
  void add(Component component, int16_t* levels, int count, int size) {
    for (int i = 0; i < count; ++i) {
      if (levels[i] == 0) continue;
      const int position = i % size;
      const int64_t value = int64_t{levels[i]} * scale_of(scales_, component, position);
      items_[count_++] = {levels + i, value, component, static_cast<uint8_t>(position)};
    }
  }

  const MbScales& scales_;
  int count_ = 0;
  Item items_[256 + 16 + 2 * (128 + 8)];
};

template <size_t N>
void clamp_levels(int16_t (&levels)[N], int16_t limit) {
  for (int16_t& level : levels) level = std::clamp<int16_t>(level, static_cast<int16_t>(-limit), limit);
}

}  // namespace

void limit_levels(MbLevels& levels, int16_t limit) {
  clamp_levels(levels.luma, limit);
  clamp_levels(levels.luma_dc, limit);
  for (int c = 0; c < 2; ++c) {
    for (auto& block : levels.chroma[c]) clamp_levels(block, limit);
    clamp_levels(levels.chroma_dc[c], limit);
  }
}

// `new_qp` must not be below the macroblock's own QP, since levels are moved only on the way down
// to that.
void requantise(MbInfo& mb, MbLevels& levels, const ScaleTables& scales, int chroma_format_idc, int new_qp,
                int drift_allowance) {
  const bool intra = (mb.flags & kMbIntra) != 0, whole = (mb.flags & kMbI16x16) != 0;
  // An allowance of 3 permits a loss below 6144, or below 12288 with the 8x8 transform.
  const int64_t allowed = int64_t{drift_allowance} << ((mb.flags & kMbTransform8x8) != 0 ? 12 : 11);
  const int old_qp = mb.qp;
  CodedLevels coded(mb, levels, scales.at(old_qp, intra), chroma_format_idc);
  int qp = new_qp;
  for (; qp > old_qp; --qp) {
    const MbScales& at = scales.at(qp, intra);
    if (whole && !scales.whole_intra_is_safe(qp)) continue;
    if (coded.move_to(at, chroma_format_idc) < allowed) break;
  }
  // Failed attempts have overwritten the levels. At the old QP each value is a whole multiple of
  // its scale, so this restores them exactly.
  if (qp == old_qp) coded.move_to(scales.at(old_qp, intra), chroma_format_idc);
  mb.qp = static_cast<int8_t>(qp);
}

}  // namespace h264out

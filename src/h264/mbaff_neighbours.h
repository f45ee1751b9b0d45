#pragma once

#include <cstdint>

namespace h264out::h264 {

// Where a neighbouring location lies in an MBAFF frame (clause 6.4.12.2, Table 6-4).
enum class MbaffPair : uint8_t { current, a, b, c, d, none };

struct MbaffLocation {
  MbaffPair pair;
  bool bottom;  // macroblock of that pair
  int row;      // line inside it
};

// The pair that holds the location (x, y) relative to the current macroblock, `width` and `height` being the
// size of a macroblock in the component. For the current pair the location lies in the macroblock itself or,
// above a bottom frame macroblock, in the top one.
constexpr MbaffPair mbaff_pair(bool field, bool bottom, int x, int y, int width, int height) {
  if (y >= height) return MbaffPair::none;
  if (x < 0) return y < 0 && !(bottom && !field) ? MbaffPair::d : MbaffPair::a;
  if (y >= 0) return x < width ? MbaffPair::current : MbaffPair::none;
  if (x < width) return bottom && !field ? MbaffPair::current : MbaffPair::b;
  return bottom && !field ? MbaffPair::none : MbaffPair::c;
}

// The macroblock and line inside the pair that mbaff_pair() gave. `field` and `bottom` describe the current
// macroblock, `pair_field` says whether the neighbouring pair is coded as fields.
constexpr MbaffLocation mbaff_location(bool field, bool bottom, bool pair_field, MbaffPair pair, int y,
                                       int height) {
  switch (pair) {
    case MbaffPair::none:
      return {pair, false, 0};
    case MbaffPair::current:
      return y < 0 ? MbaffLocation{pair, false, y + height} : MbaffLocation{pair, bottom, y};
    case MbaffPair::a:
      if (y < 0)  // above left of a bottom frame macroblock
        return pair_field ? MbaffLocation{pair, true, (y + height) >> 1}
                          : MbaffLocation{pair, false, y + height};
      if (field == pair_field) return {pair, bottom, y};
      if (field) {
        const int line = 2 * y + (bottom ? 1 : 0);
        return {pair, line >= height, line >= height ? line - height : line};
      }
      return {pair, (y & 1) != 0, (bottom ? y + height : y) >> 1};
    default:  // the pairs above
      if (field && !bottom)
        return pair_field ? MbaffLocation{pair, false, y + height}
                          : MbaffLocation{pair, true, 2 * y + height};
      return {pair, true, y + height};
  }
}

}  // namespace h264out::h264

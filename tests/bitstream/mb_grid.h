#pragma once

#include <cstdint>
#include <vector>

// The macroblocks of a slice and their neighbours, as clauses 6.4.8 to 6.4.12 have them.
namespace h264out::test {

struct MbGrid {
  int width = 0;
  bool mbaff = false;
  int first_mb = 0;            // of the slice
  std::vector<uint8_t> field;  // by macroblock address

  struct Place {
    int mb = -1;  // -1: not available
    int x = 0, y = 0;
  };

  // The macroblock that holds the sample (x, y) relative to macroblock mb, in a component with macroblocks of
  // w x h samples. Either coordinate may be negative, or both.
  Place locate(int mb, int x, int y, int w, int h) const { return locate_as(field[mb], mb, x, y, w, h); }

  // Does the same as if the macroblock and its pair were coded as fields, or as frames.
  Place locate_as(bool is_field, int mb, int x, int y, int w, int h) const {
    if (x >= 0 && y >= 0) return {mb, x, y};
    const int cell = mbaff ? mb / 2 : mb;
    const int first = mbaff ? first_mb / 2 : first_mb;
    if (x < 0 && y < 0) return above_left(is_field, mb, w, h);
    const int left = cell % width != 0 && cell - 1 >= first ? cell - 1 : -1;
    const int above = cell - width >= first ? cell - width : -1;
    const auto wrap = [&](int macroblock, int line) {
      return Place{macroblock, (x + w) % w, (line + h) % h};
    };
    if (!mbaff) {
      const int found = x < 0 ? left : above;
      return found < 0 ? Place{} : wrap(found, y);
    }
    const bool bottom = mb % 2 != 0;
    if (x >= 0 && !is_field && bottom) return wrap(mb - 1, y);
    const int pair = x < 0 ? left : above;
    if (pair < 0) return {};
    const int top = 2 * pair;
    const bool pair_field = field[top];
    if (x >= 0) {  // Table 6-4, mbAddrB
      if (is_field && !bottom) return pair_field ? wrap(top, y) : wrap(top + 1, 2 * y);
      return wrap(top + 1, y);
    }
    // Table 6-4, mbAddrA
    if (is_field == pair_field) return wrap(top + bottom, y);
    if (!is_field) return wrap(top + y % 2, (bottom ? y + h : y) >> 1);
    return y < h / 2 ? wrap(top, 2 * y + bottom) : wrap(top + 1, 2 * y + bottom - h);
  }

 private:
  // Table 6-4, mbAddrD and, below the top macroblock of the own pair, mbAddrA
  Place above_left(bool is_field, int mb, int w, int h) const {
    const int cell = mbaff ? mb / 2 : mb, first = mbaff ? first_mb / 2 : first_mb;
    const bool bottom = mbaff && mb % 2 != 0;
    const int pair = cell % width == 0 ? -1 : bottom && !is_field ? cell - 1 : cell - width - 1;
    if (pair < first) return {};
    if (!mbaff) return {pair, w - 1, h - 1};
    const int top = 2 * pair;
    if (bottom && !is_field) return field[top] ? Place{top + 1, w - 1, h / 2 - 1} : Place{top, w - 1, h - 1};
    if (is_field && !bottom) return field[top] ? Place{top, w - 1, h - 1} : Place{top + 1, w - 1, h - 2};
    return {top + 1, w - 1, h - 1};
  }
};

}  // namespace h264out::test

#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "residual/kernels.h"

// These functions load the neighbours of a block out of a picture that is being reconstructed.
namespace h264out {

// Which neighbours of the macroblock intra prediction may use, as a set of EdgePart; above right is told
// apart.
struct IntraAvailability {
  uint8_t parts = 0;
  bool above_right = false;
  bool mixed_left = false;  // only one of the two macroblocks to the left is usable
};

// Kernels read edges as vectors, and a vector that was stored in pieces takes long to load. With more than 8
// bits a sample, these put whole ones together.

// Returns eight samples of a column, the lowest first.
inline __m128i load_column(const uint16_t* first, ptrdiff_t step) {
  const auto at = [=](int y) { return static_cast<int16_t>(first[y * step]); };
  return _mm_set_epi16(at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7));
}

inline void store_edge(IntraEdge<uint16_t>& edge, int at, __m128i samples) {
  _mm_store_si128(reinterpret_cast<__m128i*>(edge.run + at), samples);
}

// Sets the edge of an 8x8 block, which lacks nothing but perhaps the samples above right.
inline void set_whole_edge(IntraEdge<uint16_t>& edge, __m128i column, uint16_t corner, const uint16_t* above,
                           bool has_right) {
  const auto load = [](const uint16_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); };
  const auto repeat = [](uint16_t sample) { return _mm_set1_epi16(static_cast<int16_t>(sample)); };
  static_assert(IntraEdge<uint16_t>::kCorner == 16);
  store_edge(edge, 8, column);
  store_edge(edge, 16, _mm_insert_epi16(load(above - 1), corner, 0));
  store_edge(edge, 24, has_right ? load(above + 7) : repeat(above[7]));
  store_edge(edge, 32, repeat(above[has_right ? 15 : 7]));
}

// Loads the edge of a whole component of a macroblock. `first` is its first sample in the picture, and `step`
// leads from one of its rows to the next.
template <class Pixel>
void load_edge(const Pixel* first, ptrdiff_t step, int width, int height, uint32_t available,
               IntraEdge<Pixel>& edge) {
  // What is not available isn't read: another thread may be writing it.
  if ((available & kEdgeCorner) != 0) edge.corner() = first[-step - 1];
  if ((available & kEdgeTop) != 0) std::copy_n(first - step, width, &edge.top(0));
  if ((available & kEdgeLeft) == 0) return;
  if constexpr (sizeof(Pixel) == 2) {
    for (int y = 0; y < height; y += 8)
      store_edge(edge, edge.kCorner - 8 - y, load_column(first + y * step - 1, step));
  } else {
    for (int y = 0; y < height; ++y) edge.left(y) = first[y * step - 1];
  }
}

// Loads the edge of a luma block of NxN samples in column x and row y of such blocks. Returns which parts of
// it are available. Blocks of the macroblock itself are taken from `recon`, which is packed; `plane` is the
// macroblock's first sample in the picture.
template <int N, class Pixel>
uint32_t load_block_edge(const Pixel* plane, ptrdiff_t step, const IntraAvailability& around,
                         const Pixel* recon, int x, int y, IntraEdge<Pixel>& edge) {
  constexpr int kLast = 16 / N - 1;
  const int px = x * N, py = y * N;
  const Pixel* const above = y > 0 ? recon + (py - 1) * 16 + px : plane - step + px;
  const Pixel* const left = x > 0 ? recon + py * 16 + px - 1 : plane + py * step - 1;
  const ptrdiff_t left_step = x > 0 ? 16 : step;

  const auto has_left = [&](int line) {
    return (around.parts & (line < 8 ? kEdgeLeftUpper : kEdgeLeftLower)) != 0;
  };
  const bool top = y > 0 || (around.parts & kEdgeTop) != 0;
  const bool corner = y > 0   ? x > 0 || has_left(py - 1)
                      : x > 0 ? (around.parts & kEdgeTop) != 0
                              : (around.parts & kEdgeCorner) != 0;
  // Blocks that are decoded later have no samples yet (6.4.3).
  const bool right = y == 0      ? (x < kLast ? (around.parts & kEdgeTop) != 0 : around.above_right)
                     : N == 8    ? x == 0
                     : x < kLast ? (x & y & 1) == 0
                                 : false;

  uint32_t available = 0;
  if (top) available |= kEdgeTop;
  if (corner) available |= kEdgeCorner;
  if (x > 0 || has_left(py)) available |= kEdgeLeft;

  const Pixel* const corner_sample = y > 0 && x == 0 ? plane + (py - 1) * step - 1 : above - 1;
  if constexpr (N == 8 && sizeof(Pixel) == 2) {
    if (available == (kEdgeTop | kEdgeCorner | kEdgeLeft)) {
      set_whole_edge(edge, load_column(left, left_step), *corner_sample, above, right);
      return available;
    }
  }
  if (top) {
    std::memcpy(&edge.top(0), above, N * sizeof(Pixel));
    if (right)
      std::memcpy(&edge.top(N), above + N, N * sizeof(Pixel));
    else
      std::fill_n(&edge.top(N), N, edge.top(N - 1));
  }
  if ((available & kEdgeLeft) != 0)
    for (int i = 0; i < N; ++i) edge.left(i) = left[i * left_step];
  if (corner) edge.corner() = *corner_sample;
  return available;
}

}  // namespace h264out

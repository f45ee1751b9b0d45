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
    // Kernels load the edge as vectors, and a vector that was stored in pieces takes long to load.
    for (int y = 0; y < height; y += 8) {
      const auto beside = [&](int i) { return static_cast<int16_t>(first[(y + i) * step - 1]); };
      _mm_store_si128(reinterpret_cast<__m128i*>(&edge.left(y + 7)),
                      _mm_set_epi16(beside(0), beside(1), beside(2), beside(3), beside(4), beside(5),
                                    beside(6), beside(7)));
    }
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

  if constexpr (N == 4 && sizeof(Pixel) == 1) {
    // Kernels load the edge as vectors. So it is put together in registers: a vector that was stored in
    // pieces takes long to load.
    uint64_t row = 0, column = 0, first = 0;
    if (top && right) {
      std::memcpy(&row, above, 8);
    } else if (top) {
      std::memcpy(&row, above, 4);
      row |= (row >> 24) * 0x0101010100000000;
    }
    if ((available & kEdgeLeft) != 0)
      for (int i = 0; i < 4; ++i) column = column << 8 | left[i * left_step];
    if (corner) first = y > 0 && x == 0 ? plane[(py - 1) * step - 1] : above[-1];
    const auto store = [&](int at, uint64_t low, uint64_t high) {
      _mm_store_si128(reinterpret_cast<__m128i*>(edge.run + at),
                      _mm_set_epi64x(static_cast<int64_t>(high), static_cast<int64_t>(low)));
    };
    static_assert(IntraEdge<Pixel>::kCorner == 16);
    store(0, 0, column << 32);
    store(16, row << 8 | first, row >> 56);
    return available;
  }

  if constexpr (N == 8 && sizeof(Pixel) == 2) {
    // The same for the common case that nothing but the samples above right is missing.
    if (available == (kEdgeTop | kEdgeCorner | kEdgeLeft)) {
      const auto sample = [](const Pixel& at) { return static_cast<int16_t>(at); };
      const auto beside = [&](int i) { return sample(left[i * left_step]); };
      const auto load = [](const Pixel* at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at)); };
      const auto store = [&](int at, __m128i samples) {
        _mm_store_si128(reinterpret_cast<__m128i*>(edge.run + at), samples);
      };
      static_assert(IntraEdge<Pixel>::kCorner == 16);
      __m128i row = load(above - 1);
      if (x == 0 && y > 0) row = _mm_insert_epi16(row, plane[(py - 1) * step - 1], 0);
      store(8, _mm_set_epi16(beside(0), beside(1), beside(2), beside(3), beside(4), beside(5), beside(6),
                             beside(7)));
      store(16, row);
      store(24, right ? load(above + 7) : _mm_set1_epi16(sample(above[7])));
      store(32, _mm_set1_epi16(sample(above[right ? 15 : 7])));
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
  if (x > 0 || has_left(py))
    for (int i = 0; i < N; ++i) edge.left(i) = left[i * left_step];
  if (corner) edge.corner() = y > 0 && x == 0 ? plane[(py - 1) * step - 1] : above[-1];
  return available;
}

}  // namespace h264out

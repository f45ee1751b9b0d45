/*
 * Finds which samples around a macroblock intra prediction may use, and gathers them into an
 * IntraEdge. The result of intra_availability() covers the macroblock as a whole; it reaches
 * load_edge() as a mask for a whole component, and load_block_edge() as the basis for a single
 * luma block. The latter reads the picture outside the macroblock and `recon` inside it, so
 * earlier blocks must be reconstructed in decoding order before a later one loads its edge.
 */
#include "slice/intra_edges.h"

#include <cstring>

#include "slice/mb_setup.h"

namespace h264out {
namespace {

// Constrained intra prediction sees only intra macroblocks.
template <class Pel>
bool usable(const SliceMbContext<Pel>& mb, int32_t address) {
  if (address < 0) return false;
  return !mb.picture->pps->constrained_intra_pred_flag ||
         (mb.records.info[static_cast<size_t>(address)].flags & kMbIntra) != 0;
}

}  // namespace

template <class Pel>
IntraAvailability intra_availability(const SliceMbContext<Pel>& mb) {
  const auto at = [&](int x, int y) { return usable(mb, locate(mb, x, y).address); };
  IntraAvailability available;
  if (at(0, -1)) available.parts |= kEdgeTop;
  if (at(-1, -1)) available.parts |= kEdgeCorner;
  // Beside a pair of the other kind, lines come from both of its macroblocks: in turn next to a field pair,
  // and half by half next to a frame pair.
  bool upper = at(-1, 0), lower = at(-1, 15);
  // This has to be noted before the next line makes both halves equal.
  available.mixed_left = upper != lower;
  // The lines of a frame macroblock alternate between both macroblocks of a field pair, so neither
  // half is of use unless both macroblocks are usable. A field macroblock keeps its halves apart.
  if (mb.mbaff && !mb.field) upper = lower = upper && lower && at(-1, 1);
  if (upper) available.parts |= kEdgeLeftUpper;
  if (lower) available.parts |= kEdgeLeftLower;
  available.above_right = at(16, -1);
  return available;
}

template <class Pel>
void load_edge(const SliceMbContext<Pel>& mb, uint32_t available, int component, IntraEdge<Pel>& edge) {
  const int c = component != 0;
  const int width = c ? mb.chroma_width() : 16, height = c ? mb.chroma_height() : 16;
  const ptrdiff_t step = mb.step[c];
  const Pel* const first = mb.recon[component];
  // Another thread may just write what is not available.
  if ((available & kEdgeCorner) != 0) edge.corner() = first[-step - 1];
  if ((available & kEdgeTop) != 0) std::copy_n(first - step, width, &edge.top(0));
  if ((available & kEdgeLeft) != 0)
    for (int y = 0; y < height; ++y) edge.left(y) = first[y * step - 1];
}

template <int N, class Pel>
uint32_t load_block_edge(const SliceMbContext<Pel>& mb, const IntraAvailability& around, const Pel* recon,
                         int x, int y, IntraEdge<Pel>& edge) {
  constexpr int kLast = 16 / N - 1;
  const int px = x * N, py = y * N;
  const ptrdiff_t step = mb.step[0];
  const Pel* const plane = mb.recon[0];
  // Rows of `recon` are 16 samples apart, those of the picture `step`.
  const Pel* const above = y > 0 ? recon + (py - 1) * 16 + px : plane - step + px;
  const Pel* const left = x > 0 ? recon + py * 16 + px - 1 : plane + py * step - 1;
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

  if (top) {
    std::memcpy(&edge.top(0), above, N * sizeof(Pel));
    // For example, the 4x4 block in column 1 of row 1 has column 2 of row 0 to its upper right,
    // which is decoded later. The last sample above is then repeated, so kEdgeTop stands for 2 * N
    // valid samples.
    if (right)
      std::memcpy(&edge.top(N), above + N, N * sizeof(Pel));
    else
      std::fill_n(&edge.top(N), N, edge.top(N - 1));
  }
  if (x > 0 || has_left(py))
    for (int i = 0; i < N; ++i) edge.left(i) = left[i * left_step];
  // In column 0, `above[-1]` would be the end of an earlier row of `recon`, not the neighbour.
  if (corner) edge.corner() = y > 0 && x == 0 ? plane[(py - 1) * step - 1] : above[-1];

  uint32_t available = 0;
  if (top) available |= kEdgeTop;
  if (corner) available |= kEdgeCorner;
  // A block never spans both halves, so its first line decides for all of them.
  if (x > 0 || has_left(py)) available |= kEdgeLeft;
  return available;
}

#define H264OUT_INSTANTIATE(Pel)                                                                         \
  template IntraAvailability intra_availability(const SliceMbContext<Pel>&);                             \
  template void load_edge(const SliceMbContext<Pel>&, uint32_t, int, IntraEdge<Pel>&);                   \
  template uint32_t load_block_edge<4>(const SliceMbContext<Pel>&, const IntraAvailability&, const Pel*, \
                                       int, int, IntraEdge<Pel>&);                                       \
  template uint32_t load_block_edge<8>(const SliceMbContext<Pel>&, const IntraAvailability&, const Pel*, \
                                       int, int, IntraEdge<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

// Intra prediction (clause 8.3).

#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// --- Blocks of any size

template <typename Pixel>
void fill(Pixel* dst, int value, int count) {
  for (int i = 0; i < count; ++i) dst[i] = static_cast<Pixel>(value);
}

template <int W, int H, typename Pixel>
void predict_vertical(Pixel* dst, const Pixel* corner) {
  for (int y = 0; y < H; ++y) std::memcpy(dst + W * y, corner + 1, W * sizeof(Pixel));
}

template <int W, int H, typename Pixel>
void predict_horizontal(Pixel* dst, const Pixel* corner) {
  for (int y = 0; y < H; ++y) fill(dst + W * y, corner[-1 - y], W);
}

template <typename Pixel>
int sum(const Pixel* samples, int count) {
  int total = 0;
  for (int i = 0; i < count; ++i) total += samples[i];
  return total;
}

// The mean of the neighbours that are available.
template <int N, typename Pixel>
int mean(const Pixel* corner, uint32_t available, int max) {
  constexpr int kLog2 = N == 4 ? 2 : N == 8 ? 3 : 4;
  const bool top = available & kEdgeTop, left = (available & kEdgeLeft) == kEdgeLeft;
  const int total = (top ? sum(corner + 1, N) : 0) + (left ? sum(corner - N, N) : 0);
  if (top && left) return (total + N) >> (kLog2 + 1);
  return top || left ? (total + N / 2) >> kLog2 : (max + 1) / 2;
}

// Gives every sample the value (origin + b * x + c * y) >> 5.
template <int W, int H, typename Pixel>
void fill_ramp(Pixel* dst, int origin, int b, int c, int max) {
  using T = typename std::conditional_t<sizeof(Pixel) == 1, int16_t, int32_t>;
  T first[16];
  for (int i = 0; i < 16; ++i) first[i] = static_cast<T>(origin + i % W * b + i / W * c);
  Lanes<T> values = load(first);
  const Lanes<T> step = splat(static_cast<T>(16 / W * c));
  for (int i = 0; i < W * H; i += 16) {
    store<16>(dst + i, 0, to_samples(values >> 5, max));
    values = values + step;
  }
}

// Clauses 8.3.3.4 and 8.3.4.4.
template <int W, int H, typename Pixel>
void predict_plane(Pixel* dst, const Pixel* corner, int max) {
  constexpr int kMidX = W / 2 - 1, kMidY = H / 2 - 1;
  int h = 0, v = 0;  // slopes of the row above and of the left column
  for (int x = -1; x < W; ++x) h += (x - kMidX) * corner[1 + x];
  for (int y = -1; y < H; ++y) v += (y - kMidY) * corner[-1 - y];
  const int b = W == 16 ? (5 * h + 32) >> 6 : (34 * h + 32) >> 6;
  const int c = H == 16 ? (5 * v + 32) >> 6 : (34 * v + 32) >> 6;
  const int a = 16 * (corner[W] + corner[-H]);
  fill_ramp<W, H>(dst, a - kMidX * b - kMidY * c + 16, b, c, max);
}

// --- 4x4 and 8x8 blocks

template <typename T>
Lanes<T> three_tap(const Lanes<T>& a, const Lanes<T>& b, const Lanes<T>& c) {
  return (a + b + b + c + splat(T{2})) >> 2;
}

// The edge of a block of NxN samples, filtered once. Every row of a directional mode is a run of it.
template <typename Pixel, int N>
struct FilteredEdge {
  static constexpr int kSize = N == 4 ? 16 : 32;  // of which 3N + 1 are defined
  alignas(32) Pixel two[kSize];                   // (a + b + 1) >> 1 of samples i and i + 1 of the edge
  alignas(32) Pixel three[kSize];                 // (a + 2b + c + 2) >> 2 of samples i to i + 2

  explicit FilteredEdge(const Pixel* corner) {
    for (int i = 0; i < kSize; i += 16) {
      const Pixel* e = corner - N + i;
      const Narrow<Pixel> a = load<16>(e, 0), b = load<16>(e + 1, 0), c = load<16>(e + 2, 0);
      store<16>(two + i, 0, average(a, b));
      store<16>(three + i, 0, narrow(three_tap(widen(a), widen(b), widen(c))));
    }
    // The row above ends here, and its last sample counts again.
    three[3 * N - 1] = static_cast<Pixel>((corner[2 * N - 1] + 3 * corner[2 * N] + 2) >> 2);
  }
};

// `start` has the first row; each row further down begins `step` samples later.
template <int N, typename Pixel>
void predict_runs(Pixel* dst, const Pixel* start, int step) {
  for (int y = 0; y < N; ++y) std::memcpy(dst + N * y, start + step * y, N * sizeof(Pixel));
}

// The same with one start for the even rows and one for the odd ones.
template <int N, typename Pixel>
void predict_runs(Pixel* dst, const Pixel* even, const Pixel* odd, int step) {
  for (int y = 0; y < N; y += 2) {
    std::memcpy(dst + N * y, even + step * y / 2, N * sizeof(Pixel));
    std::memcpy(dst + N * (y + 1), odd + step * y / 2, N * sizeof(Pixel));
  }
}

// Each pair of rows is the pair above it, moved to the right, with filtered samples of the left column before
// it.
template <typename Pixel, int N>
void predict_vertical_right(Pixel* dst, const FilteredEdge<Pixel, N>& edge) {
  constexpr int kFirst = N / 2 - 1;
  Pixel even[kFirst + N], odd[kFirst + N];
  for (int i = 0; i < kFirst; ++i) {
    even[i] = edge.three[2 * i + 2];
    odd[i] = edge.three[2 * i + 1];
  }
  std::memcpy(even + kFirst, edge.two + N, N * sizeof(Pixel));
  std::memcpy(odd + kFirst, edge.three + N - 1, N * sizeof(Pixel));
  predict_runs<N>(dst, even + kFirst, odd + kFirst, -1);
}

template <typename Pixel, int N>
void predict_horizontal_down(Pixel* dst, const FilteredEdge<Pixel, N>& edge) {
  Pixel run[3 * N];
  for (int i = 0; i < N; ++i) {
    run[2 * i] = edge.two[i];
    run[2 * i + 1] = edge.three[i];
  }
  std::memcpy(run + 2 * N, edge.three + N, N * sizeof(Pixel));
  predict_runs<N>(dst, run + 2 * (N - 1), -2);
}

// Down the left column, whose last sample goes on for ever.
template <typename Pixel, int N>
void predict_horizontal_up(Pixel* dst, const Pixel* corner, const FilteredEdge<Pixel, N>& edge) {
  Pixel run[3 * N];
  for (int i = 0; i < N - 2; ++i) {
    run[2 * i] = edge.two[N - 2 - i];
    run[2 * i + 1] = edge.three[N - 3 - i];
  }
  run[2 * N - 4] = edge.two[0];
  run[2 * N - 3] = static_cast<Pixel>((corner[1 - N] + 3 * corner[-N] + 2) >> 2);
  fill(run + 2 * N - 2, corner[-N], N);
  predict_runs<N>(dst, run, 2);
}

// Clauses 8.3.1.2 and 8.3.2.2.
template <int N, typename Pixel>
[[gnu::always_inline]] inline void predict_nxn(Pixel* dst, int mode, const Pixel* corner,
                                               const FilteredEdge<Pixel, N>& edge, uint32_t available,
                                               int max) {
  switch (mode) {
    case kVertical:
      return predict_vertical<N, N>(dst, corner);
    case kHorizontal:
      return predict_horizontal<N, N>(dst, corner);
    case kDc:
      return fill(dst, mean<N>(corner, available, max), N * N);
    case kDownLeft:
      return predict_runs<N>(dst, edge.three + N + 1, 1);
    case kDownRight:
      return predict_runs<N>(dst, edge.three + N - 1, -1);
    case kVerticalRight:
      return predict_vertical_right(dst, edge);
    case kHorizontalDown:
      return predict_horizontal_down(dst, edge);
    case kVerticalLeft:
      return predict_runs<N>(dst, edge.two + N + 1, edge.three + N + 1, 1);
    case kHorizontalUp:
      return predict_horizontal_up(dst, corner, edge);
  }
}

// Clause 8.3.2.2.1.
template <typename Pixel>
void filter_8x8_edge(IntraEdge<Pixel>& dst, const IntraEdge<Pixel>& edge, uint32_t available) {
  constexpr int kCorner = IntraEdge<Pixel>::kCorner, kFirst = kCorner - 8, kLast = kCorner + 16;
  const bool top = available & kEdgeTop, corner = available & kEdgeCorner;
  const bool left = (available & kEdgeLeft) == kEdgeLeft;
  for (int i = kFirst; i <= kLast; i += 16) {
    const Pixel* e = edge.run + i;
    const auto filtered =
        three_tap(widen(load<16>(e - 1, 0)), widen(load<16>(e, 0)), widen(load<16>(e + 1, 0)));
    store<16>(dst.run + i, 0, narrow(filtered));
  }
  // Where a neighbour is missing, the sample itself counts for it.
  const auto filter = [&](int i, bool before, bool after) {
    const int centre = edge.run[i];
    const int sum = (before ? edge.run[i - 1] : centre) + 2 * centre + (after ? edge.run[i + 1] : centre);
    dst.run[i] = static_cast<Pixel>((sum + 2) >> 2);
  };
  filter(kFirst, false, true);
  filter(kLast, true, false);
  if (!(top && corner && left)) {
    filter(kCorner - 1, true, corner);
    filter(kCorner, left, top);
    filter(kCorner + 1, corner, true);
  }
}

template <int N, typename Pixel>
void predict_block(Pixel* dst, int mode, const IntraEdge<Pixel>& edge, uint32_t available, int max) {
  const Pixel* corner = edge.run + IntraEdge<Pixel>::kCorner;
  predict_nxn<N>(dst, mode, corner, FilteredEdge<Pixel, N>(corner), available, max);
}

template <int N, typename Pixel>
void try_modes(IntraTrials<Pixel, N>& trials, const Pixel* src, const IntraEdge<Pixel>& unfiltered,
               uint32_t available, int max) {
  constexpr uint32_t kNeedTop = 1 << kVertical | 1 << kDownLeft | 1 << kVerticalLeft;
  constexpr uint32_t kNeedLeft = 1 << kHorizontal | 1 << kHorizontalUp;
  constexpr uint32_t kNeedAll = 1 << kDownRight | 1 << kVerticalRight | 1 << kHorizontalDown;
  constexpr uint32_t kAll = kEdgeTop | kEdgeCorner | kEdgeLeft;
  trials.modes = 1 << kDc;
  if (available & kEdgeTop) trials.modes |= kNeedTop;
  if ((available & kEdgeLeft) == kEdgeLeft) trials.modes |= kNeedLeft;
  if ((available & kAll) == kAll) trials.modes |= kNeedAll;

  IntraEdge<Pixel> edge;
  if constexpr (N == 8) filter_8x8_edge(edge, unfiltered, available);
  const Pixel* corner = (N == 8 ? edge : unfiltered).run + IntraEdge<Pixel>::kCorner;
  const FilteredEdge<Pixel, N> filtered(corner);
#pragma GCC unroll 9
  for (int mode = 0; mode < kIntraNxNModes; ++mode) {
    if (trials.modes >> mode & 1) predict_nxn<N>(trials.pred[mode], mode, corner, filtered, available, max);
  }
  constexpr int kRows = 16 / N;  // of samples in sixteen lanes
  Narrow<Pixel> source[N / kRows];
  for (int i = 0; i < N / kRows; ++i) source[i] = load<N>(src + 16 * kRows * i, 16);
  for (int mode = 0; mode < kIntraNxNModes; ++mode) {
    if (!(trials.modes >> mode & 1)) continue;
    LaneSum sad;
    for (int i = 0; i < N / kRows; ++i)
      sad.add_differences(source[i], load<16>(trials.pred[mode] + 16 * i, 0));
    trials.sad[mode] = sad.total();
  }
}

template <typename Pixel>
void predict_16x16(Pixel* dst, int mode, const IntraEdge<Pixel>& edge, uint32_t available, int max) {
  const Pixel* corner = edge.run + IntraEdge<Pixel>::kCorner;
  switch (mode) {
    case k16x16Vertical:
      return predict_vertical<16, 16>(dst, corner);
    case k16x16Horizontal:
      return predict_horizontal<16, 16>(dst, corner);
    case k16x16Dc:
      return fill(dst, mean<16>(corner, available, max), 256);
    default:
      return predict_plane<16, 16>(dst, corner, max);
  }
}

// --- Chroma

// Clauses 8.3.4.1 to 8.3.4.3: every 4x4 block has its own mean. Blocks of the first row but the first prefer
// the samples above, blocks of the first column but the first those to the left.
template <int W, int H, typename Pixel>
void predict_chroma_dc(Pixel* dst, const Pixel* corner, uint32_t available, int max) {
  for (int y = 0; y < H; y += 4) {
    for (int x = 0; x < W; x += 4) {
      bool top = available & kEdgeTop;
      bool left = available & (y < H / 2 ? kEdgeLeftUpper : kEdgeLeftLower);
      if (top && left && x > 0 && y == 0) left = false;
      if (top && left && x == 0 && y > 0) top = false;
      const int total = (top ? sum(corner + 1 + x, 4) : 0) + (left ? sum(corner - 4 - y, 4) : 0);
      const int value = top && left ? (total + 4) >> 3 : top || left ? (total + 2) >> 2 : (max + 1) / 2;
      for (int row = y; row < y + 4; ++row) fill(dst + W * row + x, value, 4);
    }
  }
}

template <int W, int H, typename Pixel>
void predict_chroma(Pixel* dst, int mode, const IntraEdge<Pixel>& edge, uint32_t available, int max) {
  const Pixel* corner = edge.run + IntraEdge<Pixel>::kCorner;
  switch (mode) {
    case kChromaDc:
      return predict_chroma_dc<W, H>(dst, corner, available, max);
    case kChromaHorizontal:
      return predict_horizontal<W, H>(dst, corner);
    case kChromaVertical:
      return predict_vertical<W, H>(dst, corner);
    default:
      return predict_plane<W, H>(dst, corner, max);
  }
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

// These kernels predict blocks from their neighbours in the same picture (clause 8.3).

#include "pixel/metrics.inl"
#include "pixel/rearrange.h"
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

// Returns the mean of the neighbours that are available, or the middle value without any.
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
  alignas(64) static constexpr T kLaneNumbers[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  const Lanes<T> lanes = load(kLaneNumbers), row = lanes >> (W == 8 ? 3 : 4);
  Lanes<T> values = lanes * b + row * (c - W * b) + origin;
  const Lanes<T> step = splat(static_cast<T>(kLanes / W * c));
  for (int i = 0; i < W * H; i += 16) {
    store<16>(dst + i, 0, to_samples(values >> 5, max));
    values = values + step;
  }
}

// Predicts a plane through the neighbours (clauses 8.3.3.4 and 8.3.4.4).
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

// The edge of a block of NxN samples in three forms, of which every mode but DC only picks samples. Sample 0
// is the lowest to the left, N the corner, 3N the last above right.
template <typename Pixel, int N>
struct EdgeForms {
  static constexpr int kSize = N == 4 ? 16 : 32;
  static constexpr int kPlain = 0;
  static constexpr int kTwoTap = kSize;        // (a + b + 1) >> 1 of samples i and i + 1
  static constexpr int kThreeTap = 2 * kSize;  // (a + 2b + c + 2) >> 2 around sample i; the ends count twice

  alignas(32) Pixel samples[3 * kSize];

  // Makes the three forms of the edge that begins at from[kFirst].
  template <int kFirst>
  H264OUT_INLINE void fill_from(const Pixel* from) {
    alignas(32) Pixel before[kSize], after[kSize];
    rearrange<kMoved<kFirst, -1>>(before, from);
    rearrange<kMoved<kFirst, 0>>(samples + kPlain, from);
    rearrange<kMoved<kFirst, 1>>(after, from);
    for (int i = 0; i < kSize; i += 16) {
      const Narrow<Pixel> a = load<16>(before + i, 0), b = load<16>(samples + i, 0),
                          c = load<16>(after + i, 0);
      store<16>(samples + kTwoTap + i, 0, average(b, c));
      store<16>(samples + kThreeTap + i, 0,
                from_i16<Pixel>((to_i16(a) + (to_i16(b) << 1) + to_i16(c) + 2) >> 2));
    }
  }

  // Returns which of `samples` predicts sample (x, y) in a mode (clauses 8.3.1.2 and 8.3.2.2).
  static constexpr int source_of(int mode, int x, int y) {
    const int right = x - y / 2, down = 2 * (N - 1 - y) + x, up = x + 2 * y;
    switch (mode) {
      case kVertical:
        return kPlain + N + 1 + x;
      case kHorizontal:
        return kPlain + N - 1 - y;
      case kDownLeft:
        return kThreeTap + N + 2 + x + y;
      case kDownRight:
        return kThreeTap + N + x - y;
      case kVerticalRight:
        return right < 0 ? kThreeTap + N + 1 + 2 * x - y : (y % 2 ? kThreeTap : kTwoTap) + N + right;
      case kHorizontalDown:
        return down >= 2 * N ? kThreeTap + down - N + 1 : (x % 2 ? kThreeTap + 1 : kTwoTap) + down / 2;
      case kVerticalLeft:
        return (y % 2 ? kThreeTap + 1 : kTwoTap) + N + 1 + x + y / 2;
      default:
        return up >= 2 * N - 2 ? kPlain : (x % 2 ? kThreeTap : kTwoTap) + N - 2 - up / 2;
    }
  }

  template <int kFirst, int kBy>
  static constexpr Order<kSize> kMoved = make_order<kSize>([](int i) {
    return kFirst + (i + kBy < 0 ? 0 : i + kBy > 3 * N ? 3 * N : i + kBy);
  });
};

template <typename Pixel, int N>
H264OUT_INLINE EdgeForms<Pixel, N> forms_of(const IntraEdge<Pixel>& edge) {
  EdgeForms<Pixel, N> forms;
  forms.template fill_from<IntraEdge<Pixel>::kCorner - N>(edge.run);
  return forms;
}

template <int N, int kMode>
constexpr Order<N * N> kModeOrder = make_order<N * N>([](int i) {
  return EdgeForms<uint8_t, N>::source_of(kMode, i % N, i / N);
});

template <int N, typename Pixel>
H264OUT_INLINE void predict_nxn(Pixel* dst, int mode, const EdgeForms<Pixel, N>& edge, uint32_t available,
                                int max) {
  switch (mode) {
    case kVertical:
      return rearrange<kModeOrder<N, kVertical>>(dst, edge.samples);
    case kHorizontal:
      return rearrange<kModeOrder<N, kHorizontal>>(dst, edge.samples);
    case kDc:
      return fill(dst, mean<N>(edge.samples + N, available, max), N * N);
    case kDownLeft:
      return rearrange<kModeOrder<N, kDownLeft>>(dst, edge.samples);
    case kDownRight:
      return rearrange<kModeOrder<N, kDownRight>>(dst, edge.samples);
    case kVerticalRight:
      return rearrange<kModeOrder<N, kVerticalRight>>(dst, edge.samples);
    case kHorizontalDown:
      return rearrange<kModeOrder<N, kHorizontalDown>>(dst, edge.samples);
    case kVerticalLeft:
      return rearrange<kModeOrder<N, kVerticalLeft>>(dst, edge.samples);
    case kHorizontalUp:
      return rearrange<kModeOrder<N, kHorizontalUp>>(dst, edge.samples);
  }
}

// Filters the edge of an 8x8 block (clause 8.3.2.2.1). The result is the three-tap form.
template <typename Pixel>
H264OUT_INLINE EdgeForms<Pixel, 8> filter_reference(const IntraEdge<Pixel>& edge, uint32_t available) {
  EdgeForms<Pixel, 8> forms = forms_of<Pixel, 8>(edge);
  const bool top = available & kEdgeTop, corner = available & kEdgeCorner;
  const bool left = (available & kEdgeLeft) == kEdgeLeft;
  if (top && corner && left) return forms;
  // Where a neighbour is missing, the sample itself counts for it.
  const auto filter = [&](int i, bool before, bool after) {
    const Pixel* e = forms.samples + i;
    forms.samples[forms.kThreeTap + i] = static_cast<Pixel>((e[-before] + 2 * e[0] + e[after] + 2) >> 2);
  };
  filter(7, true, corner);
  filter(8, left, top);
  filter(9, corner, true);
  return forms;
}

// Returns the edge in the forms that prediction reads.
template <int N, typename Pixel>
H264OUT_INLINE EdgeForms<Pixel, N> prepare_edge(const IntraEdge<Pixel>& edge, uint32_t available) {
  EdgeForms<Pixel, N> forms;
  if constexpr (N == 8) {
    forms.template fill_from<0>(filter_reference(edge, available).samples + forms.kThreeTap);
  } else {
    forms = forms_of<Pixel, N>(edge);
  }
  return forms;
}

template <int N, typename Pixel>
void predict_block(Pixel* dst, int mode, const IntraEdge<Pixel>& edge, uint32_t available, int max) {
  predict_nxn<N>(dst, mode, prepare_edge<N>(edge, available), available, max);
}

// These measure all predictions of a block, also of modes that its neighbours don't allow: nobody reads what
// those cost, and to tell them apart takes longer.

template <int N, typename Pixel>
H264OUT_INLINE void measure_sads(IntraTrials<Pixel, N>& trials, const Pixel* src) {
  constexpr int kRows = 16 / N;  // of samples in sixteen lanes
  Narrow<Pixel> source[N / kRows];
  for (int i = 0; i < N / kRows; ++i) source[i] = load<N>(src + 16 * kRows * i, 16);
#pragma GCC unroll 9
  for (int mode = 0; mode < kIntraNxNModes; ++mode) {
    DifferenceSum<Pixel> sum;
    for (int i = 0; i < N / kRows; ++i)
      sum.add_differences(source[i], load<16>(trials.pred[mode] + 16 * i, 0));
    trials.cost[mode] = sum.total();
  }
}

template <typename Pixel>
H264OUT_INLINE void measure_satds(IntraTrials<Pixel, 8>& trials, const Pixel* src) {
  // The upper and the lower 4x4 tiles lie side by side in the lanes.
  I16 source[4];
  for (int y = 0; y < 4; ++y) source[y] = to_i16(load<8>(src + 16 * y, 16 * 4));
  const auto satd_of = [&](int mode) {
    I16 differences[4];
    for (int y = 0; y < 4; ++y)
      differences[y] = source[y] - to_i16(load<8>(trials.pred[mode] + 8 * y, 8 * 4));
    LaneSum sum;
    Satd::add_coefficients<Pixel>(sum, differences);
    return sum;
  };
  static_assert(kIntraNxNModes == 9);
  for (int mode = 0; mode < 8; mode += 4) {
    const LaneSum sums[4] = {satd_of(mode), satd_of(mode + 1), satd_of(mode + 2), satd_of(mode + 3)};
    LaneSum::store_totals(trials.cost + mode, sums);
  }
  trials.cost[8] = satd_of(8).total();
}

// Measures four modes at a time, whose predictions lie side by side in the lanes.
template <typename Pixel>
H264OUT_INLINE void measure_satds(IntraTrials<Pixel, 4>& trials, const Pixel* src) {
  I16 source[4];
  for (int y = 0; y < 4; ++y) source[y] = to_i16(load<4>(src + 16 * y, 0));
  for (int mode = 0; mode < kIntraNxNModes; mode += 4) {
    I16 differences[4];
    for (int y = 0; y < 4; ++y) differences[y] = source[y] - to_i16(load<4>(trials.pred[mode] + 4 * y, 16));
    LaneSum sum;
    Satd::add_coefficients<Pixel>(sum, differences);
    sum.store_quarters(trials.cost + mode);
  }
}

template <int N, bool kHadamard, typename Pixel>
void try_modes(IntraTrials<Pixel, N>& trials, const Pixel* src, const IntraEdge<Pixel>& edge,
               uint32_t available, int max) {
  constexpr uint32_t kNeedTop = 1 << kVertical | 1 << kDownLeft | 1 << kVerticalLeft;
  constexpr uint32_t kNeedLeft = 1 << kHorizontal | 1 << kHorizontalUp;
  constexpr uint32_t kNeedAll = 1 << kDownRight | 1 << kVerticalRight | 1 << kHorizontalDown;
  constexpr uint32_t kAll = kEdgeTop | kEdgeCorner | kEdgeLeft;
  uint32_t modes = 1 << kDc;
  if (available & kEdgeTop) modes |= kNeedTop;
  if ((available & kEdgeLeft) == kEdgeLeft) modes |= kNeedLeft;
  if ((available & kAll) == kAll) modes |= kNeedAll;
  trials.modes = modes;

  const EdgeForms<Pixel, N> forms = prepare_edge<N>(edge, available);
#pragma GCC unroll 9
  for (int mode = 0; mode < kIntraNxNModes; ++mode)
    if (modes >> mode & 1) predict_nxn<N>(trials.pred[mode], mode, forms, available, max);
  if constexpr (kHadamard) {
    measure_satds(trials, src);
  } else {
    measure_sads(trials, src);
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

// Gives every 4x4 block the mean of its own neighbours (clauses 8.3.4.1 to 8.3.4.3). Except for the first
// block, those of the first row prefer the samples above, and those of the first column the samples to the
// left.
template <int W, int H, typename Pixel>
void predict_chroma_dc(Pixel* dst, const Pixel* corner, uint32_t available, int max) {
#pragma GCC unroll 4
  for (int y = 0; y < H; y += 4) {
    int means[W / 4];
#pragma GCC unroll 4
    for (int x = 0; x < W; x += 4) {
      bool top = available & kEdgeTop;
      bool left = available & (y < H / 2 ? kEdgeLeftUpper : kEdgeLeftLower);
      if (top && left && x > 0 && y == 0) left = false;
      if (top && left && x == 0 && y > 0) top = false;
      const int total = (top ? sum(corner + 1 + x, 4) : 0) + (left ? sum(corner - 4 - y, 4) : 0);
      means[x / 4] = top && left ? (total + 4) >> 3 : top || left ? (total + 2) >> 2 : (max + 1) / 2;
    }
    const I16 rows = fourfold<int16_t>(means[0], means[1], means[W / 4 - 2], means[W / 4 - 1]);
    for (int i = 0; i < 4 * W; i += 16) store<16>(dst + W * y + i, 0, from_i16<Pixel>(rows));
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

// The transform is linear. So the source is transformed once, and what the transformed predictions have is
// taken off: one from above has only coefficients of vertical frequency 0, one from the left only those of
// horizontal frequency 0, and DC one in each 4x4 block. All samples are counted from the middle value, so
// that 16 bits are enough.
template <typename Pixel>
void chroma_satds(uint32_t satds[3], const Pixel* src, const Pixel* dc, const IntraEdge<Pixel>* edges,
                  int height, int max) {
  constexpr int kCorner = IntraEdge<Pixel>::kCorner;
  const int middle_value = (max + 1) / 2;
  const I16 middle = splat(static_cast<int16_t>(middle_value));
  const Pixel *const cb = edges[0].run, *const cr = edges[1].run;

  I16 above[4] = {(to_i16(load_pair<8>(cb + kCorner + 1, cr + kCorner + 1)) - middle) << 2};
  transpose4(above);
  forward_1d(above);

  // The columns to the left run upwards. They become four rows, with a band of 4x4 blocks in each lane of
  // four.
  const I16 is_cr = splat_halves(0, -1);
  I16 columns[4], left[4];
  for (int i = 0; i < 4; ++i) {
    const I16 a = to_i16(load<4>(cb + 4 * i, 0)), b = to_i16(load<4>(cr + 4 * i, 0));
    columns[i] = (a ^ masked(a ^ b, is_cr)) - middle;
  }
  transpose4(columns);
  for (int y = 0; y < 4; ++y) left[y] = columns[3 - y];
  forward_1d(left);
  transpose4(left);

  LaneSum sums[4];
  for (int band = 0; 4 * band < height; ++band) {
    const int at = 32 * band;
    I16 c[4];
    for (int y = 0; y < 4; ++y) c[y] = to_i16(load<8, 2>(src + at + 8 * y, kCbToCr)) - middle;
    forward_1d(c);
    transpose4(c);
    forward_1d(c);
    const auto mean = [&](int place) { return 16 * (dc[at + place] - middle_value); };
    const I16 means = spread<int16_t>(mean(0), mean(4), mean(kCbToCr), mean(kCbToCr + 4));
    const I16 others = abs(c[1]) + abs(c[2]) + abs(c[3]);
    sums[kChromaDc].add_unsigned(others + abs(c[0] - means));
    sums[kChromaHorizontal].add_unsigned(others + abs(c[0] - (left[3 - band] << 2)));
    sums[kChromaVertical].add_unsigned(abs(c[0] - above[0]) + abs(c[1] - above[1]) + abs(c[2] - above[2]) +
                                       abs(c[3] - above[3]));
  }
  uint32_t totals[4];
  LaneSum::store_totals(totals, sums);
  for (int i = 0; i < 3; ++i) satds[i] = totals[i];
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

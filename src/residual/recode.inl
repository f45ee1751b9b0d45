// These kernels code decoded samples again, at any QP. Levels keep their position in the block, and are
// rounded to the nearest.

#include "residual/transform.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

// Where the samples and the levels of sixteen lanes lie: `width` samples of a row, then those of the next
// run. Where there is only one block, the lanes hold copies of it.
struct AreaLayout {
  int width;      // samples in a run
  Steps samples;  // in the macroblock
  Steps prediction;
  int next;  // from the levels of one block to those of the next in the lanes
};
inline constexpr AreaLayout kLayouts[kBlockAreas] = {{8, {16, 64}, {16, 64}, 16},
                                                     {8, {8, 32}, {8, 32}, 16},
                                                     {16, {16, 0}, {16, 0}, 64},
                                                     {4, {16, 0}, {4, 0}, 0},
                                                     {8, {16, 0}, {8, 0}, 0}};

template <int N, int kArea, typename Pixel>
void transform_area(Coefficient<Pixel>* coefficients, const Pixel* src, const Pixel* pred) {
  constexpr AreaLayout kLayout = kLayouts[kArea];
  constexpr int W = kLayout.width;
  using T = Coefficient<Pixel>;
  I16 rows[N];  // the first pass fits into 16 bits at every depth
  for (int y = 0; y < N; ++y) {
    rows[y] = to_i16(load<W>(src + y * kLayout.samples.row, kLayout.samples.run)) -
              to_i16(load<W>(pred + y * kLayout.prediction.row, kLayout.prediction.run));
  }
  transpose_blocks(rows);
  forward_1d(rows);
  transpose_blocks(rows);
  Lanes<T> c[N];
  for (int v = 0; v < N; ++v) {
    if constexpr (sizeof(T) == 2) {
      c[v] = rows[v];
    } else {
      c[v] = widen(rows[v]);
    }
  }
  forward_1d(c);
  alignas(64) T stored[N][16];
  for (int v = 0; v < N; ++v) store(stored[v], c[v]);
  constexpr int kBlocks = kLayout.next == 0 ? 1 : 16 / N;
  for (int block = 0; block < kBlocks; ++block)
    for (int v = 0; v < N; ++v)
      std::memcpy(coefficients + kLayout.next * block + N * v, stored[v] + N * block, N * sizeof(T));
}

template <int N, int kArea, typename Pixel>
void rebuild_area(Pixel* dst, const Pixel* pred, const int16_t* levels, const int32_t* dc,
                  const LevelScales& scales, int max) {
  constexpr AreaLayout kLayout = kLayouts[kArea];
  using T = Coefficient<Pixel>;
  Lanes<T> c[N];
  for (int v = 0; v < N; ++v) {
    const auto* const row = reinterpret_cast<const uint16_t*>(levels + N * v);
    c[v] = scale<T>(load<N>(row, kLayout.next), load<N>(scales.factor + N * v, 0), scales.qp_per,
                    N == 4 ? 4 : 6);
  }
  transpose_blocks(c);
  if constexpr (N == 4) {
    if (dc) c[0] = c[0] + spread<T>(dc[0], dc[1], dc[2], dc[3]);
  }
  reconstruct<kLayout.width>(dst, kLayout.samples, pred, kLayout.prediction, c, max);
}

// The factor, in 1 / 128, that gives the coefficient of each position the scale of position 0.
template <int N>
struct PositionWeights {
  int32_t of[N * N];
  constexpr PositionWeights() : of() {
    constexpr int k4x4[3] = {128, 102, 82}, k8x8[3][3] = {{128, 113, 205}, {113, 100, 181}, {205, 181, 328}};
    for (int i = 0; i < N * N; ++i) {
      const int x = i % N, y = i / N;
      const auto kind = [](int f) { return f % 2 != 0 ? 1 : f % 4 != 0 ? 2 : 0; };
      of[i] = N == 4 ? k4x4[x % 2 + y % 2] : k8x8[kind(y)][kind(x)];
    }
  }
};

// Rounds to the nearest level, and exact halves to zero. The division is exact: float holds the numerators of
// all but extreme scaling lists, and no quotient lies so close below a whole number that it would be rounded
// up to it.
template <int N, typename T>
void divide_blocks(int16_t* levels, const T* coefficients, int blocks, const LevelScales& scales) {
  static constexpr PositionWeights<N> kWeights;
  int32_t offset[N * N];
  float divisor[N * N];
  for (int i = 0; i < N * N; ++i) {
    const int32_t step = scales.factor[i] << scales.qp_per;
    offset[i] = step - 1;
    divisor[i] = static_cast<float>(2 * step);
  }
  for (int block = 0; block < blocks; ++block, levels += N * N, coefficients += N * N)
    for (int i = 0; i < N * N; ++i) {
      const int32_t c = coefficients[i], size = c < 0 ? -c : c;
      const auto level =
          static_cast<int32_t>(static_cast<float>(kWeights.of[i] * size + offset[i]) / divisor[i]);
      levels[i] = static_cast<int16_t>(c < 0 ? -level : level);
    }
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

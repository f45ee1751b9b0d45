#include "slice/intra_candidates.h"

#include "slice/intra_neighbours.h"
#include "slice/mb_setup.h"

namespace h264out {
namespace {

// The modes of whole macroblocks, and the edges that they need. They are tried in this order: at equal cost
// the earlier one stays.
struct WholeMode {
  uint8_t mode, needs;
};
constexpr uint8_t kAllEdges = kEdgeTop | kEdgeCorner | kEdgeLeft;
constexpr WholeMode kLumaModes[4] = {
    {k16x16Dc, 0}, {k16x16Vertical, kEdgeTop}, {k16x16Horizontal, kEdgeLeft}, {k16x16Plane, kAllEdges}};
constexpr WholeMode kChromaModes[4] = {
    {kChromaDc, 0}, {kChromaHorizontal, kEdgeLeft}, {kChromaVertical, kEdgeTop}, {kChromaPlane, kAllEdges}};

constexpr bool has(uint32_t available, uint32_t needs) {
  return (available & needs) == needs;
}

// The modes of the 4x4 blocks of a macroblock, and of those to the left and above, from which a decoder
// predicts modes (8.3.1.1, 8.3.2.1).
template <class Pixel>
class ModeMap {
 public:
  explicit ModeMap(const SliceMbContext<Pixel>& mb) {
    for (int i = 0; i < 4; ++i) {
      mode_[1 + i][0] = around(mb, locate(mb, -1, 4 * i));
      mode_[0][1 + i] = around(mb, locate(mb, 4 * i, -1));
    }
  }

  int expected(int x, int y) const {
    const int a = mode_[1 + y][x], b = mode_[y][1 + x];
    return a < 0 || b < 0 ? kDc : std::min(a, b);
  }
  void set(int x, int y, int mode) { mode_[1 + y][1 + x] = static_cast<int8_t>(mode); }
  int8_t (*rows())[5] { return mode_; }

 private:
  static int8_t around(const SliceMbContext<Pixel>& mb, const BlockLocation& at) {
    if (at.address < 0) return -1;
    const MbInfo& other = mb.records.info[static_cast<size_t>(at.address)];
    if (mb.picture->pps->constrained_intra_pred_flag && (other.flags & kMbIntra) == 0) return -1;
    return static_cast<int8_t>(other.intra_mode[block_index(at.x, at.y)]);
  }

  int8_t mode_[5][5];
};

template <class Pixel, int N>
struct NxN;
template <class Pixel>
struct NxN<Pixel, 4> {
  static constexpr int kBonus = 8;  // of the expected mode, times lambda_pred
  static constexpr int kShare = 8;  // a block may cost 1 / kShare of the best prediction of the macroblock
  static void predict(const SliceMbContext<Pixel>& mb, IntraTrials<Pixel, 4>& trials, const Pixel* source,
                      const IntraEdge<Pixel>& edge, uint32_t available) {
    mb.residual->try_4x4[mb.on.hadamard](trials, source, edge, available, mb.max_luma);
  }
  static void code(const SliceMbContext<Pixel>& mb, BlockCodeJob<Pixel>& job, int x, int y,
                   const Pixel* pred) {
    mb.residual->code_4x4(job, x, y, pred, mb.quant4x4);
  }
};
template <class Pixel>
struct NxN<Pixel, 8> {
  static constexpr int kBonus = 2, kShare = 2;
  static void predict(const SliceMbContext<Pixel>& mb, IntraTrials<Pixel, 8>& trials, const Pixel* source,
                      const IntraEdge<Pixel>& edge, uint32_t available) {
    mb.residual->try_8x8[mb.on.hadamard](trials, source, edge, available, mb.max_luma);
  }
  static void code(const SliceMbContext<Pixel>& mb, BlockCodeJob<Pixel>& job, int x, int y,
                   const Pixel* pred) {
    mb.residual->code_8x8(job, x, y, pred, mb.quant8x8);
  }
};

// The cheapest mode of a block. The expected one has a bonus, since it takes only one bit. At equal cost it
// is preferred, and then the mode that comes first in kIntraNxNOrder.
template <class Pixel, int N>
int cheapest_mode(const SliceMbContext<Pixel>& mb, const IntraTrials<Pixel, N>& trials, int expected,
                  int32_t& cost) {
  // The processor could not predict which mode is the cheapest. So the place in the order is put behind the
  // bits of the cost, and the lowest of these numbers is found without a branch.
  constexpr int kPlaceBits = 4, kPlaces = 1 << kPlaceBits;
  const auto cost_of = [&](int mode) {
    const bool allowed = (trials.modes >> mode & 1) != 0;
    return allowed ? kPlaces * static_cast<int32_t>(trials.cost[mode]) : INT32_MAX / 2;
  };
  const int32_t bonus = NxN<Pixel, N>::kBonus * static_cast<int32_t>(mb.lambda_pred);
  int32_t lowest = cost_of(expected) - kPlaces * bonus;
  for (int i = 0; i < kIntraNxNModes; ++i) lowest = std::min(lowest, cost_of(kIntraNxNOrder[i]) + 1 + i);
  cost = lowest >> kPlaceBits;
  const int place = lowest & (kPlaces - 1);
  return place == 0 ? expected : kIntraNxNOrder[place - 1];
}

// Has all 4x4 blocks decided and coded by one kernel.
bool code_i4x4(SliceMbContext<uint8_t>& mb, const IntraAvailability& around, ModeMap<uint8_t>& modes,
               int32_t limit) {
  LumaCandidate<uint8_t>& candidate = mb.luma.trial();
  const IntraBlocks4x4 blocks = {.plane = mb.recon[0],
                                 .step = mb.step[0],
                                 .edges = around.parts,
                                 .above_right = around.above_right,
                                 .bonus = NxN<uint8_t, 4>::kBonus * static_cast<int32_t>(mb.lambda_pred),
                                 .limit = limit,
                                 .mode = modes.rows(),
                                 .chosen = candidate.intra_mode,
                                 .expected = candidate.intra_mode_pred};
  return mb.residual->code_i4x4(candidate.job, blocks, mb.quant4x4);
}

}  // namespace

template <class Pixel>
void choose_chroma_mode(SliceMbContext<Pixel>& mb) {
  if (mb.chroma_format == kChroma400) return;
  ChromaCandidate<Pixel>& candidate = mb.chroma.trial();
  const int format = mb.chroma_format - 1, width = mb.chroma_width(), height = mb.chroma_height();
  const uint32_t available = intra_availability(mb).parts;
  IntraEdge<Pixel> edge[2];
  for (int c = 0; c < 2; ++c) load_edge(mb, available, c + 1, edge[c]);
  // With half a column to the left, FFmpeg's H.264 decoder (seen in 5.1) takes every mode for DC.
  const bool half_left = available & kEdgeLeft && !has(available, kEdgeLeft);

  const auto predict = [&](int mode) {
    for (int c = 0; c < 2; ++c)
      mb.residual->predict_chroma[format](mb.chroma_prediction[mode][c], mode, edge[c], available,
                                          mb.max_chroma);
  };
  // SATDs of DC and of predictions from one side are measured together. The latter are made only if they win.
  const bool together = mb.on.hadamard && mb.chroma_format != kChroma444;
  uint32_t satds[3];
  const auto measure = [&](int mode) {
    if (!together || mode == kChromaDc || mode == kChromaPlane) predict(mode);
    const Pixel* const prediction = mb.chroma_prediction[mode][0];
    if (!together || mode == kChromaPlane)
      return mb.metric->cb_and_cr[width >> 3](mb.source[1], prediction, width, height);
    if (mode == kChromaDc)
      mb.residual->chroma_satds(satds, mb.source[1], prediction, edge, height, mb.max_chroma);
    return satds[mode];
  };
  uint32_t best = UINT32_MAX;
  for (const WholeMode mode : kChromaModes) {
    if (!has(available, mode.needs) || (mode.mode != kChromaDc && half_left)) continue;
    const uint32_t cost = measure(mode.mode);
    if (cost >= best) continue;
    best = cost;
    candidate.intra_mode = mode.mode;
  }
  if (together && (candidate.intra_mode == kChromaHorizontal || candidate.intra_mode == kChromaVertical))
    predict(candidate.intra_mode);
  for (int c = 0; c < 2; ++c) candidate.job.plane[c].pred = mb.chroma_prediction[candidate.intra_mode][c];
  mb.residual->code_chroma[format](candidate.job, mb.quant_chroma);
}

template <class Pixel>
bool choose_intra_16x16(SliceMbContext<Pixel>& mb) {
  LumaCandidate<Pixel>& candidate = mb.luma.trial();
  const uint32_t available = intra_availability(mb).parts;
  IntraEdge<Pixel> edge;
  load_edge(mb, available, 0, edge);
  int free = 0;
  uint32_t best = UINT32_MAX;
  for (const WholeMode mode : kLumaModes) {
    if (!has(available, mode.needs)) continue;
    Pixel* const out = mb.prediction[free];
    mb.residual->predict_16x16(out, mode.mode, edge, available, mb.max_luma);
    const uint32_t cost = mb.metric->packed[kWidth16](mb.source[0], out);
    if (cost >= best) continue;
    best = cost;
    candidate.mode16x16 = mode.mode;
    free ^= 1;
  }
  if (mb.on.fast_intra && mb.best_pred_cost < kNoCost && 2 * mb.best_pred_cost < best) return false;
  candidate.job.pred = mb.prediction[free ^ 1];
  mb.residual->code_i16x16(candidate.job, mb.quant4x4);
  return true;
}

template <class Pixel, int N>
bool choose_intra_nxn(SliceMbContext<Pixel>& mb) {
  constexpr int kBlocks = 16 / N, kStep = N / 4, kShare = NxN<Pixel, N>::kShare;
  LumaCandidate<Pixel>& candidate = mb.luma.trial();
  BlockCodeJob<Pixel>& job = candidate.job;
  const IntraAvailability around = intra_availability(mb);
  // There, FFmpeg's H.264 decoder (seen in 5.1) filters the corner of the lower left block in its own way.
  if (N == 8 && around.mixed_left) return false;
  const uint32_t limit =
      mb.on.fast_intra && mb.best_pred_cost < kNoCost ? (mb.best_pred_cost + kShare / 2) / kShare : kNoCost;
  job.cbp = 0;
  job.nz_mask = 0;
  job.dc_nonzero = false;
  ModeMap<Pixel> modes(mb);
  if constexpr (N == 4 && sizeof(Pixel) == 1)
    if (mb.residual->code_i4x4 != nullptr && !mb.on.hadamard && !around.mixed_left)
      return code_i4x4(mb, around, modes, static_cast<int32_t>(limit));
  for (int y = 0; y < kBlocks; ++y)
    for (int x = 0; x < kBlocks; ++x) {
      IntraEdge<Pixel> edge;
      const uint32_t available = load_block_edge<N>(mb, around, job.recon, x, y, edge);
      const Pixel* const source = mb.source[0] + N * x + 16 * N * y;
      IntraTrials<Pixel, N> trials;
      NxN<Pixel, N>::predict(mb, trials, source, edge, available);
      const int expected = modes.expected(kStep * x, kStep * y);
      int32_t cost;
      const int mode = cheapest_mode<Pixel, N>(mb, trials, expected, cost);
      if (cost > static_cast<int32_t>(limit)) return false;
      for (int by = 0; by < kStep; ++by)
        for (int bx = 0; bx < kStep; ++bx) {
          const int block = block_index(kStep * x + bx, kStep * y + by);
          modes.set(kStep * x + bx, kStep * y + by, mode);
          candidate.intra_mode[block] = static_cast<uint8_t>(mode);
          candidate.intra_mode_pred[block] = static_cast<uint8_t>(expected);
        }
      NxN<Pixel, N>::code(mb, job, x, y, trials.pred[mode]);
    }
  return true;
}

#define H264OUT_INSTANTIATE(Pixel)                                  \
  template void choose_chroma_mode(SliceMbContext<Pixel>&);         \
  template bool choose_intra_16x16(SliceMbContext<Pixel>&);         \
  template bool choose_intra_nxn<Pixel, 4>(SliceMbContext<Pixel>&); \
  template bool choose_intra_nxn<Pixel, 8>(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

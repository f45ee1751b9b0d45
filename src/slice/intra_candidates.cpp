#include "slice/intra_candidates.h"

#include "slice/intra_edges.h"
#include "slice/mb_setup.h"
#include "slice/rd_cost.h"

namespace h264out {
namespace {

// What each mode of a whole macroblock needs, in the order of trial: at equal cost the earlier one stays.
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
template <class Pel>
class ModeMap {
 public:
  explicit ModeMap(const SliceMbContext<Pel>& mb) {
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

 private:
  static int8_t around(const SliceMbContext<Pel>& mb, const BlockLocation& at) {
    if (at.address < 0) return -1;
    const MbInfo& other = mb.records.info[static_cast<size_t>(at.address)];
    if (mb.picture->pps->constrained_intra_pred_flag && (other.flags & kMbIntra) == 0) return -1;
    return static_cast<int8_t>(other.intra_mode[block_index(at.x, at.y)]);
  }

  int8_t mode_[5][5];
};

template <class Pel, int N>
struct NxN;
template <class Pel>
struct NxN<Pel, 4> {
  static void predict(const SliceMbContext<Pel>& mb, IntraTrials<Pel, 4>& trials, const Pel* source,
                      const IntraEdge<Pel>& edge, uint32_t available) {
    mb.residual->try_4x4(trials, source, edge, available, mb.max_luma);
  }
  static void code(const SliceMbContext<Pel>& mb, BlkCodeJob<Pel>& job, int x, int y, const Pel* pred) {
    mb.residual->code_4x4(job, x, y, pred, mb.quant4x4);
  }
};
template <class Pel>
struct NxN<Pel, 8> {
  static void predict(const SliceMbContext<Pel>& mb, IntraTrials<Pel, 8>& trials, const Pel* source,
                      const IntraEdge<Pel>& edge, uint32_t available) {
    mb.residual->try_8x8(trials, source, edge, available, mb.max_luma);
  }
  static void code(const SliceMbContext<Pel>& mb, BlkCodeJob<Pel>& job, int x, int y, const Pel* pred) {
    mb.residual->code_8x8(job, x, y, pred, mb.quant8x8);
  }
};

// The expected mode of a block takes one bit, every other so many more.
constexpr int kOtherModeBits = 3;

// Prediction costs of the modes of a block, each times 16 and plus its mode, so that they can be ordered.
struct ModeCosts {
  uint32_t of[kIntraNxNModes];

  uint32_t least() const {
    uint32_t least = UINT32_MAX;
    for (const uint32_t cost : of) least = std::min(least, cost);
    return least;
  }
  int take_cheapest() {
    const int mode = least() & 15;
    of[mode] = UINT32_MAX;
    return mode;
  }
};

template <class Pel, int N>
ModeCosts mode_costs(const SliceMbContext<Pel>& mb, IntraTrials<Pel, N>& trials, const Pel* source,
                     int expected) {
  constexpr uint32_t kAllModes = (1 << kIntraNxNModes) - 1;
  if (mb.on.hadamard || trials.modes != kAllModes)
    for (int mode = 0; mode < kIntraNxNModes; ++mode) {
      if ((trials.modes >> mode & 1) == 0)
        trials.sad[mode] = kNoCost / 2;
      else if (mb.on.hadamard)
        trials.sad[mode] = mb.metric->strided[N >> 3](source, trials.pred[mode], 16, N, N);
    }
  const uint32_t other = pred_cost_of(mb, kOtherModeBits);
  ModeCosts costs;
  for (int mode = 0; mode < kIntraNxNModes; ++mode)
    costs.of[mode] = (trials.sad[mode] + (mode == expected ? 0 : other)) << 4 | static_cast<uint32_t>(mode);
  return costs;
}

// Rate and distortion of block (x, y), which is the only one with bits in the masks of the candidate at hand.
template <class Pel, int N>
uint32_t coded_cost(const SliceMbContext<Pel>& mb, int x, int y, bool mode_is_expected) {
  // The model counts by quadrants, in which a 4x4 block has three empty neighbours.
  constexpr uint32_t kOfOthers = N == 4 ? 6 * kRateUnit : 0, kOfNoLevels = N == 4 ? kRateUnit : 0;
  const BlkCodeJob<Pel>& job = mb.luma.trial().job;
  uint32_t bits[4];
  luma_level_bits(mb, N == 8, bits);
  const uint32_t levels = job.cbp != 0 ? bits[N * x / 8 + N * y / 8 * 2] - kOfOthers : kOfNoLevels;
  const int at = N * x + 16 * N * y;
  return cost_of(mb, levels + (mode_is_expected ? 0 : kOtherModeBits * kRateUnit),
                 mb.pixel->ssd.strided[N >> 3](job.src + at, job.recon + at, 16, 16, N));
}

// Codes block (x, y) in the modes that predict best, and leaves it in the one that codes best, which it
// returns.
template <class Pel, int N>
int code_best_mode(SliceMbContext<Pel>& mb, const IntraTrials<Pel, N>& trials, ModeCosts& costs, int x, int y,
                   int expected) {
  BlkCodeJob<Pel>& job = mb.luma.trial().job;
  const uint8_t cbp = job.cbp;
  const uint16_t nz_mask = job.nz_mask;
  const auto code = [&](int mode) {
    job.cbp = job.nz_mask = 0;
    NxN<Pel, N>::code(mb, job, x, y, trials.pred[mode]);
  };
  const uint32_t limit = raised(costs.least(), mb.on.fast_intra ? 16 : 24) + (pred_cost_of(mb, 2) << 4);
  int best = costs.take_cheapest();
  code(best);
  if (mb.intra_trials > 1 && costs.least() <= limit) {
    uint32_t best_cost = coded_cost<Pel, N>(mb, x, y, best == expected);
    int mode = best;
    for (int tried = 1; tried < mb.intra_trials && costs.least() <= limit; ++tried) {
      code(mode = costs.take_cheapest());
      const uint32_t cost = coded_cost<Pel, N>(mb, x, y, mode == expected);
      if (cost < best_cost) best = mode;
      best_cost = std::min(cost, best_cost);
    }
    if (mode != best) code(best);
  }
  job.cbp |= cbp;
  job.nz_mask |= nz_mask;
  return best;
}

}  // namespace

template <class Pel>
void choose_intra_chroma(SliceMbContext<Pel>& mb) {
  if (mb.chroma_format == 0) return;
  ChromaCandidate<Pel>& candidate = mb.chroma.trial();
  const int format = mb.chroma_format - 1, width = mb.chroma_width(), height = mb.chroma_height();
  const uint32_t available = intra_availability(mb).parts;
  IntraEdge<Pel> edge[2];
  for (int c = 0; c < 2; ++c) load_edge(mb, available, c + 1, edge[c]);
  // With half a column to the left, some decoders take every mode for DC.
  const bool half_left = available & kEdgeLeft && !has(available, kEdgeLeft);

  // Two pairs of buffers: one holds the best prediction, the other takes the next trial.
  int free = 0;
  uint32_t best = UINT32_MAX;
  const uint32_t good_enough = pred_cost_of(mb, mb.on.hasty ? 20 : 6);
  for (const WholeMode mode : kChromaModes) {
    if (!has(available, mode.needs) || (mode.mode != kChromaDc && (half_left || best < good_enough)))
      continue;
    uint32_t cost = 0;
    for (int c = 0; c < 2; ++c) {
      Pel* const out = mb.chroma_prediction[free][c];
      mb.residual->predict_chroma[format](out, mode.mode, edge[c], available, mb.max_chroma);
      cost += mb.metric->strided[width >> 3](mb.source[c + 1], out, width, width, height);
    }
    if (cost >= best) continue;
    best = cost;
    candidate.intra_mode = mode.mode;
    free ^= 1;
  }
  for (int c = 0; c < 2; ++c) candidate.job.plane[c].pred = mb.chroma_prediction[free ^ 1][c];
  mb.residual->code_chroma[format](candidate.job, mb.quant_chroma);
}

template <class Pel>
bool choose_intra_16x16(SliceMbContext<Pel>& mb, bool blocks_follow) {
  LumaCandidate<Pel>& candidate = mb.luma.trial();
  const uint32_t available = intra_availability(mb).parts;
  IntraEdge<Pel> edge;
  load_edge(mb, available, 0, edge);
  int free = 0;
  uint32_t best = UINT32_MAX;
  for (const WholeMode mode : kLumaModes) {
    if (!has(available, mode.needs)) continue;
    Pel* const out = mb.prediction[free];
    mb.residual->predict_16x16(out, mode.mode, edge, available, mb.max_luma);
    const uint32_t cost = mb.metric->packed[kWidth16](mb.source[0], out);
    if (cost >= best) continue;
    best = cost;
    candidate.mode16x16 = mode.mode;
    free ^= 1;
  }
  if (best > raised(mb.best_pred_cost, mb.on.fast_intra ? 0 : 16)) return false;
  // With so much detail, smaller blocks nearly always win.
  if (mb.on.fast_intra && blocks_follow && best > pred_cost_of(mb, 300)) return false;
  candidate.job.pred = mb.prediction[free ^ 1];
  mb.residual->code_i16x16(candidate.job, mb.quant4x4);
  return true;
}

template <class Pel, int N>
bool choose_intra_nxn(SliceMbContext<Pel>& mb) {
  constexpr int kBlocks = 16 / N, kStep = N / 4;
  LumaCandidate<Pel>& candidate = mb.luma.trial();
  BlkCodeJob<Pel>& job = candidate.job;
  const IntraAvailability around = intra_availability(mb);
  // There, decoders disagree whether the lower left block has its corner, which every 8x8 mode filters in.
  if (N == 8 && around.mixed_left) return false;
  // Given up as soon as the blocks so far predict worse than their share of what motion has reached, and a
  // few shares more.
  constexpr int kSpareShares = 5;
  const uint32_t share = std::min(raised(mb.best_pred_cost, mb.on.effort.intra_share), kNoCost) /
                         (kBlocks * kBlocks + kSpareShares);
  uint32_t sum = 0;
  job.cbp = 0;
  job.nz_mask = 0;
  job.dc_nonzero = false;
  ModeMap<Pel> modes(mb);
  for (int y = 0; y < kBlocks; ++y)
    for (int x = 0; x < kBlocks; ++x) {
      IntraEdge<Pel> edge;
      const uint32_t available = load_block_edge<N>(mb, around, job.recon, x, y, edge);
      const Pel* const source = mb.source[0] + N * x + 16 * N * y;
      IntraTrials<Pel, N> trials;
      NxN<Pel, N>::predict(mb, trials, source, edge, available);
      const int expected = modes.expected(kStep * x, kStep * y);
      ModeCosts costs = mode_costs<Pel, N>(mb, trials, source, expected);
      sum += costs.least() >> 4;
      if (sum > share * static_cast<uint32_t>(kBlocks * y + x + 1 + kSpareShares)) return false;
      const int mode = code_best_mode<Pel, N>(mb, trials, costs, x, y, expected);
      for (int by = 0; by < kStep; ++by)
        for (int bx = 0; bx < kStep; ++bx) {
          const int block = block_index(kStep * x + bx, kStep * y + by);
          modes.set(kStep * x + bx, kStep * y + by, mode);
          candidate.intra_mode[block] = static_cast<uint8_t>(mode);
          candidate.intra_mode_pred[block] = static_cast<uint8_t>(expected);
        }
    }
  return true;
}

#define H264OUT_INSTANTIATE(Pel)                                \
  template void choose_intra_chroma(SliceMbContext<Pel>&);      \
  template bool choose_intra_16x16(SliceMbContext<Pel>&, bool); \
  template bool choose_intra_nxn<Pel, 4>(SliceMbContext<Pel>&); \
  template bool choose_intra_nxn<Pel, 8>(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

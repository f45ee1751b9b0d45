/*
 * Measures how costly each luma macroblock is to code as intra. make_intra_analysis picks the
 * sample type, and the object then serves frame after frame. analyse runs the rows on the pool,
 * where each writes its own part of costs_. Once they are done, it sums them into frame.sums and
 * has compare_with_mean fill frame.mb_activity. Each frame overwrites costs_, so one object must
 * not analyse two frames at once.
 */
#include "input/intra_analysis.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <new>
#include <numeric>
#include <span>

#include "input/lookahead_kernels.h"
#include "residual/quant_tables.h"
#include "runtime/wavefront.h"
#include "settings/saturate.h"

namespace h264out {
namespace {

using Weights = std::array<uint16_t, 64>;

// Returns the quantiser's multipliers for intra luma at QP 0, so that the analysis weights frequencies as the
// stream's scaling matrix does.
Weights quantiser_weights(const CodingParams& params, std::pmr::memory_resource* memory) {
  const auto tables = make_owned<QuantTables>(memory, params.pic_params[0].scaling, 8, 8, 0);
  QuantParams quant;
  tables->select_luma8x8(quant, 0, QuantSlice::i);
  Weights weights;
  std::copy_n(quant.set[0].quant_mul, weights.size(), weights.begin());
  return weights;
}

// Writes how the cost of each macroblock compares with the mean, or 1 for all of them where they hardly
// differ.
void compare_with_mean(std::span<const uint16_t> costs, int64_t mean, std::span<double> ratios) {
  const auto count = static_cast<int64_t>(costs.size());
  int64_t variance = 0;
  for (size_t begin = 0; begin < costs.size(); begin += 16) {
    int64_t sum = 0;
    for (const uint16_t cost : costs.subspan(begin, std::min<size_t>(16, costs.size() - begin)))
      sum += (cost - mean) * (cost - mean);
    // With 8160 macroblocks, a group of 16 that lie 20 from the mean adds 6400 / 8160 = 0, while a
    // distance of 30 adds 14400 / 8160 = 1.
    variance += sum / count;  // rounded down, so that small differences do not count
  }
  const auto spread = static_cast<int64_t>(std::sqrt(static_cast<double>(variance))) + 1;
  // The 1 added above keeps the spread over 0. A variance of 10000 gives a spread of 101, and a
  // mean over 808 then counts as uniform. Testing for a mean of 0 also prevents a division by zero
  // below.
  const bool is_uniform = mean == 0 || mean > 8 * spread;
  for (size_t i = 0; i < costs.size(); ++i)
    ratios[i] = is_uniform ? 1 : std::clamp(costs[i] / static_cast<double>(mean), 0.3, 2.8);
}

template <class Pixel>
class IntraAnalysis final : public FrameAnalysis {
 public:
  IntraAnalysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                std::pmr::memory_resource* memory)
      : params_(params),
        pool_(pool),
        memory_(memory),
        kernels_(lookahead_kernels<Pixel>(level)),
        weights_(quantiser_weights(params, memory)),
        costs_(static_cast<size_t>(params.mb_map.area), memory) {}

  TypeRequest analyse(QueuedFrame& frame, const QueuedFrame* reference, bool try_weights, bool) override;

 private:
  const CodingParams& params_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  const LookaheadKernels<Pixel>& kernels_;
  const Weights weights_;
  std::pmr::vector<uint16_t> costs_;  // of one frame: without references, none are compared side by side
};

template <class Pixel>
TypeRequest IntraAnalysis<Pixel>::analyse(QueuedFrame& frame, const QueuedFrame*, bool, bool) try {
  const int columns = params_.mb_map.aligned_width;
  const auto measure_row = [&](WavefrontRow& row) {
    const int y = row.index();
    const ptrdiff_t stride = params_.luma.stride;
    const Pixel* const line = frame.planes.plane<Pixel>(0) + 16 * y * stride;
    const int neutral = 128 << params_.seq.bit_depth_luma_minus8;
    for (int x = 0; x < columns; ++x) {
      const uint32_t cost =
          kernels_.intra_cost(line + 16 * x, stride, x > 0, y > 0, neutral, weights_.data());
      // A plain cast would wrap: 70000 would become 4464 instead of 65535.
      costs_[static_cast<size_t>(y * columns + x)] =
          static_cast<uint16_t>(std::min<uint32_t>(cost, UINT16_MAX));
    }
  };
  run_wavefront(pool_, {columns, 0, params_.mb_map.area}, std::ref(measure_row), memory_);

  // Summed in 64 bits, as 36864 macroblocks at 65535 already exceed an int32_t.
  const int64_t total = std::accumulate(costs_.begin(), costs_.end(), int64_t{0});
  AnalysisSums& sums = frame.sums;
  sums = {};
  sums.intra_cost = saturate(total);
  sums.intra_mbs = params_.mb_map.area;
  sums.inter_cost = sums.inter_cost_wp = sums.mixed_cost = sums.mixed_cost_wp = kNoPrediction;
  // Unlike sums.intra_cost, this includes kIntraCharge for each macroblock.
  sums.best_cost = std::min(sums.mixed_cost, saturate(total + int64_t{kIntraCharge} * params_.mb_map.area));
  compare_with_mean(costs_, total / params_.mb_map.area, frame.mb_activity);
  return kRequestNone;
} catch (const std::bad_alloc&) {
  // Lack of memory does not reach the caller. A ratio of 1 treats all macroblocks alike.
  std::ranges::fill(frame.mb_activity, 1);
  return kRequestNone;
}

}  // namespace

Owned<FrameAnalysis> make_intra_analysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                                         std::pmr::memory_resource* memory) {
  // The type must agree with how the planes store samples, because analyse reads them through it.
  if (has_wide_samples(params))
    return make_owned<IntraAnalysis<uint16_t>>(memory, params, pool, level, memory);
  return make_owned<IntraAnalysis<uint8_t>>(memory, params, pool, level, memory);
}

}  // namespace h264out

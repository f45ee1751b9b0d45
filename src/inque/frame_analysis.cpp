#include "inque/frame_analysis.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <new>

#include "inque/intra_analysis.h"
#include "inque/motion_cost.h"
#include "inque/plane_stats.h"
#include "pixel/kernels.h"
#include "runtime/wavefront.h"
#include "settings/saturate.h"

namespace h264out {
namespace {

constexpr int32_t kNoPrediction = 0x0FFFFFFF;  // costs of a frame without reference
constexpr int32_t kIntraCharge = 512;          // what an intra macroblock costs beside its texture

// Only every second line of the frames is looked at. So fields and frames are measured alike.
constexpr int kLineShift = 1;

// Columns after which the row below is told: a block takes less time than telling.
constexpr int kStep = 8;

uint16_t saturate16(int64_t cost) {
  return static_cast<uint16_t>(std::min<int64_t>(cost, UINT16_MAX));
}

void add(AnalysisSums& sums, const AnalysisSums& row) {
  for (int32_t AnalysisSums::*sum :
       {&AnalysisSums::intra_cost, &AnalysisSums::inter_cost, &AnalysisSums::inter_cost_wp,
        &AnalysisSums::mixed_cost, &AnalysisSums::mixed_cost_wp, &AnalysisSums::intra_mbs,
        &AnalysisSums::inter_mbs, &AnalysisSums::still_mbs})
    sums.*sum = saturate(int64_t{sums.*sum} + row.*sum);
}

template <class Pixel>
class avc_frame_analysis_c final : public frame_analysis_i {
 public:
  avc_frame_analysis_c(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                       std::pmr::memory_resource* memory);

  TypeRequest Analyse(src_frame_c& frame, const src_frame_c* reference, bool try_weights) override;

 private:
  // Luma of the reference, and with weights that make it more like the frame. Without a reference both are
  // null, without weights they are the same.
  struct Prediction {
    const Pixel* plain = nullptr;
    const Pixel* weighted = nullptr;
  };
  Prediction predict(const src_frame_c& frame, const src_frame_c& reference, bool try_weights);
  AnalysisSums measure_row(WavefrontRow& row, src_frame_c& frame, const Prediction& from);
  AnalysisSums measure_rows(src_frame_c& frame, const Prediction& from);

  const CodingParams& params_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  const PixelKernels<Pixel>& kernels_;
  const int columns_, rows_;
  const MotionCost<Pixel> motion_;
  VectorField plain_vectors_, weighted_vectors_;
  AlignedVector<Pixel> weighted_plane_;
  std::pmr::vector<AnalysisSums> row_sums_;
};

template <class Pixel>
avc_frame_analysis_c<Pixel>::avc_frame_analysis_c(const CodingParams& params, SharedThreadPool& pool,
                                                  CpuLevel level, std::pmr::memory_resource* memory)
    : params_(params),
      pool_(pool),
      memory_(memory),
      kernels_(pixel_kernels<Pixel>(level)),
      columns_(params.mb_map.aligned_width),
      rows_(params.mb_map.aligned_height >> kLineShift),
      motion_(kernels_, params.luma, kLineShift, params.settings.SearchRange),
      plain_vectors_(columns_, rows_, memory),
      weighted_vectors_(columns_, rows_, memory),
      weighted_plane_(memory),
      row_sums_(static_cast<size_t>(rows_), memory) {
  const PlaneGeometry& luma = params.luma;
  if (params.settings.WeightedPred != 0 || params.settings.WeightedBiPred != 0)
    weighted_plane_.resize(static_cast<size_t>(luma.aligned_height + 2 * luma.margin) *
                           static_cast<size_t>(luma.stride));
}

template <class Pixel>
TypeRequest avc_frame_analysis_c<Pixel>::Analyse(src_frame_c& frame, const src_frame_c* reference,
                                                 bool try_weights) try {
  if (frame.luma.mean == 0 && frame.luma.deviation == 0)
    frame.luma = plane_stats(kernels_, frame.planes.plane<Pixel>(0), params_.luma, false, 4);
  const AnalysisSums measured =
      measure_rows(frame, reference ? predict(frame, *reference, try_weights) : Prediction{});

  AnalysisSums& sums = frame.sums;
  const AnalysisSums before = sums;
  sums = measured;
  sums.intra_mbs += before.intra_mbs;
  sums.inter_mbs += before.inter_mbs;
  sums.still_mbs += before.still_mbs;
  if (!reference) sums.inter_cost = sums.inter_cost_wp = sums.mixed_cost = sums.mixed_cost_wp = kNoPrediction;

  const int32_t mbs = columns_ * rows_;
  const int32_t texture = measured.intra_cost;
  sums.intra_cost = saturate(int64_t{texture} + int64_t{kIntraCharge} * mbs);
  sums.best_cost = std::min(sums.mixed_cost, sums.intra_cost);
  if (weights_lower_cost(sums)) {
    sums.best_cost = sums.mixed_cost_wp;
    return kRequestWeighted;
  }
  const int32_t prediction = std::min(sums.inter_cost, sums.inter_cost_wp);
  const bool intra_is_cheaper = texture != 0 && int64_t{texture} + int64_t{96} * mbs < prediction;
  return reference && intra_is_cheaper ? kRequestIntraCheaper : kRequestNone;
} catch (const std::bad_alloc&) {
  return kRequestNone;  // the frame's type follows from counting alone
}

template <class Pixel>
typename avc_frame_analysis_c<Pixel>::Prediction avc_frame_analysis_c<Pixel>::predict(
    const src_frame_c& frame, const src_frame_c& reference, bool try_weights) {
  constexpr int kNeutral = 32;
  const Pixel* plain = reference.planes.plane<Pixel>(0);
  if (!try_weights) return {plain, plain};
  const auto mean = static_cast<int>(frame.luma.mean), deviation = static_cast<int>(frame.luma.deviation);
  const auto from_mean = static_cast<int>(reference.luma.mean);
  const auto from_deviation = static_cast<int>(reference.luma.deviation);
  const int weight =
      from_deviation == 0 ? kNeutral : (kNeutral * deviation + from_deviation / 2) / from_deviation;
  const int difference = kNeutral * mean - weight * from_mean;
  const int offset = (std::abs(difference) + kNeutral / 2) / kNeutral * (difference < 0 ? -1 : 1);
  if (weight == kNeutral && offset == 0) return {plain, plain};

  const int depth = params_.seq.bit_depth_luma_minus8;
  const PredWeight w = {std::min(weight, 127), std::clamp(offset, -128 << depth, (128 << depth) - 1)};
  const PlaneGeometry& luma = params_.luma;
  const ptrdiff_t origin = ptrdiff_t{luma.margin} * (luma.stride + 1);
  for (int y = 0; y < luma.aligned_height + 2 * luma.margin; y += 1 << kLineShift) {
    const ptrdiff_t line = ptrdiff_t{y} * luma.stride;
    kernels_.weight_row(weighted_plane_.data() + line, plain - origin + line, luma.stride, w, 5,
                        (256 << depth) - 1);
  }
  return {plain, weighted_plane_.data() + origin};
}

template <class Pixel>
AnalysisSums avc_frame_analysis_c<Pixel>::measure_rows(src_frame_c& frame, const Prediction& from) {
  const auto measure = [&](WavefrontRow& row) {
    row_sums_[static_cast<size_t>(row.index())] = measure_row(row, frame, from);
  };
  run_wavefront(pool_, {columns_, 0, columns_ * rows_}, std::ref(measure), memory_);
  frame.intra_is_measured = true;
  AnalysisSums sums;
  for (const AnalysisSums& row : row_sums_) add(sums, row);
  return sums;
}

template <class Pixel>
AnalysisSums avc_frame_analysis_c<Pixel>::measure_row(WavefrontRow& row, src_frame_c& frame,
                                                      const Prediction& from) {
  const int y = row.index();
  const ptrdiff_t stride = ptrdiff_t{params_.luma.stride} << kLineShift;
  const Pixel* line = frame.planes.plane<Pixel>(0) + 16 * y * stride;
  MbCosts* costs = frame.mb_costs.data() + y * columns_;
  AnalysisSums sums;
  for (int x = 0; x < columns_; ++x) {
    alignas(64) Pixel block[256];
    kernels_.copy.strided[kWidth16](block, line + 16 * x, 16, stride, 16);
    MbCosts& mb = costs[x];
    if (!frame.intra_is_measured) mb.intra = saturate16(kernels_.deviation4x4(block));

    int32_t plain = UINT16_MAX, weighted = UINT16_MAX;
    if (from.plain) {
      row.wait_for_above(x);
      plain = weighted = motion_.Measure(block, from.plain, x, y, plain_vectors_);
      if (from.weighted != from.plain)
        weighted = motion_.Measure(block, from.weighted, x, y, weighted_vectors_);
      if (x % kStep == kStep - 1) row.publish(x);
      const bool is_still = (plain < 2 && plain < mb.plain) || (weighted < 2 && weighted < mb.weighted);
      if (is_still && std::min(mb.plain, mb.weighted) > 1) ++sums.still_mbs;
    }
    // Another reference replaces the one before, unless it is much worse.
    mb.plain = saturate16(std::min(mb.plain + kIntraCharge, plain));
    mb.weighted = saturate16(std::min(mb.weighted + kIntraCharge, weighted));

    sums.intra_cost += mb.intra;
    sums.mixed_cost += std::min<int32_t>(mb.plain, mb.intra + kIntraCharge);
    sums.mixed_cost_wp += std::min<int32_t>(mb.weighted, mb.intra + kIntraCharge);
    sums.inter_cost += mb.plain;
    sums.inter_cost_wp += mb.weighted;
    ++(mb.intra + 32 < std::min(mb.plain, mb.weighted) ? sums.intra_mbs : sums.inter_mbs);
  }
  return sums;
}

}  // namespace

Owned<frame_analysis_i> make_frame_analysis(const CodingParams& params, SharedThreadPool& pool,
                                            CpuLevel level, std::pmr::memory_resource* memory) {
  if (params.settings.RCMode == kIntraSize) return make_intra_analysis(params, pool, level, memory);
  if (has_wide_samples(params))
    return make_owned<avc_frame_analysis_c<uint16_t>>(memory, params, pool, level, memory);
  return make_owned<avc_frame_analysis_c<uint8_t>>(memory, params, pool, level, memory);
}

}  // namespace h264out

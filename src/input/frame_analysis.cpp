/*
 * Compares a frame's luma with a reference, macroblock by macroblock, to estimate whether intra
 * coding, prediction or weighted prediction is cheapest. analyse() takes a set of buffers,
 * prepares the reference planes, lets rows run as a wavefront and turns their totals into the
 * frame's sums and a suggested type. The costs per macroblock stay in the frame, so that a later
 * comparison builds on earlier ones. With weights to try, the luma statistics of both frames must
 * have been measured beforehand.
 */
#include "input/frame_analysis.h"

#include <algorithm>
#include <functional>
#include <new>

#include "input/intra_analysis.h"
#include "input/motion_cost.h"
#include "input/plane_stats.h"
#include "pixel/kernels.h"
#include "runtime/spares.h"
#include "runtime/wavefront.h"
#include "settings/saturate.h"

namespace h264out {
namespace {

// The analysis looks at every second line only. That halves the work, and the two fields of interlaced video,
// which show different moments, are not mixed.
constexpr int kLineShift = 1;

// A row looks at the progress of the row above only once for so many macroblocks: measuring one of them takes
// less time than such a look.
constexpr int kMbsAtOnce = 8;

// Clips at the top only, so a cost must not be negative: 70000 becomes 65535.
uint16_t saturate16(int64_t cost) {
  return static_cast<uint16_t>(std::min<int64_t>(cost, UINT16_MAX));
}

// Adds in 64 bits before saturating, so that large totals cannot wrap. best_cost is left out
// because analyse() derives it from the finished totals.
void add(AnalysisSums& sums, const AnalysisSums& row) {
  for (int32_t AnalysisSums::*sum :
       {&AnalysisSums::intra_cost, &AnalysisSums::inter_cost, &AnalysisSums::inter_cost_wp,
        &AnalysisSums::mixed_cost, &AnalysisSums::mixed_cost_wp, &AnalysisSums::intra_mbs,
        &AnalysisSums::inter_mbs, &AnalysisSums::still_mbs})
    sums.*sum = saturate(int64_t{sums.*sum} + row.*sum);
}

template <class Pixel>
class InterAnalysis final : public FrameAnalysis {
 public:
  InterAnalysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                std::pmr::memory_resource* memory);

  // reference_planes() derives the weights from these statistics of the frame and of its
  // reference.
  void measure_luma(QueuedFrame& frame) const override {
    frame.luma = plane_stats(kernels_, frame.planes.plane<Pixel>(0), params_.luma, false, 4);
  }
  TypeRequest analyse(QueuedFrame& frame, const QueuedFrame* reference, bool try_weights,
                      bool share_rows) override;

 private:
  using VectorField = std::pmr::vector<MotionVector>;  // in raster order

  // The luma plane of the reference as it is, and the plane that is searched for weighted prediction: the
  // same with weights that bring its brightness and contrast near the frame's. Both are null without a
  // reference, and the same where weights change nothing.
  struct ReferencePlanes {
    const Pixel* plain = nullptr;
    // May point into the scratch's weighted_plane, so it must not be used once the scratch has
    // been put back.
    const Pixel* search = nullptr;
  };

  // What one analysis needs for itself.
  struct Scratch {
    Scratch(size_t mbs, int rows, size_t weighted_samples, std::pmr::memory_resource* memory)
        : plain_vectors(mbs, memory),
          weighted_vectors(mbs, memory),
          row_sums(static_cast<size_t>(rows), memory),
          weighted_plane(weighted_samples, memory) {}

    VectorField plain_vectors, weighted_vectors;
    // One entry per row, written only by the thread that analyses the row, so no lock is needed.
    std::pmr::vector<AnalysisSums> row_sums;
    UnsetVector<Pixel> weighted_plane;  // empty if the settings allow no weights
  };

  ReferencePlanes reference_planes(const QueuedFrame& frame, const QueuedFrame& reference, bool try_weights,
                                   Scratch& scratch) const;
  AnalysisSums analyse_rows(QueuedFrame& frame, const ReferencePlanes& reference, Scratch& scratch,
                            bool share_rows) const;
  AnalysisSums analyse_row(WavefrontRow& row, QueuedFrame& frame, const ReferencePlanes& reference,
                           Scratch& scratch) const;
  void analyse_mb(int x, int y, QueuedFrame& frame, const ReferencePlanes& reference, Scratch& scratch,
                  AnalysisSums& row_sums) const;

  const CodingParams& params_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  // Must stay declared before motion_, whose initializer uses it.
  const PixelKernels<Pixel>& kernels_;
  // In macroblocks of the picture with halved height: 68 macroblock rows in the map give 34 here.
  const int columns_, rows_;
  const MotionCost<Pixel> motion_;
  const size_t weighted_samples_;  // of the plane with weights
  // Each running analysis takes its own scratch, which lets several threads analyse different
  // frames at once.
  Spares<Scratch> scratches_;
};

// The stride already includes the side margins, so only the height needs them added. Zero means
// that the settings allow no weights.
size_t weighted_samples(const CodingParams& params) {
  if (params.settings.WeightedPred == 0 && params.settings.WeightedBiPred == 0) return 0;
  const PlaneGeometry& luma = params.luma;
  return static_cast<size_t>(luma.aligned_height + 2 * luma.margin) * static_cast<size_t>(luma.stride);
}

template <class Pixel>
InterAnalysis<Pixel>::InterAnalysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                                    std::pmr::memory_resource* memory)
    : params_(params),
      pool_(pool),
      memory_(memory),
      kernels_(pixel_kernels<Pixel>(level)),
      columns_(params.mb_map.aligned_width),
      rows_(params.mb_map.aligned_height >> kLineShift),
      motion_(kernels_, params.luma, kLineShift, params.settings.SearchRange),
      weighted_samples_(weighted_samples(params)),
      scratches_(memory) {}

// The frame's sums are written only after the steps that may run out of memory. On such a failure
// they keep their earlier values, though some costs per macroblock may have changed.
template <class Pixel>
TypeRequest InterAnalysis<Pixel>::analyse(QueuedFrame& frame, const QueuedFrame* reference, bool try_weights,
                                          bool share_rows) try {
  Owned<Scratch> scratch = scratches_.take([this] {
    return make_owned<Scratch>(memory_, static_cast<size_t>(columns_ * rows_), rows_, weighted_samples_,
                               memory_);
  });
  ReferencePlanes planes;
  if (reference) planes = reference_planes(frame, *reference, try_weights, *scratch);
  const AnalysisSums measured = analyse_rows(frame, planes, *scratch, share_rows);
  scratches_.put_back(std::move(scratch));

  AnalysisSums& sums = frame.sums;
  const AnalysisSums before = sums;
  // The new costs already take earlier comparisons into account through mb_costs, so they replace
  // the old ones. Only the counts have to be accumulated.
  sums = measured;
  sums.intra_mbs += before.intra_mbs;
  sums.inter_mbs += before.inter_mbs;
  sums.still_mbs += before.still_mbs;
  if (!reference) {
    sums.inter_cost = sums.inter_cost_wp = sums.mixed_cost = sums.mixed_cost_wp = kNoPrediction;
    sums.still_mbs = 0;
  }

  const int32_t mbs = columns_ * rows_;
  const int32_t texture = measured.intra_cost;
  // From here on intra_cost includes the charge, while `texture` keeps the bare sum for the test
  // below. With 1000 macroblocks, a texture of 300000 gives 812000.
  sums.intra_cost = saturate(int64_t{texture} + int64_t{kIntraCharge} * mbs);
  sums.best_cost = std::min(sums.mixed_cost, sums.intra_cost);
  if (weights_lower_cost(sums)) {
    sums.best_cost = sums.mixed_cost_wp;
    return kRequestWeighted;
  }
  const int32_t prediction = std::min(sums.inter_cost, sums.inter_cost_wp);
  // The margin here is 96 per macroblock, not the full charge: with 1000 macroblocks and a texture
  // of 300000, prediction must cost more than 396000. A frame without any texture never suggests
  // intra coding.
  const bool intra_is_cheaper = texture != 0 && int64_t{texture} + int64_t{96} * mbs < prediction;
  return reference && intra_is_cheaper ? kRequestIntraCheaper : kRequestNone;
} catch (const std::bad_alloc&) {
  return kRequestNone;  // without memory, the frame's type only follows from the settings
}

template <class Pixel>
typename InterAnalysis<Pixel>::ReferencePlanes InterAnalysis<Pixel>::reference_planes(
    const QueuedFrame& frame, const QueuedFrame& reference, bool try_weights, Scratch& scratch) const {
  const Pixel* const plain = reference.planes.plane<Pixel>(0);
  if (!try_weights || weighted_samples_ == 0) return {plain, plain};
  const PredWeight exact = luma_weight(frame.luma, reference.luma);
  const PredWeight weight = {std::clamp(exact.weight, -64, 127), std::clamp(exact.offset, -128, 127)};
  // Returning the same pointer twice makes analyse_mb() skip the second search.
  if (is_neutral(weight)) return {plain, plain};

  // The whole padded plane gets the weights, except for the lines that the search never looks at.
  const PlaneGeometry& luma = params_.luma;
  // Distance from the start of the padded plane to its first picture sample: margin lines plus
  // margin samples. A margin of 32 and a stride of 1984 give 63520.
  const ptrdiff_t origin = ptrdiff_t{luma.margin} * (luma.stride + 1);
  const int max_sample = (256 << params_.seq.bit_depth_luma_minus8) - 1;
  for (int y = luma.margin % (1 << kLineShift); y < luma.aligned_height + 2 * luma.margin;
       y += 1 << kLineShift) {
    const ptrdiff_t line = ptrdiff_t{y} * luma.stride;
    kernels_.weight_row(scratch.weighted_plane.data() + line, plain - origin + line, luma.stride, weight,
                        kWeightShift, max_sample);
  }
  return {plain, scratch.weighted_plane.data() + origin};
}

template <class Pixel>
AnalysisSums InterAnalysis<Pixel>::analyse_rows(QueuedFrame& frame, const ReferencePlanes& reference,
                                                Scratch& scratch, bool share_rows) const {
  const auto analyse = [&](WavefrontRow& row) {
    scratch.row_sums[static_cast<size_t>(row.index())] = analyse_row(row, frame, reference, scratch);
  };
  // Rounded up, so that a last, shorter step covers the remaining columns: 45 columns make 6
  // steps, the last with 5 macroblocks. The area below counts in steps, too.
  const int steps = (columns_ + kMbsAtOnce - 1) / kMbsAtOnce;
  const WavefrontArea area{steps, 0, steps * rows_};
  if (share_rows)
    run_wavefront(pool_, area, std::ref(analyse), memory_);
  else
    run_wavefront(area, std::ref(analyse), memory_);
  // Set only after all rows are done, because analyse_mb() reads it in every row to decide whether
  // intra costs are still to be measured.
  frame.intra_is_measured = true;
  AnalysisSums total;
  for (const AnalysisSums& row : scratch.row_sums) add(total, row);
  return total;
}

template <class Pixel>
AnalysisSums InterAnalysis<Pixel>::analyse_row(WavefrontRow& row, QueuedFrame& frame,
                                               const ReferencePlanes& reference, Scratch& scratch) const {
  AnalysisSums sums;
  for (int step = row.first_column(); step < row.end_column(); ++step) {
    // Without a reference no vectors are searched, so the rows do not depend on each other.
    if (reference.plain) row.wait_for_above(step);
    for (int x = step * kMbsAtOnce; x < std::min((step + 1) * kMbsAtOnce, columns_); ++x)
      analyse_mb(x, row.index(), frame, reference, scratch, sums);
    row.publish(step);
  }
  sums.inter_mbs = columns_ - sums.intra_mbs;
  return sums;
}

template <class Pixel>
void InterAnalysis<Pixel>::analyse_mb(int x, int y, QueuedFrame& frame, const ReferencePlanes& reference,
                                      Scratch& scratch, AnalysisSums& row_sums) const {
  const ptrdiff_t stride = ptrdiff_t{params_.luma.stride} << kLineShift;
  alignas(64) Pixel block[256];
  kernels_.copy.strided[kWidth16](block, frame.planes.plane<Pixel>(0) + 16 * (y * stride + x), 16, stride,
                                  16);
  // Without a reference these stay at the maximum, and analyse() later replaces the inter sums by
  // kNoPrediction.
  int32_t plain = UINT16_MAX, weighted = UINT16_MAX;
  if (reference.plain) {
    const ptrdiff_t row = ptrdiff_t{y} * columns_;
    plain = weighted = motion_.inter_cost(block, reference.plain, x, y, scratch.plain_vectors.data() + row);
    if (reference.search != reference.plain)
      weighted = motion_.inter_cost(block, reference.search, x, y, scratch.weighted_vectors.data() + row);
  }

  MbCosts& mb = frame.mb_costs[static_cast<size_t>(y * columns_ + x)];
  if (!frame.intra_is_measured) mb.intra = saturate16(kernels_.deviation4x4(block));
  // Has to precede the update of mb.plain and mb.weighted: a macroblock counts only if its cost
  // falls below 2 now and was higher before. Otherwise the next equally good reference would count
  // it again.
  row_sums.still_mbs += std::min(plain, weighted) < 2 && std::min(mb.plain, mb.weighted) > 1;
  // The costs with this reference replace those with an earlier one, unless they are much higher.
  mb.plain = saturate16(std::min(mb.plain + kIntraCharge, plain));
  mb.weighted = saturate16(std::min(mb.weighted + kIntraCharge, weighted));

  row_sums.intra_cost += mb.intra;
  // The mixed sums let each macroblock choose: intra 200 and plain 900 add 712, the intra cost
  // with its charge.
  row_sums.mixed_cost += std::min<int32_t>(mb.plain, mb.intra + kIntraCharge);
  row_sums.mixed_cost_wp += std::min<int32_t>(mb.weighted, mb.intra + kIntraCharge);
  row_sums.inter_cost += mb.plain;
  row_sums.inter_cost_wp += mb.weighted;
  // Uses a smaller margin than the mixed cost. With intra 200 and both predictions at 500, the
  // macroblock counts as intra although the mixed sums take 500.
  row_sums.intra_mbs += mb.intra + 32 < std::min(mb.plain, mb.weighted);
}

}  // namespace

// The sample type chosen here must match the one in which the frames' planes are stored, since the
// analysis reads them through plane<Pixel>(). The intra-only rate control gets an analysis of its
// own.
Owned<FrameAnalysis> make_frame_analysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                                         std::pmr::memory_resource* memory) {
  if (params.settings.RCMode == kIntraSize) return make_intra_analysis(params, pool, level, memory);
  if (has_wide_samples(params))
    return make_owned<InterAnalysis<uint16_t>>(memory, params, pool, level, memory);
  return make_owned<InterAnalysis<uint8_t>>(memory, params, pool, level, memory);
}

}  // namespace h264out

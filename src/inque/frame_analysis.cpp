/*
 * Estimates how many bits frames would take as intra pictures and as predicted ones, from blocks
 * of 16x16 samples on every second line. Analyse() first searches the plain reference, then, if a
 * few trials promise a gain, a weighted copy of it, and finally adds up the costs per block. The
 * costs kept in the frame's mb_costs carry over from one reference to the next, so repeated calls
 * refine the same estimate. The match buffers and the weighted plane belong to the object, so it
 * can analyse only one frame at a time, though it spreads the search over the pool's threads.
 */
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

// Rows of blocks that one thread searches. A band knows nothing of the others, so none has to wait.
constexpr int kBandRows = 4;

// Some thousand blocks say enough about a frame. In larger ones a row of blocks stands for so many.
int row_step(const PlaneGeometry& mb_map) {
  // An area of 8160 gives 4080 / 1500 = 2, so every second row is searched. From 12000 on, the
  // step stays at 4.
  return std::clamp((mb_map.area >> kLineShift) / 1500, 1, 4);
}

uint16_t saturate16(int64_t cost) {
  return static_cast<uint16_t>(std::min<int64_t>(cost, UINT16_MAX));
}

// Adds in 64 bits and clips, so that large frames cannot overflow. best_cost is left out, since
// Analyse() derives it from the totals.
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
  using Matches = std::pmr::vector<BlockMatch>;  // in raster order

  // Without a reference it only measures the texture.
  void search(src_frame_c& frame, const Pixel* reference, Matches& matches);
  void search_row(src_frame_c& frame, const Pixel* reference, int y, BlockMatch* matches) const;
  bool search_with_weights(src_frame_c& frame, const src_frame_c& reference);
  bool weights_promise(const src_frame_c& frame, const src_frame_c& reference) const;
  AnalysisSums sum_up(src_frame_c& frame, const Matches* plain, const Matches* weighted) const;

  const Pixel* block_at(const Pixel* plane, int x, int y) const {
    return plane + 16 * (y * row_step_ * stride_ + x);
  }
  // The first row of a band gets null, since another thread may still be writing the row above it.
  const BlockMatch* above(const BlockMatch* matches, int y) const {
    return y % kBandRows != 0 ? matches - columns_ : nullptr;
  }

  const CodingParams& params_;
  SharedThreadPool& pool_;
  std::pmr::memory_resource* const memory_;
  const PixelKernels<Pixel>& kernels_;
  const int columns_, all_rows_;
  // Rounded up, so that a last, incomplete group of rows is searched too: 34 rows with a step of 4
  // make 9.
  const int row_step_, rows_;  // that are searched
  const ptrdiff_t stride_;
  const int32_t max_sample_;
  const MotionCost<Pixel> motion_;
  Matches plain_, weighted_;
  AlignedVector<Pixel> weighted_plane_;
};

template <class Pixel>
avc_frame_analysis_c<Pixel>::avc_frame_analysis_c(const CodingParams& params, SharedThreadPool& pool,
                                                  CpuLevel level, std::pmr::memory_resource* memory)
    : params_(params),
      pool_(pool),
      memory_(memory),
      kernels_(pixel_kernels<Pixel>(level)),
      columns_(params.mb_map.aligned_width),
      all_rows_(params.mb_map.aligned_height >> kLineShift),
      row_step_(row_step(params.mb_map)),
      rows_((all_rows_ + row_step_ - 1) / row_step_),
      stride_(ptrdiff_t{params.luma.stride} << kLineShift),
      max_sample_((256 << params.seq.bit_depth_luma_minus8) - 1),
      motion_(kernels_, params.luma, kLineShift, params.settings.SearchRange),
      plain_(static_cast<size_t>(columns_ * rows_), memory),
      weighted_(plain_.size(), memory),
      weighted_plane_(memory) {
  const PlaneGeometry& luma = params.luma;
  // Without weighted prediction the plane stays empty, so Analyse() may then not be asked to try
  // weights.
  if (params.settings.WeightedPred != 0 || params.settings.WeightedBiPred != 0)
    weighted_plane_.resize(static_cast<size_t>(luma.aligned_height + 2 * luma.margin) *
                           static_cast<size_t>(luma.stride));
}

template <class Pixel>
TypeRequest avc_frame_analysis_c<Pixel>::Analyse(src_frame_c& frame, const src_frame_c* reference,
                                                 bool try_weights) try {
  // Zero for both means that the frame has not been measured yet. The weights are derived from
  // these values.
  if (frame.luma.mean == 0 && frame.luma.deviation == 0)
    frame.luma = plane_stats(kernels_, frame.planes.plane<Pixel>(0), params_.luma, false, 4);
  search(frame, reference ? reference->planes.plane<Pixel>(0) : nullptr, plain_);
  const Matches* const plain = reference ? &plain_ : nullptr;
  // The plain search must come first, because weights_promise() compares its trials with those
  // matches. If weights are not tried, the plain matches stand in for the weighted ones.
  const bool has_weights = reference && try_weights && search_with_weights(frame, *reference);
  const AnalysisSums measured = sum_up(frame, plain, has_weights ? &weighted_ : plain);

  AnalysisSums& sums = frame.sums;
  // Costs replace those of an earlier call, as sum_up() has already merged them block by block.
  // The counts add up over all calls.
  const AnalysisSums before = sums;
  sums = measured;
  sums.intra_mbs += before.intra_mbs;
  sums.inter_mbs += before.inter_mbs;
  sums.still_mbs += before.still_mbs;
  if (!reference) sums.inter_cost = sums.inter_cost_wp = sums.mixed_cost = sums.mixed_cost_wp = kNoPrediction;

  const int32_t mbs = columns_ * all_rows_;
  const int32_t texture = measured.intra_cost;
  sums.intra_cost = saturate(int64_t{texture} + int64_t{kIntraCharge} * mbs);
  sums.best_cost = std::min(sums.mixed_cost, sums.intra_cost);
  if (weights_lower_cost(sums)) {
    sums.best_cost = sums.mixed_cost_wp;
    return kRequestWeighted;
  }
  const int32_t prediction = std::min(sums.inter_cost, sums.inter_cost_wp);
  // The hint uses a smaller charge than the cost itself. With 4080 blocks and a texture of
  // 1000000, prediction must cost more than 1391680 before an intra frame is suggested. Without a
  // reference, kNoPrediction would pass this test easily, hence the check below.
  const bool intra_is_cheaper = texture != 0 && int64_t{texture} + int64_t{96} * mbs < prediction;
  return reference && intra_is_cheaper ? kRequestIntraCheaper : kRequestNone;
} catch (const std::bad_alloc&) {
  return kRequestNone;  // the frame's type follows from counting alone
}

template <class Pixel>
void avc_frame_analysis_c<Pixel>::search(src_frame_c& frame, const Pixel* reference, Matches& matches) {
  const auto search_band = [&](WavefrontRow& band) {
    for (int y = band.index() * kBandRows; y < std::min((band.index() + 1) * kBandRows, rows_); ++y)
      search_row(frame, reference, y, matches.data() + y * columns_);
  };
  const int bands = (rows_ + kBandRows - 1) / kBandRows;
  run_wavefront(pool_, {columns_, 0, columns_ * bands}, std::ref(search_band), memory_);
  // Set only after all rows are done, since search_row() reads it. The weighted search and later
  // references then skip the texture, which does not depend on them.
  frame.intra_is_measured = true;
}

template <class Pixel>
void avc_frame_analysis_c<Pixel>::search_row(src_frame_c& frame, const Pixel* reference, int y,
                                             BlockMatch* matches) const {
  // Costs are stored per searched row, without gaps for skipped ones. sum_up() counts through them
  // in the same order.
  MbCosts* const costs = frame.mb_costs.data() + y * columns_;
  for (int x = 0; x < columns_; ++x) {
    alignas(64) Pixel block[256];
    kernels_.copy.strided[kWidth16](block, block_at(frame.planes.plane<Pixel>(0), x, y), 16, stride_, 16);
    if (!frame.intra_is_measured) costs[x].intra = saturate16(kernels_.deviation4x4(block));
    // Find() is given this row's matches, which are filled up to x - 1, and the finished row
    // above.
    if (reference) matches[x] = motion_.Find(block, reference, x, y * row_step_, matches, above(matches, y));
  }
}

// False if weights are not worth a search.
template <class Pixel>
bool avc_frame_analysis_c<Pixel>::search_with_weights(src_frame_c& frame, const src_frame_c& reference) {
  const PredWeight weight = luma_weight(frame.luma, reference.luma, 127, params_.seq.bit_depth_luma_minus8);
  const Pixel* const plain = reference.planes.plane<Pixel>(0);
  if (is_neutral(weight) || !weights_promise(frame, reference)) return false;

  const PlaneGeometry& luma = params_.luma;
  const ptrdiff_t origin = ptrdiff_t{luma.margin} * (luma.stride + 1);
  for (int y = 0; y < luma.aligned_height + 2 * luma.margin; y += 1 << kLineShift) {
    const ptrdiff_t line = ptrdiff_t{y} * luma.stride;
    kernels_.weight_row(weighted_plane_.data() + line, plain - origin + line, luma.stride, weight,
                        kWeightShift, max_sample_);
  }
  search(frame, weighted_plane_.data() + origin, weighted_);
  return true;
}

// Mean and deviation also change when something enters the picture, but only in a fade do weights clearly
// help. Some blocks are tried; to undo the weights in them is less work than to weight the reference.
template <class Pixel>
bool avc_frame_analysis_c<Pixel>::weights_promise(const src_frame_c& frame,
                                                  const src_frame_c& reference) const {
  constexpr int kTrials = 64;
  const PredWeight undo = luma_weight(reference.luma, frame.luma, 127, params_.seq.bit_depth_luma_minus8);
  // Next to a plain picture, as black is, they cannot be undone.
  if (std::abs(undo.weight - kNeutralWeight) > kNeutralWeight / 2 || frame.luma.deviation == 0) return true;
  // An odd step is never 0, and with an even number of columns it keeps the trials from falling
  // into the same few. 2040 blocks give a step of 31 and 66 trials.
  const int step = (columns_ * rows_ / kTrials) | 1;
  // The weighted trials must win by more than a sixteenth: with a neutral `undo` and 16000 without
  // weights, they have to stay below 15000.
  int64_t without = 0, with = 0;
  for (int i = 0; i < columns_ * rows_; i += step) {
    const int x = i % columns_, y = i / columns_;
    const BlockMatch* const matches = plain_.data() + y * columns_;
    alignas(64) Pixel block[256];
    kernels_.copy.strided[kWidth16](block, block_at(frame.planes.plane<Pixel>(0), x, y), 16, stride_, 16);
    kernels_.weight_uni[kWidth16](block, 16, 16, undo, kWeightShift, max_sample_);
    with +=
        motion_.Find(block, reference.planes.plane<Pixel>(0), x, y * row_step_, matches, above(matches, y))
            .sad;
    without += matches[x].sad;
  }
  // The differences have been scaled with the blocks.
  return with * kNeutralWeight < (without - without / 16) * undo.weight;
}

// Without a reference there are no matches.
template <class Pixel>
AnalysisSums avc_frame_analysis_c<Pixel>::sum_up(src_frame_c& frame, const Matches* plain_matches,
                                                 const Matches* weighted_matches) const {
  AnalysisSums total;
  size_t i = 0;
  for (int row = 0; row < all_rows_; row += row_step_) {
    AnalysisSums sums;  // those of a row cannot overflow
    for (int x = 0; x < columns_; ++x, ++i) {
      MbCosts& mb = frame.mb_costs[i];
      const int32_t plain = plain_matches ? (*plain_matches)[i].cost() : UINT16_MAX;
      const int32_t weighted = weighted_matches ? (*weighted_matches)[i].cost() : UINT16_MAX;
      // Must come before the stored costs are updated. A block whose stored cost is already 0 or 1
      // is not counted again.
      sums.still_mbs += std::min(plain, weighted) < 2 && std::min(mb.plain, mb.weighted) > 1;
      // Another reference replaces the one before, unless it is much worse.
      mb.plain = saturate16(std::min(mb.plain + kIntraCharge, plain));
      // After a stored cost of 300, a new one of 700 is taken as it is, but one of 900 becomes
      // 812.
      mb.weighted = saturate16(std::min(mb.weighted + kIntraCharge, weighted));

      sums.intra_cost += mb.intra;
      sums.mixed_cost += std::min<int32_t>(mb.plain, mb.intra + kIntraCharge);
      sums.mixed_cost_wp += std::min<int32_t>(mb.weighted, mb.intra + kIntraCharge);
      sums.inter_cost += mb.plain;
      sums.inter_cost_wp += mb.weighted;
      sums.intra_mbs += mb.intra + 32 < std::min(mb.plain, mb.weighted);
    }
    sums.inter_mbs = columns_ - sums.intra_mbs;
    // The row also counts for the skipped ones after it. The last group may be shorter: of 34 rows
    // with a step of 4, row 32 counts twice.
    for (int same = row; same < std::min(row + row_step_, all_rows_); ++same) add(total, sums);
  }
  return total;
}

}  // namespace

// The analysis keeps references to `params` and `pool`, so both must outlive it.
Owned<frame_analysis_i> make_frame_analysis(const CodingParams& params, SharedThreadPool& pool,
                                            CpuLevel level, std::pmr::memory_resource* memory) {
  if (params.settings.RCMode == kIntraSize) return make_intra_analysis(params, pool, level, memory);
  if (has_wide_samples(params))
    return make_owned<avc_frame_analysis_c<uint16_t>>(memory, params, pool, level, memory);
  return make_owned<avc_frame_analysis_c<uint8_t>>(memory, params, pool, level, memory);
}

}  // namespace h264out

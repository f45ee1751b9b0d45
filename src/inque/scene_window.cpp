#include "inque/scene_window.h"

#include <cmath>
#include <utility>

namespace h264out {
namespace {

// What a frame costs when it is predicted from another one, compared with its intra cost.
struct Prediction {
  double plain = 0, weighted = 0;
  double intra_mbs = 0;  // intra macroblocks for each predicted one

  explicit Prediction(const AnalysisSums& sums)
      : plain(static_cast<double>(sums.inter_cost) / sums.intra_cost),
        weighted(static_cast<double>(sums.inter_cost_wp) / sums.intra_cost),
        intra_mbs(sums.intra_mbs / (sums.inter_mbs + 1.0)) {}
  Prediction() = default;

  bool fails() const { return plain > 1.3 && weighted > 1.3; }
};

// Returns how much more `to` costs as an intra frame.
double growth(const src_frame_c& from, const src_frame_c& to) {
  return static_cast<double>(to.sums.intra_cost) / from.sums.intra_cost;
}

// Returns true if `next` begins a new scene: most macroblocks are cheaper as intra, prediction fails with and
// without weights, and the costs change strongly. Where weights help very much, it is a fade.
bool is_cut(const src_frame_c& current, const src_frame_c& next, const Prediction& from_current, bool first) {
  if (from_current.intra_mbs <= 0.9 || !from_current.fails()) return false;
  if (!first && from_current.intra_mbs <= current.intra_mbs_share) return false;
  const AnalysisSums &a = current.sums, &b = next.sums;
  const double intra_change = std::abs(b.intra_cost - a.intra_cost) / static_cast<double>(b.intra_cost);
  const double change = (b.inter_cost - a.inter_cost) / static_cast<double>(b.inter_cost) + intra_change;
  const bool strong = from_current.intra_mbs > 10 || intra_change > 0.75 || change > 0.725;
  return strong && (first || change > 0.2) && from_current.plain / from_current.weighted < 5;
}

}  // namespace

src_frame_c* SceneWindow::Advance(src_frame_c* next) {
  src_frame_c* const current = std::exchange(newest_, next);
  if (!current) {
    if (next) {
      analysis_.Analyse(*next, nullptr, false);
      next->intra_mbs_share = Prediction(next->sums).intra_mbs;
    }
    return nullptr;
  }
  if (next) judge(*current, *next);
  keep_previous(next ? current : nullptr);
  return current;
}

void SceneWindow::CompareAhead(std::span<src_frame_c* const> frames, SharedThreadPool& pool) const {
  const src_frame_c *previous = previous_, *current = newest_;
  ForkJoin comparisons(pool);
  for (src_frame_c* const next : frames) {
    if (current && !next->is_given())
      comparisons.fork([=, this] { compare(previous, *current, *next, false); });
    previous = next->is_given() ? nullptr : current;
    current = next->is_given() ? nullptr : next;
  }
  comparisons.join();
}

// Measures what the next frame costs when it is predicted from each of the two before it.
void SceneWindow::compare(const src_frame_c* previous, const src_frame_c& current, src_frame_c& next,
                          bool alone) const {
  const bool weights = params_.settings.WeightedPred != 0 || params_.settings.WeightedBiPred != 0;
  next.against_previous = {};
  if (previous) {
    analysis_.Analyse(next, previous, weights, alone);
    next.against_previous = next.sums;
    next.ForgetAnalyses();
  }
  next.suggestion = analysis_.Analyse(next, &current, weights, alone);
  next.only_reference = current.input_number;
  next.compared = true;
}

// Compares the next frame with the two before it. A cut becomes a type request of the frame that begins the
// scene.
void SceneWindow::judge(src_frame_c& current, src_frame_c& next) const {
  if (!next.compared) compare(previous_, current, next, true);
  const bool first = !previous_;
  const AnalysisSums& against_previous = next.against_previous;
  Prediction from_previous;
  bool brightens = false;
  if (previous_) {
    from_previous = Prediction(against_previous);
    brightens = growth(*previous_, next) > 8;
  }

  // After a cut, both earlier frames predict the next one badly. So the macroblocks of both analyses count.
  AnalysisSums sums = next.sums;
  sums.intra_mbs += against_previous.intra_mbs;
  sums.inter_mbs += against_previous.inter_mbs;
  const Prediction from_current(sums);
  next.intra_mbs_share = from_current.intra_mbs;

  const bool jump = growth(current, next) > 8;
  if (jump || starts_from_black(current, next) || is_cut(current, next, from_current, first)) {
    next.RaiseTypeRequest(kRequestSceneCut);
    current.DemoteTypeRequest();
  }

  // If the next frame resembles the one before `current`, then `current` was only a flash, and no scene
  // begins.
  if (brightens) return;
  const bool cut = current.type_request == kRequestSceneCut || next.type_request == kRequestSceneCut;
  const bool resembles =
      from_previous.plain < 1.3 || from_previous.weighted < 1.3 || from_previous.intra_mbs < 0.9;
  const bool isolated =
      current.type_request == kRequestSceneCut && (from_current.plain / from_previous.plain > 0.9 ||
                                                   from_current.weighted / from_previous.weighted > 0.9);
  if ((!first && cut && !jump && resembles) || isolated) {
    current.DemoteTypeRequest();
    next.DemoteTypeRequest();
  }
}

// Returns true if `current` is dark and hardly changes, but `next` does: a scene begins from black.
bool SceneWindow::starts_from_black(const src_frame_c& current, const src_frame_c& next) const {
  const int32_t mbs = params_.mb_map.area;
  const int32_t dark = 20 << params_.seq.bit_depth_luma_minus8;
  return current.sums.inter_cost < mbs && next.sums.inter_cost > mbs && current.luma.mean < dark;
}

void SceneWindow::keep_previous(src_frame_c* frame) {
  if (previous_) --previous_->pins;
  previous_ = frame;
  if (previous_) ++previous_->pins;
}

}  // namespace h264out

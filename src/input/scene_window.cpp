#include "input/scene_window.h"

#include <cmath>
#include <utility>

namespace h264out {
namespace {

// What a frame costs when it is predicted from another one, compared with its intra cost.
struct Prediction {
  double plain = 0, weighted = 0;

  explicit Prediction(const AnalysisSums& sums)
      : plain(static_cast<double>(sums.inter_cost) / sums.intra_cost),
        weighted(static_cast<double>(sums.inter_cost_wp) / sums.intra_cost) {}

  bool fails() const { return plain > 1.3 && weighted > 1.3; }
};

// Returns how much more `to` costs as an intra frame.
double growth(const QueuedFrame& from, const QueuedFrame& to) {
  return static_cast<double>(to.sums.intra_cost) / from.sums.intra_cost;
}

// Returns how many intra macroblocks there are for each predicted one.
double intra_share(int32_t intra_mbs, int32_t inter_mbs) {
  return intra_mbs / (inter_mbs + 1.0);
}

}  // namespace

QueuedFrame* SceneWindow::advance(QueuedFrame* next) {
  QueuedFrame* const current = std::exchange(newest_, next);
  if (!current) {
    if (next) analysis_.analyse(*next, nullptr, false);
    return nullptr;
  }
  if (next) judge(*current, *next);
  keep(next ? current : nullptr, next ? previous_ : nullptr);
  return current;
}

void SceneWindow::compare_ahead(std::span<QueuedFrame* const> frames, SharedThreadPool& pool) const {
  const auto compare_at = [&](size_t i) {
    const QueuedFrame* const current = i == 0 ? newest_ : frames[i - 1];
    if (current && !current->is_given() && !frames[i]->is_given()) compare(*current, *frames[i], false);
  };
  ForkJoin comparisons(pool);
  for (size_t i = 0; i < frames.size(); ++i) comparisons.fork([&compare_at, i] { compare_at(i); });
  comparisons.join();
}

bool SceneWindow::try_weights() const {
  return params_.settings.WeightedPred != 0 || params_.settings.WeightedBiPred != 0;
}

// Measures what the next frame costs when it is predicted from the one before it.
void SceneWindow::compare(const QueuedFrame& current, QueuedFrame& next, bool share_rows) const {
  next.suggestion = analysis_.analyse(next, &current, try_weights(), share_rows);
  next.only_reference = current.input_number;
  next.compared = true;
}

// Returns what a frame costs when it is predicted from the second one before it, `earlier`. If there is none,
// it is 0.
const AnalysisSums& SceneWindow::against_earlier(QueuedFrame& frame, const QueuedFrame* earlier) const {
  if (frame.against_earlier) return *frame.against_earlier;
  AnalysisSums measured;
  if (earlier) {
    // The costs of the comparison with the frame before it stay.
    const AnalysisSums sums = std::exchange(frame.sums, {});
    std::pmr::vector<MbCosts> mb_costs(frame.mb_costs, frame.mb_costs.get_allocator());
    frame.forget_mb_costs();
    analysis_.analyse(frame, earlier, try_weights());
    frame.mb_costs.swap(mb_costs);
    measured = std::exchange(frame.sums, sums);
  }
  return frame.against_earlier.emplace(measured);
}

// After a cut, both earlier frames predict a frame badly. So the macroblocks of both comparisons count.
double SceneWindow::intra_share_of_both(QueuedFrame& frame, const QueuedFrame* earlier) const {
  const AnalysisSums &a = frame.sums, &b = against_earlier(frame, earlier);
  return intra_share(a.intra_mbs + b.intra_mbs, a.inter_mbs + b.inter_mbs);
}

// Looks for a cut in front of the next frame. It becomes a type request of the frame that begins the scene.
void SceneWindow::judge(QueuedFrame& current, QueuedFrame& next) const {
  if (!next.compared) compare(current, next, true);
  const Prediction from_current(next.sums);
  const bool jump = growth(current, next) > 8, from_black = starts_from_black(current, next);
  const auto cut_is_requested = [&] {
    return current.type_request == kRequestSceneCut || next.type_request == kRequestSceneCut;
  };
  // Most frames resemble the one before them, and need no other comparison.
  if (!jump && !from_black && !from_current.fails() && !cut_is_requested()) return;

  if (jump || from_black || (from_current.fails() && is_cut(current, next))) {
    next.raise_type_request(kRequestSceneCut);
    current.demote_type_request();
  }

  // If `current` was only a flash, no scene begins.
  if (cut_is_requested() && was_flash(current, next)) {
    current.demote_type_request();
    next.demote_type_request();
  }
}

// Returns true if `next` resembles the frame before `current`, or a cut in front of `current` stands alone.
bool SceneWindow::was_flash(const QueuedFrame& current, QueuedFrame& next) const {
  const bool after_cut = current.type_request == kRequestSceneCut;
  if (!previous_) return after_cut;
  if (growth(*previous_, next) > 8) return false;
  const AnalysisSums& sums = against_earlier(next, previous_);
  const Prediction from_current(next.sums), from_previous(sums);
  const bool resembles = from_previous.plain < 1.3 || from_previous.weighted < 1.3 ||
                         intra_share(sums.intra_mbs, sums.inter_mbs) < 0.9;
  if (resembles && growth(current, next) <= 8) return true;
  return after_cut && (from_current.plain / from_previous.plain > 0.9 ||
                       from_current.weighted / from_previous.weighted > 0.9);
}

// Returns true if `next`, which `current` doesn't predict, begins a new scene: the costs change strongly, and
// most macroblocks are cheaper as intra. Where weights help very much, it is a fade.
bool SceneWindow::is_cut(QueuedFrame& current, QueuedFrame& next) const {
  const AnalysisSums &a = current.sums, &b = next.sums;
  const double intra_change = std::abs(b.intra_cost - a.intra_cost) / static_cast<double>(b.intra_cost);
  const double change = (b.inter_cost - a.inter_cost) / static_cast<double>(b.inter_cost) + intra_change;
  const Prediction prediction(b);
  const bool first = !previous_, changes = first || change > 0.2;
  if (!changes || prediction.plain / prediction.weighted >= 5) return false;

  const double intra_mbs = intra_share_of_both(next, previous_);
  if (intra_mbs <= 0.9 || (intra_mbs <= 10 && intra_change <= 0.75 && change <= 0.725)) return false;
  return first || intra_mbs > intra_share_of_both(current, before_previous_);
}

// Returns true if `current` is dark and hardly changes, but `next` does: a scene begins from black.
bool SceneWindow::starts_from_black(const QueuedFrame& current, const QueuedFrame& next) const {
  const int32_t mbs = params_.mb_map.area;
  const int32_t dark = 20 << params_.seq.bit_depth_luma_minus8;
  return current.sums.inter_cost < mbs && next.sums.inter_cost > mbs && current.luma.mean < dark;
}

void SceneWindow::keep(QueuedFrame* previous, QueuedFrame* before_previous) {
  for (QueuedFrame* const frame : {previous, before_previous})
    if (frame) ++frame->pins;
  for (QueuedFrame* const frame : {previous_, before_previous_})
    if (frame) --frame->pins;
  previous_ = previous;
  before_previous_ = before_previous;
}

}  // namespace h264out

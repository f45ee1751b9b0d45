#include "slice/motion_search.h"

#include <cstring>

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"

namespace h264out {
namespace {

// Points around a centre, y growing downwards, in the order in which they are tried.
constexpr MotionVector kLargeDiamond[8] = {{0, 2},  {-1, 1}, {-2, 0}, {-1, -1},
                                           {0, -2}, {1, -1}, {2, 0},  {1, 1}};
constexpr MotionVector kSmallDiamond[4] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
constexpr int kMaxSteps = 8;

// The search of one partition in one reference. Costs are sums of absolute differences plus that of the
// vector.
template <class Pel>
class WholeSampleSearch {
 public:
  WholeSampleSearch(SliceMbContext<Pel>& mb, const Pel* source, const Pel* reference, int width, int height,
                    const uint8_t* vector_costs, MotionVector predictor)
      : mb_(mb),
        source_(source),
        reference_(reference),
        step_(mb.step[0]),
        height_(height),
        sad_(mb.pixel->sad.strided[width >> 3]),
        vector_costs_(vector_costs),
        predictor_(predictor) {}

  // Returns the SAD at the best vector. A vector whose cost is below `enough` ends the search.
  uint32_t run(const SearchStart& start, bool coarse_grid, uint32_t enough, bool near_border) {
    for (int i = 0; i < start.count && best_cost_ >= enough; ++i) test(i == 0 ? predictor_ : start.vector[i]);
    if (coarse_grid && best_cost_ > 4 * enough)
      for (const MotionVector v : mb_.tools->coarse_grid) {
        if (mb_.window.holds(v.x, v.y, 1)) test(v);
        if (best_cost_ < enough) break;
      }
    if (best_cost_ >= enough) {
      const bool steady =
          vector_cost_sum_ < static_cast<uint32_t>(vector_costs_[10]) * static_cast<uint32_t>(start.count);
      if (!steady || near_border) {
        walk(kLargeDiamond, 3, kMaxSteps);
        walk(kSmallDiamond, 2, 1);
      } else {
        walk(kSmallDiamond, 2, kMaxSteps);
      }
    }
    return best_cost_ - vector_cost(best_);
  }

  MotionVector best() const { return best_; }

 private:
  uint32_t vector_cost(MotionVector v) const {
    return static_cast<uint32_t>(vector_costs_[v.x - predictor_.x]) + vector_costs_[v.y - predictor_.y];
  }

  bool test(MotionVector v) {
    const Pel* at = reference_ + v.y * step_ + v.x;
    const uint32_t sad = sad_(source_, at, 16, step_, height_);
    const uint32_t vector = vector_cost(v);
    vector_cost_sum_ += vector;
    if (sad + vector >= best_cost_) return false;
    best_cost_ = sad + vector;
    best_ = v;
    return true;
  }

  // Moves to the best of the points around as long as there is a better one. After a step only those are new
  // that lie ahead.
  template <size_t N>
  void walk(const MotionVector (&points)[N], int margin, int steps) {
    int first = 0, count = N;
    while (steps-- > 0 && mb_.window.holds(best_.x, best_.y, margin)) {
      const MotionVector centre = best_;
      int moved = -1;
      for (int i = 0; i < count; ++i) {
        const int p = (first + i) % static_cast<int>(N);
        if (test(
                {static_cast<int16_t>(centre.x + points[p].x), static_cast<int16_t>(centre.y + points[p].y)}))
          moved = p;
      }
      if (moved < 0) return;
      const int reach = N == 8 && moved % 2 == 0 ? 2 : 1;
      first = moved - reach + static_cast<int>(N);
      count = 2 * reach + 1;
    }
  }

  SliceMbContext<Pel>& mb_;
  const Pel* const source_;
  const Pel* const reference_;
  const ptrdiff_t step_;
  const int height_;
  typename BlockMetric<Pel>::Strided* const sad_;
  const uint8_t* const vector_costs_;
  const MotionVector predictor_;
  MotionVector best_{};
  uint32_t best_cost_ = kNoCost;
  uint32_t vector_cost_sum_ = 0;
};

MotionVector whole_samples(const MotionWindow& window, MotionVector quarter) {
  const auto rounded = [](int v) { return (v >= 0 ? v + 2 : v - 2) / 4; };
  return window.clamped(rounded(quarter.x), rounded(quarter.y));
}

// One partition, through the references of a list.
template <class Pel>
struct PartitionSearch {
  SliceMbContext<Pel>& mb;
  const int x8, y8, width8, height8;
  const uint8_t* const vector_costs;
  WholeSampleMatch second;  // the second best of both lists

  bool is_whole() const { return width8 + height8 == 4; }
  int size() const { return 4 - width8 - height8; }  // 0 16x16, 1 halves, 2 quadrants
  // The part's place in mb.found; only for partitions.
  int record() const { return width8 == height8 ? x8 + 2 * y8 : width8 == 1 ? 4 + x8 : 6 + y8; }

  // Returns true if the match is so good that further references need no trial.
  bool search(int list, int ref, WholeSampleMatch& best) {
    const DpbPicture& picture = *mb.refs->list[list][ref];
    if (mb.params->settings.ConstrainedME != 0 && mb.is_p && picture.type == kPictureBRef) return false;
    const MotionVector predictor = whole_samples(mb.window, mb.predictor[list][ref]);
    const uint32_t enough = std::min((static_cast<uint32_t>(width8 + height8) * mb.min_neighbour_cost) >> 2,
                                     mb.me_stop_cap[size()]);
    bool coarse = mb.is_reference && (mb.neighbour[0] < 0 || mb.neighbour[1] < 0 || mb.neighbour[2] < 0);
    if (ref == 0 && is_whole() && mb.is_reference) coarse |= mb.me_stop_cap[0] < mb.min_neighbour_cost;

    const Pel* plane = picture.planes.template plane<Pel>(0);
    if (picture.weighted_y && weights_of(mb, list, ref).changes_luma())
      plane = static_cast<const Pel*>(picture.weighted_y);
    const int x = mb.x + 8 * x8, y = mb.y + 8 * y8;
    const Pel* const source = mb.source[0] + 8 * x8 + 128 * y8;
    const Pel* const reference = plane + y * mb.step[0] + x;
    WholeSampleSearch<Pel> search(mb, source, reference, 8 * width8, 8 * height8, vector_costs, predictor);
    WholeSampleMatch match;
    match.ref = ref;
    match.sad = search.run(mb.start[list][std::min(ref, 3)], coarse && is_whole(), enough, x <= 1 || y <= 1);
    match.vector = search.best();
    if (is_whole() && mb.on.partitions > 0)
      remember_parts(list, ref, source, reference + match.vector.y * mb.step[0] + match.vector.x);

    const auto total = [](const WholeSampleMatch& m) { return m.sad + m.vector_cost; };
    if (best.ref >= 0 && match.sad >= total(second)) return false;
    match.vector_cost = static_cast<uint32_t>(
        (se_bits(match.vector.x - predictor.x) + se_bits(match.vector.y - predictor.y) + 2 * ref_bits(ref)) *
        mb.lambda_me);
    if (total(match) < total(best)) {
      if (best.ref >= 0) second = best;
      best = match;
    } else if (total(match) < total(second)) {
      second = match;
    }
    return mb.on.fast_references && total(match) < enough;
  }

  void remember_parts(int list, int ref, const Pel* source, const Pel* match) {
    uint16_t sad[8];
    std::memset(sad, 0xFF, sizeof(sad));
    mb.pixel->sad_with_part_minima(source, match, mb.step[0], sad);
    for (int part = 0; part < 8; ++part) {
      PartRecord& found = mb.found[list][part];
      if (sad[part] < found.sad) found = {static_cast<int16_t>(ref), sad[part]};
    }
  }

  // The last reference that is worth a trial.
  int last_reference(int list, int last) const {
    if (!mb.on.fast_references) return last;
    if (is_whole()) return std::max(last - 1 + mb.is_reference, std::min<int>(mb.field, last));
    const int found = mb.found[list][record()].ref;
    return found < 0 ? last : std::min(found, last);
  }
};

}  // namespace

template <class Pel>
void begin_search(SliceMbContext<Pel>& mb) {
  const InternalSettings& settings = mb.params->settings;
  const PlaneGeometry& luma = mb.params->luma;
  const int f = mb.field;
  const bool outside = settings.OutOfPicMVs != 0;
  const int beyond_x = outside ? luma.margin / 2 : 0;
  const int beyond_y = outside && !mb.mbaff ? ((luma.margin / 2) >> f) / 2 : 0;
  MotionWindow& reach = mb.reach;
  reach.min_x = f - mb.x - beyond_x;
  reach.max_x = beyond_x - mb.x - f + luma.aligned_width - 16;
  reach.min_y = f - mb.y - beyond_y;
  reach.max_y = beyond_y - mb.y - f + (luma.aligned_height >> f) - 16;
  const int range = settings.SearchRange;
  mb.window = {std::max(reach.min_x, -range), std::min(reach.max_x, range),
               std::max(reach.min_y, -(range >> f)), std::min(reach.max_y, range >> f)};

  mb.min_neighbour_cost = kNoCost;
  std::memset(mb.found, 0xFF, sizeof(mb.found));
  for (int list = 0; list < 2; ++list) {
    mb.parts.set_list(list, 0, 2, 2, {}, -1);
    mb.area[list].ref = -1;
  }
}

template <class Pel>
void search_partition(SliceMbContext<Pel>& mb, int x8, int y8, int width8, int height8,
                      WholeSampleMatch found[2]) {
  // The dearer the macroblock, the less its vectors count.
  const uint64_t level = uint64_t{(8u >> mb.on.hadamard) - mb.on.chroma_hadamard} * mb.best_pred_cost >> 13;
  PartitionSearch<Pel> search{
      mb,     x8,      y8,
      width8, height8, mb.tools->vector_costs(mb.qp, static_cast<int>(std::min<uint64_t>(level, 3))),
      {}};
  const RefLists& refs = *mb.refs;
  found[0] = found[1] = {};
  const int last0 = search.last_reference(0, refs.count[0] - 1);
  for (int ref = 0; ref <= last0; ++ref)
    if (search.search(0, ref, found[0])) break;
  if (!mb.is_b) return;

  // List 1 need not search again what list 0 has found in the same pictures.
  if (search.second.ref >= 0) {
    const DpbPicture* picture = refs.list[0][search.second.ref];
    const auto* const end = refs.list[1] + refs.count[1];
    const auto* const same = std::find(refs.list[1], end, picture);
    if (same != end) {
      found[1] = search.second;
      found[1].ref = static_cast<int>(same - refs.list[1]);
      found[1].vector_cost = static_cast<uint32_t>(2 * ref_bits(found[1].ref) * mb.lambda_me);
    }
  }
  const int past = refs.candidates[0] * (mb.mbaff && mb.field ? 2 : 1);
  const int last1 = search.last_reference(1, std::max(refs.count[1] - past - 1, 0));
  for (int ref = 0; ref <= last1; ++ref)
    if (search.search(1, ref, found[1])) break;
}

#define H264OUT_INSTANTIATE(Pel)                    \
  template void begin_search(SliceMbContext<Pel>&); \
  template void search_partition(SliceMbContext<Pel>&, int, int, int, int, WholeSampleMatch[2]);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

#include "slice/inter_candidates.h"

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"
#include "slice/motion_candidates.h"
#include "slice/mv_prediction.h"

namespace h264out {
namespace {

template <class Pel>
void predict_from(SliceMbContext<Pel>& mb, const Pel* samples) {
  mb.luma.trial().job.pred = mb.luma.best().job.pred = samples;
}

// Where film grain matters, averages of two predictions look too smooth.
template <class Pel>
uint32_t smooth_penalty(const SliceMbContext<Pel>& mb, uint32_t cost) {
  if (!mb.is_b || mb.picture->source->type_request == kRequestWeighted || cost >= kNoCost) return cost;
  return cost + static_cast<uint32_t>(mb.params->settings.FGOStrength) * cost / 512;
}

// The lists of a candidate: 0, 1 or both.
enum Lists { kList0 = 1, kList1 = 2, kBoth = 3 };

// At equal cost one list is preferred to two, and list 0 to list 1.
Lists cheapest(const ListPrediction lists[2], uint32_t both, uint32_t& cost) {
  cost = std::min({lists[0].cost(), lists[1].cost(), both});
  return cost == lists[0].cost() ? kList0 : cost == lists[1].cost() ? kList1 : kBoth;
}

template <class Pel>
void set_part(const SliceMbContext<Pel>& mb, InterCandidate& inter, Lists used, const ListPrediction lists[2],
              int quadrant, int width8, int height8) {
  for (int list = 0; list < 2; ++list) {
    const ListPrediction& p = lists[list];
    const bool in_use = (used >> list & 1) != 0;
    inter.motion.set_list(list, quadrant, width8, height8, in_use ? p.vector : MotionVector{},
                          in_use ? p.ref : -1);
    for (int y = 0; y < height8 && in_use; ++y)
      for (int x = 0; x < width8; ++x)
        inter.predictor[list][quadrant + x + 2 * y] = mb.predictor[list][p.ref];
  }
}

template <class Pel>
Pel* samples_of(SliceMbContext<Pel>& mb, Lists used) {
  return mb.prediction[used == kBoth ? 2 : used == kList1];
}

template <class Pel>
void remember_vectors(SliceMbContext<Pel>& mb, const Motion& motion) {
  MbSearchHint& hint = mb.records.hints[static_cast<size_t>(mb.address)];
  for (int list = 0; list < 2; ++list) hint.mv16x16[list] = motion.mv[list][0];
}

// The prediction cost of a skipped or direct macroblock, whose samples it leaves in mb.prediction[3].
template <class Pel>
uint32_t derived_cost(SliceMbContext<Pel>& mb) {
  if (!derive_skip_motion(mb)) return kNoCost;
  predict_derived_luma(mb, mb.prediction[3]);
  uint32_t cost = mb.metric->packed[kWidth16](mb.source[0], mb.prediction[3]);
  const Motion& motion = mb.derived;
  const int size8 = motion.uniform() ? 2 : 1;
  for (int q = 0; q < 4 && mb.on.chroma_hadamard; q += size8 == 2 ? 4 : 1) {
    const MotionVector vector[2] = {motion.mv[0][q], motion.mv[1][q]};
    const int ref[2] = {motion.ref[0][q], motion.ref[1][q]};
    cost += chroma_prediction_cost(mb, vector, ref, q & 1, q >> 1, size8, size8, kNoCost);
  }
  if (mb.is_b) {
    // A bonus, for what is not sent.
    const uint32_t bonus = (10u >> mb.is_reference) * static_cast<uint32_t>(mb.lambda_pred);
    return cost > bonus ? cost - bonus : 0;
  }
  if (cost <= mb.pred_stop_cost[0]) return cost;
  const MotionVector v = motion.mv[0][0], p = mb.predictor[0][0];
  return cost + static_cast<uint32_t>((se_bits(v.x - p.x) + se_bits(v.y - p.y)) * mb.lambda_pred);
}

struct PartLayout {
  int width8, height8;
};
constexpr PartLayout kLayout[4] = {{2, 2}, {2, 1}, {1, 2}, {1, 1}};

// Searches the partitions of a shape one after the other, until their costs reach `limit`. Leaves the
// candidate in `inter` and its samples in `out`.
template <class Pel>
uint32_t search_shape(SliceMbContext<Pel>& mb, PartShape shape, uint32_t limit, InterCandidate& inter,
                      Pel* out) {
  const auto [width8, height8] = kLayout[shape];
  uint32_t sum = shape == kPart8x8 ? static_cast<uint32_t>(4 * mb.lambda_pred) << mb.is_b : 0;  // sub_mb_type
  inter.shape = shape;
  for (int y8 = 0; y8 < 2; y8 += height8)
    for (int x8 = 0; x8 < 2; x8 += width8) {
      predict_vectors(mb, x8, y8, width8, height8);
      WholeSampleMatch match[2];
      search_partition(mb, x8, y8, width8, height8, match);
      ListPrediction lists[2];
      for (int list = 0; list < mb.lists(); ++list)
        lists[list] = refine_match(mb, list, match[list], x8, y8, width8, height8);
      const uint32_t both =
          mb.is_b ? smooth_penalty(mb, bipredict(mb, lists, x8, y8, width8, height8)) : kNoCost;
      uint32_t cost;
      const Lists used = cheapest(lists, both, cost);
      sum += cost;
      if (sum >= limit) return kNoCost;
      const int quadrant = x8 + 2 * y8, at = 8 * x8 + 128 * y8;
      set_part(mb, inter, used, lists, quadrant, width8, height8);
      // The next partitions predict their vectors from this one.
      for (int list = 0; list < 2; ++list)
        mb.parts.set_list(list, quadrant, width8, height8, inter.motion.mv[list][quadrant],
                          inter.motion.ref[list][quadrant]);
      mb.pixel->copy.strided[width8](out + at, samples_of(mb, used) + at, 16, 16, 8 * height8);
    }
  return sum;
}

}  // namespace

template <class Pel>
void take_derived(SliceMbContext<Pel>& mb) {
  InterCandidate& inter = mb.inter.trial();
  inter.motion = mb.derived;
  inter.shape = mb.derived.uniform() ? kPart16x16 : kPart8x8;
  for (int list = 0; list < 2; ++list)
    for (int q = 0; q < 4; ++q) {
      const int ref = mb.derived.ref[list][q];
      inter.predictor[list][q] = ref >= 0 ? mb.predictor[list][ref] : MotionVector{};
    }
  predict_from(mb, mb.prediction[3]);
}

template <class Pel>
WholeChoice choose_inter_16x16(SliceMbContext<Pel>& mb) {
  predict_vectors(mb, 0, 0, 2, 2);
  uint32_t derived = derived_cost(mb);
  if (sizeof(Pel) == 1) derived = smooth_penalty(mb, derived);
  choose_starts_16x16(mb);
  WholeChoice choice = WholeChoice::kDerived;
  uint32_t best = derived;
  if (derived > mb.pred_stop_cost[0]) {
    WholeSearch search;
    search_partition(mb, 0, 0, 2, 2, search.match);
    for (int list = 0; list < mb.lists(); ++list)
      search.refined[list] = refine_match(mb, list, search.match[list], 0, 0, 2, 2);
    const uint32_t both = mb.is_b ? smooth_penalty(mb, bipredict(mb, search.refined, 0, 0, 2, 2)) : kNoCost;
    uint32_t cost;
    const Lists used = cheapest(search.refined, both, cost);
    if (cost < derived) {
      // Not sending a vector can make up for some difference.
      choice = derived < kNoCost && derived / 5 * 4 <= cost ? WholeChoice::kEither : WholeChoice::kSearched;
      best = cost;
      InterCandidate& inter = mb.inter.trial();
      inter.shape = kPart16x16;
      set_part(mb, inter, used, search.refined, 0, 2, 2);
      predict_from(mb, samples_of(mb, used));
    }
  }
  if (choice == WholeChoice::kDerived) take_derived(mb);
  mb.best_pred_cost = std::min(mb.best_pred_cost, best);
  remember_vectors(mb, mb.inter.trial().motion);
  return choice;
}

template <class Pel>
bool choose_partitions(SliceMbContext<Pel>& mb) {
  choose_starts_partitions(mb);
  uint32_t best = mb.on.fast_partitions ? mb.best_pred_cost : kNoCost;
  bool found = false;
  InterCandidate inter;
  alignas(64) Pel samples[256];
  for (const PartShape shape : {kPart16x8, kPart8x16, kPart8x8}) {
    // Where halves don't move by themselves, quadrants hardly do.
    if (shape == kPart8x8 && (mb.on.partitions < 2 || !found)) continue;
    const uint32_t cost = search_shape(mb, shape, best, inter, samples);
    if (cost >= best) continue;
    best = cost;
    found = true;
    mb.inter.trial() = inter;
    mb.pixel->copy.packed[kWidth16](mb.prediction[3], samples);
  }
  if (!found) return false;
  predict_from(mb, mb.prediction[3]);
  mb.best_pred_cost = std::min(mb.best_pred_cost, best);
  return true;
}

template <class Pel>
bool try_derived(SliceMbContext<Pel>& mb) {
  choose_starts_16x16(mb);
  predict_vectors(mb, 0, 0, 2, 2);
  const uint32_t cost = derived_cost(mb);
  if (cost >= kNoCost) return false;
  take_derived(mb);
  if (cost < mb.best_pred_cost) {
    mb.best_pred_cost = cost;
    remember_vectors(mb, mb.derived);
  }
  return true;
}

template <class Pel>
bool search_whole(SliceMbContext<Pel>& mb, WholeSearch& search) {
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost) return false;
  search_partition(mb, 0, 0, 2, 2, search.match);
  return true;
}

template <class Pel>
bool try_list(SliceMbContext<Pel>& mb, WholeSearch& search, int list) {
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost || search.match[list].ref < 0) return false;
  ListPrediction& refined = search.refined[list];
  refined = refine_match(mb, list, search.match[list], 0, 0, 2, 2);
  if (refined.cost() < mb.best_pred_cost) {
    mb.best_pred_cost = refined.cost();
    mb.records.hints[static_cast<size_t>(mb.address)].mv16x16[list] = refined.vector;
  }
  InterCandidate& inter = mb.inter.trial();
  inter.shape = kPart16x16;
  set_part(mb, inter, list == 0 ? kList0 : kList1, search.refined, 0, 2, 2);
  predict_from(mb, mb.prediction[list]);
  return true;
}

template <class Pel>
bool try_both_lists(SliceMbContext<Pel>& mb, const WholeSearch& search) {
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost || search.refined[0].ref < 0 || search.refined[1].ref < 0)
    return false;
  const uint32_t cost = bipredict(mb, search.refined, 0, 0, 2, 2);
  mb.best_pred_cost = std::min(mb.best_pred_cost, cost);
  InterCandidate& inter = mb.inter.trial();
  inter.shape = kPart16x16;
  set_part(mb, inter, kBoth, search.refined, 0, 2, 2);
  predict_from(mb, mb.prediction[2]);
  return true;
}

template <class Pel>
bool try_partitions(SliceMbContext<Pel>& mb, PartShape shape) {
  const uint32_t limit = mb.on.fast_partitions ? mb.best_pred_cost + mb.best_pred_cost / 16 : kNoCost;
  choose_starts_partitions(mb);
  const uint32_t sum = search_shape(mb, shape, limit, mb.inter.trial(), mb.prediction[3]);
  if (sum >= limit) return false;
  predict_from(mb, mb.prediction[3]);
  mb.best_pred_cost = std::min(mb.best_pred_cost, sum);
  return true;
}

template <class Pel>
void take_still(SliceMbContext<Pel>& mb) {
  mb.derived = {};
  if (!mb.is_b) mb.derived.set_list(1, 0, 2, 2, {}, -1);
  predict_derived_luma(mb, mb.prediction[3]);
  take_derived(mb);
  mb.best_pred_cost = 0;
}

#define H264OUT_INSTANTIATE(Pel)                                          \
  template WholeChoice choose_inter_16x16(SliceMbContext<Pel>&);          \
  template void take_derived(SliceMbContext<Pel>&);                       \
  template bool choose_partitions(SliceMbContext<Pel>&);                  \
  template bool try_derived(SliceMbContext<Pel>&);                        \
  template bool search_whole(SliceMbContext<Pel>&, WholeSearch&);         \
  template bool try_list(SliceMbContext<Pel>&, WholeSearch&, int);        \
  template bool try_both_lists(SliceMbContext<Pel>&, const WholeSearch&); \
  template bool try_partitions(SliceMbContext<Pel>&, PartShape);          \
  template void take_still(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

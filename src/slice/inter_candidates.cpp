/*
 * Builds the inter candidates of a macroblock, from derived motion to partitions with their own
 * lists, and compares them by prediction cost. The motion goes to mb.inter.trial(); samples stay
 * in mb.prediction, where 0 to 2 belong to list 0, list 1 and both, and 3 takes derived or
 * assembled predictions. mb.best_pred_cost carries the lowest cost from one call to the next and
 * lets later searches end early. search_16x16() has to run before try_unipred_16x16() and
 * try_bipred_16x16(), which read mb.whole; the fast forms do their own searching.
 */
#include "slice/inter_candidates.h"

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"
#include "slice/motion_candidates.h"
#include "slice/mv_prediction.h"
#include "slice/part_search.h"
#include "slice/subpel.h"

namespace h264out {
namespace {

template <class Pixel>
constexpr bool kIsDeep = sizeof(Pixel) == 2;

template <class Pixel>
void predict_from(SliceMbContext<Pixel>& mb, const Pixel* samples) {
  mb.luma.trial().job.pred = mb.luma.best().job.pred = samples;
}

// The average of two predictions smooths film grain away, so it costs more where grain is to be kept.
template <class Pixel>
uint32_t with_grain_penalty(const SliceMbContext<Pixel>& mb, uint32_t cost) {
  // kNoCost passes unchanged, since it must stay recognisable. With FGOStrength 64, a cost of 800
  // rises by 64 * 800 / 512 = 100 to 900.
  if (!mb.is_b || mb.picture->source->type_request == kRequestWeighted || cost >= kNoCost) return cost;
  return cost + static_cast<uint32_t>(mb.params->settings.FGOStrength) * cost / 512;
}

enum Lists { kList0, kList1, kBothLists };  // also the index of their samples in mb.prediction

struct ListChoice {
  Lists lists;
  uint32_t cost;

  bool uses(int list) const { return lists == kBothLists || lists == list; }
};

// At equal cost one list is preferred to two, and list 0 to list 1.
ListChoice cheapest(uint32_t cost0, uint32_t cost1, uint32_t both) {
  // Costs of 510, 500 and 500 give list 1. In P macroblocks the callers leave the last two at
  // kNoCost, so list 0 is chosen.
  if (cost0 <= cost1 && cost0 <= both) return {kList0, cost0};
  return cost1 <= both ? ListChoice{kList1, cost1} : ListChoice{kBothLists, both};
}

// Writes both lists, because the candidate is reused and may hold motion of an earlier shape. A
// negative reference marks an unused list and would index outside mb.predictor.
template <class Pixel>
void set_part(const SliceMbContext<Pixel>& mb, InterCandidate& inter, const Part& part,
              const ListChoice& choice, const Match (&matches)[2]) {
  for (int list = 0; list < 2; ++list) {
    const Match match = choice.uses(list) ? matches[list] : Match{};
    inter.motion.set(list, part, match.vector, match.ref);
    if (match.ref >= 0) inter.predictor[list][part.quadrant()] = mb.predictor[list][match.ref];
  }
}

template <class Pixel>
MbSearchHint& own_hint(SliceMbContext<Pixel>& mb) {
  return mb.records.hints[static_cast<size_t>(mb.address)];
}

template <class Pixel>
void remember_vectors(SliceMbContext<Pixel>& mb, const Motion& motion) {
  for (int list = 0; list < 2; ++list) own_hint(mb).mv16x16[list] = motion.mv[list][0];
}

// Makes the macroblock's derived motion the candidate at hand, and predicts its luma.
template <class Pixel>
void take_derived(SliceMbContext<Pixel>& mb) {
  // Uniform motion is predicted as one block rather than four. The predictor is kept because a P
  // macroblock that turns out to have levels is not skipped, but coded as an ordinary inter
  // macroblock.
  InterCandidate& inter = mb.inter.trial();
  inter.motion = mb.derived;
  inter.derived = true;
  inter.shape = mb.derived.uniform() ? kPart16x16 : kPart8x8;
  for (int list = 0; list < 2; ++list)
    if (const int ref = mb.derived.ref[list][0]; ref >= 0) inter.predictor[list][0] = mb.predictor[list][ref];
  predict_candidate_luma(mb);
}

template <class Pixel>
uint32_t derived_chroma_cost(SliceMbContext<Pixel>& mb) {
  const Motion& motion = mb.derived;
  uint32_t cost = 0;
  for (const Part& part : parts_of(mb.inter.trial().shape)) {
    const int q = part.quadrant();
    const MotionVector vectors[2] = {motion.mv[0][q], motion.mv[1][q]};
    const int refs[2] = {motion.ref[0][q], motion.ref[1][q]};
    cost += chroma_prediction_cost(mb, part, vectors, refs);
  }
  return cost;
}

// Makes the skipped or direct macroblock the candidate at hand. Returns the cost of its prediction, or
// kNoCost if there is none.
template <class Pixel>
uint32_t evaluate_skip_direct(SliceMbContext<Pixel>& mb) {
  if (!(mb.is_b ? derive_b_direct(mb) : derive_p_skip(mb))) return kNoCost;
  take_derived(mb);
  uint32_t cost = mb.metric->packed[kWidth16](mb.source[0], mb.luma.trial().job.pred);
  if (mb.on.chroma_hadamard) cost += derived_chroma_cost(mb);
  if (mb.is_b) {
    // A bonus for the motion that is not sent.
    constexpr uint32_t kBonusBits = 10;
    // Ten bits are credited in pictures that are not references, five in those that are: with
    // lambda_pred 6 that is 60 or 30. The cost is unsigned, so a larger bonus gives 0 instead of
    // wrapping.
    const uint32_t bonus = (kBonusBits >> mb.is_reference) * mb.lambda_pred;
    return cost > bonus ? cost - bonus : 0;
  }
  // Above the stop cost, P motion is charged as if its vector were sent. Vector (0, 0) with
  // predictor (3, -1) takes 5 + 3 = 8 bits.
  if (cost <= mb.pred_stop_cost[0]) return cost;
  const MotionVector v = mb.derived.mv[0][0], p = mb.predictor[0][0];
  return cost + (se_bits(v.x - p.x) + se_bits(v.y - p.y)) * mb.lambda_pred;
}

// What the best candidate's bits cost, which partitions have to make up for.
template <class Pixel>
uint32_t rate_of_best(const SliceMbContext<Pixel>& mb) {
  // Computed in 64 bits and capped, so that a large bit count cannot wrap round to a small limit.
  // With lambda_mode 5 and 120 bits it is 600, or 1200 with Hadamard.
  const uint64_t cost = uint64_t{mb.lambda_mode} * mb.best_bits << mb.on.hadamard;
  return static_cast<uint32_t>(std::min<uint64_t>(cost, kNoCost));
}

// What the types of four quadrants take.
template <class Pixel>
uint32_t quadrants_cost(const SliceMbContext<Pixel>& mb) {
  // One bit for each quadrant in P and two in B: lambda_pred 6 gives 24 or 48.
  return 4 * mb.lambda_pred << mb.is_b;
}

// Searches for the partitions of a shape one after the other, adding their costs to `sum`, until that reaches
// `limit`: then it returns kNoCost. Leaves the candidate in `inter` and its prediction in `samples`.
template <class Pixel>
uint32_t search_shape(SliceMbContext<Pixel>& mb, PartShape shape, uint32_t sum, uint32_t limit,
                      InterCandidate& inter, Pixel* samples) {
  inter.shape = shape;
  inter.derived = false;
  for (const Part& part : parts_of(shape)) {
    // inter.motion already holds the partitions before this one, on which vector prediction inside
    // a macroblock depends. So set_part() has to run before the next round.
    predict_vectors(mb, inter.motion, part);
    Match found[2];
    search_partition(mb, part, found);
    uint32_t cost[3] = {kNoCost, kNoCost, kNoCost};
    for (int list = 0; list < mb.lists(); ++list) cost[list] = refine_match(mb, part, list, found[list]);
    if (mb.is_b) {
      cost[kBothLists] = measure_bipred(mb, part, found);
      if (!kIsDeep<Pixel>) cost[kBothLists] = with_grain_penalty(mb, cost[kBothLists]);
    }
    const ListChoice choice = cheapest(cost[0], cost[1], cost[2]);
    sum += choice.cost;
    // The sum never falls, so the remaining partitions cannot help. Candidate and samples are then
    // incomplete, and the caller must not use them.
    if (limit <= sum) return kNoCost;
    set_part(mb, inter, part, choice, found);
    mb.pixel->copy.strided[part.width8](samples + part.at(), mb.prediction[choice.lists] + part.at(), 16, 16,
                                        8 * part.height8);
  }
  return sum;
}

}  // namespace

template <class Pixel>
bool try_skip(SliceMbContext<Pixel>& mb) {
  predict_vectors(mb, mb.derived, kWholeMb);
  const uint32_t cost = evaluate_skip_direct(mb);
  if (cost >= kNoCost) return false;
  // A candidate dearer than the best still counts as found and can be coded; only the stored cost
  // and vectors are left alone.
  if (cost < mb.best_pred_cost) {
    mb.best_pred_cost = cost;
    remember_vectors(mb, mb.derived);
  }
  return true;
}

template <class Pixel>
bool search_16x16(SliceMbContext<Pixel>& mb) {
  // mb.whole is not filled if this returns early, but the functions that read it test the same
  // condition, and best_pred_cost only falls in between.
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost) return false;
  choose_16x16_candidates(mb);
  search_partition(mb, kWholeMb, mb.whole);
  return true;
}

template <class Pixel>
bool try_unipred_16x16(SliceMbContext<Pixel>& mb, int list) {
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost || mb.whole[list].ref < 0) return false;
  const uint32_t cost = refine_match(mb, kWholeMb, list, mb.whole[list]);
  if (cost < mb.best_pred_cost) {
    mb.best_pred_cost = cost;
    own_hint(mb).mv16x16[list] = mb.whole[list].vector;
  }
  InterCandidate& inter = mb.inter.trial();
  inter.shape = kPart16x16;
  inter.derived = false;
  set_part(mb, inter, kWholeMb, {static_cast<Lists>(list), cost}, mb.whole);
  predict_from(mb, mb.prediction[list]);
  return true;
}

template <class Pixel>
bool try_bipred_16x16(SliceMbContext<Pixel>& mb) {
  if (mb.pred_stop_cost[0] >= mb.best_pred_cost || mb.whole[0].ref < 0 || mb.whole[1].ref < 0) return false;
  const uint32_t cost = measure_bipred(mb, kWholeMb, mb.whole);
  mb.best_pred_cost = std::min(mb.best_pred_cost, cost);
  InterCandidate& inter = mb.inter.trial();
  inter.shape = kPart16x16;
  inter.derived = false;
  set_part(mb, inter, kWholeMb, {kBothLists, cost}, mb.whole);
  predict_from(mb, mb.prediction[kBothLists]);
  return true;
}

template <class Pixel>
bool try_partition(SliceMbContext<Pixel>& mb, PartShape shape) {
  // Partitions may cost a little more than the best prediction, but only a part of what the best candidate's
  // bits do.
  uint32_t limit = kNoCost;
  // With a best prediction of 1600 and a best rate of 4800, the limit is the smaller of 1700 and
  // 1500. The products are taken in 64 bits, since either cost may be as large as kNoCost.
  if (mb.on.fast_sub_blocks)
    limit = static_cast<uint32_t>(
        std::min(uint64_t{17} * mb.best_pred_cost / 16, uint64_t{5} * rate_of_best(mb) / 16));
  choose_partition_candidates(mb);
  const uint32_t sum = search_shape(mb, shape, shape == kPart8x8 ? quadrants_cost(mb) : 0, limit,
                                    mb.inter.trial(), mb.prediction[3]);
  // The limit is never above kNoCost, so this also catches a search that gave up. The trial motion
  // may have been overwritten by then.
  if (sum >= limit) return false;
  predict_from(mb, mb.prediction[3]);
  mb.best_pred_cost = std::min(mb.best_pred_cost, sum);
  return true;
}

template <class Pixel>
bool try_16x16_fast(SliceMbContext<Pixel>& mb) {
  predict_vectors(mb, mb.derived, kWholeMb);
  uint32_t best = evaluate_skip_direct(mb);
  if (!kIsDeep<Pixel>) best = with_grain_penalty(mb, best);
  if (best > mb.pred_stop_cost[0]) {
    choose_16x16_candidates(mb);
    search_partition(mb, kWholeMb, mb.whole);
    uint32_t cost[3] = {kNoCost, kNoCost, kNoCost};
    for (int list = 0; list < mb.lists(); ++list)
      cost[list] = refine_match(mb, kWholeMb, list, mb.whole[list]);
    if (mb.is_b) cost[kBothLists] = with_grain_penalty(mb, measure_bipred(mb, kWholeMb, mb.whole));
    const ListChoice choice = cheapest(cost[0], cost[1], cost[2]);
    // At equal cost the derived motion stays, which evaluate_skip_direct() has already put in the
    // trial slot.
    if (choice.cost < best) {
      best = choice.cost;
      InterCandidate& inter = mb.inter.trial();
      inter.shape = kPart16x16;
      inter.derived = false;
      set_part(mb, inter, kWholeMb, choice, mb.whole);
      predict_from(mb, mb.prediction[choice.lists]);
    }
  }
  if (best >= kNoCost) return false;
  mb.best_pred_cost = std::min(mb.best_pred_cost, best);
  remember_vectors(mb, mb.inter.trial().motion);
  return true;
}

template <class Pixel>
bool try_partitions_fast(SliceMbContext<Pixel>& mb) {
  const uint32_t limit = mb.on.fast_sub_blocks ? std::min(mb.best_pred_cost, rate_of_best(mb) / 4) : kNoCost;
  choose_partition_candidates(mb);
  uint32_t cost = kNoCost;
  // Shapes are built apart from the trial slot and mb.prediction[3], so that one that fails leaves
  // an earlier success intact.
  InterCandidate inter;
  alignas(64) Pixel samples[256];
  for (const PartShape shape : {kPart8x8, kPart16x8, kPart8x16}) {
    const bool quadrants = shape == kPart8x8;
    if (quadrants && mb.on.sub_blocks != kPartitions8x8) continue;
    const uint32_t sum = search_shape(mb, shape, 0, limit, inter, samples);
    // If quadrants fail even without the cost of their types, larger parts are not tried. With
    // limit 1000, a sum of 990 and 24 for the types, the quadrants are dropped at 1014, but 16x8
    // and 8x16 still get their turn.
    if (quadrants && limit <= sum) return false;
    const uint32_t total = sum + (quadrants ? quadrants_cost(mb) : 0);
    if (total >= limit) continue;
    cost = total;
    mb.inter.trial() = inter;
    mb.pixel->copy.packed[kWidth16](mb.prediction[3], samples);
    // A shape with two parts that stays below the limit is taken, even if another one is cheaper.
    if (!quadrants) break;
  }
  if (cost == kNoCost) return false;
  predict_from(mb, mb.prediction[3]);
  mb.best_pred_cost = std::min(mb.best_pred_cost, cost);
  return true;
}

template <class Pixel>
void predict_skip_direct(SliceMbContext<Pixel>& mb) {
  mb.derived = {};
  if (!mb.is_b) mb.derived.set(1, kWholeMb, {}, -1);
  take_derived(mb);
  // No stop cost is below 0, so the 16x16 searches return at once if they are called afterwards.
  mb.best_pred_cost = 0;
}

// The templates are defined here and not in the header, so a function that is added there needs
// its line in this list too, or linking fails.
#define H264OUT_INSTANTIATE(Pixel)                                \
  template bool try_skip(SliceMbContext<Pixel>&);                 \
  template bool search_16x16(SliceMbContext<Pixel>&);             \
  template bool try_unipred_16x16(SliceMbContext<Pixel>&, int);   \
  template bool try_bipred_16x16(SliceMbContext<Pixel>&);         \
  template bool try_partition(SliceMbContext<Pixel>&, PartShape); \
  template bool try_16x16_fast(SliceMbContext<Pixel>&);           \
  template bool try_partitions_fast(SliceMbContext<Pixel>&);      \
  template void predict_skip_direct(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

#include "slice/part_search.h"

#include "slice/inter_prediction.h"
#include "slice/motion_search.h"
#include "slice/subpel.h"

namespace h264out {
namespace {

// List 1 need not search again what it shares with list 0.
template <class Pel>
int searched_references(const SliceMbContext<Pel>& mb, int list) {
  const RefLists& refs = *mb.refs;
  const int shared = list == 0 ? 0 : refs.candidates[0] << (mb.mbaff && mb.field);
  const int count = std::max(refs.count[list] - shared, 1);
  return mb.on.fast_references && !mb.is_reference ? std::min(count, 1 << mb.field) : count;
}

template <class Pel>
Match search_reference(const SliceMbContext<Pel>& mb, const Part& part, int list, int ref,
                       const VectorPredictors& neighbours, uint32_t expected) {
  if (mb.params->settings.ConstrainedME != 0 && mb.is_p && mb.refs->list[list][ref]->type == kPictureBRef)
    return {};
  const MotionVector predictor = neighbours.of(ref);
  return search_whole_samples(mb, part, list, ref, predictor,
                              choose_starts(mb, part, list, ref, neighbours, predictor), expected);
}

// Refines the matches that come near the best, drops the others, and returns the best.
template <class Pel>
Match refine_best(SliceMbContext<Pel>& mb, const Part& part, int list, std::span<Match> matches) {
  uint32_t least = kNoCost;
  for (const Match& match : matches) least = std::min(least, match.cost());
  Match best;
  for (Match& match : matches) {
    // The first reference is the one that neighbours can skip with.
    if (match.cost() > raised(least, mb.on.effort.refine_share + (match.ref == 0 ? 8 : 0))) match = {};
    if (match.ref < 0) continue;
    if (mb.on.subpel > 0 || mb.on.hadamard)
      match = refine_match(mb, part, list, match, mb.source[0], mb.lambda_pred);
    if (match.cost() < best.cost()) best = match;
  }
  return best;
}

template <class Pel>
void note_parts(SliceMbContext<Pel>& mb, int list, const Match& match) {
  uint16_t* const sads = mb.part_sad[list];
  uint16_t before[8];
  std::copy_n(sads, 8, before);
  mb.pixel->sad_with_part_minima(mb.source[0],
                                 reference_luma(mb, list, match.ref, match.vector.x / 4, match.vector.y / 4),
                                 mb.step[0], sads);
  for (int i = 0; i < 8; ++i)
    mb.part_ref[list][i] = sads[i] < before[i] ? static_cast<uint8_t>(match.ref) : mb.part_ref[list][i];
}

template <class Pel>
Match search_whole(SliceMbContext<Pel>& mb, int list) {
  const VectorPredictors neighbours = predictors_of(mb, mb.derived, kWholeMb, list);
  const Effort& effort = mb.on.effort;
  const std::span<Match> found(mb.whole[list], static_cast<size_t>(searched_references(mb, list)));
  std::ranges::fill(found, Match{});
  int& best = mb.best_ref[list] = 0;
  for (int ref = 0; ref < std::ssize(found); ++ref) {
    // Both fields of the nearest frame are always searched.
    const uint32_t least = found[best].cost();
    if (ref > mb.field &&
        (least < pred_cost_of(mb, effort.reference_bits) ||
         (ref > 1 + mb.field && found[ref - 1].cost() > raised(least, effort.reference_share))))
      break;
    found[ref] = search_reference(mb, kWholeMb, list, ref, neighbours,
                                  mb.expected_cost << (ref == 0           ? 0
                                                       : mb.on.fast_inter ? 3
                                                                          : 1));
    if (found[ref].cost() < least) best = ref;
  }
  MbSearchHint& hint = mb.records.hints[static_cast<size_t>(mb.address)];
  hint.mv16x16[list] = found[0].vector;
  hint.best_cost = std::min(hint.best_cost, found[0].cost());

  std::fill_n(mb.part_sad[list], 8, UINT16_MAX);
  std::fill_n(mb.part_ref[list], 8, best);
  for (const Match& match : found)
    if (match.ref >= 0 && found.size() > 1 && mb.on.partitions > 0) note_parts(mb, list, match);
  const Match refined = refine_best(mb, kWholeMb, list, found);
  best = std::max(refined.ref, 0);
  return refined;
}

// A partition is searched where the whole macroblock has fared well, and where that fits the partition best.
template <class Pel>
Match search_partition(SliceMbContext<Pel>& mb, const Motion& decided, const Part& part, int list) {
  const VectorPredictors neighbours = predictors_of(mb, decided, part, list);
  const int own = mb.part_ref[list][part.quadrants() == 1 ? part.quadrant()
                                    : part.width8 == 1    ? 4 + part.x8
                                                          : 6 + part.y8];
  const uint32_t expected =
      mb.expected_cost * static_cast<uint32_t>(part.quadrants()) * (mb.on.fast_partitions ? 8 : 2) / 4;
  const int count = searched_references(mb, list);
  size_t searched = 0;
  for (int ref = 0; ref < count; ++ref)
    if (ref == mb.best_ref[list] || ref == own || (!mb.on.fast_references && mb.whole[list][ref].ref >= 0))
      mb.of_part[searched++] = search_reference(mb, part, list, ref, neighbours, expected);
  return refine_best(mb, part, list, {mb.of_part, searched});
}

template <class Pel>
uint32_t cost_of_both(SliceMbContext<Pel>& mb, const Part& part, const Match (&list)[2]) {
  const int ref[2] = {list[0].ref, list[1].ref};
  combine_luma(mb, mb.prediction[2], mb.prediction[0], mb.prediction[1], part, ref);
  const uint32_t distortion = mb.metric->strided[part.width8](
      mb.source[0] + part.at(), mb.prediction[2] + part.at(), 16, 16, 8 * part.height8);
  return smooth_penalty(mb, distortion + list[0].motion_cost + list[1].motion_cost);
}

// Two matches that are the best by themselves need not make the best average: each is refined again, to make
// up for the errors of the other.
template <class Pel>
PartChoice predict_from_both(SliceMbContext<Pel>& mb, const Part& part, const Match (&found)[2]) {
  const auto predict = [&](int list, const Match& match) {
    predict_luma(mb, mb.prediction[list], part, list, match.ref, match.vector);
  };
  PartChoice choice{{found[0], found[1]}};
  for (int list = 0; list < 2; ++list) predict(list, found[list]);
  choice.cost = cost_of_both(mb, part, choice.list);
  if (mb.on.subpel == 0 || mb.picture->weights.used ||
      choice.cost > raised(std::min(found[0].cost(), found[1].cost()), 4))
    return choice;
  const int rounds = (part.is_whole() ? 2 : 0) + (mb.on.fast_inter ? 0 : 2);
  for (int round = 0; round < rounds; ++round) {
    const int list = round & 1;
    alignas(64) Pel target[256];
    mb.pixel->mirror(target, mb.source[0], mb.prediction[1 - list], mb.max_luma);
    PartChoice trial = choice;
    trial.list[list] = refine_match(mb, part, list, choice.list[list], target, 2 * mb.lambda_pred);
    if (trial.list[list].vector == choice.list[list].vector) continue;
    predict(list, trial.list[list]);
    trial.cost = cost_of_both(mb, part, trial.list);
    if (trial.cost < choice.cost)
      choice = trial;
    else
      predict(list, choice.list[list]);
  }
  return choice;
}

}  // namespace

template <class Pel>
PartChoices search_part(SliceMbContext<Pel>& mb, const Motion& decided, const Part& part) {
  PartChoices choices;
  Match found[2];
  if (part.is_whole()) mb.expected_cost = expected_cost(mb);
  for (int list = 0; list < mb.lists(); ++list) {
    found[list] = part.is_whole() ? search_whole(mb, list) : search_partition(mb, decided, part, list);
    choices.of[list].list[list] = found[list];
    choices.of[list].cost = found[list].cost();
  }
  if (found[0].ref >= 0 && found[1].ref >= 0) choices.of[2] = predict_from_both(mb, part, found);
  return choices;
}

template PartChoices search_part(SliceMbContext<uint8_t>&, const Motion&, const Part&);
template PartChoices search_part(SliceMbContext<uint16_t>&, const Motion&, const Part&);

}  // namespace h264out

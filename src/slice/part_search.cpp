#include "slice/part_search.h"

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"
#include "slice/motion_candidates.h"
#include "slice/motion_search.h"

namespace h264out {
namespace {

// Rounds to the nearest whole sample, and halves away from 0.
MotionVector whole_samples(const MotionWindow& window, MotionVector quarter) {
  const auto rounded = [](int v) { return (v >= 0 ? v + 2 : v - 2) / 4; };
  return window.clamped(rounded(quarter.x), rounded(quarter.y));
}

// The luma of a reference as the search sees it, with its explicit weight.
template <class Pixel>
const Pixel* searched_plane(const SliceMbContext<Pixel>& mb, int list, int ref) {
  const DpbPicture& picture = *mb.refs->list[list][ref];
  const bool weighted =
      mb.picture->weights.used && picture.weighted_y && weights_of(mb, list, ref).changes_luma();
  return static_cast<const Pixel*>(weighted ? picture.weighted_y : picture.planes.y);
}

// Searches for one partition in the references of both lists.
template <class Pixel>
class ReferenceLoop {
 public:
  ReferenceLoop(SliceMbContext<Pixel>& mb, const Part& part)
      : mb_(mb), part_(part), vector_costs_(mb.tools->vector_costs(mb.qp, weight_class(mb))) {
    std::fill_n(part_minima_, 8, UINT16_MAX);
  }

  void run(Match found[2]) {
    const int count0 = mb_.refs->count[0], count1 = mb_.refs->count[1];
    found[0] = found[1] = {};
    search_list(0, count0 - 1, found[0]);
    if (!mb_.is_b) return;
    found[1] = inherited(count1);
    // After the future pictures, list 1 holds those that have been searched as references of list 0.
    search_list(1, std::max(count1 - distinct_references(mb_, 0) - 1, 0), found[1]);
  }

 private:
  // The more a macroblock costs, the less its vectors count. A SATD is taken for twice the SAD, and for
  // more than that if it includes chroma. Each class spans costs of 1024.
  static int weight_class(const SliceMbContext<Pixel>& mb) {
    const uint64_t level = uint64_t{(8u >> mb.on.hadamard) - mb.on.chroma_hadamard} * mb.best_pred_cost >> 3;
    return static_cast<int>(std::min<uint64_t>(level >> (10 + mb.params->seq.bit_depth_luma_minus8), 3));
  }

  void search_list(int list, int last, Match& best) {
    last = last_reference(list, last);
    for (int ref = 0; ref <= last; ++ref)
      if (search_reference(list, ref, best)) return;
  }

  // The last reference that is worth a search.
  int last_reference(int list, int last) const {
    if (!mb_.on.fast_references) return last;
    if (part_.is_whole()) return std::max(last - 1 + mb_.is_reference, std::min<int>(mb_.field, last));
    const int record = part_.quadrants() == 1 ? part_.quadrant()
                       : part_.width8 == 1    ? 4 + part_.x8
                                              : 6 + part_.y8;
    const int found = mb_.records_of_whole[list].part[record].ref;
    return found < 0 ? last : found;
  }

  // Returns whether the match is so good that further references need no search.
  bool search_reference(int list, int ref, Match& best) {
    if (mb_.params->settings.ConstrainedME != 0 && mb_.is_p &&
        mb_.refs->list[list][ref]->type == kPictureBRef)
      return false;
    const DpbPicture& picture = *mb_.refs->list[list][ref];
    const bool other_parity = mb_.field && mb_.bottom_field != (&picture == picture.frame->fields[1]);
    const MotionWindow& window = other_parity ? mb_.other_parity_window : mb_.window;
    const MotionVector predictor = whole_samples(window, mb_.predictor[list][ref]);
    // The whole macroblock may cost what its cheapest neighbour does, and a part less.
    const auto sides = static_cast<uint32_t>(part_.width8 + part_.height8);
    const uint32_t early_stop =
        std::min(sides * mb_.min_neighbour_cost >> 2, mb_.me_stop_cap[part_.size_class()]);
    const ptrdiff_t at = (mb_.y + 8 * part_.y8) * mb_.step[0] + mb_.x + 8 * part_.x8;

    SearchCandidates& candidates = mb_.candidates[list][std::min(ref, 3)];
    candidates.vector[0] = predictor;
    for (int i = 1; other_parity && i < candidates.count; ++i)
      candidates.vector[i] = window.clamped(candidates.vector[i].x, candidates.vector[i].y);

    Match match;
    match.ref = ref;
    match.distortion = find_integer_vector<Pixel>(mb_, part_,
                                                  {searched_plane(mb_, list, ref) + at, vector_costs_, window,
                                                   predictor, early_stop, needs_coarse_grid(ref)},
                                                  candidates, part_minima_, match.vector);
    if (part_.is_whole()) record_parts(list, ref, match.distortion);

    if (best.ref >= 0 && match.distortion >= second_.cost()) return false;
    match.vector_cost =
        (se_bits(match.vector.x - predictor.x) + se_bits(match.vector.y - predictor.y) + 2 * ref_bits(ref)) *
        mb_.lambda_me;
    if (match.cost() < best.cost()) {
      second_ = best;
      best = match;
    } else if (match.cost() < second_.cost()) {
      second_ = match;
    }
    return mb_.on.fast_references && match.cost() < early_stop;
  }

  // Errors in reference pictures spread to others. So macroblocks of these are searched for more widely where
  // the neighbours are missing or were badly predicted themselves.
  bool needs_coarse_grid(int ref) const {
    if (!part_.is_whole() || !mb_.is_reference) return false;
    const bool alone = mb_.neighbour[kMbA] < 0 || mb_.neighbour[kMbB] < 0 || mb_.neighbour[kMbC] < 0;
    return alone || (ref == 0 && mb_.me_stop_cap[0] < mb_.min_neighbour_cost);
  }

  void record_parts(int list, int ref, uint32_t sad) {
    if (mb_.on.sub_blocks == kNoPartitions) return;
    PartRecords& records = mb_.records_of_whole[list];
    records.whole_sad = static_cast<uint16_t>(std::min<uint32_t>(records.whole_sad, sad));
    for (int i = mb_.on.sub_blocks == kPartitions8x8 ? 0 : 4; i < 8; ++i)
      if (part_minima_[i] < records.part[i].sad)
        records.part[i] = {static_cast<int16_t>(ref), part_minima_[i]};
  }

  // The match that list 1 begins with: the second best one of list 0, at its picture's place in list 1.
  Match inherited(int count1) const {
    if (second_.ref < 0) return {};
    // If a B picture has only past references, or only future ones, both lists hold the same pictures, but
    // with the first two exchanged.
    const bool swapped = distinct_references(mb_, 0) == 0 || distinct_references(mb_, 1) == 0;
    Match match = second_;
    match.ref = !swapped           ? second_.ref + distinct_references(mb_, 1)
                : second_.ref <= 1 ? 1 - second_.ref
                                   : second_.ref;
    if (match.ref >= count1) return {};
    match.vector_cost = 2 * ref_bits(match.ref) * mb_.lambda_me;
    return match;
  }

  SliceMbContext<Pixel>& mb_;
  const Part part_;
  const uint8_t* const vector_costs_;
  Match second_;  // the second best of both lists
  // The lowest differences of the parts, in all references of both lists so far.
  uint16_t part_minima_[8];
};

}  // namespace

template <class Pixel>
void search_partition(SliceMbContext<Pixel>& mb, const Part& part, Match found[2]) {
  ReferenceLoop<Pixel>(mb, part).run(found);
}

template void search_partition(SliceMbContext<uint8_t>&, const Part&, Match[2]);
template void search_partition(SliceMbContext<uint16_t>&, const Part&, Match[2]);

}  // namespace h264out

/*
 * Gathers the whole-sample vectors that a motion search starts from. Vectors of neighbouring
 * macroblocks go into the slot of reference 0 in each list, and the slots of the next references
 * are worked out from it, so finish_candidates has to run again after slot 0 changes. The count of
 * slot 0 in list 0 doubles as a flag: begin_search sets it to 0, which tells
 * choose_partition_candidates that nothing is gathered yet.
 */
#include "slice/motion_candidates.h"

#include "slice/mb_setup.h"

namespace h264out {
namespace {

constexpr int kMaxCandidates = std::size(SearchCandidates{}.vector);
constexpr int kSlots = 4;  // references with candidates of their own

// Adds the vector of a neighbour, whose best prediction has cost `cost`.
template <class Pixel>
void add_candidate(SliceMbContext<Pixel>& mb, uint32_t cost, MotionVector quarter_samples, int list) {
  SearchCandidates& slot = mb.candidates[list][0];
  if (slot.count == kMaxCandidates) return;
  const MotionVector v = mb.window.clamped(quarter_samples.x / 4, quarter_samples.y / 4);
  // Until a second vector is in the slot, the cost replaces the minimum. After that it can only
  // lower it.
  mb.min_neighbour_cost = slot.count > 1 ? std::min(mb.min_neighbour_cost, cost) : cost;
  // Index 0 is compared too, so a neighbour with vector 0 adds nothing to the zero that
  // choose_16x16_candidates puts there.
  if (std::find(slot.vector, slot.vector + slot.count, v) == slot.vector + slot.count)
    slot.vector[slot.count++] = v;
}

template <class Pixel>
void add_neighbour_candidates(SliceMbContext<Pixel>& mb) {
  static constexpr int8_t kAround[4][2] = {{-1, 0}, {0, -1}, {16, -1}, {-1, -1}};  // A, B, C, D
  int32_t neighbours[4];
  for (int i = 0; i < 4; ++i) neighbours[i] = locate(mb, kAround[i][0], kAround[i][1]).address;
  for (int list = 0; list < mb.lists(); ++list)
    for (const int32_t neighbour : neighbours) {
      if (neighbour < 0) continue;
      const MbSearchHint& hint = mb.records.hints[static_cast<size_t>(neighbour)];
      add_candidate(mb, hint.best_pred_cost, hint.mv16x16[list], list);
    }
}

// Derives the vectors for references further away, as if everything moved at a constant speed.
template <class Pixel>
void extrapolate_candidates(SliceMbContext<Pixel>& mb, int list, int references) {
  const SearchCandidates& first = mb.candidates[list][0];
  for (int r = 1; r < std::min(references, kSlots); ++r) {
    SearchCandidates& slot = mb.candidates[list][r];
    slot.count = first.count;
    for (int i = 0; i < first.count; ++i) {
      // Slot 1 repeats slot 0, and each further slot adds its vectors once more: (3, -1) becomes
      // (6, -2) for reference 2 and (9, -3) for reference 3, unless the window cuts them.
      const MotionVector before = r == 1 ? MotionVector{} : mb.candidates[list][r - 1].vector[i];
      slot.vector[i] = mb.window.clamped(before.x + first.vector[i].x, before.y + first.vector[i].y);
    }
  }
}

template <class Pixel>
void finish_candidates(SliceMbContext<Pixel>& mb) {
  const int count0 = mb.refs->count[0], count1 = mb.refs->count[1];
  const int past = std::min(distinct_references(mb, 0), count0);
  extrapolate_candidates(mb, 0, past);
  // Pictures on the other side of the current one say nothing about the speed.
  for (int r = std::max(past, 1); r < std::min(count0, kSlots); ++r)
    mb.candidates[0][r] = mb.candidates[0][0];
  if (!mb.is_b) return;
  const int future = std::min(distinct_references(mb, 1), count1);
  extrapolate_candidates(mb, 1, future);
  // After the future pictures, list 1 holds the past ones of list 0.
  const int last0 = std::min(count0, kSlots) - 1;
  // With one future picture, slots 1 and 2 of list 1 take slots 0 and 1 of list 0, whose last slot
  // is repeated if it has too few.
  for (int r = future; r < std::min(count1, kSlots); ++r)
    mb.candidates[1][r] = mb.candidates[0][std::min(r - future, last0)];
}

}  // namespace

template <class Pixel>
void choose_16x16_candidates(SliceMbContext<Pixel>& mb) {
  for (int list = 0; list < mb.lists(); ++list) {
    mb.candidates[list][0].vector[0] = {};
    mb.candidates[list][0].count = 1;
  }
  add_neighbour_candidates(mb);
  finish_candidates(mb);
}

template <class Pixel>
void choose_partition_candidates(SliceMbContext<Pixel>& mb) {
  const bool whole_was_searched = mb.candidates[0][0].count > 0;
  if (!whole_was_searched) choose_16x16_candidates(mb);
  const MbSearchHint& own = mb.records.hints[static_cast<size_t>(mb.address)];
  for (int list = 0; list < mb.lists(); ++list) {
    // At most four entries stay, so the vector added next is the fifth at the latest.
    mb.candidates[list][0].count = std::min(mb.candidates[list][0].count, 4);
    // The cost passed is the minimum itself, which therefore stays as it is.
    add_candidate(mb, mb.min_neighbour_cost, own.mv16x16[list], list);
  }
  finish_candidates(mb);
}

#define H264OUT_INSTANTIATE(Pixel)                               \
  template void choose_16x16_candidates(SliceMbContext<Pixel>&); \
  template void choose_partition_candidates(SliceMbContext<Pixel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

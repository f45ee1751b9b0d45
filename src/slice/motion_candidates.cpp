#include "slice/motion_candidates.h"

namespace h264out {
namespace {

template <class Pel>
void add(SliceMbContext<Pel>& mb, int list, MotionVector quarter, uint32_t cost) {
  SearchStart& start = mb.start[list][0];
  if (start.count == 8) return;
  mb.min_neighbour_cost = start.count > 1 ? std::min(mb.min_neighbour_cost, cost) : cost;
  const MotionVector v = mb.window.clamped(quarter.x / 4, quarter.y / 4);
  for (int i = 0; i < start.count; ++i)
    if (start.vector[i] == v) return;
  start.vector[start.count++] = v;
}

// Further references: things have moved on at the same speed.
template <class Pel>
void extrapolate(SliceMbContext<Pel>& mb, int list, int references) {
  const SearchStart& first = mb.start[list][0];
  for (int r = 1; r < std::min(references, 4); ++r) {
    SearchStart& start = mb.start[list][r];
    start.count = first.count;
    for (int i = 0; i < first.count; ++i) {
      const MotionVector before = r == 1 ? MotionVector{} : mb.start[list][r - 1].vector[i];
      start.vector[i] = mb.window.clamped(before.x + first.vector[i].x, before.y + first.vector[i].y);
    }
  }
}

template <class Pel>
void finish(SliceMbContext<Pel>& mb) {
  const RefLists& refs = *mb.refs;
  const int field_pairs = mb.mbaff && mb.field ? 2 : 1;
  const int past = refs.candidates[0] * field_pairs, future = refs.candidates[1] * field_pairs;
  const int near0 = std::min<int>(past, refs.count[0]);
  extrapolate(mb, 0, near0);
  // Pictures on the other side of the current one say nothing about the speed.
  for (int r = std::max(near0, 1); r < std::min<int>(refs.count[0], 4); ++r) mb.start[0][r] = mb.start[0][0];
  if (!mb.is_b) return;
  const int near1 = std::min<int>(future, refs.count[1]);
  extrapolate(mb, 1, near1);
  for (int r = std::max(near1, 1); r < std::min<int>(refs.count[1], 4); ++r)
    mb.start[1][r] = mb.start[0][r - near1];
}

}  // namespace

template <class Pel>
void choose_starts_16x16(SliceMbContext<Pel>& mb) {
  for (int list = 0; list < mb.lists(); ++list) {
    mb.start[list][0].vector[0] = {};  // the search puts its predictor there
    mb.start[list][0].count = 1;
    for (const int32_t neighbour : mb.neighbour) {
      if (neighbour < 0) continue;
      const MbSearchHint& hint = mb.records.hints[static_cast<size_t>(neighbour)];
      add(mb, list, hint.mv16x16[list], hint.best_cost);
    }
  }
  finish(mb);
}

template <class Pel>
void choose_starts_partitions(SliceMbContext<Pel>& mb) {
  const MbSearchHint& own = mb.records.hints[static_cast<size_t>(mb.address)];
  for (int list = 0; list < mb.lists(); ++list) {
    mb.start[list][0].count = std::min(mb.start[list][0].count, 4);
    add(mb, list, own.mv16x16[list], mb.min_neighbour_cost);
  }
  finish(mb);
}

#define H264OUT_INSTANTIATE(Pel)                           \
  template void choose_starts_16x16(SliceMbContext<Pel>&); \
  template void choose_starts_partitions(SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

#include "slice/motion_candidates.h"

namespace h264out {
namespace {

// In order counts; below 0 for a reference that is shown later.
template <class Pel>
int distance_of(const SliceMbContext<Pel>& mb, int list, int ref) {
  return mb.picture->poc - mb.refs->list[list][ref]->poc;
}

// Things move on at the same speed.
MotionVector scaled(MotionVector v, int to, int from) {
  if (from == 0) return v;
  const int factor = std::clamp(256 * to / from, -2048, 2048);
  return {static_cast<int16_t>(v.x * factor >> 8), static_cast<int16_t>(v.y * factor >> 8)};
}

// Nothing to the right and below has been searched in this picture yet, but it has in the reference.
template <class Pel>
void add_earlier_motion(const SliceMbContext<Pel>& mb, SearchStarts& starts, int list) {
  if (mb.mbaff) return;
  const DpbPicture& picture = *mb.refs->list[mb.is_b][0];
  const int32_t width = mb.syntax.width, count = mb.params->mb_map.area >> mb.field;
  for (const int32_t address : {mb.address + 1, mb.address + width}) {
    if (address >= count || picture.motion[address].ref_idx[0][0] != 0) continue;
    const MotionVector v = picture.motion[address].mv[0][0];
    starts.add(mb.is_b ? scaled(v, distance_of(mb, list, 0), distance_of(mb, 0, 0) - distance_of(mb, 1, 0))
                       : v);
  }
}

}  // namespace

template <class Pel>
SearchStarts choose_starts(const SliceMbContext<Pel>& mb, const Part& part, int list, int ref,
                           const VectorPredictors& neighbours, MotionVector predictor) {
  SearchStarts starts(mb.window);
  starts.add(predictor);
  if (mb.params->settings.SearchRange == 0) return starts;
  for (const NeighbourMotion* n : {&neighbours.a, &neighbours.b, &neighbours.c})
    if (n->ref == ref) starts.add(n->mv);
  if (!part.is_whole()) {
    const Match& whole = mb.whole[list][ref];
    if (whole.ref >= 0) starts.add(whole.vector);
    return starts;
  }
  starts.add({});
  const int before = ref > 0 ? list : 0;
  if (const Match& found = mb.whole[before][mb.best_ref[before]]; (ref > 0 || list > 0) && found.ref >= 0)
    starts.add(scaled(found.vector, distance_of(mb, list, ref), distance_of(mb, before, found.ref)));
  if (ref > 0) return starts;
  for (const int32_t address : {mb.neighbour[kMbA], mb.neighbour[kMbB], mb.neighbour[kMbC]})
    if (address >= 0) starts.add(mb.records.hints[static_cast<size_t>(address)].mv16x16[list]);
  if (!mb.on.hasty) add_earlier_motion(mb, starts, list);
  return starts;
}

template <class Pel>
uint32_t expected_cost(const SliceMbContext<Pel>& mb) {
  uint32_t least = kNoCost;
  for (const int32_t address : {mb.neighbour[kMbA], mb.neighbour[kMbB], mb.neighbour[kMbC]})
    if (address >= 0) least = std::min(least, mb.records.hints[static_cast<size_t>(address)].best_cost);
  const uint32_t noise = (mb.on.fast_inter ? 5 : 1) * mb.lambda_sad;
  return least == kNoCost ? noise : noise + raised(least, mb.on.fast_inter ? 40 : 0);
}

#define H264OUT_INSTANTIATE(Pel)                                                         \
  template SearchStarts choose_starts(const SliceMbContext<Pel>&, const Part&, int, int, \
                                      const VectorPredictors&, MotionVector);            \
  template uint32_t expected_cost(const SliceMbContext<Pel>&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

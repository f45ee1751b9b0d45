#include "slice/motion_search.h"

namespace h264out {
namespace {

template <class Pixel>
void check_candidates(VectorSearch<Pixel>& search, const SliceMbContext<Pixel>& mb,
                      const IntegerSearch<Pixel>& where, const SearchCandidates& candidates) {
  for (int i = 0; i < candidates.count; ++i) {
    search.test(candidates.vector[i]);
    if (search.cost() < where.early_stop) return;
  }
  if (!where.coarse_grid || search.cost() <= 2 * where.early_stop) return;
  search.test_all(mb.tools->coarse_grid, where.early_stop);
}

// Finds the vectors that may be searched for a macroblock.
template <class Pixel>
void set_windows(SliceMbContext<Pixel>& mb) {
  const InternalSettings& settings = mb.params->settings;
  const PlaneGeometry& luma = mb.params->luma;
  const int f = mb.field, range = settings.SearchRange;
  const bool outside = settings.OutOfPicMVs != 0;
  // The margins of an MBAFF picture suit either its frame or its fields.
  const int beyond_x = outside ? luma.margin / 2 : 0;
  const int beyond_y = outside && !mb.mbaff ? ((luma.margin / 2) >> f) / 2 : 0;
  mb.reach = {f - mb.x - beyond_x, beyond_x - mb.x - f + luma.aligned_width - 16, f - mb.y - beyond_y,
              beyond_y - mb.y - f + (luma.aligned_height >> f) - 16};
  MotionWindow& window = mb.window;
  window = {std::max(mb.reach.min_x, -range), std::min(mb.reach.max_x, range),
            std::max(mb.reach.min_y, -(range >> f)), std::min(mb.reach.max_y, range >> f)};
  // The window of a field macroblock at a border can be empty. Then only the vector 0 is left.
  if (window.min_x > window.max_x) window.min_x = window.max_x = 0;
  if (window.min_y > window.max_y) window.min_y = window.max_y = 0;

  mb.other_parity_window = window;
  if (outside) return;
  // A field macroblock keeps away from the borders, but may always stand still. Only 4:2:0 chroma of the
  // other parity, whose vectors are a quarter of a row off (Table 8-9), would take a row from outside.
  window = {std::min(window.min_x, 0), std::max(window.max_x, 0), std::min(window.min_y, 0),
            std::max(window.max_y, 0)};
  if (mb.chroma_format != kChroma420) mb.other_parity_window = window;
  mb.other_parity_window.min_x = window.min_x;
  mb.other_parity_window.max_x = window.max_x;
}

}  // namespace

template <class Pixel>
void begin_search(SliceMbContext<Pixel>& mb) {
  set_windows(mb);
  mb.min_neighbour_cost = kNoCost;
  mb.candidates[0][0].count = 0;  // gathered when a search needs them
  std::memset(mb.records_of_whole, 0xFF, sizeof(mb.records_of_whole));
  mb.whole[0] = mb.whole[1] = {};
  for (HalfSampleArea<Pixel>& area : mb.area) area.ref = -1;
}

template <class Pixel>
uint32_t find_integer_vector(const SliceMbContext<Pixel>& mb, const Part& part,
                             const IntegerSearch<Pixel>& where, const SearchCandidates& candidates,
                             uint16_t part_minima[8], MotionVector& best) {
  const bool records_parts = part.is_whole() && mb.on.sub_blocks != kNoPartitions;
  VectorSearch<Pixel> search(*mb.pixel, where.window,
                             {.source = mb.source[0] + part.at(),
                              .width = part.width8,
                              .height = 8 * part.height8,
                              .plane = where.plane,
                              .step = mb.step[0],
                              .column_costs = where.vector_costs - where.predictor.x,
                              .row_costs = where.vector_costs - where.predictor.y,
                              .cost_shift = mb.params->seq.bit_depth_luma_minus8,
                              .part_minima = records_parts ? part_minima : nullptr});
  check_candidates(search, mb, where, candidates);
  if (search.cost() >= where.early_stop) {
    // Where the candidates agree with the predictor, the best vector is near.
    constexpr int kNear = 10, kMaxPasses = 8;
    const uint32_t near_cost = static_cast<uint32_t>(where.vector_costs[kNear])
                               << mb.params->seq.bit_depth_luma_minus8;
    const bool at_border = mb.x + 8 * part.x8 <= 1 || mb.y + 8 * part.y8 <= 1;
    if (!at_border && search.vector_cost_sum() < near_cost * static_cast<uint32_t>(candidates.count)) {
      search.walk(kSmallDiamond, 2, kMaxPasses);
    } else {
      search.walk(kLargeDiamond, 3, kMaxPasses);
      search.walk(kSmallDiamond, 2, 1);
    }
  }
  best = search.best();
  return search.cost() - search.vector_cost(best);
}

#define H264OUT_INSTANTIATE(Pixel)                                                                         \
  template void begin_search(SliceMbContext<Pixel>&);                                                      \
  template uint32_t find_integer_vector(const SliceMbContext<Pixel>&, const Part&,                         \
                                        const IntegerSearch<Pixel>&, const SearchCandidates&, uint16_t[8], \
                                        MotionVector&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

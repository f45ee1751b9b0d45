#include "slice/motion_search.h"

namespace h264out {
namespace {

// Points around a centre, in the order in which they are tried. y grows downwards.
constexpr MotionVector kLargeDiamond[8] = {{0, 2},  {-1, 1}, {-2, 0}, {-1, -1},
                                           {0, -2}, {1, -1}, {2, 0},  {1, 1}};
constexpr MotionVector kSmallDiamond[4] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
constexpr int kMaxPasses = 8;

// The cost of a vector is a sum of absolute differences plus that of its own bits.
template <class Pixel>
class WholeSampleSearch {
 public:
  WholeSampleSearch(const SliceMbContext<Pixel>& mb, const Part& part, const IntegerSearch<Pixel>& search,
                    uint16_t* part_minima)
      : window_(mb.window),
        pixel_(*mb.pixel),
        source_(mb.source[0] + part.at()),
        plane_(search.plane),
        step_(mb.step[0]),
        width_(part.width8),
        height_(8 * part.height8),
        column_costs_(search.vector_costs - search.predictor.x),
        row_costs_(search.vector_costs - search.predictor.y),
        depth_(mb.params->seq.bit_depth_luma_minus8),
        part_minima_(part.is_whole() && mb.on.sub_blocks != kNoPartitions ? part_minima : nullptr) {}

  MotionVector best() const { return best_; }
  uint32_t cost() const { return cost_; }
  // The sum of the costs of the vectors that were tested, without the differences of samples. It leaves out
  // those that walk() tries around another.
  uint32_t vector_cost_sum() const { return vector_cost_sum_; }
  uint32_t vector_cost(MotionVector v) const { return scaled(column_costs_[v.x] + row_costs_[v.y]); }

  void test(MotionVector v) { compare(v, measure(v)); }

  // Tests the vectors that lie in the window, four at a time, until one costs less than `early_stop`.
  void test_all(std::span<const MotionVector> vectors, uint32_t early_stop) {
    MotionVector tested[4] = {};
    int count = 0;
    for (const MotionVector v : vectors) {
      if (!window_.holds(v.x, v.y, 1)) continue;
      tested[count++] = v;
      if (count < 4) continue;
      if (test_four(tested, count, early_stop)) return;
      count = 0;
    }
    if (count > 0) test_four(tested, count, early_stop);
  }

  // Moves from the best vector to the cheapest of the points around it, for as long as one of them is
  // cheaper. After a move only the points that lie ahead have to be tried.
  template <size_t N>
  void walk(const MotionVector (&points)[N], int margin, int passes) {
    uint32_t first = 0, count = N;
    while (passes-- > 0 && window_.holds(best_.x, best_.y, margin)) {
      const int moved = test_around(points, first, count);
      if (moved < 0) return;
      const uint32_t ahead = N == 8 && moved % 2 == 0 ? 2 : 1;
      first = static_cast<uint32_t>(moved) - ahead;
      count = 2 * ahead + 1;
    }
  }

 private:
  const Pixel* at(MotionVector v) const { return plane_ + v.y * step_ + v.x; }

  // Brings a cost to the depth of the samples.
  uint32_t scaled(int cost) const { return static_cast<uint32_t>(cost) << (sizeof(Pixel) == 1 ? 0 : depth_); }

  uint32_t measure(MotionVector v) const {
    return part_minima_ ? pixel_.sad_with_part_minima(source_, at(v), step_, part_minima_)
                        : pixel_.sad.strided[width_](source_, at(v), 16, step_, height_);
  }

  void compare(MotionVector v, uint32_t sad) {
    const uint32_t vector = vector_cost(v);
    vector_cost_sum_ += vector;
    if (sad + vector >= cost_) return;
    cost_ = sad + vector;
    best_ = v;
  }

  // Tests the first `count` of four vectors, and returns whether one costs less than `early_stop`. Those
  // behind it don't count, and must not lower the minima of the parts.
  bool test_four(const MotionVector (&v)[4], int count, uint32_t early_stop) {
    uint32_t sads[4];
    if (!part_minima_) {
      const Pixel* const blocks[4] = {at(v[0]), at(v[1]), at(v[2]), at(v[3])};
      pixel_.sad.four[width_](sads, source_, blocks, step_, height_);
    }
    for (int k = 0; k < count; ++k) {
      compare(v[k], part_minima_ ? measure(v[k]) : sads[k]);
      if (cost_ < early_stop) return true;
    }
    return false;
  }

  // Tests `count` points around the best vector so far, from number `first` on. Returns the number of the one
  // that is the new best, or -1. Most searches end after all points of one ring, so these have code of their
  // own, in which the points are constants.
  template <size_t N>
  int test_around(const MotionVector (&points)[N], uint32_t first, uint32_t count) {
    return count == N ? test_points(points, 0, N) : test_points(points, first, count);
  }

  template <size_t N>
  [[gnu::always_inline]] int test_points(const MotionVector (&points)[N], uint32_t first, uint32_t count) {
    const Pixel* const centre = at(best_);
    const uint8_t *const columns = column_costs_ + best_.x, *const rows = row_costs_ + best_.y;
    uint32_t lowest = cost_;
    int moved = -1;
#pragma GCC unroll 2
    for (uint32_t i = 0; i < count; i += 4) {
      const uint32_t tested = std::min(count - i, 4u);
      const Pixel* blocks[4];
      uint32_t sads[4], vectors[4];
#pragma GCC unroll 4
      for (uint32_t k = 0; k < 4; ++k) {
        const MotionVector point = points[(first + i + (k < tested ? k : 0)) % N];
        blocks[k] = centre + point.y * step_ + point.x;
        vectors[k] = scaled(columns[point.x] + rows[point.y]);
      }
      measure_blocks(blocks, tested, sads);
#pragma GCC unroll 4
      for (uint32_t k = 0; k < 4; ++k) {
        const uint32_t cost = sads[k < tested ? k : 0] + vectors[k];
        moved = cost < lowest ? static_cast<int>((first + i + k) % N) : moved;
        lowest = std::min(cost, lowest);
      }
    }
    if (moved < 0) return moved;
    cost_ = lowest;
    best_.x = static_cast<int16_t>(best_.x + points[moved].x);
    best_.y = static_cast<int16_t>(best_.y + points[moved].y);
    return moved;
  }

  // Measures the first `tested` of four blocks: one, or more where the others repeat the first.
  void measure_blocks(const Pixel* const (&blocks)[4], uint32_t tested, uint32_t (&sads)[4]) const {
    if (tested == 1) {
      sads[0] = part_minima_ ? pixel_.sad_with_part_minima(source_, blocks[0], step_, part_minima_)
                             : pixel_.sad.strided[width_](source_, blocks[0], 16, step_, height_);
    } else if (part_minima_) {
      pixel_.four_sads_with_part_minima(sads, source_, blocks, step_, part_minima_);
    } else {
      pixel_.sad.four[width_](sads, source_, blocks, step_, height_);
    }
  }

  const MotionWindow& window_;
  const PixelKernels<Pixel>& pixel_;
  const Pixel* const source_;
  const Pixel* const plane_;
  const ptrdiff_t step_;
  const int width_, height_;
  const uint8_t *const column_costs_, *const row_costs_;
  const int depth_;
  uint16_t* const part_minima_;
  MotionVector best_{};
  uint32_t cost_ = kNoCost;
  uint32_t vector_cost_sum_ = 0;
};

template <class Pixel>
void me_check_candidates(WholeSampleSearch<Pixel>& search, const SliceMbContext<Pixel>& mb,
                         const IntegerSearch<Pixel>& where, const SearchCandidates& candidates) {
  for (int i = 0; i < candidates.count; ++i) {
    search.test(candidates.vector[i]);
    if (search.cost() < where.early_stop) return;
  }
  if (!where.coarse_grid || search.cost() <= 2 * where.early_stop) return;
  search.test_all(mb.tools->coarse_grid, where.early_stop);
}

}  // namespace

template <class Pixel>
void begin_search(SliceMbContext<Pixel>& mb) {
  const InternalSettings& settings = mb.params->settings;
  const PlaneGeometry& luma = mb.params->luma;
  const int f = mb.field, range = settings.SearchRange;
  const bool outside = settings.OutOfPicMVs != 0;
  // The margins of an MBAFF picture suit either its frame or its fields.
  const int beyond_x = outside ? luma.margin / 2 : 0;
  const int beyond_y = outside && !mb.mbaff ? ((luma.margin / 2) >> f) / 2 : 0;
  mb.reach = {f - mb.x - beyond_x, beyond_x - mb.x - f + luma.aligned_width - 16, f - mb.y - beyond_y,
              beyond_y - mb.y - f + (luma.aligned_height >> f) - 16};
  mb.window = {std::max(mb.reach.min_x, -range), std::min(mb.reach.max_x, range),
               std::max(mb.reach.min_y, -(range >> f)), std::min(mb.reach.max_y, range >> f)};
  // The window of a field macroblock at a border can be empty. Then only the vector 0 is left.
  if (mb.window.min_x > mb.window.max_x) mb.window.min_x = mb.window.max_x = 0;
  if (mb.window.min_y > mb.window.max_y) mb.window.min_y = mb.window.max_y = 0;

  mb.min_neighbour_cost = kNoCost;
  mb.candidates[0][0].count = 0;  // gathered when a search needs them
  std::memset(mb.records_of_whole, 0xFF, sizeof(mb.records_of_whole));
  mb.whole[0] = mb.whole[1] = {};
  for (HalfSampleArea<Pixel>& area : mb.area) area.ref = -1;
}

template <class Pixel>
uint32_t me_integer_search(const SliceMbContext<Pixel>& mb, const Part& part,
                           const IntegerSearch<Pixel>& where, const SearchCandidates& candidates,
                           uint16_t part_minima[8], MotionVector& best) {
  WholeSampleSearch<Pixel> search(mb, part, where, part_minima);
  me_check_candidates(search, mb, where, candidates);
  if (search.cost() >= where.early_stop) {
    // Where the candidates agree with the predictor, the best vector is near.
    constexpr int kNear = 10;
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

#define H264OUT_INSTANTIATE(Pixel)                                                                       \
  template void begin_search(SliceMbContext<Pixel>&);                                                    \
  template uint32_t me_integer_search(const SliceMbContext<Pixel>&, const Part&,                         \
                                      const IntegerSearch<Pixel>&, const SearchCandidates&, uint16_t[8], \
                                      MotionVector&);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

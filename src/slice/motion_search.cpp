#include "slice/motion_search.h"

#include "slice/inter_prediction.h"

namespace h264out {
namespace {

using Pattern = MotionVector[4];
constexpr Pattern kCross = {{0, -1}, {-1, 0}, {1, 0}, {0, 1}};
constexpr Pattern kCorners = {{-1, -1}, {1, -1}, {-1, 1}, {1, 1}};
constexpr int kMaxSteps = 16;

// The search of one partition in one reference. Vectors are in whole samples; costs are sums of absolute
// differences plus that of the vector.
template <class Pel>
class WholeSampleSearch {
 public:
  WholeSampleSearch(const SliceMbContext<Pel>& mb, const Part& part, const Pel* reference,
                    MotionVector predictor)
      : window_(mb.window),
        sad_(mb.pixel->sad.strided[part.width8]),
        four_(mb.pixel->sad.four[part.width8]),
        source_(mb.source[0] + part.at()),
        reference_(reference),
        step_(mb.step[0]),
        height_(8 * part.height8),
        column_bits_(mb.tools->component_bits(predictor.x)),
        row_bits_(mb.tools->component_bits(predictor.y)),
        lambda_(mb.lambda_sad) {}

  MotionVector best() const { return best_; }
  uint32_t cost() const { return cost_; }
  uint32_t vector_cost(int x, int y) const { return (column_bits_[4 * x] + row_bits_[4 * y]) * lambda_ >> 7; }

  void test(MotionVector v) {
    const uint32_t cost =
        sad_(source_, reference_ + v.y * step_ + v.x, 16, step_, height_) + vector_cost(v.x, v.y);
    best_ = cost < cost_ ? v : best_;
    cost_ = std::min(cost, cost_);
  }

  // Returns whether any of the points was better than the best so far.
  template <const Pattern& kPattern>
  bool test_around(MotionVector centre, int radius) {
    const auto x = [&](uint32_t i) { return centre.x + radius * kPattern[i].x; };
    const auto y = [&](uint32_t i) { return centre.y + radius * kPattern[i].y; };
    const uint32_t before = cost_;
    if (!window_.holds(centre.x, centre.y, radius)) [[unlikely]] {
      for (uint32_t i = 0; i < 4; ++i) test(window_.clamped(x(i), y(i)));
      return cost_ < before;
    }
    const Pel* blocks[4];
    for (uint32_t i = 0; i < 4; ++i) blocks[i] = reference_ + y(i) * step_ + x(i);
    uint32_t sads[4], least = UINT32_MAX;
    four_(sads, source_, blocks, step_, height_);
    for (uint32_t i = 0; i < 4; ++i) least = std::min(least, (sads[i] + vector_cost(x(i), y(i))) << 2 | i);
    if (least >> 2 >= before) return false;
    cost_ = least >> 2;
    best_ = {static_cast<int16_t>(x(least & 3)), static_cast<int16_t>(y(least & 3))};
    return true;
  }

  // Downhill, sample by sample.
  void descend() {
    for (int steps = 0; steps < kMaxSteps && test_around<kCross>(best_, 1);) ++steps;
  }

  // Rays in eight directions, whose points lie the further apart the further out they are.
  bool test_star(int reach) {
    const MotionVector centre = best_;
    test_around<kCorners>(centre, 1);
    for (int radius = 2; radius <= reach; radius *= 2) {
      test_around<kCross>(centre, radius * 3 / 2);
      test_around<kCorners>(centre, radius);
    }
    return best_ != centre;
  }

 private:
  const MotionWindow& window_;
  typename BlockMetric<Pel>::Strided* const sad_;
  typename BlockMetric<Pel>::Four* const four_;
  const Pel* const source_;
  const Pel* const reference_;
  const ptrdiff_t step_;
  const int height_;
  const uint8_t *const column_bits_, *const row_bits_;
  const uint32_t lambda_;
  MotionVector best_{};
  uint32_t cost_ = kNoCost;
};

}  // namespace

template <class Pel>
void begin_search(SliceMbContext<Pel>& mb) {
  const InternalSettings& settings = mb.params->settings;
  const PlaneGeometry& luma = mb.params->luma;
  const int f = mb.field, range = settings.SearchRange;
  const bool outside = settings.OutOfPicMVs != 0;
  // The margins of an MBAFF picture suit either its frame or its fields.
  const int beyond_x = outside ? luma.margin / 2 : 0;
  const int beyond_y = outside && !mb.mbaff ? ((luma.margin / 2) >> f) / 2 : 0;
  const auto window = [&](int inset_x, int inset_y) {
    const int x = beyond_x - f - inset_x, y = beyond_y - f - inset_y;
    return MotionWindow{std::max(-mb.x - x, -range), std::min(luma.aligned_width - 16 - mb.x + x, range),
                        std::max(-mb.y - y, -(range >> f)),
                        std::min((luma.aligned_height >> f) - 16 - mb.y + y, range >> f)};
  };
  constexpr int kTaps = 4;  // that a fraction reads beyond its block
  mb.window = window(0, 0);
  // A field macroblock at a border, with no range or no room to move away from it.
  if (mb.window.min_x > mb.window.max_x) mb.window.min_x = mb.window.max_x = 0;
  if (mb.window.min_y > mb.window.max_y) mb.window.min_y = mb.window.max_y = 0;
  mb.centres = window(beyond_x > 0 ? 0 : kTaps, beyond_y > 0 ? 0 : kTaps);
  for (HalfSampleArea<Pel>& area : mb.area) area.ref = -1;
}

template <class Pel>
Match search_whole_samples(const SliceMbContext<Pel>& mb, const Part& part, int list, int ref,
                           MotionVector predictor, const SearchStarts& starts, uint32_t expected) {
  const DpbPicture& picture = *mb.refs->list[list][ref];
  const bool weighted =
      mb.picture->weights.used && picture.weighted_y && weights_of(mb, list, ref).changes_luma();
  const Pel* const plane = static_cast<const Pel*>(weighted ? picture.weighted_y : picture.planes.y);
  WholeSampleSearch<Pel> search(mb, part, plane + (mb.y + 8 * part.y8) * mb.step[0] + mb.x + 8 * part.x8,
                                predictor);
  for (const MotionVector start : starts.vectors()) search.test(start);

  const int range = mb.params->settings.SearchRange;
  if (range > 0) search.descend();
  if (range > 0 && search.cost() > expected) {
    const bool first = part.is_whole() && ref == 0;
    if (first && mb.is_reference && search.cost() / 3 > expected)
      for (const MotionVector v : mb.tools->coarse_grid)
        if (mb.window.holds(v.x, v.y)) search.test(v);
    if (search.test_star(std::min(range, !first ? 4 : mb.on.fast_inter ? 8 : 32))) search.descend();
  }

  const auto [x, y] = search.best();
  return {{static_cast<int16_t>(4 * x), static_cast<int16_t>(4 * y)},
          predictor,
          ref,
          search.cost() - search.vector_cost(x, y),
          search.vector_cost(x, y) + (reference_bits(ref) * mb.lambda_sad >> 7)};
}

#define H264OUT_INSTANTIATE(Pel)                                                                       \
  template void begin_search(SliceMbContext<Pel>&);                                                    \
  template Match search_whole_samples(const SliceMbContext<Pel>&, const Part&, int, int, MotionVector, \
                                      const SearchStarts&, uint32_t);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

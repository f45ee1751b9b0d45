#include "slice/subpel.h"

#include <array>

#include "slice/inter_prediction.h"
#include "slice/motion_search.h"

namespace h264out {
namespace {

// Offsets from a whole sample, in quarter samples, reach from -3 to 3.
constexpr int kReach = 3;

// The samples of the half-sample area from which a position is made: the average of two blocks, which
// are the same at whole and half samples.
struct AreaBlocks {
  int16_t first, second;
};

constexpr AreaBlocks area_blocks(int qx, int qy) {
  const int fx = qx & 3, fy = qy & 3;
  const auto at = [&](int plane, int dx, int dy) {
    return static_cast<int16_t>(kAreaOrigin + ((qy >> 2) + dy) * kAreaPitch + plane * kAreaPlane + (qx >> 2) +
                                dx);
  };
  enum { kG, kRight, kBelow, kCentre };
  if (fx % 2 == 0 && fy % 2 == 0) return {at(fx / 2 + fy, 0, 0), at(fx / 2 + fy, 0, 0)};
  // The two nearest whole or half samples (8.4.2.2.1).
  if (fy == 0) return {at(kG, fx == 3, 0), at(kRight, 0, 0)};
  if (fx == 0) return {at(kG, 0, fy == 3), at(kBelow, 0, 0)};
  if (fx == 2) return {at(kRight, 0, fy == 3), at(kCentre, 0, 0)};
  if (fy == 2) return {at(kBelow, fx == 3, 0), at(kCentre, 0, 0)};
  return {at(kRight, 0, fy == 3), at(kBelow, fx == 3, 0)};
}

constexpr auto kAreaBlocks = [] {
  std::array<std::array<AreaBlocks, 2 * kReach + 1>, 2 * kReach + 1> blocks{};
  for (int y = -kReach; y <= kReach; ++y)
    for (int x = -kReach; x <= kReach; ++x) blocks[y + kReach][x + kReach] = area_blocks(x, y);
  return blocks;
}();

// The half-sample area of a partition around a whole-sample vector. That of the whole macroblock serves its
// partitions too, where they have moved with it.
template <class Pel>
const Pel* half_sample_area(SliceMbContext<Pel>& mb, const Part& part, int list, int ref, MotionVector v) {
  HalfSampleArea<Pel>& whole = mb.area[list];
  const int width = 8 * part.width8, height = 8 * part.height8;
  const int x = 8 * part.x8 + v.x - whole.vector.x, y = 8 * part.y8 + v.y - whole.vector.y;
  if (whole.ref == ref && x >= 0 && x <= 16 - width && y >= 0 && y <= 16 - height)
    return whole.samples + x + kAreaPitch * y;

  HalfSampleArea<Pel>& area = part.is_whole() ? whole : mb.area[2];
  area.vector = v;
  area.ref = ref;
  mb.pixel->fill_half_sample_area(area.samples,
                                  reference_luma(mb, list, ref, 8 * part.x8 + v.x, 8 * part.y8 + v.y),
                                  mb.step[0], width, height, mb.max_luma);
  if (!mb.picture->weights.used) return area.samples;
  // Weights before the average of two half samples are nearly weights after it.
  const RefWeights weights = weights_of(mb, list, ref);
  for (int column = 0; column < kAreaPitch && weights.changes_luma(); column += 16)
    mb.pixel->weight_uni[kWidth16](area.samples + column, kAreaPitch, height + 8, weights.luma, 5,
                                   mb.max_luma);
  return area.samples;
}

// Measures offsets from a whole-sample vector, each of them once, and keeps the best.
template <class Pel>
class Refinement {
 public:
  // `predicted` is the offset of the predictor.
  Refinement(SliceMbContext<Pel>& mb, const Part& part, const Pel* area, const Pel* target,
             MotionVector predicted, uint32_t lambda)
      : averaged_(mb.metric->averaged[part.width8]),
        height_(8 * part.height8),
        area_(area),
        target_(target + part.at()),
        column_bits_(mb.tools->component_bits(predicted.x)),
        row_bits_(mb.tools->component_bits(predicted.y)),
        lambda_(lambda),
        grain_(sizeof(Pel) == 1 ? static_cast<uint32_t>(mb.params->settings.FGOStrength) : 0) {}

  MotionVector best() const {
    return {static_cast<int16_t>((best_ & 7) - kReach), static_cast<int16_t>((best_ >> 3 & 7) - kReach)};
  }
  uint32_t distortion() const { return (best_ >> 6) - vector_cost(best().x, best().y); }

  uint32_t test(int x, int y) {
    const auto column = static_cast<uint32_t>(x + kReach), row = static_cast<uint32_t>(y + kReach);
    if (std::max(column, row) > 2 * kReach) return kNoCost;
    const uint32_t index = 8 * row + column;
    if ((tested_ >> index & 1) != 0) return costs_[index];
    const AreaBlocks blocks = kAreaBlocks[row][column];
    uint32_t distortion =
        averaged_(target_, area_ + blocks.first, area_ + blocks.second, 16, kAreaPitch, height_);
    // Quarter samples lose film grain.
    if (grain_ != 0 && ((x | y) & 1) != 0) distortion += distortion * grain_ / 64;
    const uint32_t cost = distortion + vector_cost(x, y);
    tested_ |= uint64_t{1} << index;
    best_ = std::min(best_, cost << 6 | index);
    return costs_[index] = cost;
  }

  // The four points beside the best, and the corner between the better ones. Returns whether any is better.
  bool test_around(int step) {
    const uint32_t before = best_;
    const auto [x, y] = best();
    const uint32_t left = test(x - step, y), right = test(x + step, y);
    const uint32_t above = test(x, y - step), below = test(x, y + step);
    test(left < right ? x - step : x + step, above < below ? y - step : y + step);
    return best_ != before;
  }

 private:
  uint32_t vector_cost(int x, int y) const { return (column_bits_[x] + row_bits_[y]) * lambda_ >> 7; }

  typename BlockMetric<Pel>::Averaged* const averaged_;
  const int height_;
  const Pel* const area_;
  const Pel* const target_;
  const uint8_t *const column_bits_, *const row_bits_;
  const uint32_t lambda_, grain_;
  uint32_t best_ = UINT32_MAX;  // 64 x its cost + its index
  uint64_t tested_ = 0;
  uint32_t costs_[64];
};

// The distortion of a vector that stays as it is.
template <class Pel>
uint32_t measure(SliceMbContext<Pel>& mb, const Part& part, int list, const Match& match, const Pel* target) {
  const int ref[2] = {list == 0 ? match.ref : -1, list == 1 ? match.ref : -1};
  Pel* const block = mb.prediction[2];
  predict_luma(mb, block, part, list, match.ref, match.vector);
  combine_luma(mb, block, block, block, part, ref);
  return mb.metric->strided[part.width8](target + part.at(), block + part.at(), 16, 16, 8 * part.height8);
}

}  // namespace

template <class Pel>
Match refine_match(SliceMbContext<Pel>& mb, const Part& part, int list, const Match& match, const Pel* target,
                   uint32_t lambda) {
  Match refined = match;
  const MotionVector centre = rounded(match.vector);
  if (mb.on.subpel == 0 || !mb.centres.holds(centre.x, centre.y)) {
    refined.distortion = measure(mb, part, list, match, target);
  } else {
    const auto offset = [&](MotionVector v) {
      return MotionVector{static_cast<int16_t>(v.x - 4 * centre.x), static_cast<int16_t>(v.y - 4 * centre.y)};
    };
    const MotionVector start = offset(match.vector), predicted = offset(match.predictor);
    Refinement<Pel> search(mb, part, half_sample_area(mb, part, list, match.ref, centre), target, predicted,
                           lambda);
    search.test(start.x, start.y);
    search.test(predicted.x, predicted.y);
    if (target == mb.source[0] && search.best() == MotionVector{}) search.test_around(2);
    for (int steps = mb.on.fast_inter ? 2 : 4; steps > 0 && mb.on.subpel > 1 && search.test_around(1);)
      --steps;
    const auto [x, y] = search.best();
    refined.vector = {static_cast<int16_t>(4 * centre.x + x), static_cast<int16_t>(4 * centre.y + y)};
    refined.distortion = search.distortion();
  }
  refined.motion_cost =
      (mb.tools->vector_bits(refined.vector, match.predictor) + reference_bits(match.ref)) * mb.lambda_pred >>
      7;
  return refined;
}

#define H264OUT_INSTANTIATE(Pel) \
  template Match refine_match(SliceMbContext<Pel>&, const Part&, int, const Match&, const Pel*, uint32_t);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

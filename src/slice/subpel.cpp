#include "slice/subpel.h"

#include <array>

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"

namespace h264out {
namespace {

constexpr MotionVector kAround[8] = {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}};

// Offsets from a whole sample, in quarter samples, reach from -3 to 3.
constexpr int kReach = 3;

// The samples of the half-sample area from which a position is made: one block, or the average of two. The
// second offset is -1 at whole and half samples.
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
  if (fx % 2 == 0 && fy % 2 == 0) return {at((fx != 0) + 2 * (fy != 0), 0, 0), -1};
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

template <class Pel>
class Refinement {
 public:
  Refinement(SliceMbContext<Pel>& mb, int list, const WholeSampleMatch& match, int x8, int y8, int width8,
             int height8)
      : mb_(mb),
        list_(list),
        match_(match),
        x8_(x8),
        y8_(y8),
        width8_(width8),
        height8_(height8),
        size_(width8),
        height_(8 * height8),
        source_(mb.source[0] + 8 * x8 + 128 * y8),
        weights_(weights_of(mb, list, match.ref)),
        weighted_(weights_.changes_luma()),
        whole_(reference_luma(mb, list, match.ref, 8 * x8 + match.vector.x, 8 * y8 + match.vector.y)) {
    const MotionVector p = mb.predictor[list][match.ref];
    for (int d = -kReach; d <= kReach; ++d) {
      column_bits_[d + kReach] = se_bits(4 * match.vector.x + d - p.x) + 2 * ref_bits(match.ref);
      row_bits_[d + kReach] = se_bits(4 * match.vector.y + d - p.y);
    }
  }

  ListPrediction run() {
    best_.ref = match_.ref;
    place(best_, 0, 0);
    best_.distortion = match_.sad;
    lowest_sad_ = match_.sad;
    Pel* const out = mb_.prediction[list_] + 8 * x8_ + 128 * y8_;
    if (mb_.on.hadamard) {
      mb_.pixel->copy.strided[size_](out, whole_, 16, mb_.step[0], height_);
      weigh(out);
      best_.distortion = distortion(out, best_, kNoCost);
    }
    const int size = 4 - width8_ - height8_;
    if (mb_.on.subpel > 0 && mb_.window.holds(match_.vector.x, match_.vector.y, 5) &&
        mb_.pred_stop_cost[size] < best_.cost()) {
      area_ = half_sample_area();
      try_around(0, 0, 2);
      if (mb_.on.subpel > 1) try_around(offset_x_, offset_y_, 1);
    }
    if (offset_x_ != 0 || offset_y_ != 0)
      load(out, offset_x_, offset_y_);
    else
      mb_.pixel->copy.strided[size_](out, whole_, 16, mb_.step[0], height_);
    // Two lists are combined from what they were before they were weighted.
    mb_.plain_prediction[list_] = mb_.prediction[list_];
    if (weighted_) {
      Pel* const plain = mb_.unweighted[list_] + 8 * x8_ + 128 * y8_;
      mb_.pixel->copy.strided[size_](plain, out, 16, 16, height_);
      mb_.plain_prediction[list_] = mb_.unweighted[list_];
      weigh(out);
    }
    return best_;
  }

 private:
  // The area of the whole macroblock serves its partitions too, where they have moved with it.
  const Pel* half_sample_area() const {
    HalfSampleArea<Pel>& whole = mb_.area[list_];
    const MotionVector v = match_.vector;
    if (width8_ + height8_ < 4) {
      const int x = 8 * x8_ + v.x - whole.vector.x, y = 8 * y8_ + v.y - whole.vector.y;
      if (whole.ref == match_.ref && x >= 0 && x <= 16 - 8 * width8_ && y >= 0 && y <= 16 - height_)
        return whole.samples + x + kAreaPitch * y;
    }
    HalfSampleArea<Pel>& area = width8_ + height8_ == 4 ? whole : mb_.area[2];
    area.vector = v;
    area.ref = match_.ref;
    mb_.pixel->fill_half_sample_area(area.samples, whole_, mb_.step[0], 8 * width8_, height_, mb_.max_luma);
    return area.samples;
  }

  void place(ListPrediction& prediction, int dx, int dy) const {
    prediction.vector = {static_cast<int16_t>(4 * match_.vector.x + dx),
                         static_cast<int16_t>(4 * match_.vector.y + dy)};
    prediction.vector_cost =
        static_cast<uint32_t>((column_bits_[dx + kReach] + row_bits_[dy + kReach]) * mb_.lambda_pred);
  }

  void weigh(Pel* block) const {
    if (weighted_) mb_.pixel->weight_uni[size_](block, 16, height_, weights_.luma, 5, mb_.max_luma);
  }

  // The unweighted prediction at an offset in quarter samples.
  void load(Pel* out, int dx, int dy) const {
    const AreaBlocks blocks = kAreaBlocks[dy + kReach][dx + kReach];
    if (blocks.second < 0)
      mb_.pixel->copy.strided[size_](out, area_ + blocks.first, 16, kAreaPitch, height_);
    else
      mb_.pixel->copy.average[size_](out, area_ + blocks.first, area_ + blocks.second, 16, kAreaPitch,
                                     height_);
  }

  // Of a weighted prediction, with chroma where that counts.
  uint32_t distortion(const Pel* block, const ListPrediction& at, uint32_t limit) const {
    const uint32_t luma = mb_.metric->strided[size_](source_, block, 16, 16, height_);
    if (luma >= limit) return luma;
    const MotionVector vector[2] = {at.vector, at.vector};
    const int ref[2] = {list_ == 0 ? match_.ref : -1, list_ == 1 ? match_.ref : -1};
    return luma + chroma_prediction_cost(mb_, vector, ref, x8_, y8_, width8_, height8_, limit - luma);
  }

  uint32_t with_grain_penalty(uint32_t distortion, int step) const {
    const auto strength = static_cast<uint32_t>(mb_.params->settings.FGOStrength);
    return step == 1 && sizeof(Pel) == 1 ? distortion + distortion * strength / 64 : distortion;
  }

  void try_around(int x, int y, int step) {
    for (const MotionVector around : kAround) {
      const int dx = x + step * around.x, dy = y + step * around.y;
      ListPrediction trial = best_;
      place(trial, dx, dy);
      if (best_.cost() <= trial.vector_cost) continue;
      const uint32_t limit = best_.cost() - trial.vector_cost;
      if (!measure(trial, dx, dy, step, limit) || trial.distortion >= limit) continue;
      best_ = trial;
      offset_x_ = dx;
      offset_y_ = dy;
    }
  }

  uint32_t sad_at(int dx, int dy) const {
    const AreaBlocks blocks = kAreaBlocks[dy + kReach][dx + kReach];
    const BlockMetric<Pel>& sad = mb_.pixel->sad;
    if (weighted_) {
      alignas(64) Pel block[256];
      load(block, dx, dy);
      weigh(block);
      return sad.strided[size_](source_, block, 16, 16, height_);
    }
    if (blocks.second < 0) return sad.strided[size_](source_, area_ + blocks.first, 16, kAreaPitch, height_);
    return sad.averaged[size_](source_, area_ + blocks.first, area_ + blocks.second, 16, kAreaPitch, height_);
  }

  bool measure(ListPrediction& trial, int dx, int dy, int step, uint32_t limit) {
    const uint32_t sad = sad_at(dx, dy);
    if (!mb_.on.hadamard) {
      trial.distortion = with_grain_penalty(sad, step);
      return true;
    }
    // Only what is not clearly worse by its SAD is worth a transform.
    if (sad * (mb_.on.trial_coding ? 61 : 63) / 64 >= lowest_sad_) return false;
    lowest_sad_ = std::min(lowest_sad_, sad);
    alignas(64) Pel block[256];
    load(block, dx, dy);
    weigh(block);
    trial.distortion = with_grain_penalty(distortion(block, trial, limit), step);
    return true;
  }

  SliceMbContext<Pel>& mb_;
  const int list_;
  const WholeSampleMatch& match_;
  const int x8_, y8_, width8_, height8_;
  const int size_;  // BlockWidth
  const int height_;
  const Pel* const source_;
  const RefWeights weights_;
  const bool weighted_;
  const Pel* const whole_;
  int column_bits_[2 * kReach + 1], row_bits_[2 * kReach + 1];  // of vectors by their offset
  const Pel* area_ = nullptr;
  ListPrediction best_;
  int offset_x_ = 0, offset_y_ = 0;
  uint32_t lowest_sad_ = 0;
};

}  // namespace

template <class Pel>
ListPrediction refine_match(SliceMbContext<Pel>& mb, int list, const WholeSampleMatch& match, int x8, int y8,
                            int width8, int height8) {
  if (match.ref < 0) return {};
  return Refinement<Pel>(mb, list, match, x8, y8, width8, height8).run();
}

template <class Pel>
uint32_t chroma_prediction_cost(SliceMbContext<Pel>& mb, const MotionVector vector[2], const int ref[2],
                                int x8, int y8, int width8, int height8, uint32_t limit) {
  if (!mb.on.chroma_hadamard) return 0;
  const int wide = mb.chroma_width() / 2, high = mb.chroma_height() / 2, stride = mb.chroma_width();
  const int width = wide * width8, height = high * height8, at = wide * x8 + stride * high * y8;
  for (int list = 0; list < 2; ++list) {
    if (ref[list] < 0) continue;
    Pel* const out[2] = {mb.chroma_prediction[list][0], mb.chroma_prediction[list][1]};
    predict_chroma(mb, out, list, ref[list], vector[list], x8, y8, width8, height8);
  }
  uint32_t cost = 0;
  for (int c = 0; c < 2 && cost < limit; ++c) {
    Pel* const block = mb.chroma_prediction[0][c] + at;
    combine_chroma(mb, block, block, mb.chroma_prediction[1][c] + at, ref, c, width, height, stride);
    cost += mb.metric->strided[width >> 3](mb.source[c + 1] + at, block, stride, stride, height);
  }
  return cost;
}

template <class Pel>
uint32_t bipredict(SliceMbContext<Pel>& mb, const ListPrediction lists[2], int x8, int y8, int width8,
                   int height8) {
  if (lists[0].ref < 0 || lists[1].ref < 0) return kNoCost;
  const int at = 8 * x8 + 128 * y8;
  const int ref[2] = {lists[0].ref, lists[1].ref};
  const MotionVector vector[2] = {lists[0].vector, lists[1].vector};
  Pel* const out = mb.prediction[2] + at;
  combine_luma(mb, out, mb.plain_prediction[0] + at, mb.plain_prediction[1] + at, ref, 8 * width8,
               8 * height8);
  const uint32_t luma = mb.metric->strided[width8](mb.source[0] + at, out, 16, 16, 8 * height8);
  return luma + chroma_prediction_cost(mb, vector, ref, x8, y8, width8, height8, kNoCost) +
         lists[0].vector_cost + lists[1].vector_cost;
}

#define H264OUT_INSTANTIATE(Pel)                                                                           \
  template ListPrediction refine_match(SliceMbContext<Pel>&, int, const WholeSampleMatch&, int, int, int,  \
                                       int);                                                               \
  template uint32_t chroma_prediction_cost(SliceMbContext<Pel>&, const MotionVector[2], const int[2], int, \
                                           int, int, int, uint32_t);                                       \
  template uint32_t bipredict(SliceMbContext<Pel>&, const ListPrediction[2], int, int, int, int);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

/*
 * Refines a whole-sample motion match to half and quarter samples, and measures predictions from
 * one list or from both. refine_match() hands the match to a Refinement, which reads from an area
 * of half-sample planes: it tries eight half-sample positions around the match, then eight
 * quarter-sample positions around the best so far. The winning prediction stays in the macroblock
 * context, where measure_bipred() picks it up, so both lists of a partition have to be refined
 * before they are combined.
 */
#include "slice/subpel.h"

#include <array>

#include "slice/bit_lengths.h"
#include "slice/inter_prediction.h"

namespace h264out {
namespace {

// Offsets from a whole sample, in quarter samples, reach from -3 to 3.
constexpr int kReach = 3;

// The positions around a centre, in the order in which they are tried.
constexpr MotionVector kAround[8] = {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}};

// The samples of the half-sample area from which a position is made: the average of two blocks, which
// are the same at whole and half samples.
struct AreaBlocks {
  int16_t first, second;
};

// The shift rounds down, so the fraction is never negative. For qx = -1 and qy = 0, fx is 3 and
// the whole column is -1: the position is the average of whole sample 0 and the half sample
// between -1 and 0.
constexpr AreaBlocks area_blocks(int qx, int qy) {
  const int fx = qx & 3, fy = qy & 3;
  const auto at = [&](int plane, int dx, int dy) {
    return static_cast<int16_t>(kAreaOrigin + ((qy >> 2) + dy) * kAreaPitch + plane * kAreaPlane + (qx >> 2) +
                                dx);
  };
  enum { kG, kRight, kBelow, kCentre };
  // The plane is 1 for fractions (2, 0), 2 for (0, 2) and 3 for (2, 2).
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

// The blocks of the eight positions around a centre.
struct Ring {
  AreaBlocks blocks[8];
};
constexpr Ring ring(int x, int y, int step) {
  Ring ring{};
  for (int i = 0; i < 8; ++i) ring.blocks[i] = area_blocks(x + step * kAround[i].x, y + step * kAround[i].y);
  return ring;
}
constexpr Ring kHalfSampleRing = ring(0, 0, 2);
// Indexed by the result of the half-sample step, whose offsets are -2, 0 or 2. One quarter sample
// more stays within kReach.
constexpr Ring kQuarterSampleRings[3][3] = {{ring(-2, -2, 1), ring(0, -2, 1), ring(2, -2, 1)},
                                            {ring(-2, 0, 1), ring(0, 0, 1), ring(2, 0, 1)},
                                            {ring(-2, 2, 1), ring(0, 2, 1), ring(2, 2, 1)}};

// The half-sample area of a partition around a whole-sample vector. That of the whole macroblock serves its
// partitions too, where they have moved with it.
template <class Pixel>
const Pixel* half_sample_area(SliceMbContext<Pixel>& mb, const Part& part, int list, int ref,
                              MotionVector v) {
  // The macroblock's area serves a partition only if the moved block lies inside it. An 8 wide
  // partition at x8 = 1 with vector 3, where the macroblock has 5, starts at 8 + 3 - 5 = 6, within
  // 0 to 8. With vector 6 it would start at 9, and needs an area of its own.
  HalfSampleArea<Pixel>& whole = mb.area[list];
  const int width = 8 * part.width8, height = 8 * part.height8;
  const int x = 8 * part.x8 + v.x - whole.vector.x, y = 8 * part.y8 + v.y - whole.vector.y;
  if (whole.ref == ref && x >= 0 && x <= 16 - width && y >= 0 && y <= 16 - height)
    return whole.samples + x + kAreaPitch * y;

  // Partitions share the third area, so that the macroblock's own remains for the partitions that
  // follow.
  HalfSampleArea<Pixel>& area = part.is_whole() ? whole : mb.area[2];
  area.vector = v;
  area.ref = ref;
  mb.pixel->fill_half_sample_area(area.samples,
                                  reference_luma(mb, list, ref, 8 * part.x8 + v.x, 8 * part.y8 + v.y),
                                  mb.step[0], width, height, mb.max_luma);
  return area.samples;
}

// Refines one match. Distortions are those of the weighted prediction.
template <class Pixel>
class Refinement {
 public:
  // The match is held by reference and serves as the running best. whole_ keeps a copy of its
  // vector, because run() overwrites the original with quarter samples. With 16-bit samples grain_
  // is 0, and with_lost_grain() changes nothing.
  Refinement(SliceMbContext<Pixel>& mb, const Part& part, int list, Match& match)
      : mb_(mb),
        part_(part),
        list_(list),
        best_(match),
        whole_(match.vector),
        width_(part.width8),
        height_(8 * part.height8),
        source_(mb.source[0] + part.at()),
        prediction_(mb.prediction[list] + part.at()),
        weights_(weights_of(mb, list, match.ref)),
        grain_(sizeof(Pixel) == 1 ? static_cast<uint32_t>(mb.params->settings.FGOStrength) : 0),
        lowest_sad_(match.distortion) {}

  void run() {
    best_.vector = quarter(0, 0);
    best_.vector_cost = vector_cost(best_.vector);
    // The whole-sample position is measured again here, so that the fractions compete with it in
    // the same metric. Otherwise the distortion that came with the match stands.
    if (mb_.on.hadamard) {
      build(0, 0);
      best_.distortion = mb_.metric->strided[width_](source_, prediction_, 16, 16, height_);
      best_.distortion += chroma_cost(best_.vector, best_.distortion, kNoCost);
    }
    if (mb_.on.subpel > kWholeSamples && mb_.window.holds(whole_.x, whole_.y, 5) &&
        mb_.pred_stop_cost[part_.size_class()] < best_.cost()) {
      area_ = half_sample_area(mb_, part_, list_, best_.ref, whole_);
      // The second call takes its centre by value, which matters because offset_x_ and offset_y_
      // move while the ring is tried.
      try_around(0, 0, 2);
      if (mb_.on.subpel > kHalfSamples) try_around(offset_x_, offset_y_, 1);
    }
    // With on.hadamard, the whole-sample prediction built above is still in place, since trials
    // use a block of their own. It is replaced only if a fraction has won. Without on.hadamard,
    // nothing has been built yet.
    if (!mb_.on.hadamard || offset_x_ != 0 || offset_y_ != 0) build(offset_x_, offset_y_);
  }

 private:
  MotionVector quarter(int dx, int dy) const {
    return {static_cast<int16_t>(4 * whole_.x + dx), static_cast<int16_t>(4 * whole_.y + dy)};
  }

  // measure_vectors() has to arrive at the same sum, because its costs are compared with this one
  // and take its place.
  uint32_t vector_cost(MotionVector v) const {
    const MotionVector p = mb_.predictor[list_][best_.ref];
    return (se_bits(v.x - p.x) + se_bits(v.y - p.y) + 2 * ref_bits(best_.ref)) * mb_.lambda_pred;
  }

  // What the chroma of a prediction costs whose luma costs `luma`. It is not measured if luma alone reaches
  // `limit`.
  uint32_t chroma_cost(MotionVector v, uint32_t luma, uint32_t limit) {
    // A trial whose luma reaches the limit is rejected by try_around() anyway, so returning 0 only
    // saves the work.
    if (!mb_.on.chroma_hadamard || luma >= limit) return 0;
    const MotionVector vectors[2] = {v, v};
    const int refs[2] = {list_ == 0 ? best_.ref : -1, list_ == 1 ? best_.ref : -1};
    return chroma_prediction_cost(mb_, part_, vectors, refs);
  }

  // Leaves the prediction at an offset in its place. Where it is weighted, the unweighted one is kept as
  // well.
  void build(int dx, int dy) {
    Pixel* const plain = weights_.changes_luma() ? mb_.unweighted[list_] + part_.at() : prediction_;
    // The whole-sample position is read from the reference itself, because area_ is still null
    // when run() builds it first or skips the fractions.
    if (dx == 0 && dy == 0)
      mb_.pixel->copy.strided[width_](
          plain, reference_luma(mb_, list_, best_.ref, 8 * part_.x8 + whole_.x, 8 * part_.y8 + whole_.y), 16,
          mb_.step[0], height_);
    else
      load(plain, blocks_at(dx, dy));
    if (plain == prediction_) return;
    mb_.pixel->copy.strided[width_](prediction_, plain, 16, 16, height_);
    mb_.pixel->weight_uni[width_](prediction_, 16, height_, weights_.luma, 5, mb_.max_luma);
  }

  static const AreaBlocks& blocks_at(int dx, int dy) { return kAreaBlocks[dy + kReach][dx + kReach]; }

  void load(Pixel* out, const AreaBlocks& blocks) const {
    if (blocks.first == blocks.second)
      mb_.pixel->copy.strided[width_](out, area_ + blocks.first, 16, kAreaPitch, height_);
    else
      mb_.pixel->copy.average[width_](out, area_ + blocks.first, area_ + blocks.second, 16, kAreaPitch,
                                      height_);
  }

  // Tries the eight positions around an offset, `step` quarter samples away.
  void try_around(int x, int y, int step) {
    const bool weighted = weights_.changes_luma();
    const Ring& ring = step == 2 ? kHalfSampleRing : kQuarterSampleRings[y / 2 + 1][x / 2 + 1];
    const AreaBlocks(&around)[8] = ring.blocks;
    uint32_t sads[8], vector_costs[8];
    measure_vectors(x, y, step, vector_costs);
    // These SADs come straight from the unweighted area, so with a weighted reference each block
    // is made and measured in the loop instead.
    if (!weighted) measure_around(around, step, sads);
    if (!weighted && !mb_.on.hadamard) return take_cheapest(x, y, step, sads, vector_costs);
    for (int i = 0; i < 8; ++i) {
      // The distortion has to stay below this for the position to win. Where the vector alone
      // costs as much as the best match, the limit is 0 and rejects the position, instead of
      // wrapping around.
      const uint32_t limit = best_.cost() > vector_costs[i] ? best_.cost() - vector_costs[i] : 0;
      const int dx = x + step * kAround[i].x, dy = y + step * kAround[i].y;
      const AreaBlocks& blocks = around[i];
      alignas(64) Pixel block[256];
      if (weighted) {
        load(block, blocks);
        mb_.pixel->weight_uni[width_](block, 16, height_, weights_.luma, 5, mb_.max_luma);
        sads[i] = mb_.pixel->sad.strided[width_](source_, block, 16, 16, height_);
      }
      uint32_t distortion = sads[i];
      // With a lowest SAD of 1000, SADs up to 1015 pass with the factor 63, and up to 1049 with
      // 61. The lowest SAD also drops for positions that then lose in the metric, and it carries
      // over from the half-sample ring to the quarter-sample ring.
      if (mb_.on.hadamard) {
        // A transform is only worth it where the SAD is below the lowest one or hardly above it.
        if (sads[i] * (mb_.on.trial_coding ? 61 : 63) / 64 >= lowest_sad_) continue;
        lowest_sad_ = std::min(lowest_sad_, sads[i]);
        distortion = weighted ? mb_.metric->strided[width_](source_, block, 16, 16, height_)
                              : mb_.metric->averaged[width_](source_, area_ + blocks.first,
                                                             area_ + blocks.second, 16, kAreaPitch, height_);
      }
      // This comes before chroma is added, so only luma is raised: with a strength of 8, 640
      // becomes 720.
      if (step == 1) distortion = with_lost_grain(distortion);
      distortion += chroma_cost(quarter(dx, dy), distortion, limit);
      if (distortion >= limit) continue;
      best_.vector = quarter(dx, dy);
      best_.distortion = distortion;
      best_.vector_cost = vector_costs[i];
      offset_x_ = dx;
      offset_y_ = dy;
    }
  }

  // Quarter samples are averages, which lose film grain.
  uint32_t with_lost_grain(uint32_t distortion) const { return distortion + distortion * grain_ / 64; }

  // Takes the cheapest of these positions if only SADs count. It is found without a branch, as
  // VectorSearch does.
  void take_cheapest(int x, int y, int step, uint32_t (&sads)[8], const uint32_t (&vector_costs)[8]) {
    if (step == 1 && grain_ != 0)
      for (uint32_t& sad : sads) sad = with_lost_grain(sad);
    // Cost and index share one number, with the index in the lowest three bits. If the best match
    // costs 500 and positions 3 and 6 cost 490, the numbers are 4000, 3923 and 3926, and 3923 % 8
    // leads back to position 3. Ties go to the best match so far, then to the earlier position.
    // Costs have to stay below 2^29, or the product overflows.
    uint32_t lowest = 8 * best_.cost();
#pragma GCC unroll 8
    for (uint32_t i = 0; i < 8; ++i) lowest = std::min(lowest, 8 * (sads[i] + vector_costs[i]) + i);
    if (lowest == 8 * best_.cost()) return;
    const uint32_t found = lowest % 8;
    offset_x_ = x + step * kAround[found].x;
    offset_y_ = y + step * kAround[found].y;
    best_.vector = quarter(offset_x_, offset_y_);
    best_.vector_cost = vector_costs[found];
    best_.distortion = sads[found];
  }

  // Eight positions share three columns and three rows, so six code lengths are enough. The bits
  // of the reference are part of the rows only, and so count once in each sum.
  void measure_vectors(int x, int y, int step, uint32_t costs[8]) const {
    const MotionVector p = mb_.predictor[list_][best_.ref], centre = quarter(x, y);
    uint32_t column_bits[3], row_bits[3];
    for (int i = 0; i < 3; ++i) {
      column_bits[i] = se_bits(centre.x + step * (i - 1) - p.x);
      row_bits[i] = se_bits(centre.y + step * (i - 1) - p.y) + 2 * ref_bits(best_.ref);
    }
    for (int i = 0; i < 8; ++i)
      costs[i] = (column_bits[kAround[i].x + 1] + row_bits[kAround[i].y + 1]) * mb_.lambda_pred;
  }

  // Half samples lie in blocks of their own, while quarter samples are averages of two.
  void measure_around(const AreaBlocks (&around)[8], int step, uint32_t sads[8]) const {
    const auto& sad = mb_.pixel->sad;
    for (int i = 0; i < 8; i += 4) {
      const Pixel* at[4][2];
      for (int k = 0; k < 4; ++k) {
        at[k][0] = area_ + around[i + k].first;
        at[k][1] = area_ + around[i + k].second;
      }
      // Every position of a quarter-sample ring has an odd offset and needs two blocks. In the
      // half-sample ring both entries are equal, so the first will do.
      if (step == 1) {
        sad.four_averaged[width_](sads + i, source_, at, kAreaPitch, height_);
      } else {
        const Pixel* const blocks[4] = {at[0][0], at[1][0], at[2][0], at[3][0]};
        sad.four[width_](sads + i, source_, blocks, kAreaPitch, height_);
      }
    }
  }

  SliceMbContext<Pixel>& mb_;
  const Part& part_;
  const int list_;
  Match& best_;
  const MotionVector whole_;
  const int width_, height_;
  const Pixel* const source_;
  Pixel* const prediction_;
  const RefWeights weights_;
  const uint32_t grain_;
  const Pixel* area_ = nullptr;
  uint32_t lowest_sad_;
  int offset_x_ = 0, offset_y_ = 0;
};

}  // namespace

// The match comes in with a vector in whole samples and leaves with one in quarter samples, so it
// must not be passed in twice.
template <class Pixel>
uint32_t refine_match(SliceMbContext<Pixel>& mb, const Part& part, int list, Match& match) {
  if (match.ref < 0) return kNoCost;
  Refinement<Pixel>(mb, part, list, match).run();
  return match.cost();
}

template <class Pixel>
uint32_t measure_bipred(SliceMbContext<Pixel>& mb, const Part& part, const Match (&matches)[2]) {
  if (matches[0].ref < 0 || matches[1].ref < 0) return kNoCost;
  const MotionVector vectors[2] = {matches[0].vector, matches[1].vector};
  const int refs[2] = {matches[0].ref, matches[1].ref};
  const Pixel* plain[2];
  // Where weights change luma, refine_match() has left the samples without weights in
  // mb.unweighted. Elsewhere its prediction has none applied and can be used directly.
  for (int list = 0; list < 2; ++list)
    plain[list] = weights_of(mb, list, refs[list]).changes_luma() ? mb.unweighted[list] : mb.prediction[list];
  Pixel* const out = mb.prediction[2];
  combine_luma(mb, out, plain[0], plain[1], part, refs);
  uint32_t distortion =
      mb.metric->strided[part.width8](mb.source[0] + part.at(), out + part.at(), 16, 16, 8 * part.height8);
  if (mb.on.chroma_hadamard) distortion += chroma_prediction_cost(mb, part, vectors, refs);
  return distortion + matches[0].vector_cost + matches[1].vector_cost;
}

#define H264OUT_INSTANTIATE(Pixel)                                                  \
  template uint32_t refine_match(SliceMbContext<Pixel>&, const Part&, int, Match&); \
  template uint32_t measure_bipred(SliceMbContext<Pixel>&, const Part&, const Match(&)[2]);
H264OUT_INSTANTIATE(uint8_t)
H264OUT_INSTANTIATE(uint16_t)

}  // namespace h264out

/*
 * Checks deblock_picture against a slow reference that filters one line of samples after another.
 * expect_filtered builds the same random picture from one seed several times: SlowFilter filters
 * the first copy, and deblock_picture filters a fresh copy at each CPU level up to the one that
 * cpu_level(0) reports. Within SlowFilter, filter_edges walks the edges of a macroblock,
 * filter_line finds the two blocks that meet there, strength chooses how hard to filter, and
 * filtered does the arithmetic. Samples changed at one edge are input to later ones, so the order
 * of edges is part of the result.
 */
#include "deblock/deblock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "h264/deblock_tables.h"
#include "random_picture.h"
#include "runtime/cpu.h"

namespace h264out::deblock_test {
namespace {

struct Line {
  int p[4], q[4];  // from the edge outwards
};

// Clauses 8.7.2.3 and 8.7.2.4 for one line, as the standard writes them.
Line filtered(const Line& s, bool chroma, bool strong, int alpha, int beta, int tc0, int max) {
  const int *p = s.p, *q = s.q;
  // Results go to r while the sums read s, so a new p0 can't leak into the values for q.
  Line r = s;
  if (std::abs(p[0] - q[0]) >= alpha || std::abs(p[1] - p[0]) >= beta || std::abs(q[1] - q[0]) >= beta)
    return r;
  const bool ap = std::abs(p[2] - p[0]) < beta, aq = std::abs(q[2] - q[0]) < beta;
  if (!strong) {
    const int tc = chroma ? tc0 + 1 : tc0 + ap + aq;
    // With p1 = p0 = 60 and q0 = q1 = 68 the step is (32 - 8 + 4) >> 3 = 3. A tc of 2 cuts it to
    // 2, which gives p0 = 62 and q0 = 66.
    const int delta = std::clamp(((q[0] - p[0]) * 4 + (p[1] - q[1]) + 4) >> 3, -tc, tc);
    r.p[0] = std::clamp(p[0] + delta, 0, max);
    r.q[0] = std::clamp(q[0] - delta, 0, max);
    if (!chroma && ap)
      r.p[1] = p[1] + std::clamp((p[2] + ((p[0] + q[0] + 1) >> 1) - 2 * p[1]) >> 1, -tc0, tc0);
    if (!chroma && aq)
      r.q[1] = q[1] + std::clamp((q[2] + ((p[0] + q[0] + 1) >> 1) - 2 * q[1]) >> 1, -tc0, tc0);
    return r;
  }
  const auto side = [&](const int* a, const int* b, bool flat, int* out) {
    // With alpha 40, p0 and q0 must differ by less than 12 for the long filter. Flat sides of 60
    // and 68 then turn p2, p1, p0 into 61, 62, 63. Otherwise only the sample next to the edge
    // changes.
    if (!chroma && flat && std::abs(p[0] - q[0]) < (alpha >> 2) + 2) {
      out[0] = (a[2] + 2 * a[1] + 2 * a[0] + 2 * b[0] + b[1] + 4) >> 3;
      out[1] = (a[2] + a[1] + a[0] + b[0] + 2) >> 2;
      out[2] = (2 * a[3] + 3 * a[2] + a[1] + a[0] + b[0] + 4) >> 3;
    } else {
      out[0] = (2 * a[1] + a[0] + b[1] + 2) >> 2;
    }
  };
  side(p, q, ap, r.p);
  side(q, p, aq, r.q);
  return r;
}

// Filters a picture as clause 8.7 describes it, one line across an edge after another.
template <class Pixel>
class SlowFilter {
 public:
  explicit SlowFilter(RandomPicture<Pixel>& picture) : picture_(picture), kind_(picture.kind) {}

  void run() {
    // Addresses rise, and the vertical edges of a macroblock come before its horizontal ones.
    // Another order would feed different samples to the later edges.
    for (int address = 0; address < kind_.columns * kind_.rows; ++address)
      for (int c = 0; c < picture_.planes(); ++c)
        for (const bool vertical : {true, false}) filter_edges(address, c, vertical);
  }

 private:
  // A sample, and the luma block that goes with it.
  struct Place {
    int address, block_x, block_y;
  };

  bool is(int address, uint32_t flags) const { return (picture_.mbs[address].flags & flags) != 0; }
  int first_line(int address, int c) const {
    // Bit 0 of y tells the field and mustn't be scaled with the rest. In a plane with 8 lines a
    // macroblock, y = 33 gives 32 * 8 / 16 + 1 = 17.
    const int y = picture_.filter[address].y;
    return (y & ~1) * picture_.mb_height(c) / 16 + (y & 1);
  }

  // The macroblock that holds a sample of the frame.
  Place place_of(int c, int x, int y) const {
    const int width = picture_.mb_width(c), height = picture_.mb_height(c);
    int address = x / width + (y >> kind_.field) / height * kind_.columns;
    if (kind_.mbaff) {
      // MBAFF addresses run through pairs of macroblocks. With 19 columns, luma sample (40, 37)
      // lies in the pair that starts at 2 * (2 + 19) = 42. A field pair gives the odd line to
      // macroblock 43; in a frame pair 37 / 16 = 2 is even, so it belongs to 42.
      const int pair = 2 * (x / width + y / (2 * height) * kind_.columns);
      address = pair + (is(pair, kMbField) ? y % 2 : y / height % 2);
    }
    const int line = (y - first_line(address, c)) >> is(address, kMbField);
    return {address, x % width * 4 / width, line * 4 / height};
  }

  void filter_edges(int address, int c, bool vertical) {
    const int width = picture_.mb_width(c), height = picture_.mb_height(c);
    const int left = picture_.filter[address].x * width / 16, top = first_line(address, c);
    const int step = is(address, kMbField) ? 2 : 1;
    for (int edge = 0; edge < (vertical ? width : height); edge += 4) {
      if (c == 0 && edge % 8 != 0 && is(address, kMbTransform8x8)) continue;
      for (int k = 0; k < (vertical ? height : width); ++k) {
        const int x = left + (vertical ? edge : k), y = top + step * (vertical ? k : edge);
        if (vertical ? x == 0 : y < step) continue;
        if (vertical) {
          filter_line(c, x, y, 1, 0);
        } else if (step == 1 && is(place_of(c, x, y - 1).address, kMbField)) {
          for (int field = 0; field < 2; ++field) filter_line(c, x, y + field, 0, 2);
        } else {
          filter_line(c, x, y, 0, step);
        }
      }
    }
  }

  // Filters one line across an edge. (x, y) is the sample q0.
  void filter_line(int c, int x, int y, int dx, int dy) {
    const Place p = place_of(c, x - dx, y - dy), q = place_of(c, x, y);
    const uint32_t slice = picture_.mbs[q.address].flags >> kMbSliceShift;
    if (kind_.deblock_mode == 2 && picture_.mbs[p.address].flags >> kMbSliceShift != slice) return;
    const int bs = strength(p, q, dx != 0);
    if (bs == 0) return;
    const auto qp_of = [&](const MbFilterInfo& mb) { return c == 0 ? mb.qp : c == 1 ? mb.qp_cb : mb.qp_cr; };
    const int qp = (qp_of(picture_.filter[p.address]) + qp_of(picture_.filter[q.address]) + 1) >> 1;
    // QPs 30 and 33 average to 32, and an offset of 6 makes the index 38. Chroma QPs can be
    // negative at high bit depths, so the clamp also keeps the index inside the tables.
    const int a = std::clamp(qp + picture_.slices[slice].alpha_offset, 0, 51);
    const int b = std::clamp(qp + picture_.slices[slice].beta_offset, 0, 51);
    // The tables hold values for 8 bits. At 10 bits they are multiplied by 4, and the largest
    // sample is 256 * 4 - 1 = 1023.
    const int scale = 1 << (kind_.depth[c != 0] - 8);
    const auto at = [&](int i) -> Pixel& { return picture_.sample(c, x + i * dx, y + i * dy); };
    Line line;
    for (int i = 0; i < 4; ++i) line.p[i] = at(-1 - i), line.q[i] = at(i);
    line = filtered(line, c != 0, bs == 4, h264::kDeblockAlpha[a] * scale, h264::kDeblockBeta[b] * scale,
                    bs == 4 ? 0 : h264::kDeblockTc0[a][bs - 1] * scale, 256 * scale - 1);
    for (int i = 0; i < 4; ++i)
      at(-1 - i) = static_cast<Pixel>(line.p[i]), at(i) = static_cast<Pixel>(line.q[i]);
  }

  // Derives bS (clause 8.7.2.1).
  int strength(const Place& p, const Place& q, bool vertical) const {
    const bool p_field = is(p.address, kMbField), q_field = is(q.address, kMbField);
    // Strength 4 is kept for the edges of macroblocks. A horizontal one with a field macroblock on
    // either side gets 3 instead, as do edges inside a macroblock.
    if (is(p.address, kMbIntra) || is(q.address, kMbIntra))
      return p.address != q.address && (vertical || (!p_field && !q_field)) ? 4 : 3;
    for (const Place& side : {p, q})
      if (picture_.mbs[side.address].coded_bits[0] >> (1 + block_index(side.block_x, side.block_y)) & 1)
        return 2;
    if (p_field != q_field) return 1;
    const std::vector<Prediction> ours = predictions(p), theirs = predictions(q);
    // Vectors count quarter samples, so 4 is a whole one. The lines of a field are twice as far
    // apart, so 2 is the vertical limit there. Pictures are compared, not indices, because two
    // indices can name the same picture.
    const auto alike = [&](const Prediction& a, const Prediction& b) {
      return a.picture == b.picture && std::abs(a.mv.x - b.mv.x) < 4 &&
             std::abs(a.mv.y - b.mv.y) < (q_field ? 2 : 4);
    };
    // The order of predictions doesn't matter: A then B matches B then A in the reversed
    // comparison. Unequal numbers of predictions fail both comparisons and give 1.
    return !std::equal(ours.begin(), ours.end(), theirs.begin(), theirs.end(), alike) &&
           !std::equal(ours.begin(), ours.end(), theirs.rbegin(), theirs.rend(), alike);
  }

  struct Prediction {
    const DpbPicture* picture;
    MotionVector mv;
  };
  std::vector<Prediction> predictions(const Place& place) const {
    const MbMotion& motion = picture_.motion[place.address];
    const int quadrant = place.block_x / 2 + place.block_y / 2 * 2;
    std::vector<Prediction> all;
    for (int list = 0; list < 2; ++list)
      if (const int ref = motion.ref_idx[list][quadrant]; ref >= 0)
        all.push_back({picture_.picture.refs[0].list[list][ref], motion.mv[list][quadrant]});
    return all;
  }

  RandomPicture<Pixel>& picture_;
  const PictureKind& kind_;
};

template <class Pixel>
void expect_filtered(const PictureKind& kind, uint32_t seed, SharedThreadPool& pool) {
  RandomPicture<Pixel> expected(kind, seed);
  SlowFilter(expected).run();
  for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
    RandomPicture<Pixel> picture(kind, seed);
    // Makes sure that the reference changed something; otherwise a filter that does nothing could
    // pass.
    ASSERT_NE(picture.samples[0], expected.samples[0]);
    deblock_picture(picture.job(), pool, static_cast<CpuLevel>(level), std::pmr::get_default_resource());
    // For a field picture the loops also cover the lines of the other field, which must stay as
    // they were.
    for (int c = 0; c < picture.planes(); ++c)
      for (int y = 0; y < kind.rows * picture.mb_height(c) << kind.field; ++y)
        for (int x = 0; x < kind.columns * picture.mb_width(c); ++x)
          ASSERT_EQ(picture.sample(c, x, y), expected.sample(c, x, y))
              << "level " << level << ", plane " << c << ", sample " << x << "," << y;
  }
}

// This includes cases that the independent decoder can't judge: unequal depths, no chroma, and edges between
// slices that are not filtered.
TEST(LoopFilter, EveryLevelFiltersAsTheStandardSays) {
  constexpr int kDepths[][2] = {{8, 8}, {9, 9}, {10, 10}, {8, 10}, {10, 8}};
  SharedThreadPool pool(2, std::pmr::get_default_resource());
  uint32_t seed = 0;
  for (const auto& depth : kDepths)
    for (int format = 0; format < 4; ++format)
      for (int structure = 0; structure < 3; ++structure)
        for (const int mode : {0, 2}) {
          const PictureKind kind = {.columns = mode == 0 ? 19 : 5,
                                    .chroma_format = format,
                                    .depth = {depth[0], depth[1]},
                                    .field = structure == 1,
                                    .mbaff = structure == 2,
                                    .deblock_mode = mode};
          SCOPED_TRACE(testing::Message() << "depths " << depth[0] << " and " << depth[1] << ", format "
                                          << format << ", structure " << structure << ", mode " << mode);
          (depth[0] + depth[1] == 16 ? expect_filtered<uint8_t> : expect_filtered<uint16_t>)(kind, ++seed,
                                                                                             pool);
          // A failed ASSERT leaves expect_filtered but not this loop, so the loop has to stop
          // itself.
          if (HasFailure()) return;
        }
}

}  // namespace
}  // namespace h264out::deblock_test

/*
 * Compares the intra prediction kernels of the CPU levels with formulas that work out one sample
 * at a time. Neighbours addresses the samples around a block by coordinates, and Predictors runs
 * the kernels on them and holds each output against its formula, for DC and the NxN modes with
 * every set of available edges. For 8x8 blocks the formulas get neighbours from filtered, while
 * the kernels filter by themselves. Two further tests stand apart: one loads the same edges from
 * 8-bit and 16-bit planes, the other checks the costs that chroma_satds finds for three chroma
 * modes at once.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "pixel/kernels.h"
#include "residual/intra_edge.h"
#include "residual_test.h"

namespace h264out::residual_test {
namespace {

// Samples around a block as the text of clause 8.3 names them: p(x, -1) above, p(-1, y) to the left.
template <typename Pixel>
struct Neighbours {
  // The samples lie in one line from the lower left over the corner to the upper right: p(-1, 0)
  // is just before kCorner, p(-1, -1) on it and p(0, -1) just after. With x at 0 or above, y is
  // not looked at.
  IntraEdge<Pixel> edge;
  int operator()(int x, int y) const {
    return edge.run[IntraEdge<Pixel>::kCorner + (x < 0 ? -1 - y : 1 + x)];
  }
};

// Predicts one sample as clauses 8.3.1.2 and 8.3.2.2 say, for all modes but 2 (DC).
template <typename Pixel>
int predicted_nxn(const Neighbours<Pixel>& p, int n, int mode, int x, int y) {
  const auto three = [](int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; };
  const auto two = [](int a, int b) { return (a + b + 1) >> 1; };
  const int last = n - 1;
  switch (mode) {
    case 0:
      return p(x, -1);
    case 1:
      return p(-1, y);
    case 3:
      // The last sample would need p(2 * n, -1), which is beyond the edge, so p(2 * n - 1, -1)
      // counts three times.
      return x == last && y == last ? (p(2 * n - 2, -1) + 3 * p(2 * n - 1, -1) + 2) >> 2
                                    : three(p(x + y, -1), p(x + y + 1, -1), p(x + y + 2, -1));
    case 4:
      // Samples right of the diagonal come from above, those below it from the left, and the
      // diagonal itself is centred on the corner.
      return x > y   ? three(p(x - y - 2, -1), p(x - y - 1, -1), p(x - y, -1))
             : x < y ? three(p(-1, y - x - 2), p(-1, y - x - 1), p(-1, y - x))
                     : three(p(0, -1), p(-1, -1), p(-1, 0));
    case 5: {
      // z tells where the line through the sample meets the edge: even values fall between two
      // samples above, odd ones on a sample, -1 on the corner and lower ones on the left. In a 4x4
      // block, x = 0, y = 3 gives z = -3 and thus p(-1, 2), p(-1, 1) and p(-1, 0).
      const int z = 2 * x - y, i = x - (y >> 1);
      return z >= 0 && z % 2 == 0 ? two(p(i - 1, -1), p(i, -1))
             : z >= 0             ? three(p(i - 2, -1), p(i - 1, -1), p(i, -1))
             : z == -1            ? three(p(-1, 0), p(-1, -1), p(0, -1))
                                  : three(p(-1, y - 2 * x - 1), p(-1, y - 2 * x - 2), p(-1, y - 2 * x - 3));
    }
    case 6: {
      // This is mode 5 with x and y, and so the two sides, exchanged.
      const int z = 2 * y - x, i = y - (x >> 1);
      return z >= 0 && z % 2 == 0 ? two(p(-1, i - 1), p(-1, i))
             : z >= 0             ? three(p(-1, i - 2), p(-1, i - 1), p(-1, i))
             : z == -1            ? three(p(-1, 0), p(-1, -1), p(0, -1))
                                  : three(p(x - 2 * y - 1, -1), p(x - 2 * y - 2, -1), p(x - 2 * y - 3, -1));
    }
    case 7: {
      const int i = x + (y >> 1);
      return y % 2 == 0 ? two(p(i, -1), p(i + 1, -1)) : three(p(i, -1), p(i + 1, -1), p(i + 2, -1));
    }
    default: {
      // Lines that run past the last sample on the left repeat it. For n = 4 that begins at z = 5,
      // where it counts three times; from 6 on it is taken unchanged.
      const int z = x + 2 * y, i = y + (x >> 1);
      return z > 2 * n - 3    ? p(-1, last)
             : z == 2 * n - 3 ? (p(-1, last - 1) + 3 * p(-1, last) + 2) >> 2
             : z % 2 == 0     ? two(p(-1, i), p(-1, i + 1))
                              : three(p(-1, i), p(-1, i + 1), p(-1, i + 2));
    }
  }
}

// Predicts one sample in the plane mode (clauses 8.3.3.4 and 8.3.4.4).
template <typename Pixel>
int predicted_plane(const Neighbours<Pixel>& p, int width, int height, int max, int x, int y) {
  // At i = cx and i = cy the lower index is -1, so both sums take in the corner.
  const int cx = width / 2 - 1, cy = height / 2 - 1;
  int h = 0, v = 0;
  for (int i = 0; i <= cx; ++i) h += (i + 1) * (p(cx + 1 + i, -1) - p(cx - 1 - i, -1));
  for (int i = 0; i <= cy; ++i) v += (i + 1) * (p(-1, cy + 1 + i) - p(-1, cy - 1 - i));
  // Both factors bring a rise of 1 per neighbour to 32: a width of 16 then has h = 408 and (5 *
  // 408 + 32) >> 6 = 32, a width of 8 has h = 60 and (34 * 60 + 32) >> 6 = 32. The final shift by
  // 5 turns that into 1 per sample.
  const int b = ((width == 16 ? 5 : 34) * h + 32) >> 6, c = ((height == 16 ? 5 : 34) * v + 32) >> 6;
  const int a = 16 * (p(-1, height - 1) + p(width - 1, -1));
  return std::clamp((a + b * (x - cx) + c * (y - cy) + 16) >> 5, 0, max);
}

// Filters the neighbours of an 8x8 block (clause 8.3.2.2.1).
template <typename Pixel>
Neighbours<Pixel> filtered(const Neighbours<Pixel>& p, bool top, bool corner, bool left) {
  // Sums read from p and go to the copy, since each has to see its neighbours unfiltered. A part
  // that is not available stays as it is.
  Neighbours<Pixel> result = p;
  const auto set = [&](int x, int y, int sum) {
    result.edge.run[IntraEdge<Pixel>::kCorner + (x < 0 ? -1 - y : 1 + x)] = (sum + 2) >> 2;
  };
  if (top) {
    set(0, -1, corner ? p(-1, -1) + 2 * p(0, -1) + p(1, -1) : 3 * p(0, -1) + p(1, -1));
    for (int x = 1; x < 15; ++x) set(x, -1, p(x - 1, -1) + 2 * p(x, -1) + p(x + 1, -1));
    set(15, -1, p(14, -1) + 3 * p(15, -1));
  }
  // If one side is missing, the corner's own weight rises from 2 to 3. If both are, the corner is
  // left unfiltered.
  if (corner) {
    if (top && left)
      set(-1, -1, p(0, -1) + 2 * p(-1, -1) + p(-1, 0));
    else if (top)
      set(-1, -1, 3 * p(-1, -1) + p(0, -1));
    else if (left)
      set(-1, -1, 3 * p(-1, -1) + p(-1, 0));
  }
  if (left) {
    set(-1, 0, corner ? p(-1, -1) + 2 * p(-1, 0) + p(-1, 1) : 3 * p(-1, 0) + p(-1, 1));
    for (int y = 1; y < 7; ++y) set(-1, y, p(-1, y - 1) + 2 * p(-1, y) + p(-1, y + 1));
    set(-1, 7, p(-1, 6) + 3 * p(-1, 7));
  }
  return result;
}

// The rounded mean of the samples above and to the left of a block that are available, or the middle value.
template <typename Pixel>
int mean(const Neighbours<Pixel>& p, int n, int x0, int y0, bool top, bool left, int max) {
  int sum = 0, count = 0;
  for (int i = 0; i < n; ++i) {
    if (top) sum += p(x0 + i, -1), ++count;
    if (left) sum += p(-1, y0 + i), ++count;
  }
  // count is 0, n or 2 * n. At 0 there is nothing to divide by, and 8 bits give 128.
  return count ? (sum + count / 2) / count : (max + 1) / 2;
}

// Predicts one chroma sample in the DC mode (clauses 8.3.4.1 to 8.3.4.3).
template <typename Pixel>
int predicted_chroma_dc(const Neighbours<Pixel>& p, int x, int y, bool top, bool left, int max) {
  x -= x % 4, y -= y % 4;
  // Along the top, blocks after the first use the samples above alone if they can; down the left
  // side, those to the left alone. The other side serves when the preferred one is missing. The
  // sample at x = 5, y = 2 lies in block (4, 0) and so takes the mean of p(4, -1) to p(7, -1).
  if (x > 0 && y == 0 && top) left = false;
  if (x == 0 && y > 0 && left) top = false;
  return mean(p, 4, x, y, top, left, max);
}

constexpr int kSizes[3][2] = {{8, 8}, {8, 16}, {16, 16}};  // of chroma, by format
constexpr uint32_t kAll = kEdgeTop | kEdgeCorner | kEdgeLeft;

template <typename Pixel>
class Predictors {
 public:
  Predictors(CpuLevel level, int max) : kernels_(residual_kernels<Pixel>(level)), max_(max) {}

  void check(const Neighbours<Pixel>& p, const Block<Pixel>& src) {
    const auto check_size = [&](auto predict, int width, int height, int vertical, int horizontal,
                                int plane) {
      expect(width, height, predict, p, vertical, [&](int x, int) { return p(x, -1); });
      expect(width, height, predict, p, horizontal, [&](int, int y) { return p(-1, y); });
      expect(width, height, predict, p, plane,
             [&](int x, int y) { return predicted_plane(p, width, height, max_, x, y); });
    };
    // The mode numbers differ: DC is 2 and vertical 0 for 16x16 luma, but DC is 0 and vertical 2
    // for chroma.
    check_size(kernels_.predict_16x16, 16, 16, 0, 1, 3);
    for (int format = 0; format < 3; ++format) {
      check_size(kernels_.predict_chroma[format], kSizes[format][0], kSizes[format][1], 2, 1, 3);
    }
    for (uint32_t available = 0; available <= kAll; ++available) check_dc(p, available);
    for (const bool hadamard : {false, true}) {
      check_trials(kernels_.try_4x4[hadamard], hadamard, p, src);
      check_trials(kernels_.try_8x8[hadamard], hadamard, p, src);
    }
  }

 private:
  void check_dc(const Neighbours<Pixel>& p, uint32_t available) {
    // For 16x16 the left edge counts only if both halves are there, while chroma below looks at
    // the half that its row lies in.
    const bool top = available & kEdgeTop, left = (available & kEdgeLeft) == kEdgeLeft;
    const auto expected = [&](int, int) { return mean(p, 16, 0, 0, top, left, max_); };
    expect(16, 16, kernels_.predict_16x16, p, 2, expected, available);
    for (int format = 0; format < 3; ++format) {
      const int height = kSizes[format][1];
      const auto expected_chroma = [&](int x, int y) {
        const bool left_half = available & (y < height / 2 ? kEdgeLeftUpper : kEdgeLeftLower);
        return predicted_chroma_dc(p, x, y, top, left_half, max_);
      };
      expect(kSizes[format][0], height, kernels_.predict_chroma[format], p, 0, expected_chroma, available);
    }
  }

  template <typename Expected>
  void expect(int width, int height, auto predict, const Neighbours<Pixel>& p, int mode, Expected expected,
              uint32_t available = kAll) {
    Pixel dst[256];
    predict(dst, mode, p.edge, available, max_);
    for (int i = 0; i < width * height; ++i) {
      ASSERT_EQ(dst[i], expected(i % width, i / width))
          << width << "x" << height << ", mode " << mode << ", " << i;
    }
  }

  template <int N>
  void check_trials(void (*kernel)(IntraTrials<Pixel, N>&, const Pixel*, const IntraEdge<Pixel>&, uint32_t,
                                   int),
                    bool hadamard, const Neighbours<Pixel>& p, const Block<Pixel>& src) {
    const auto& pixel = pixel_kernels<Pixel>(CpuLevel::plain);
    const auto measure = (hadamard ? pixel.satd : pixel.sad).strided[N >> 3];
    for (uint32_t available = 0; available <= kAll; ++available) {
      const bool top = available & kEdgeTop, corner = available & kEdgeCorner;
      const bool left = (available & kEdgeLeft) == kEdgeLeft;
      IntraTrials<Pixel, N> trials;
      kernel(trials, src.data(), p.edge, available, max_);
      // The filter depends on what is available, so it runs anew for each set.
      const Neighbours<Pixel> q = N == 8 ? filtered(p, top, corner, left) : p;
      for (int mode = 0; mode < kIntraNxNModes; ++mode) {
        // DC needs nothing; modes 0, 3 and 7 need the samples above, 1 and 8 those to the left,
        // and 4 to 6 both and the corner.
        const bool allowed = mode == 2 || (mode == 0 || mode == 3 || mode == 7 ? top
                                           : mode == 1 || mode == 8            ? left
                                                                               : top && left && corner);
        ASSERT_EQ(trials.modes >> mode & 1, allowed) << "mode " << mode << ", available " << available;
        if (!allowed) continue;
        Pixel alone[N * N];
        (N == 4 ? kernels_.predict_4x4 : kernels_.predict_8x8)(alone, mode, p.edge, available, max_);
        for (int i = 0; i < N * N; ++i) {
          const int expected =
              mode == 2 ? mean(q, N, 0, 0, top, left, max_) : predicted_nxn(q, N, mode, i % N, i / N);
          ASSERT_EQ(trials.pred[mode][i], expected) << "mode " << mode << ", available " << available;
          ASSERT_EQ(alone[i], expected) << "mode " << mode << " alone, available " << available;
        }
        // The cost is measured on the kernel's own prediction, which the loop above has just
        // compared sample by sample.
        ASSERT_EQ(trials.cost[mode], measure(src.data(), trials.pred[mode], 16, N, N));
      }
    }
  }

  const ResidualKernels<Pixel>& kernels_;
  int max_;
};

template <typename Pixel>
void check(int depth) {
  std::mt19937 random(depth);
  const int max = (1 << depth) - 1;
  Neighbours<Pixel> p;
  Block<Pixel> src, other;
  for (int round = 0; round < 200; ++round) {
    fill_blocks(src, other, max, round, random);
    // Random samples stand for the whole edge, so it is filled even in parts that a kernel is then
    // told are not available.
    std::copy_n(other.begin(), std::size(p.edge.run), p.edge.run);
    for (int level = 0; level < kCpuLevelCount; ++level) {
      SCOPED_TRACE(testing::Message() << depth << " bits, level " << level << ", round " << round);
      Predictors<Pixel>(static_cast<CpuLevel>(level), max).check(p, src);
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

// With more than 8 bits a sample, edges are loaded as vectors. They hold the same samples.
TEST(IntraEdges, AreTheSameAtEveryDepth) {
  constexpr int kStep = 40;
  std::mt19937 random(1);
  uint8_t plane8[17 * kStep], recon8[256];
  uint16_t plane16[17 * kStep], recon16[256];
  for (int i = 0; i < 17 * kStep; ++i) plane16[i] = plane8[i] = static_cast<uint8_t>(random());
  for (int i = 0; i < 256; ++i) recon16[i] = recon8[i] = static_cast<uint8_t>(random());
  // Starts one row down and 8 columns in, which leaves samples above and to the left inside the
  // planes.
  const int first = kStep + 8;
  for (const bool above_right : {false, true})
    for (uint32_t parts = 0; parts <= kAll; ++parts) {
      const IntraAvailability around = {static_cast<uint8_t>(parts), above_right};
      const auto expect_equal = [&](int size, auto load) {
        IntraEdge<uint8_t> narrow = {};
        IntraEdge<uint16_t> wide = {};
        const uint32_t available = load(plane8 + first, recon8, narrow);
        ASSERT_EQ(available, load(plane16 + first, recon16, wide));
        for (int i = 0; i < size && (available & kEdgeLeft) != 0; ++i)
          ASSERT_EQ(narrow.left(i), wide.left(i)) << "parts " << parts << ", row " << i;
        for (int i = 0; i < 16 && (available & kEdgeTop) != 0; ++i)
          ASSERT_EQ(narrow.top(i), wide.top(i)) << "parts " << parts << ", column " << i;
        if ((available & kEdgeCorner) != 0) {
          ASSERT_EQ(narrow.corner(), wide.corner()) << "parts " << parts;
        }
      };
      // The result of load_edge is not used, so the parts it was given tell what to compare.
      expect_equal(16, [&](const auto* plane, const auto*, auto& edge) {
        load_edge(plane, kStep, 16, 16, parts, edge);
        return parts;
      });
      for (int block = 0; block < 4; ++block)
        expect_equal(8, [&](const auto* plane, const auto* recon, auto& edge) {
          return load_block_edge<8>(plane, kStep, around, recon, block % 2, block / 2, edge);
        });
    }
}

// What the kernel measures without these predictions is what they cost.
template <typename Pixel>
void check_chroma_satds(int depth) {
  std::mt19937 random(depth);
  const int max = (1 << depth) - 1;
  const ResidualKernels<Pixel>& plain = residual_kernels<Pixel>(CpuLevel::plain);
  for (int round = 0; round < 400; ++round) {
    Block<Pixel> planes[2], others[2];  // Cr follows kCbToCr samples behind Cb
    Neighbours<Pixel> p[2];
    for (int c = 0; c < 2; ++c) {
      fill_blocks(planes[c], others[c], max, round, random);
      std::copy_n(others[c].begin(), std::size(p[c].edge.run), p[c].edge.run);
    }
    const int format = round / 4 % 2, height = 8 << format;
    const IntraEdge<Pixel> edges[2] = {p[0].edge, p[1].edge};
    Block<Pixel> dc[2];
    uint32_t expected[3];
    // DC has to come last: dc is overwritten for each mode, and what it holds after the loop goes
    // to chroma_satds as the DC prediction.
    for (const int mode : {kChromaHorizontal, kChromaVertical, kChromaDc}) {
      for (int c = 0; c < 2; ++c)
        plain.predict_chroma[format](dc[c].data(), mode, edges[c], random() % 2 != 0 ? kAll : 0, max);
      expected[mode] = pixel_kernels<Pixel>(CpuLevel::plain)
                           .satd.cb_and_cr[kWidth8](planes[0].data(), dc[0].data(), 8, height);
    }
    for (int level = 0; level < kCpuLevelCount; ++level) {
      uint32_t satds[3];
      residual_kernels<Pixel>(static_cast<CpuLevel>(level))
          .chroma_satds(satds, planes[0].data(), dc[0].data(), edges, height, max);
      ASSERT_TRUE(std::ranges::equal(satds, expected))
          << depth << " bits, level " << level << ", round " << round;
    }
  }
}

TEST(IntraPrediction, MeasuresChromaModesTogether) {
  check_chroma_satds<uint8_t>(8);
  check_chroma_satds<uint16_t>(10);
}

TEST(IntraPrediction, FollowsTheStandardOnEveryLevel) {
  check<uint8_t>(8);
  check<uint16_t>(9);
  check<uint16_t>(10);
}

}  // namespace
}  // namespace h264out::residual_test

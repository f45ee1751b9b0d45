/*
 * Compares the edge kernels of every CPU level with a plain implementation that filters one line
 * at a time. compare_levels draws thresholds, strengths and samples from a generator seeded with
 * the bit depth, so a failure can be repeated. It filters one copy of the block with filtered and
 * gives each level another copy of the same input. Kernels for vertical and horizontal edges share
 * one reference, because only the distances between samples differ.
 */
#include "deblock/kernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

namespace h264out {
namespace {

struct Line {
  int p[4], q[4];  // from the edge outwards
};

// Clauses 8.7.2.3 and 8.7.2.4 for one line, as the standard writes them.
Line filtered(const Line& s, bool chroma, bool strong, const EdgeFilter& edge, int tc0) {
  const int *p = s.p, *q = s.q;
  const int alpha = edge.alpha, beta = edge.beta;
  Line r = s;
  if (std::abs(p[0] - q[0]) >= alpha || std::abs(p[1] - p[0]) >= beta || std::abs(q[1] - q[0]) >= beta)
    return r;
  const bool ap = std::abs(p[2] - p[0]) < beta, aq = std::abs(q[2] - q[0]) < beta;
  if (!strong) {
    const int tc = chroma ? tc0 + 1 : tc0 + ap + aq;
    const int delta = std::clamp(((q[0] - p[0]) * 4 + (p[1] - q[1]) + 4) >> 3, -tc, tc);
    // std::clamp wants one type for its three arguments, so the 16-bit max is widened.
    r.p[0] = std::clamp(p[0] + delta, 0, int{edge.max});
    r.q[0] = std::clamp(q[0] - delta, 0, int{edge.max});
    if (!chroma && ap)
      r.p[1] = p[1] + std::clamp((p[2] + ((p[0] + q[0] + 1) >> 1) - 2 * p[1]) >> 1, -tc0, tc0);
    if (!chroma && aq)
      r.q[1] = q[1] + std::clamp((q[2] + ((p[0] + q[0] + 1) >> 1) - 2 * q[1]) >> 1, -tc0, tc0);
    return r;
  }
  const auto side = [&](const int* a, const int* b, bool flat, int* out) {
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

// Lines across an edge in memory; `across` is the distance between the samples of a line.
template <class Pixel>
struct Block {
  // The edge starts 4 samples in from the top and the left. Of the 24 samples along it, 4 lie
  // before the longest edge of 16 and 4 after it, so a kernel that writes past either end is
  // noticed.
  static constexpr int kStride = 24;
  std::vector<Pixel> samples = std::vector<Pixel>(kStride * kStride);
  Pixel* edge() { return samples.data() + 4 * kStride + 4; }
};

template <class Pixel>
void compare_levels(int depth) {
  std::mt19937 random(static_cast<unsigned>(depth));
  const int max = (1 << depth) - 1, shift = depth - 8;
  for (int round = 0; round < 3000; ++round) {
    // The low four bits of the round choose direction, plane type, strong or normal filter and
    // length, so all 16 combinations come up in turn.
    const bool vertical = round & 1, chroma = round & 2, strong = round & 4;
    const int count = round & 8 ? 16 : 8;
    EdgeFilter edge;
    edge.alpha = static_cast<int16_t>(random() % 256 << shift);
    edge.beta = static_cast<int16_t>(random() % 19 << shift);
    edge.max = static_cast<int16_t>(max);
    for (int16_t& tc0 : edge.tc0) tc0 = static_cast<int16_t>(random() % 26 << shift);
    for (uint8_t& strength : edge.strength) strength = static_cast<uint8_t>(random() % 5);

    Block<Pixel> before;
    // Smooth enough that many lines are filtered, sometimes at the ends of the range.
    const int base = random() % 5 == 0 ? (random() & 1 ? 0 : max) : int(random() % (max + 1)),
              spread = 1 + int(random() % (24 << shift));
    // The remainder is cast to int so that subtracting half the spread can go below zero before
    // the clamp. The spread is at least 1, so the remainder is defined.
    for (Pixel& s : before.samples)
      s = static_cast<Pixel>(std::clamp(base + int(random() % spread) - spread / 2, 0, max));

    Block<Pixel> expected = before;
    const ptrdiff_t along = vertical ? Block<Pixel>::kStride : 1,
                    across = vertical ? 1 : Block<Pixel>::kStride;
    for (int i = 0; i < count; ++i) {
      Pixel* q0 = expected.edge() + i * along;
      Line line;
      for (int k = 0; k < 4; ++k) {
        line.q[k] = q0[k * across];
        line.p[k] = q0[-(k + 1) * across];
      }
      const int strength = edge.strength[i];
      // The strengths along an edge are mixed on purpose. A strong kernel must touch only the
      // lines of strength 4, and a normal one only those of strengths 1 to 3.
      if (strength == 0 || strong != (strength == 4)) continue;
      line = filtered(line, chroma, strong, edge, strong ? 0 : edge.tc0[strength - 1]);
      for (int k = 0; k < 4; ++k) {
        q0[k * across] = static_cast<Pixel>(line.q[k]);
        q0[-(k + 1) * across] = static_cast<Pixel>(line.p[k]);
      }
    }
    for (int level = 0; level < kCpuLevelCount; ++level) {
      const DeblockKernels<Pixel>& kernels = deblock_kernels<Pixel>(static_cast<CpuLevel>(level));
      Block<Pixel> result = before;
      (vertical ? kernels.vertical_edge : kernels.horizontal_edge)[chroma][strong](
          result.edge(), Block<Pixel>::kStride, count, edge);
      // The whole block is compared, so samples away from the edge must be unchanged too.
      ASSERT_EQ(result.samples, expected.samples)
          << "level " << level << ", " << depth << " bits, vertical " << vertical << ", chroma " << chroma
          << ", strong " << strong;
    }
  }
}

TEST(DeblockKernels, EveryLevelFiltersAsTheStandardSays) {
  compare_levels<uint8_t>(8);
  compare_levels<uint16_t>(9);
  compare_levels<uint16_t>(10);
}

}  // namespace
}  // namespace h264out

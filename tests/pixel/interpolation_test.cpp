/*
 * Checks the luma, chroma and weighting kernels against scalar formulas written out here.
 * for_all_depths hands each test a kernel table, a fill, the largest sample value and a seeded
 * generator; the test draws its windows from that generator, runs the kernels and compares the
 * output. For luma, LumaSamples reads the same window and works out the expected sample at any
 * fraction, both for predicted blocks and for the planes of the half-sample area.
 */
#include <gtest/gtest.h>

#include "pixel/kernels.h"
#include "runtime/cpu.h"
#include "window.h"

// Compares predictions with the formulas of clause 8.4.2, sample by sample.
namespace h264out::pixel_test {
namespace {

int clip(int value, int max) {
  return std::clamp(value, 0, max);
}

// Clause 8.4.2.2.1, for the sample at (x, y) and a vector with the fraction (fx, fy).
template <typename Pixel>
class LumaSamples {
 public:
  LumaSamples(Window<Pixel>& ref, int max) : ref_(ref), max_(max) {}

  // Works out all sixteen positions in each call and then picks one, so it reads from 2 samples
  // before to 3 after (x, y) in both directions, whatever the fraction is.
  int operator()(int x, int y, int fx, int fy) const {
    const int G = g(x, y), b = round_once(b1(x, y)), h = round_once(h1(x, y));
    const int s = round_once(b1(x, y + 1)), m = round_once(h1(x + 1, y));
    // j filters the unrounded sums, whose gain is 32 * 32 = 1024, and rounds once; rounding b1
    // first would give other values. For a flat 255 the sum is 261120, and (261120 + 512) >> 10 is
    // 255.
    const int j = clip((j1(x, y) + 512) >> 10, max_);
    const int a = average(G, b), c = average(g(x + 1, y), b);
    const int d = average(G, h), n = average(g(x, y + 1), h);
    const int f = average(b, j), i = average(h, j), k = average(j, m), q = average(j, s);
    // The local g hides the member function g from here on, so the calls of g(x, y) have to stand
    // above.
    const int e = average(b, h), g = average(b, m), p = average(h, s), r = average(m, s);
    const int table[4][4] = {{G, a, b, c}, {d, e, f, g}, {h, i, j, k}, {n, p, q, r}};  // table 8-12
    return table[fy][fx];
  }

 private:
  static int average(int u, int v) { return (u + v + 1) >> 1; }
  // The taps add up to 32, hence the shift by 5. They can overshoot: 255 at the two middle taps
  // and 0 elsewhere give 10200, which is 319 before clipping, and negative sums end at 0.
  int round_once(int sum) const { return clip((sum + 16) >> 5, max_); }

  template <typename F>
  static int six_tap(F f) {
    return f(-2) - 5 * f(-1) + 20 * f(0) + 20 * f(1) - 5 * f(2) + f(3);
  }

  int g(int x, int y) const { return *ref_.at(x, y); }
  int b1(int x, int y) const {
    return six_tap([&](int i) { return g(x + i, y); });
  }
  int h1(int x, int y) const {
    return six_tap([&](int i) { return g(x, y + i); });
  }
  int j1(int x, int y) const {
    return six_tap([&](int i) { return b1(x, y + i); });
  }

  Window<Pixel>& ref_;
  const int max_;
};

// Runs a check with the plain and the best level, all depths and all kinds of samples.
template <typename Check>
void for_all_depths(Check check) {
  for (const CpuLevel level : {CpuLevel::plain, cpu_level(0)}) {
    // The round is the seed, so both levels see the same samples, and each of the four fills gets
    // six rounds.
    for (unsigned round = 0; round < 24; ++round) {
      std::mt19937 random(round);
      const Fill fill = kFills[round % 4];
      check(pixel_kernels<uint8_t>(level), fill, 255, random);
      check(pixel_kernels<uint16_t>(level), fill, 511, random);
      check(pixel_kernels<uint16_t>(level), fill, 1023, random);
    }
  }
}

TEST(Interpolation, LumaFollowsTheStandard) {
  for_all_depths([]<typename Pixel>(const PixelKernels<Pixel>& kernels, Fill fill, int max, auto& random) {
    Window<Pixel> ref(16, 16, {3, 3, 4, 4}, fill, max, random);
    const LumaSamples<Pixel> expected(ref, max);
    for (const int width : {8, 16}) {
      for (int position = 0; position < 16; ++position) {
        const int fx = position % 4, fy = position / 4;
        Pixel block[256];
        kernels.predict_luma(block, ref.origin(), ref.stride(), width, 16, fx, fy, max);
        for (int i = 0; i < 256; ++i) {
          // Rows are 16 samples apart for both widths; at width 8 the right half of the block is
          // not compared.
          if (i % 16 >= width) continue;
          ASSERT_EQ(expected(i % 16, i / 16, fx, fy), block[i]) << i << " at " << fx << ", " << fy;
        }
      }
    }
  });
}

TEST(Interpolation, HalfSampleAreaHoldsAllPositionsAroundABlock) {
  for_all_depths([]<typename Pixel>(const PixelKernels<Pixel>& kernels, Fill fill, int max, auto& random) {
    for (const int width : {8, 16, 18}) {
      const int height = width == 8 ? 8 : 16;
      // The ring around the block is checked too: at x = width the formulas reach column width +
      // 3, the fourth of the right margin.
      Window<Pixel> ref(width, height, {4, 4, 4, 4}, fill, max, random);
      const LumaSamples<Pixel> expected(ref, max);
      std::vector<Pixel> area(kAreaPitch * (height + kAreaExtraRows));
      kernels.fill_half_sample_area(area.data(), ref.origin(), ref.stride(), width, height, max);
      const auto check = [&](int plane, int x, int y) {
        // The low bit of plane stands for a horizontal half and the high bit for a vertical one:
        // plane 2 gives fx = 0 and fy = 2, which is h.
        ASSERT_EQ(expected(x, y, plane % 2 * 2, plane / 2 * 2),
                  area[kAreaOrigin + y * kAreaPitch + plane * kAreaPlane + x])
            << "plane " << plane << " at " << x << ", " << y;
      };
      for (int y = -1; y <= height; ++y) {
        for (int x = -1; x <= width; ++x) {
          check(0, x, y);
          if (x < width) check(1, x, y);
          if (y < height) check(2, x, y);
          if (x < width && y < height) check(3, x, y);
        }
      }
    }
  });
}

TEST(Interpolation, ChromaFollowsTheStandard) {
  for_all_depths([]<typename Pixel>(const PixelKernels<Pixel>& kernels, Fill fill, int max, auto& random) {
    Window<Pixel> ref(8, 8, {0, 0, 1, 1}, fill, max, random), other(8, 8, {0, 0, 1, 1}, fill, max, random);
    for (int position = 0; position < 64; ++position) {
      const int dx = position % 8, dy = position / 8;
      Pixel block[64], both[kCbToCr + 64];
      kernels.predict_chroma(block, ref.origin(), ref.stride(), 8, 8, dx, dy);
      // Here other takes the first place and ref the one at kCbToCr. Both windows have the same
      // shape, so one stride serves both.
      kernels.predict_cb_and_cr(both, other.origin(), ref.origin(), ref.stride(), 8, 8, dx, dy);
      ASSERT_TRUE(std::equal(block, block + 64, both + kCbToCr));
      kernels.predict_chroma(block, other.origin(), ref.stride(), 8, 8, dx, dy);
      ASSERT_TRUE(std::equal(block, block + 64, both));
      kernels.predict_chroma(block, ref.origin(), ref.stride(), 8, 8, dx, dy);
      for (int i = 0; i < 64; ++i) {
        const int x = i % 8, y = i / 8;
        const int a = *ref.at(x, y), b = *ref.at(x + 1, y), c = *ref.at(x, y + 1), d = *ref.at(x + 1, y + 1);
        // The weights add up to 64: they are 30, 18, 10 and 6 for dx = 3 and dy = 2.
        const int sum = (8 - dx) * (8 - dy) * a + dx * (8 - dy) * b + (8 - dx) * dy * c + dx * dy * d;
        ASSERT_EQ((sum + 32) >> 6, block[i]) << i << " at " << dx << ", " << dy;
      }
    }
  });
}

TEST(Interpolation, WeightingFollowsTheStandard) {
  constexpr PredWeight kPairs[][2] = {{{32, 0}, {32, 0}},
                                      {{64, -128}, {64, -1}},
                                      {{127, 127}, {1, 0}},
                                      {{-1, 5}, {127, -9}},
                                      {{0, -3}, {-128, 127}}};
  for_all_depths([&]<typename Pixel>(const PixelKernels<Pixel>& kernels, Fill fill, int max, auto& random) {
    for (const auto& [w0, w1] : kPairs) {
      for (const int log2_denom : {0, 5, 6}) {
        Window<Pixel> a(16, 4, fill, max, random), b(16, 4, fill, max, random),
            both(16, 4, fill, max, random);
        // weight_uni works in place, so it gets a copy; a is still needed as the input p.
        Window<Pixel> one = a;
        kernels.weight_uni[kWidth16](one.origin(), 16, 4, w0, log2_denom, max);
        kernels.weight_bi[kWidth16](both.origin(), a.origin(), b.origin(), 16, 4, w0, w1, log2_denom, max);
        for (size_t i = 0; i < 64; ++i) {
          const int p = a.samples()[i], q = b.samples()[i];
          const int weighted =
              log2_denom > 0 ? (p * w0.weight + (1 << (log2_denom - 1))) >> log2_denom : p * w0.weight;
          ASSERT_EQ(clip(weighted + w0.offset, max), one.samples()[i]);
          const int sum = (p * w0.weight + q * w1.weight + (1 << log2_denom)) >> (log2_denom + 1);
          // The offsets are averaged with halves rounded up: -128 and -1 give -64.
          ASSERT_EQ(clip(sum + ((w0.offset + w1.offset + 1) >> 1), max), both.samples()[i]);
        }
      }
    }
  });
}

}  // namespace
}  // namespace h264out::pixel_test

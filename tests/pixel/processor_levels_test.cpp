/*
 * Runs the pixel kernels at each processor level on the same random data and requires equal
 * results. A Transcript does its work in the constructor: it calls the kernels in a fixed order,
 * draws the inputs from its own generator and records return values and output windows under the
 * name and size of the kernel. compare_levels builds one for the plain level and one for each
 * higher level from the same seed and compares them entry by entry. That only works while the
 * draws do not depend on the level, so a new step must draw equally at each.
 */
#include <gtest/gtest.h>

#include <bit>
#include <string>
#include <utility>

#include "pixel/kernels.h"
#include "runtime/cpu.h"
#include "window.h"

// Every processor level returns what the plain one returns.
namespace h264out::pixel_test {
namespace {

template <typename Pixel>
class Transcript {
 public:
  Transcript(const PixelKernels<Pixel>& kernels, Fill fill, int max, unsigned seed)
      : k_(kernels), fill_(fill), max_(max), random_(seed) {
    for (const int width : {4, 8, 16}) {
      for (const int height : {4, 8, 12, 16, 32}) {
        measure_blocks(width, height);
        combine_blocks(width, height);
      }
      // The packed form is called for squares, so the width alone is enough.
      copy_packed(width);
    }
    for (const int width : {8, 16}) {
      for (const int height : {8, 16}) {
        predict_luma(width, height);
        predict_chroma(width / 2, height / 2);
        fill_area(width, height);
      }
    }
    fill_area(18, 16);
    measure_macroblock();
    // Apart from 16, the counts are multiples of 8 but not of 16.
    for (const int count : {16, 24, 40, 520, 1032}) measure_row(count);
    measure_planes(71, 9);
    measure_planes(200, 12);
  }

  // What each kernel returned and wrote.
  std::vector<std::pair<std::string, std::vector<int64_t>>> results;

 private:
  using Samples = Window<Pixel>;

  // Each call advances random_, so the order of calls decides what all later windows hold.
  Samples window(int width, int height, typename Samples::Extent around = {0, 0, 0, 0}) {
    return Samples(width, height, around, fill_, max_, random_);
  }

  void note(const char* kernel, int width, int height, std::vector<int64_t> values) {
    results.emplace_back(std::string(kernel) + ' ' + std::to_string(width) + 'x' + std::to_string(height),
                         std::move(values));
  }

  // Records samples beside the block as well. For predict_luma with a width of 8, columns 8 to 15
  // of the 16 wide output have to agree too.
  void note(const char* kernel, int width, int height, const Samples& output) {
    note(kernel, width, height, std::vector<int64_t>(output.samples().begin(), output.samples().end()));
  }

  void measure_blocks(int width, int height) {
    // The extra columns give the first window a stride of its own; b and c share theirs because
    // averaged takes one stride for both.
    Samples a = window(width, height, {0, 0, 3, 0}), b = window(width, height), c = window(width, height);
    const int w = width >> 3;
    const BlockMetric<Pixel>* const metrics[] = {&k_.sad, &k_.ssd, &k_.satd};
    for (const BlockMetric<Pixel>* metric : metrics) {
      const char* name = metric == &k_.sad ? "sad" : metric == &k_.ssd ? "ssd" : "satd";
      note(name, width, height,
           {metric->strided[w](a.origin(), b.origin(), a.stride(), b.stride(), height),
            metric->averaged[w](a.origin(), b.origin(), c.origin(), a.stride(), b.stride(), height)});
      if (width == height) note(name, width, height, {metric->packed[w](b.origin(), c.origin())});
    }
    // sad.four takes no stride for the source, so the source has rows of 16 at each width.
    Samples source = window(16, height);
    const Pixel* const four[4] = {b.origin(), c.origin(), c.origin(), b.origin()};
    uint32_t sums[4];
    k_.sad.four[w](sums, source.origin(), four, b.stride(), height);
    note("sad of four", width, height, {sums[0], sums[1], sums[2], sums[3]});
    const Pixel* const pairs[4][2] = {
        {four[0], four[1]}, {four[1], four[1]}, {four[0], four[0]}, {four[1], four[0]}};
    k_.sad.four_averaged[w](sums, source.origin(), pairs, b.stride(), height);
    note("sad of four averages", width, height, {sums[0], sums[1], sums[2], sums[3]});
    // A block of more than kCbToCr samples would run into the second one. As this returns,
    // anything meant for all sizes has to come before it.
    if (width * height > kCbToCr) return;
    Samples both = window(kCbToCr + width * height, 1), prediction = window(kCbToCr + width * height, 1);
    for (const BlockMetric<Pixel>* metric : metrics)
      note("Cb and Cr", width, height,
           {metric->cb_and_cr[w](both.origin(), prediction.origin(), width, height)});
  }

  void combine_blocks(int width, int height) {
    Samples a = window(width, height), b = window(width, height), dst = window(width, height, {2, 0, 1, 0});
    const int w = width >> 3;
    k_.copy.strided[w](dst.origin(), a.origin(), dst.stride(), a.stride(), height);
    note("copy", width, height, dst);
    k_.copy.average[w](dst.origin(), a.origin(), b.origin(), dst.stride(), a.stride(), height);
    note("average", width, height, dst);
    for (const int log2_denom : {0, 5}) {
      const int scale = 1 << (log2_denom + 1);
      // Braces fix the order of the two draws: the weight first, then an offset from -128 to 126.
      const PredWeight w0 = {static_cast<int>(random_() % 64), static_cast<int>(random_() % 255) - 128};
      // The two weights add up to scale: 64 for log2_denom = 5, so 20 goes with 44, and 2 for
      // log2_denom = 0, so 63 goes with -61.
      const PredWeight w1 = {scale - w0.weight, static_cast<int>(random_() % 255) - 128};
      // b is both an input and the output here, and a is overwritten below, so the second
      // denominator works on the results of the first.
      k_.weight_bi[w](b.origin(), a.origin(), b.origin(), a.stride(), height, w0, w1, log2_denom, max_);
      note("weight_bi", width, height, b);
      k_.weight_uni[w](a.origin(), a.stride(), height, w0, log2_denom, max_);
      note("weight_uni", width, height, a);
    }
  }

  void copy_packed(int width) {
    Samples src = window(width, width), dst = window(width, width);
    k_.copy.packed[width >> 3](dst.origin(), src.origin());
    note("copy packed", width, width, dst);
  }

  void predict_luma(int width, int height) {
    Samples dst = window(16, height);
    for (int position = 0; position < 16; ++position) {
      const int fx = position % 4, fy = position / 4;
      // The filter needs 2 samples before and 3 after the block, but only in a direction with a
      // fraction; without one the window ends with the block, and nothing beyond it may be read.
      Samples ref = window(width, height, {fx ? 2 : 0, fy ? 2 : 0, fx ? 3 : 0, fy ? 3 : 0});
      k_.predict_luma(dst.origin(), ref.origin(), ref.stride(), width, height, fx, fy, max_);
      note("predict_luma", width, height, dst);
    }
  }

  void predict_chroma(int width, int height) {
    Samples dst = window(8, height), ref = window(width, height, {0, 0, 1, 1});
    Samples other = window(width, height, {0, 0, 1, 1}), both = window(kCbToCr + 8 * height, 1);
    for (int position = 0; position < 64; ++position) {
      k_.predict_chroma(dst.origin(), ref.origin(), ref.stride(), width, height, position % 8, position / 8);
      note("predict_chroma", width, height, dst);
      k_.predict_cb_and_cr(both.origin(), ref.origin(), other.origin(), ref.stride(), width, height,
                           position % 8, position / 8);
      note("predict_cb_and_cr", width, height, both);
    }
  }

  void fill_area(int width, int height) {
    Samples ref = window(width, height, {3, 3, 3, 3});
    // The area starts with drawn samples, the same at each level, so places that no kernel writes
    // compare equal.
    Samples area = window(kAreaPitch, height + kAreaExtraRows);
    k_.fill_half_sample_area(area.origin(), ref.origin(), ref.stride(), width, height, max_);
    note("fill_half_sample_area", width, height, area);
  }

  void measure_macroblock() {
    Samples block = window(16, 16), ref = window(16, 16, {0, 0, 5, 0});
    std::vector<uint16_t> minima(8, 65535);
    // One minimum starts low, so that a part may have to keep the value it has.
    minima[random_() % 8] = 100;
    const uint32_t sad = k_.sad_with_part_minima(block.origin(), ref.origin(), ref.stride(), minima.data());
    note("sad_with_part_minima", 16, 16, {sad});
    note("part minima", 16, 16, std::vector<int64_t>(minima.begin(), minima.end()));
    // The largest offset, 5, uses up the extra columns of ref.
    const Pixel* const refs[4] = {ref.origin(), ref.origin() + 1, ref.origin() + 3, ref.origin() + 5};
    uint32_t sads[4];
    // Goes on with the minima of the call before, so the values at entry matter here too.
    k_.four_sads_with_part_minima(sads, block.origin(), refs, ref.stride(), minima.data());
    note("four SADs", 16, 16, {sads[0], sads[1], sads[2], sads[3]});
    note("minima of four", 16, 16, std::vector<int64_t>(minima.begin(), minima.end()));
    const SumAndRange sum = k_.sum_and_range(block.origin());
    note("statistics", 16, 16,
         {k_.deviation4x4(block.origin()), k_.activity(block.origin()), sum.sum, sum.range});

    std::vector<int16_t> coefficients(64);
    for (int16_t& c : coefficients) c = static_cast<int16_t>(random_());
    // Starting from 7 tells adding to the sums from overwriting them.
    std::vector<uint32_t> energy(64, 7);
    k_.add_energy(energy.data(), coefficients.data());
    note("add_energy", 8, 8, std::vector<int64_t>(energy.begin(), energy.end()));
  }

  void measure_row(int count) {
    Samples row = window(count, 1), dst = window(count, 1);
    const int value = random_() % (max_ + 1);
    note("sad_to_value", count, 1,
         {k_.sad_to_value(row.origin(), 0, count), k_.sad_to_value(row.origin(), value, count)});
    k_.weight_row(dst.origin(), row.origin(), count, {static_cast<int>(random_() % 128), -7}, 5, max_);
    note("weight_row", count, 1, dst);
  }

  void measure_planes(int width, int height) {
    Samples a = window(width, height, {0, 0, 5, 0}), b = window(width, height);
    const double ssim = k_.plane_ssim(a.origin(), b.origin(), a.stride(), b.stride(), width, height);
    // The bits of the double are compared, so even a difference in rounding fails; adding the same
    // terms in another order can be enough for that.
    note("plane_ssim", width, height, {std::bit_cast<int64_t>(ssim)});
    note("plane_ssd", width, height,
         {static_cast<int64_t>(k_.plane_ssd(a.origin(), b.origin(), a.stride(), b.stride(), width, height))});
  }

  const PixelKernels<Pixel>& k_;
  const Fill fill_;
  const int max_;
  std::mt19937 random_;
};

template <typename Pixel>
void compare_levels(int max) {
  const int best = static_cast<int>(cpu_level(0));
  for (unsigned round = 0; round < 40; ++round) {
    const Fill fill = kFills[round % 4];
    const Transcript<Pixel> plain(pixel_kernels<Pixel>(CpuLevel::plain), fill, max, round);
    // With a best level of 0 this loop does not run and nothing is compared.
    for (int level = 1; level <= best; ++level) {
      const Transcript<Pixel> vector(pixel_kernels<Pixel>(static_cast<CpuLevel>(level)), fill, max, round);
      // Equal sizes make the index below valid for both.
      ASSERT_EQ(plain.results.size(), vector.results.size());
      for (size_t i = 0; i < plain.results.size(); ++i) {
        ASSERT_EQ(plain.results[i], vector.results[i]) << "level " << level << ", round " << round;
      }
    }
  }
}

TEST(PixelLevels, EqualPlainWith8Bits) {
  compare_levels<uint8_t>(255);
}
TEST(PixelLevels, EqualPlainWith9Bits) {
  compare_levels<uint16_t>(511);
}
TEST(PixelLevels, EqualPlainWith10Bits) {
  compare_levels<uint16_t>(1023);
}

}  // namespace
}  // namespace h264out::pixel_test

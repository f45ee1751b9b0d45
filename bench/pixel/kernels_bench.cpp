/*
 * Registers a benchmark for each listed kernel, sample size and processor level while the program
 * starts, before main runs. add_benchmarks takes the kernel table of one level and binds its
 * functions to buffers that all levels of a sample size share. The timed loops run much later, so
 * what they refer to has to outlive the registration. Kernels that write leave their results in
 * the shared buffers for those that run after them.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "pixel/kernels.h"
#include "runtime/cpu.h"

// Nanoseconds per call of every kernel on every processor level; "best" is that of several runs.
// --benchmark_filter=luma.*/8-bit picks kernels and depths.
namespace h264out {
namespace {

// Indexed by the value of CpuLevel, so the order has to match it. A level without a name would
// leave a null pointer, which cannot be appended to a string.
constexpr const char* kLevelNames[kCpuLevelCount] = {"plain", "sse2", "ssse3", "sse41", "avx", "avx2"};

template <typename Pixel>
struct Buffers {
  static constexpr int kMax = sizeof(Pixel) == 1 ? 255 : 1023;
  static constexpr int kStride = 2000;  // as in a picture
  static constexpr int kRows = 64;

  // `noise` takes its size from `plane`, so `plane` has to stay declared before it.
  Buffers() : block(1024), other(1024), out(4096), plane(kStride * kRows), noise(plane.size()) {
    std::mt19937 random(1);
    for (auto* samples : {&block, &other, &out, &plane, &noise}) {
      // The range divides 2^32, so all sample values are equally likely and none exceeds kMax,
      // although 10-bit samples lie in 16 bits.
      for (Pixel& sample : *samples) sample = random() % (kMax + 1);
    }
  }

  // Eight rows down and 100 samples in, so that kernels may read around the block, as the six-tap
  // luma filter does with two samples before it and three after.
  const Pixel* ref() const { return plane.data() + 8 * kStride + 100; }

  std::vector<Pixel> block, other, out, plane, noise;
  uint16_t minima[8] = {};
  uint32_t energy[64] = {};
  int16_t coefficients[64] = {};
};

template <typename Pixel>
void add_benchmarks(CpuLevel level) {
  const PixelKernels<Pixel>& k = pixel_kernels<Pixel>(level);
  // Static, because the lambdas run after this function has returned. They hold pointers into it,
  // and a reference to the kernel table.
  static Buffers<Pixel> b;
  constexpr int kMax = Buffers<Pixel>::kMax, kStride = Buffers<Pixel>::kStride;
  const std::string suffix =
      std::string(sizeof(Pixel) == 1 ? "/8-bit/" : "/10-bit/") + kLevelNames[static_cast<int>(level)];
  // Wraps a call into a timed loop and registers it. ClobberMemory makes the compiler treat memory
  // as read after each call, so it cannot drop the stores of a kernel.
  const auto add = [&](const char* name, auto call) {
    const auto run = [call](benchmark::State& state) {
      for (auto _ : state) {
        call();
        benchmark::ClobberMemory();
      }
    };
    // Disturbances mostly add time, so the smallest of the ten repetitions is the steadiest
    // figure. The single runs are not reported.
    benchmark::RegisterBenchmark((name + suffix).c_str(), run)
        ->MinTime(0.01)
        ->Repetitions(10)
        ->ReportAggregatesOnly()
        ->ComputeStatistics(
            "best", [](const std::vector<double>& v) { return *std::min_element(v.begin(), v.end()); });
  };
  // `block` and `other` are packed with 16 samples to a row, while `ref` lies in a plane with
  // kStride.
  const Pixel *block = b.block.data(), *other = b.other.data(), *ref = b.ref();
  Pixel* out = b.out.data();
  constexpr PredWeight kWeight = {37, -3};

  add("sad 16x16", [=, &k] { return k.sad.strided[kWidth16](block, ref, 16, kStride, 16); });
  add("sad 8x8", [=, &k] { return k.sad.strided[kWidth8](block, ref, 16, kStride, 8); });
  add("sad 16x16 averaged",
      [=, &k] { return k.sad.averaged[kWidth16](block, ref, ref + 1, 16, kStride, 16); });
  // Compares one block with four positions in one call: a row up, a sample left, a sample right
  // and a row down.
  add("sad 16x16 four", [=, &k] {
    const Pixel* const around[4] = {ref - kStride, ref - 1, ref + 1, ref + kStride};
    uint32_t sads[4];
    k.sad.four[kWidth16](sads, block, around, kStride, 16);
    return sads[0];
  });
  add("sad 8x8 four averaged", [=, &k] {
    const Pixel* const pairs[4][2] = {
        {ref, ref + 1}, {ref, ref - 1}, {ref, ref + kStride}, {ref, ref - kStride}};
    uint32_t sads[4];
    k.sad.four_averaged[kWidth8](sads, block, pairs, kStride, 8);
    return sads[0];
  });
  add("sad with part minima", [=, &k] { return k.sad_with_part_minima(block, ref, kStride, b.minima); });
  add("ssd 16x16", [=, &k] { return k.ssd.packed[kWidth16](block, other); });
  add("satd 16x16", [=, &k] { return k.satd.packed[kWidth16](block, other); });
  add("satd 8x8", [=, &k] { return k.satd.packed[kWidth8](block, other); });
  add("satd 4x4", [=, &k] { return k.satd.packed[kWidth4](block, other); });
  add("copy 16x16", [=, &k] { k.copy.strided[kWidth16](out, ref, 16, kStride, 16); });
  add("average 16x16", [=, &k] { k.copy.average[kWidth16](out, block, other, 16, 16, 16); });
  // The letters are the standard's names for fractional positions, and the two numbers before kMax
  // are the offset in quarter samples: 2, 0 is b, half a sample to the right, and 1, 2 is i,
  // between h and j.
  add("luma b", [=, &k] { k.predict_luma(out, ref, kStride, 16, 16, 2, 0, kMax); });
  add("luma h", [=, &k] { k.predict_luma(out, ref, kStride, 16, 16, 0, 2, kMax); });
  add("luma e", [=, &k] { k.predict_luma(out, ref, kStride, 16, 16, 1, 1, kMax); });
  add("luma j", [=, &k] { k.predict_luma(out, ref, kStride, 16, 16, 2, 2, kMax); });
  add("luma j 8x8", [=, &k] { k.predict_luma(out, ref, kStride, 8, 8, 2, 2, kMax); });
  add("luma i", [=, &k] { k.predict_luma(out, ref, kStride, 16, 16, 1, 2, kMax); });
  // The offset is in eighths of a sample. With 3, 5 the four neighbours weigh 15, 9, 25 and 15 of
  // 64, so none of them drops out.
  add("chroma 8x8", [=, &k] { k.predict_chroma(out, ref, kStride, 8, 8, 3, 5); });
  add("chroma 4x4", [=, &k] { k.predict_chroma(out, ref, kStride, 4, 4, 3, 5); });
  add("Cb and Cr 8x8", [=, &k] { k.predict_cb_and_cr(out, ref, ref + 64, kStride, 8, 8, 3, 5); });
  add("Cb and Cr 4x4", [=, &k] { k.predict_cb_and_cr(out, ref, ref + 64, kStride, 4, 4, 3, 5); });
  add("half-sample area 16x16", [=, &k] { k.fill_half_sample_area(out, ref, kStride, 16, 16, kMax); });
  add("half-sample area 8x8", [=, &k] { k.fill_half_sample_area(out, ref, kStride, 8, 8, kMax); });
  add("weight 16x16", [=, &k] { k.weight_uni[kWidth16](out, 16, 16, kWeight, 5, kMax); });
  add("weight two 16x16",
      [=, &k] { k.weight_bi[kWidth16](out, block, other, 16, 16, kWeight, kWeight, 5, kMax); });
  // From column 100 the row runs to column 2020, 20 samples into the next row of the plane, which
  // is still inside the buffer.
  add("weight row of 1920", [=, &k] { k.weight_row(out, ref, 1920, kWeight, 5, kMax); });
  add("sad to value, 1920", [=, &k] { return k.sad_to_value(ref, 99, 1920); });
  add("deviation", [=, &k] { return k.deviation4x4(block); });
  add("activity", [=, &k] { return k.activity(block); });
  add("sum and range", [=, &k] { return k.sum_and_range(block).range; });
  add("energy", [=, &k] { k.add_energy(b.energy, b.coefficients); });
  add("plane ssd 1920x16",
      [=, &k] { return k.plane_ssd(b.plane.data(), b.noise.data(), kStride, kStride, 1920, 16); });
  add("plane ssim 1920x16",
      [=, &k] { return k.plane_ssim(b.plane.data(), b.noise.data(), kStride, kStride, 1920, 16); });
}

// The loop includes the level that cpu_level(0) returns and leaves out those above it.
const bool kAdded = [] {
  for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
    add_benchmarks<uint8_t>(static_cast<CpuLevel>(level));
    add_benchmarks<uint16_t>(static_cast<CpuLevel>(level));
  }
  return true;
}();

}  // namespace
}  // namespace h264out

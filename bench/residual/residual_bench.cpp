// Nanoseconds per macroblock of every residual kernel on every processor level, the best of several runs.
// --benchmark_filter=code_.*/8-bit picks kernels and sample sizes.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "residual/kernels.h"
#include "residual/quant_tables.h"
#include "runtime/cpu.h"
#include "runtime/level_tables.h"
#include "steps.h"

namespace h264out {

// Provides coding_steps, which picks among the kCodingSteps that steps_level.cpp defines in the
// namespace of its level. This stands outside the unnamed namespace, since names in there could
// not link with those definitions.
H264OUT_TABLES_BY_LEVEL(CodingSteps, kCodingSteps, coding_steps)

namespace {

constexpr const char* kLevelNames[kCpuLevelCount] = {"plain", "sse2", "ssse3", "sse41", "avx", "avx2"};

// A macroblock with an ordinary residual: noise that leaves some levels in most blocks.
template <typename Pixel>
struct Work {
  // Both blocks are 16x16 samples without gaps between the rows.
  Pixel src[256], pred[256];
  // Members are initialised in the order of their declaration, and `tables` is built from
  // `matrix`, so `matrix` has to come first.
  ScalingMatrix matrix;
  QuantTables tables;
  QuantParams luma4x4, luma8x8, chroma[2];
  BlockCodeJob<Pixel> luma_job;
  ChromaCodeJob<Pixel> chroma_job;
  IntraEdge<Pixel> edge;
  IntraTrials<Pixel, 4> trials4;
  IntraTrials<Pixel, 8> trials8;

  const CodingSteps<Pixel>& steps;
  Bands bands;
  uint32_t cost;

  // Prepares the input of all kernels, so that each benchmark can run alone, whatever the filter
  // picks. The steps must be those of the level under test, because the layout of the bands
  // depends on it.
  Work(int qp, CpuLevel level)
      : matrix(flat()), tables(matrix, kDepth, kDepth, 0), steps(coding_steps<Pixel>(level)) {
    std::mt19937 random(1);
    for (int i = 0; i < 256; ++i) {
      // At 8 bits the prediction is 64 to 127 and the source up to 31 above it, so at most 158. At
      // 10 bits both are four times as large. Neither needs clipping.
      pred[i] = (64 + random() % 64) << (kDepth - 8);
      src[i] = pred[i] + ((random() % 32) << (kDepth - 8));
    }
    for (Pixel& sample : edge.run) sample = pred[random() % 256];
    tables.select_luma4x4(luma4x4, qp, QuantSlice::i);
    tables.select_luma8x8(luma8x8, qp, QuantSlice::i);
    for (int c = 0; c < 2; ++c) tables.select_chroma(chroma[c], c, qp, QuantSlice::i, false);
    luma_job.src = src;
    luma_job.pred = pred;
    for (auto& plane : chroma_job.plane) {
      plane.src = src;
      plane.pred = pred;
    }
    // The order matters: quantisation reads the coefficients that the forward transform leaves,
    // and reconstruction later reads the dequantised ones. The two kernels below fill the jobs
    // whose bits luma_bits and chroma_bits count.
    steps.forward(bands, src, pred);
    steps.quantise_and_dequantise(bands, luma4x4);
    residual_kernels<Pixel>(level).code_inter_t4(luma_job, luma4x4);
    residual_kernels<Pixel>(level).code_chroma[0](chroma_job, chroma);
  }

  static constexpr int kDepth = sizeof(Pixel) == 1 ? 8 : 10;
  static constexpr int kMax = (1 << kDepth) - 1;
  // Plane prediction of 16x16 luma and of chroma needs all three of these edges.
  static constexpr uint32_t kAvailable = kEdgeTop | kEdgeCorner | kEdgeLeft;

  // 16 is the neutral weight in the scaling lists of H.264, so no frequency is favoured.
  static ScalingMatrix flat() {
    ScalingMatrix matrix;
    for (auto& list : matrix.list4x4) list.fill(16);
    for (auto& list : matrix.list8x8) list.fill(16);
    return matrix;
  }
};

// `run` is a plain function pointer, so the lambdas given to it must not capture anything. Pixel
// cannot be deduced from a lambda, which is why callers name it.
template <typename Pixel>
void add(const char* name, void (*run)(const ResidualKernels<Pixel>&, Work<Pixel>&)) {
  for (int level = 0; level <= static_cast<int>(cpu_level(0)); ++level) {
    const std::string full_name =
        std::string(name) + "/" + (sizeof(Pixel) == 1 ? "8-bit/" : "10-bit/") + kLevelNames[level];
    // Captures by value, since it runs after this function has returned.
    const auto body = [=](benchmark::State& state) {
      const auto& kernels = residual_kernels<Pixel>(static_cast<CpuLevel>(level));
      // Made anew for each run and outside the timed loop. The fixed seed gives all runs the same
      // samples.
      const auto work = std::make_unique<Work<Pixel>>(28, static_cast<CpuLevel>(level));
      for (auto _ : state) {
        run(kernels, *work);
        benchmark::ClobberMemory();
      }
    };
    benchmark::RegisterBenchmark(full_name.c_str(), body)
        ->MinTime(0.01)
        ->Repetitions(10)
        ->ReportAggregatesOnly()
        ->ComputeStatistics(
            "best", [](const std::vector<double>& v) { return *std::min_element(v.begin(), v.end()); });
  }
}

// Bodies for small blocks loop until a whole macroblock is done, 16 times for 4x4 and four times
// for 8x8, so that their times compare with the others.
template <typename Pixel>
void add_all() {
  using K = const ResidualKernels<Pixel>&;
  using W = Work<Pixel>;
  add<Pixel>("forward 4x4", [](K, W& w) { w.steps.forward(w.bands, w.src, w.pred); });
  add<Pixel>("quantise and dequantise", [](K, W& w) { w.steps.quantise_and_dequantise(w.bands, w.luma4x4); });
  add<Pixel>("inverse 4x4 and reconstruct",
             [](K, W& w) { w.steps.reconstruct(w.luma_job.recon, w.pred, w.bands, W::kMax); });
  // The result goes into `cost`, so that it ends up in memory instead of being dropped.
  add<Pixel>("luma_bits", [](K k, W& w) { w.cost = k.luma_bits(w.luma_job, LevelGroups::of4x4); });
  add<Pixel>("chroma_bits", [](K k, W& w) { w.cost = k.chroma_bits(w.chroma_job, 4); });
  add<Pixel>("code_i16x16", [](K k, W& w) { k.code_i16x16(w.luma_job, w.luma4x4); });
  add<Pixel>("code_inter_t4", [](K k, W& w) { k.code_inter_t4(w.luma_job, w.luma4x4); });
  add<Pixel>("code_inter_t8", [](K k, W& w) { k.code_inter_t8(w.luma_job, w.luma8x8); });
  add<Pixel>("code_4x4", [](K k, W& w) {
    // Goes row by row: i = 6 is column 2, row 1. This order will do because the prediction is
    // fixed and does not come from blocks coded before.
    for (int i = 0; i < 16; ++i) k.code_4x4(w.luma_job, i % 4, i / 4, w.pred, w.luma4x4);
  });
  add<Pixel>("code_8x8", [](K k, W& w) {
    for (int i = 0; i < 4; ++i) k.code_8x8(w.luma_job, i % 2, i / 2, w.pred, w.luma8x8);
  });
  add<Pixel>("code_chroma420", [](K k, W& w) { k.code_chroma[0](w.chroma_job, w.chroma); });
  add<Pixel>("code_chroma422", [](K k, W& w) { k.code_chroma[1](w.chroma_job, w.chroma); });
  add<Pixel>("try_4x4", [](K k, W& w) {
    // Tries the same block with the same edge 16 times.
    for (int i = 0; i < 16; ++i) k.try_4x4[0](w.trials4, w.src, w.edge, W::kAvailable, W::kMax);
  });
  add<Pixel>("try_8x8", [](K k, W& w) {
    for (int i = 0; i < 4; ++i) k.try_8x8[0](w.trials8, w.src, w.edge, W::kAvailable, W::kMax);
  });
  add<Pixel>("predict_16x16", [](K k, W& w) {
    // One iteration predicts with all four modes, so the time is that of four predictions.
    for (int mode = 0; mode < 4; ++mode)
      k.predict_16x16(w.luma_job.recon, mode, w.edge, W::kAvailable, W::kMax);
  });
  add<Pixel>("predict_chroma420", [](K k, W& w) {
    for (int mode = 0; mode < 4; ++mode) {
      // The luma reconstruction merely serves as a place for the output.
      k.predict_chroma[0](w.luma_job.recon, mode, w.edge, W::kAvailable, W::kMax);
    }
  });
}

// Runs before main and only registers. The comma operator puts the 8-bit benchmarks first.
const bool kAdded = (add_all<uint8_t>(), add_all<uint16_t>(), true);

}  // namespace
}  // namespace h264out

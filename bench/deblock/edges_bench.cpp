#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "deblock/kernels.h"

namespace h264out {
namespace {

// The edges of a 1080p picture, four each way in every macroblock.
template <class Pixel>
void filter_luma(benchmark::State& state) {
  constexpr int kWidth = 1920 + 64, kHeight = 1088 + 64;
  const DeblockKernels<Pixel>& kernels = deblock_kernels<Pixel>(static_cast<CpuLevel>(state.range(0)));
  std::mt19937 random(1);
  std::vector<Pixel> plane(kWidth * kHeight);
  for (Pixel& sample : plane) sample = static_cast<Pixel>(100 + random() % 8);
  EdgeFilter edge = {40, 12, 255, {1, 2, 3}, {}};
  std::fill_n(edge.strength, 16, uint8_t{2});
  for (auto _ : state)
    for (int y = 32; y < 32 + 1088; y += 16)
      for (int x = 32; x < 32 + 1920; x += 16) {
        Pixel* mb = plane.data() + y * kWidth + x;
        for (int e = 0; e < 16; e += 4) kernels.vertical_edge[0][0](mb + e, kWidth, 16, edge);
        for (int e = 0; e < 16; e += 4) kernels.horizontal_edge[0][0](mb + e * kWidth, kWidth, 16, edge);
      }
}
BENCHMARK(filter_luma<uint8_t>)->DenseRange(0, kCpuLevelCount - 1)->Unit(benchmark::kMillisecond);
BENCHMARK(filter_luma<uint16_t>)->DenseRange(0, kCpuLevelCount - 1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace h264out

#include <benchmark/benchmark.h>

#include "deblock/random_picture.h"
#include "runtime/cpu.h"

namespace h264out::deblock_test {
namespace {

// A whole 1080p picture on one thread, by processor level: strengths, all planes, and margins. Nearly all of
// its edges are filtered, with strengths that cannot be predicted.
template <class Pixel>
void filter_picture(benchmark::State& state) {
  constexpr int kDepth = sizeof(Pixel) == 1 ? 8 : 10;
  const RandomPicture<Pixel> picture({.columns = 120, .rows = 68, .depth = {kDepth, kDepth}, .lowest_qp = 30},
                                     1);
  SharedThreadPool pool(0, std::pmr::get_default_resource());
  for (auto _ : state)
    deblock_picture(picture.job(), pool, static_cast<CpuLevel>(state.range(0)),
                    std::pmr::get_default_resource());
}
const int kHighestLevel = static_cast<int>(cpu_level(0));
BENCHMARK(filter_picture<uint8_t>)->DenseRange(0, kHighestLevel)->Unit(benchmark::kMillisecond);
BENCHMARK(filter_picture<uint16_t>)->DenseRange(0, kHighestLevel)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace h264out::deblock_test

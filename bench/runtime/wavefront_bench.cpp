#include "runtime/wavefront.h"

#include <benchmark/benchmark.h>

#include "runtime/memory.h"

namespace h264out {
namespace {

// A 1080p picture whose macroblocks take `steps` of about a third of a nanosecond, give or take a half: 1,000
// are a quick loop filter, 10,000 a quick search.
void code_picture(benchmark::State& state) {
  const auto workers = static_cast<int>(state.range(0)), steps = static_cast<int>(state.range(1));
  HostMemory memory;
  SharedThreadPool pool(workers, &memory);
  for (auto _ : state) {
    run_wavefront(
        pool, {120, 0, 120 * 68},
        [&](WavefrontRow& row) {
          uint32_t random = row.index();
          for (int32_t column = 0; column < row.end_column(); ++column) {
            row.wait_for_above(column);
            random = random * 1664525 + 1013904223;
            for (int i = steps / 2 + (random >> 8) % steps; i > 0; --i) benchmark::DoNotOptimize(i);
            row.publish(column);
          }
        },
        &memory);
  }
}
BENCHMARK(code_picture)
    ->ArgNames({"workers", "steps"})
    ->ArgsProduct({{0, 1, 3, 7}, {1000, 10000}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace h264out

/*
 * Times how long putting a 1080p frame into a SourceQueue takes while a second thread takes frames
 * out and releases them at once. The two threads meet in the queue and in the bell, whose count
 * tells the second one when to look again. Eight frames made beforehand take turns as input.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <cmath>
#include <thread>
#include <vector>

#include "csc/formats.h"
#include "input/source_queue.h"
#include "settings/clamp.h"

namespace h264out {
namespace {

constexpr int32_t kWidth = 1920, kHeight = 1080;

// Each frame shows the pattern five samples further left than the one before. Luma stays within
// 120 ± 90, so the cast to a byte cannot wrap, and chroma keeps its 128.
std::vector<std::vector<uint8_t>> panning_texture() {
  std::vector<std::vector<uint8_t>> frames(8, std::vector<uint8_t>(kWidth * kHeight * 3 / 2, 128));
  for (size_t i = 0; i < frames.size(); ++i)
    for (int32_t y = 0; y < kHeight; ++y)
      for (int32_t x = 0; x < kWidth; ++x) {
        const double u = 0.05 * (x + 5.0 * static_cast<double>(i)), v = 0.03 * y;
        frames[i][static_cast<size_t>(y * kWidth + x)] =
            static_cast<uint8_t>(120 + 50 * std::sin(u + std::sin(v)) + 40 * std::sin(7 * v - 3 * u));
      }
  return frames;
}

// A frame on its way through conversion, measurement and type decision. Arguments: workers, and whether scene
// changes and adaptive quantisation are on.
void put_frame(benchmark::State& state) {
  std::pmr::memory_resource* memory = std::pmr::get_default_resource();
  InternalSettings settings;
  settings.VBVPreview = settings.Buffering = settings.EncodingBuffering = 0;
  settings.EnableSCD = static_cast<int32_t>(state.range(1));
  if (state.range(1) != 0) settings.MaskingStrength = {30, 30, 40};
  const FrameInfo info{kWidth, kHeight};
  if (!clamp_settings(settings, info)) return state.SkipWithError("settings");

  SharedThreadPool pool(static_cast<int>(state.range(0)), memory);
  Bell bell;
  const HostCallbacks host(nullptr);
  SourceQueue queue({derive_coding_params(settings, info, {}, memory), 1, 0}, pool, bell, host, memory);
  auto frames = panning_texture();
  EncodeRequest request;
  request.frame.width = kWidth;
  request.frame.height = kHeight;
  request.frame.fourcc = csc_fourcc("I420");
  request.single_plane = true;
  std::atomic<bool> ended = false;
  std::thread loop([&] {
    while (!ended) {
      // The count is read before the queue is tried. If the bell rings between a failed take and
      // the wait, the count is already past `seen` and the ring is not missed.
      const uint64_t seen = bell.count();
      if (SourceFrame* const frame = queue.take_frame())
        queue.release_frame(frame);
      else
        bell.wait_past(seen);
    }
  });
  size_t i = 0;
  for (auto _ : state) {
    request.frame.plane[0] = frames[i++ % frames.size()].data();
    queue.put_frame(request);
  }
  // Set before the abort, or a loop woken by it could find `ended` still false and wait again. The
  // join comes before the queue and the bell go out of scope.
  ended = true;
  queue.abort();
  loop.join();
}
BENCHMARK(put_frame)->ArgsProduct({{0, 4}, {0, 1}})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace h264out

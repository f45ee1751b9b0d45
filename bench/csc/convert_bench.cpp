#include <benchmark/benchmark.h>

#include <string>

#include "csc/csc.h"
#include "runtime/memory.h"

// Frames of 1920 x 1080 on their way to the encoder and back as previews, in pixels per second.
namespace h264out {
namespace {

struct Frame {
  Frame(uint32_t fourcc, uint32_t width, uint32_t height, bool full_range) {
    const CscPlaneLayout layout = *csc_plane_layout(fourcc, width, height, 0);
    memory.assign(layout.size, 100);
    if (csc_frame_from_layout(desc, memory.data(), layout) != CscResult::kOk) std::abort();
    if (!full_range) desc.flags = CSC_FRAME_PROGRESSIVE;
  }

  std::vector<uint8_t> memory;
  CscFrameDesc desc;
};

void run(benchmark::State& state, const char (&from)[5], const char (&to)[5], uint32_t width,
         uint32_t height) {
  HostMemory memory;
  const CscContextPtr context = csc_create(&memory);
  const CscFourcc& source_code = *csc_find_fourcc(csc_fourcc(from));
  const Frame source(source_code.code, width, height, source_code.full_range_input);
  const Frame destination(csc_fourcc(to), 1920, 1080, false);
  const CscOptions options{.threads = static_cast<int32_t>(state.range(0))};
  for (auto _ : state) {
    if (csc_convert(*context, destination.desc, source.desc, options) != CscResult::kOk)
      state.SkipWithError("failed");
  }
  state.SetItemsProcessed(state.iterations() * 1920 * 1080);
}

const bool kRegistered = [] {
  struct Case {
    const char (&from)[5];
    const char (&to)[5];
    uint32_t width = 1920;
    uint32_t height = 1080;
  };
  for (const Case& c : {Case{"I420", "I420"},
                        {"NV12", "I420"},
                        {"YUY2", "I420"},
                        {"v210", "I420"},
                        {"BGRA", "I420"},
                        {"BGR3", "I420"},
                        {"RGBA", "I444"},
                        {"I444", "BGRA"},
                        {"I420", "BGRA"},
                        {"R30P", "X410"},
                        {"X410", "R30P"},
                        {"v210", "X210"},
                        {"P010", "X010"},
                        {"XYZ\x0C", "X412"},
                        {"XYZ\x08", "I444"},
                        {"I420", "I420", 1280, 720}}) {
    const std::string name = std::string(c.from) + " to " + c.to + (c.width == 1920 ? "" : ", enlarged");
    benchmark::RegisterBenchmark(name.c_str(),
                                 [c](auto& state) { run(state, c.from, c.to, c.width, c.height); })
        ->Arg(1)
        ->Arg(8)
        ->ArgName("threads")
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
  }
  return true;
}();

}  // namespace
}  // namespace h264out

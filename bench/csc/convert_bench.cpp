#include <benchmark/benchmark.h>

#include <cstring>
#include <deque>
#include <string>

#include "csc/csc.h"
#include "runtime/memory.h"

// The time for one frame, and pixels per second. Frames have 1920 x 1080 where their case says nothing else.
//   input/   on their way into an encoder; with 8 threads none should take 2 ms longer than I420, and that no
//            longer than a plain copy
//   matrix/  between RGB and Y'CbCr on one core: 0.8 G/s with AVX2
//   xyz/     from CIE XYZ on one core: 0.1 G/s with AVX2
//   scaling/ on one core: 2.1 ms for 720p to 1080p, and 1.4 ms back
//   other/   previews and deep sessions
namespace h264out {
namespace {

constexpr size_t kInputFrames = 16;  // take turns, since no cache holds what comes from a host

struct Size {
  uint32_t width;
  uint32_t height;
};
constexpr Size k1080p{1920, 1080}, k720p{1280, 720};

struct Frame {
  Frame(uint32_t fourcc, const Size& size, bool full_range) {
    const CscPlaneLayout layout = *csc_plane_layout(fourcc, size.width, size.height, 0);
    memory.resize(layout.size);
    for (size_t i = 0; i < memory.size(); i++) memory[i] = static_cast<uint8_t>(i * 7 / 64);
    if (csc_frame_from_layout(desc, memory.data(), layout) != CscResult::kOk) std::abort();
    if (!full_range) desc.flags = kCscFrameProgressive;
  }

  std::vector<uint8_t> memory;
  CscFrame desc;
};

struct Case {
  const char* name;
  const char (&from)[5];
  const char (&to)[5];
  Size from_size = k1080p;
  Size to_size = k1080p;
};

// Measures `work(destination, source)`.
template <typename Work>
void measure(benchmark::State& state, const Case& c, size_t frames, Work work) {
  const CscFourcc& code = *find_csc_fourcc(csc_fourcc(c.from));
  std::deque<Frame> sources, destinations;
  for (size_t i = 0; i < frames; i++) {
    sources.emplace_back(code.code, c.from_size, code.full_range_input);
    destinations.emplace_back(csc_fourcc(c.to), c.to_size, false);
  }
  work(destinations[0], sources[0]);  // plans, and starts threads
  size_t turn = 0;
  for (auto _ : state) {
    turn = (turn + 1) % frames;
    work(destinations[turn], sources[turn]);
  }
  state.SetItemsProcessed(state.iterations() * c.to_size.width * c.to_size.height);
}

void convert(benchmark::State& state, const Case& c, size_t frames, int32_t threads) {
  HostMemory memory;
  const CscContextPtr context = make_csc_context(&memory);
  measure(state, c, frames, [&](const Frame& to, const Frame& from) {
    if (convert_frame(*context, to.desc, from.desc, {.threads = threads}) != CscResult::kOk)
      state.SkipWithError("failed");
  });
}

// Row by row, as it has to be into planes with margins.
void plain_copy(benchmark::State& state) {
  measure(state, {"", "I420", "I420"}, kInputFrames, [](const Frame& to, const Frame& from) {
    for (uint32_t plane = 0; plane < 3; plane++) {
      const size_t line = to.desc.line_size[plane], rows = to.desc.height / (plane == 0 ? 1 : 2);
      for (size_t y = 0; y < rows; y++)
        std::memcpy(to.desc.plane[plane] + y * line, from.desc.plane[plane] + y * line, line);
    }
    benchmark::ClobberMemory();
  });
}

template <typename Run>
void add(const std::string& name, Run run) {
  benchmark::RegisterBenchmark(name.c_str(), run)->UseRealTime()->Unit(benchmark::kMillisecond);
}

void add_group(const std::string& group, size_t frames, int32_t threads, std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    add(group + "/" + c.name + "/threads:" + std::to_string(threads),
        [=](benchmark::State& state) { convert(state, c, frames, threads); });
  }
}

const bool kRegistered = [] {
  add("input/plain copy", plain_copy);
  for (const int32_t threads : {1, 8}) {
    add_group("input", kInputFrames, threads,
              {{"I420", "I420", "I420"},
               {"NV12", "NV12", "I420"},
               {"YUY2", "YUY2", "I420"},
               {"v210", "v210", "I420"},
               {"BGRA", "BGRA", "I420"}});
  }
  add_group("matrix", 1, 1,
            {{"RGBA to I444", "RGBA", "I444"},
             {"RGB3 to I444", "RGB3", "I444"},
             {"I444 to BGRA", "I444", "BGRA"},
             {"R30P to X410", "R30P", "X410"},
             {"X410 to R30P", "X410", "R30P"}});
  add_group("xyz", 1, 1,
            {{"XYZ 8 to I444", "XYZ\x08", "I444"},
             {"XYZ 12 to X412", "XYZ\x0C", "X412"},
             {"PXY 8 to BGRA", "PXY\x08", "BGRA"}});
  for (const int32_t threads : {1, 8}) {
    add_group("scaling", 1, threads,
              {{"720p to 1080p", "I420", "I420", k720p, k1080p},
               {"1080p to 720p", "I420", "I420", k1080p, k720p},
               {"720p to 1080p at 10 bits", "X010", "X010", k720p, k1080p},
               {"1080p to 720p at 10 bits", "X010", "X010", k1080p, k720p}});
    add_group("other", 1, threads,
              {{"I420 to BGRA", "I420", "BGRA"},
               {"BGR3 to I420", "BGR3", "I420"},
               {"v210 to X210", "v210", "X210"},
               {"P010 to X010", "P010", "X010"}});
  }
  return true;
}();

}  // namespace
}  // namespace h264out

#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <vector>

#include "csc/formats.h"
#include "input/source_queue.h"
#include "settings/clamp.h"

namespace h264out {

inline std::shared_ptr<const CodingParams> coding_params(InternalSettings settings, int32_t width = 64,
                                                         int32_t height = 48) {
  const FrameInfo frame{width, height};
  EXPECT_TRUE(clamp_settings(settings, frame));
  return derive_coding_params(settings, frame, {}, std::pmr::get_default_resource());
}

// Settings with a small look-ahead, so that frames leave as soon as their order is known.
inline InternalSettings quick_settings() {
  InternalSettings settings;
  settings.VBVPreview = settings.Buffering = settings.EncodingBuffering = 0;
  settings.UseNalHRD = settings.EnableSCD = 0;
  settings.NumRefFrames = 4;
  return settings;
}

// A picture in one buffer: of one colour, or with a texture of its own for every seed.
struct TestPicture {
  explicit TestPicture(int32_t width = 64, int32_t height = 48, uint32_t seed = 0)
      : samples(static_cast<size_t>(width * height * 3 / 2), 128) {
    std::mt19937 random(seed);
    for (int32_t i = 0; i < width * height && seed != 0; ++i)
      samples[static_cast<size_t>(i)] = static_cast<uint8_t>(i % 4 == 0 ? random() : samples[i - 1]);
    request.frame.width = static_cast<uint32_t>(width);
    request.frame.height = static_cast<uint32_t>(height);
    request.frame.fourcc = csc_fourcc("I420");
    request.frame.plane[0] = samples.data();
    request.single_plane = true;
  }

  std::vector<uint8_t> samples;
  EncodeRequest request;
};

// An input queue with the objects that it needs.
struct QueueUnderTest {
  explicit QueueUnderTest(std::shared_ptr<const CodingParams> params, int32_t parallel_pictures = 1,
                          int workers = 0,
                          std::pmr::memory_resource* memory = std::pmr::get_default_resource())
      : pool(workers, memory) {
    queue.emplace(SessionParams{std::move(params), parallel_pictures}, pool, bell, host, memory);
  }

  SharedThreadPool pool;
  Bell bell;
  HostCallbacks host{nullptr, HostCallbacks::MissingPrinters::kAreSilent};
  std::optional<SourceQueue> queue;
};

}  // namespace h264out

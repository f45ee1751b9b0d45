/*
 * Makes cheap, repeatable pictures of 64x64 samples and an encoder that is quick and quiet. Tests
 * take quick_settings(), change what they need, create the encoder from the result and feed it
 * with SmallPicture::put(). The encoder asks silent_host() for functions by name and gets either a
 * printf that swallows its text or null.
 */
#pragma once

#include <gtest/gtest.h>
#include <h264out/h264out.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

// Tools for tests that code many small pictures.

inline void print_nothing(const char*, ...) {}
inline HostFunction silent_host(const char* name) {
  return std::strstr(name, "_printf") != nullptr && std::strcmp(name, "dbg_printf") != 0
             ? reinterpret_cast<HostFunction>(print_nothing)
             : nullptr;
}

struct SmallPicture {
  static constexpr int32_t kWidth = 64, kHeight = 64;
  static constexpr size_t kSize = kWidth * kHeight * 3 / 2;

  // Pictures of one scene resemble each other.
  SmallPicture(uint32_t scene, int32_t shift) : samples(kSize, 128) {
    // minstd_rand turns a seed of 0 into 1, so without the + 1 scenes 0 and 1 would be the same.
    std::minstd_rand random(scene + 1);
    std::vector<uint8_t> texture(kWidth * kHeight);
    for (uint8_t& sample : texture) sample = static_cast<uint8_t>(random() >> 12);
    // Each texture sample covers four pixels, so a shift of 1 moves the picture by four pixels
    // along its rows, and what leaves at one end comes back at the other. Chroma stays at 128.
    for (size_t i = 0; i < texture.size(); ++i)
      samples[i] = texture[(i / 4 + static_cast<size_t>(shift)) % texture.size()];
  }

  int32_t put(EncoderInstance* encoder, uint32_t options = 0, void* const* records = nullptr) const {
    return h264OutVideoPutFrame(encoder, samples.data(), 0, kWidth, kHeight, H264OUT_FOURCC_I420, options,
                                records);
  }

  std::vector<uint8_t> samples;
};

// Fast tools, constant quantisers, and no frame is held back longer than its neighbours ask for.
inline EncoderSettings quick_settings() {
  EncoderSettings settings;
  EXPECT_EQ(h264OutVideoDefaultSettings(H264OUT_TYPE_HIGH, SmallPicture::kWidth, SmallPicture::kHeight, 25,
                                        H264OUT_PROGRESSIVE, silent_host, &settings, nullptr),
            H264OUT_OK);
  h264OutVideoPerformance(&settings, nullptr, 0, nullptr);
  settings.bit_rate_mode = H264OUT_RATE_CONSTANT_QUANT;
  settings.hrd_maintain = settings.hrd_preview = 0;
  settings.buffering = settings.encoding_buffering = 0;
  settings.write_settings_info = settings.write_seq_end_code = 0;
  settings.num_threads = 2;
  return settings;
}

using Encoder = std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)>;
inline Encoder make_encoder(const EncoderSettings& settings) {
  return {h264OutVideoNew(silent_host, &settings), h264OutVideoFree};
}

#include <gtest/gtest.h>
#include <h264out/video_types.h>

#include <iterator>
#include <memory_resource>
#include <random>
#include <string>
#include <vector>

#include "host_settings_tools.h"
#include "settings/clamp.h"
#include "settings/coding_params.h"
#include "settings/convert.h"
#include "settings/host_settings.h"
#include "settings/video_types.h"

// What the check of the host's settings lets pass, the encoder can be made from.
namespace h264out {
namespace {

bool makes_an_encoder(const EncoderSettings& host) {
  InternalSettings own = settings_public_to_internal(host);
  const FrameInfo frame = {host.width, host.height};
  if (!settings_validate(own, frame)) return false;
  const auto params = derive_coding_params(own, frame, {}, nullptr, std::pmr::get_default_resource());
  return params->luma.width == host.width && params->luma.height == host.height;
}

std::vector<EncoderSettings> settings_of_all_types() {
  std::vector<EncoderSettings> all;
  for (int32_t type = 0; type < H264OUT_TYPE_COUNT; ++type) {
    for (const int32_t level : {0, 9, 15}) {
      EncoderSettings settings;
      default_settings(type, 0, 0, 0, -1, test_host, &settings, nullptr);
      set_performance(&settings, level);
      all.push_back(settings);
    }
  }
  return all;
}

TEST(CheckedSettings, EveryTypeMakesAnEncoder) {
  for (EncoderSettings& settings : settings_of_all_types()) {
    EXPECT_TRUE(makes_an_encoder(settings)) << settings_video_type_name(settings.video_type);
  }
}

TEST(CheckedSettings, SoDoesWhateverElsePasses) {
  const std::vector<EncoderSettings> starts = settings_of_all_types();
  const std::string fields[] = {"level_id",
                                "idr_interval",
                                "reordering_delay",
                                "interlace_mode",
                                "width",
                                "height",
                                "num_reference_frames",
                                "bit_rate_mode",
                                "bit_rate",
                                "max_bit_rate",
                                "vbv_buffer_units",
                                "bit_rate_buffer_size",
                                "vbv_buffer_fullness",
                                "bit_rate_scale",
                                "cpb_size_scale",
                                "hrd_maintain",
                                "b_slice_reference",
                                "b_slice_pyramid",
                                "isolated_gops",
                                "max_slice_size",
                                "max_frame_size[1]",
                                "enable_intra_8x8",
                                "enable_intra_4x4",
                                "enable_intra_big",
                                "vui_presentation",
                                "slice_arg",
                                "video_pulldown_flag",
                                "search_range",
                                "live_mode",
                                "buffering"};
  const int32_t levels[] = {10, 16, 11, 13, 21, 30, 31, 32, 40, 41, 42, 50, 51, 52, 100};
  std::mt19937 random(1);
  int passed = 0;
  for (int round = 0; round < 20'000; ++round) {
    reset_messages();
    EncoderSettings settings = starts[random() % starts.size()];
    std::string changes = settings_video_type_name(settings.video_type);
    for (uint32_t left = 1 + random() % 10; left > 0; --left) {
      const std::string& name = fields[random() % std::size(fields)];
      const uint32_t limit = 1u << random() % (1 + random() % 27);  // most settings are small
      const int32_t value = name == "level_id" ? levels[random() % std::size(levels)]
                                               : static_cast<int32_t>(random() % (2 * limit));
      field(settings, name) = value;
      changes += ", " + name + " " + std::to_string(value);
    }
    // Repairs may need a second look to settle.
    const int32_t options = random() % 2 != 0 ? kAdjustSettings : 0;
    if (check_host_settings(test_host, &settings, options) == SettingsResult::kInvalid) continue;
    if (check_host_settings(test_host, &settings, 0) == SettingsResult::kInvalid) continue;
    ++passed;
    EXPECT_TRUE(makes_an_encoder(settings)) << changes;
  }
  EXPECT_GT(passed, 4'000);
}

}  // namespace
}  // namespace h264out

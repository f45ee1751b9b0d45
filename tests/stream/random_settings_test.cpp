// Searches for rare faults: random settings, mended by the encoder's own check, on a few frames. The draws
// are numbered, and each is the same in every run. A longer run names its first draw and their count in the
// environment:  FIRST_DRAW=1000 DRAWS=20000 ctest --test-dir build/test -j8 -V -R RandomSettings
#include <h264out/h264out.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>
#include <set>
#include <stdexcept>

#include "stream/closed_loop.h"
#include "stream/reader/parsed_stream.h"

namespace {

constexpr int kLanes = 8;  // tests that run side by side, each with its share of the draws
constexpr int kDraws = 64;

using Random = std::mt19937;

int below(Random& random, int limit) {
  return static_cast<int>(random() % static_cast<uint32_t>(limit));
}

template <class T, size_t count>
T one_of(Random& random, const T (&values)[count]) {
  return values[random() % count];
}

void print_nothing(const char*, ...) {}

HostFunction quiet_host(const char* name) {
  const bool prints = std::strstr(name, "printf") != nullptr && std::strcmp(name, "dbg_printf") != 0;
  return prints ? reinterpret_cast<HostFunction>(print_nothing) : nullptr;
}

// What the fields of the settings begin with, as options of h264enc and as the record that they make.
struct Start {
  std::string options;
  EncoderSettings settings;
};

Start draw_start(Random& random) {
  const int type = below(random, 2) == 0 ? H264OUT_TYPE_HIGH : below(random, H264OUT_TYPE_COUNT);
  const int structure = below(random, 4) - 1;
  const int performance = below(random, 16);
  // Field coding can't cut pictures off at other heights.
  const int width = 2 * (8 + below(random, 100)), height = 4 * (4 + below(random, 40));
  const double rate = one_of(random, {25.0, 24.0, 50.0, 30000 / 1001.0});
  Start start;
  const auto fill = [&](int w, int h, double r) {
    return h264OutVideoDefaultSettings(type, w, h, r, structure, quiet_host, &start.settings, nullptr);
  };
  if (fill(width, height, rate) == H264OUT_ERROR) fill(0, 0, 0);  // the type's own size and rate
  start.settings.write_settings_info = 0;
  h264OutVideoPerformance(&start.settings, nullptr, performance, nullptr);
  start.options = "--type " + std::to_string(start.settings.video_type) + " --structure " +
                  std::to_string(structure) + " --performance " + std::to_string(performance);
  return start;
}

int draw_value(Random& random) {
  return one_of(random, {below(random, 2), below(random, 4), below(random, 60), below(random, 1000), -1,
                         static_cast<int>(random())});
}

// The clip has its size and rate, and --type chooses the type. The decoder needs parameter sets, and begins
// anew at every one of them that has a wild aspect ratio.
const std::set<std::string> kFixedFields = {"width",      "height",     "frame_rate",  "num_units_in_tick",
                                            "time_scale", "video_type", "stream_type", "sar_width",
                                            "sar_height", "pic_ar_x",   "pic_ar_y"};

// Whether a field belongs to the tools that macroblocks are coded with. In some draws many of them change at
// once.
bool is_coding_tool(const std::string& name) {
  static constexpr const char* kParts[] = {"enable_",       "air_",     "fast_",   "search",    "ref",
                                           "subpel",        "weighted", "deblock", "entropy",   "hadamard",
                                           "out_of_pic",    "slice",    "_active", "bit_depth", "profile_id",
                                           "chroma_format", "scaling"};
  return std::any_of(std::begin(kParts), std::end(kParts),
                     [&](const char* part) { return name.find(part) != std::string::npos; });
}

void change_fields(Random& random, EncoderSettings& settings) {
  uint8_t* const record = reinterpret_cast<uint8_t*>(&settings);
  const int one_in = one_of(random, {4, 20, 100, 1000}), tools_one_in = one_of(random, {3, one_in});
  const auto change = [&](const std::string& name, auto value, size_t count, size_t offset) {
    if (below(random, is_coding_tool(name) ? tools_one_in : one_in) != 0 || kFixedFields.contains(name))
      return;
    for (size_t i = 0; i < count; ++i) {
      value = static_cast<decltype(value)>(draw_value(random));
      std::memcpy(record + offset + i * sizeof value, &value, sizeof value);
    }
  };
#define CHANGE_FIELD(name, type, count, offset) change(#name, type{}, count, offset);
  H264OUT_ENCODER_SETTINGS_FIELDS(CHANGE_FIELD)
#undef CHANGE_FIELD
  settings.bit_depth_chroma = settings.bit_depth_luma;  // the decoder refuses unequal ones
}

// The fields that differ, as options of h264enc.
std::string differences(const EncoderSettings& from, const EncoderSettings& to) {
  const uint8_t* const a = reinterpret_cast<const uint8_t*>(&from);
  const uint8_t* const b = reinterpret_cast<const uint8_t*>(&to);
  std::string options;
  const auto add = [&](const std::string& name, auto value, size_t count, size_t offset) {
    if (std::equal(a + offset, a + offset + count * sizeof value, b + offset)) return;
    for (size_t i = 0; i < count; ++i) {
      std::memcpy(&value, b + offset + i * sizeof value, sizeof value);
      options += (i == 0 ? " --set " + name + "=" : ",") + std::to_string(value);
    }
  };
#define ADD_FIELD(name, type, count, offset) add(#name, type{}, count, offset);
  H264OUT_ENCODER_SETTINGS_FIELDS(ADD_FIELD)
#undef ADD_FIELD
  return options;
}

bool is_large(const EncoderSettings& settings) {
  return settings.width * settings.height > 320 * 240;
}

// Frames as the type takes them, in the samples that are coded.
std::string draw_clip(Random& random, const EncoderSettings& input, const EncoderSettings& coded) {
  const int frames = is_large(input) ? 3 : 12;
  const std::string depth = coded.bit_depth_luma > 8 ? "p" + std::to_string(coded.bit_depth_luma) : "";
  return one_of(random,
                {"motion ", "fields ", "cuts ", "fade ", "noise ", "still ", "torn ", "tiles ", "patch "}) +
         std::to_string(input.width) + "x" + std::to_string(input.height) + " " + std::to_string(frames) +
         (coded.chroma_format == H264OUT_CHROMA_422 ? " 422" : " 420") + depth + " " +
         std::to_string(input.time_scale) + ":" + std::to_string(input.num_units_in_tick);
}

// Draws settings, and draws again if the check can't mend them or refuses to.
EncoderSettings draw_settings(Random& random, const EncoderSettings& start) {
  for (int i = 0; i < 100; ++i) {
    EncoderSettings settings = start;
    change_fields(random, settings);
    if (h264OutVideoChkSettings(quiet_host, &settings, H264OUT_CHECK_ADJUST, nullptr) != H264OUT_ERROR)
      return settings;
  }
  throw std::runtime_error("the encoder refuses all settings");
}

// Checks what the decoder doesn't: the ranges of values, and the largest size of macroblocks (A.3.1).
testing::AssertionResult keeps_limits(const std::string& stream) {
  try {
    for (const h264out::test::ParsedPicture& picture : h264out::test::parse_stream(stream))
      for (const h264out::test::ParsedMb& mb : picture.mbs)
        if (mb.bits > picture.max_mb_bits)
          return testing::AssertionFailure() << mb.bits << " bits in a macroblock";
  } catch (const std::runtime_error& error) {
    return testing::AssertionFailure() << error.what();
  }
  return testing::AssertionSuccess();
}

int from_environment(const char* name, int otherwise) {
  const char* const value = std::getenv(name);
  return value != nullptr ? std::atoi(value) : otherwise;
}

class RandomSettings : public testing::TestWithParam<int> {};

TEST_P(RandomSettings, CloseTheLoop) {
  const int first = from_environment("FIRST_DRAW", 0), end = first + from_environment("DRAWS", kDraws);
  for (int draw = first + GetParam(); draw < end; draw += kLanes) {
    Random random(static_cast<uint32_t>(draw));
    const Start start = draw_start(random);
    const EncoderSettings settings = draw_settings(random, start.settings);
    const std::string clip = draw_clip(random, start.settings, settings);
    const std::string options = start.options + differences(start.settings, settings);
    CodedClip coded;
    EXPECT_TRUE(closes_loop(clip, options, {}, &coded)) << "draw " << draw;
    if (is_large(start.settings)) continue;  // reading it back takes too long
    EXPECT_TRUE(keeps_limits(coded.stream)) << "draw " << draw << ": " << clip << ", " << options;
  }
}

INSTANTIATE_TEST_SUITE_P(Lanes, RandomSettings, testing::Range(0, kLanes));

}  // namespace

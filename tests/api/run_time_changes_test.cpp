// Settings that change while a session runs, and the parameter sets that are known before it.
#include <algorithm>
#include <numeric>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"

namespace {

std::vector<uint32_t> sizes_of_access_units(const RecordingStream& stream) {
  std::vector<uint32_t> sizes;
  for (const RecordingStream::Message& message : stream.messages) {
    TimingMessage timing;
    if (message.id != H264OUT_MESSAGE_TIMING) continue;
    std::memcpy(&timing, message.data.data(), sizeof timing);
    sizes.push_back(timing.size);
  }
  return sizes;
}

// Sizes of the pictures of a run that gets other settings before frame 40 of 80.
std::vector<uint32_t> run(const EncoderSettings& before, const EncoderSettings& after) {
  RecordingStream stream;
  const Encoder encoder = make_encoder(before);
  EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  for (int i = 0; i < 80; ++i) {
    if (i == 40) {
      EXPECT_EQ(h264OutVideoUpdateSettings(encoder.get(), &after), H264OUT_OK);
    }
    EXPECT_EQ(SmallPicture(0, 5 * i).put(encoder.get()), H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
  return sizes_of_access_units(stream);
}

TEST(RunTimeChanges, BitRateHoldsFromTheNextIdrPictureOn) {
  EncoderSettings settings = quick_settings();
  settings.bit_rate_mode = H264OUT_RATE_VBR;
  settings.bit_rate = 200'000;
  settings.max_bit_rate = 4'000'000;
  settings.idr_interval = 20;
  settings.idr_frequency = 1;
  settings.vcsd_mode = 0;
  EncoderSettings faster = settings;
  faster.bit_rate = 1'000'000;
  const std::vector<uint32_t> constant = run(settings, settings), changed = run(settings, faster);
  ASSERT_EQ(changed.size(), 80u);
  EXPECT_TRUE(std::equal(changed.begin(), changed.begin() + 40, constant.begin()));
  const auto bits = [](const std::vector<uint32_t>& sizes) {
    return 8 * std::accumulate(sizes.begin() + 60, sizes.end(), 0u);
  };
  EXPECT_GT(bits(changed), 3 * bits(constant) / 2);
}

TEST(RunTimeChanges, ToolsHoldFromTheNextPictureOn) {
  EncoderSettings settings = quick_settings();
  settings.idr_interval = 300;
  settings.vcsd_mode = 0;
  EncoderSettings thorough = settings;
  h264OutVideoPerformance(&thorough, nullptr, 12, nullptr);
  const std::vector<uint32_t> constant = run(settings, settings), changed = run(settings, thorough);
  ASSERT_EQ(changed.size(), 80u);
  // Pictures that were on their way when the settings came may have either.
  EXPECT_TRUE(std::equal(changed.begin(), changed.begin() + 30, constant.begin()));
  EXPECT_FALSE(std::equal(changed.begin() + 41, changed.end(), constant.begin() + 41));
}

// The camera formats send them once, and a decoder must not go on with the old ones.
TEST(RunTimeChanges, NewParameterSetsAreSent) {
  EncoderSettings settings;
  ASSERT_EQ(h264OutVideoDefaultSettings(H264OUT_TYPE_P2_INTRA_50, 0, 0, 25, H264OUT_PROGRESSIVE, silent_host,
                                        &settings, nullptr),
            H264OUT_OK);
  EncoderSettings other_chroma = settings;
  other_chroma.cb_offset = 0;
  RecordingStream stream;
  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  for (const EncoderSettings* update : {&settings, &settings, &other_chroma, &other_chroma}) {
    EXPECT_EQ(h264OutVideoUpdateSettings(encoder.get(), update), H264OUT_OK);
    EXPECT_EQ(SmallPicture(0, 0).put(encoder.get()), H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
  EXPECT_EQ(
      std::ranges::count(stream.messages, H264OUT_MESSAGE_PARAMETER_SETS, &RecordingStream::Message::id), 2);
}

TEST(RunTimeChanges, ParameterSetsAreKnownBeforeTheRun) {
  struct Case {
    int32_t type, structure;
    double frame_rate;
  };
  for (const Case& c : {Case{H264OUT_TYPE_BASELINE, H264OUT_PROGRESSIVE, 25},
                        Case{H264OUT_TYPE_HIGH, H264OUT_INTERLACED, 29.97},
                        Case{H264OUT_TYPE_HLS_WIFI_L1, H264OUT_PROGRESSIVE, 50},
                        Case{H264OUT_TYPE_XAVC_LONG_HD_MXF, H264OUT_PROGRESSIVE, 25}}) {
    SCOPED_TRACE(c.type);
    EncoderSettings settings;
    ASSERT_NE(h264OutVideoDefaultSettings(c.type, 640, 360, c.frame_rate, c.structure, silent_host, &settings,
                                          nullptr),
              H264OUT_ERROR);
    settings.write_settings_info = 0;
    std::vector<uint8_t> sets(1000);
    auto size = static_cast<uint32_t>(sets.size());
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &size), H264OUT_OK);
    sets.resize(size);

    RecordingStream stream;
    const Encoder encoder = make_encoder(settings);
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
    EXPECT_EQ(SmallPicture(0, 0).put(encoder.get()), H264OUT_OK);
    EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    EXPECT_FALSE(std::ranges::search(stream.bytes, sets).empty());
  }
}

}  // namespace

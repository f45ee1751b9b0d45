// A host gives coded access units of a camera format back in place of frames.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"

namespace {

constexpr int32_t kWidth = 1280, kHeight = 720;

using Bytes = std::vector<uint8_t>;

// Hashes of the pictures that an independent decoder sees. What it complains about comes first.
std::vector<std::string> decoded_pictures(const Bytes& stream) {
  const std::string name = testing::TempDir() + "given_access_unit" + std::to_string(getpid()) + ".264";
  std::ofstream(name, std::ios::binary)
      .write(reinterpret_cast<const char*>(stream.data()), static_cast<std::streamsize>(stream.size()));
  const std::string command =
      "ffmpeg -v warning -f h264 -i " + name + " -fps_mode passthrough -f framemd5 - 2>&1";
  std::vector<std::string> pictures;
  FILE* const output = popen(command.c_str(), "r");
  for (char line[512]; std::fgets(line, sizeof line, output) != nullptr;) {
    const std::string text = line;
    if (text[0] != '#') pictures.push_back(text.substr(text.rfind(',') + 1));
  }
  pclose(output);
  std::filesystem::remove(name);
  return pictures;
}

// Codes frames, and for those that have one, takes the given access unit.
std::vector<Bytes> code(const std::vector<const Bytes*>& given, uint32_t scene) {
  EncoderSettings settings;
  EXPECT_NE(h264OutVideoDefaultSettings(H264OUT_TYPE_P2_INTRA_100, kWidth, kHeight, 59.94,
                                        H264OUT_PROGRESSIVE, silent_host, &settings, nullptr),
            H264OUT_ERROR);
  const Encoder encoder = make_encoder(settings);
  RecordingStream stream;
  EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  for (size_t i = 0; i < given.size(); ++i) {
    ExternalData data{H264OUT_EXTERNAL_ACCESS_UNIT, 0, 0, nullptr, nullptr};
    if (given[i] != nullptr) {
      data.size = static_cast<uint32_t>(given[i]->size());
      data.data = given[i]->data();
    }
    void* const records[] = {&data};
    const SmallPicture picture(scene + static_cast<uint32_t>(i), 0);
    EXPECT_EQ(h264OutVideoPutFrame(encoder.get(), picture.samples.data(), 0, SmallPicture::kWidth,
                                   SmallPicture::kHeight, H264OUT_FOURCC_I420,
                                   given[i] != nullptr ? H264OUT_FRAME_EXTERNAL_DATA : 0, records),
              H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  std::vector<Bytes> units;
  auto next = stream.bytes.begin();
  for (const RecordingStream::Message& message : stream.messages) {
    TimingMessage timing;
    if (message.id != H264OUT_MESSAGE_TIMING) continue;
    std::memcpy(&timing, message.data.data(), sizeof timing);
    units.emplace_back(next, next + timing.size);
    next += timing.size;
  }
  return units;
}

TEST(GivenAccessUnits, TakeThePlacesOfFrames) {
  const auto all = [](const std::vector<Bytes>& units) {
    Bytes stream;
    for (const Bytes& unit : units) stream.insert(stream.end(), unit.begin(), unit.end());
    return decoded_pictures(stream);
  };
  const std::vector<Bytes> first = code(std::vector<const Bytes*>(4), 0);
  const std::vector<std::string> a = all(first);
  ASSERT_EQ(a.size(), 4u);
  // In another order, so that identifiers and parameter sets must be made to fit.
  std::vector<std::string> mixed = all(code({&first[2], nullptr, &first[0], &first[1]}, 100));
  ASSERT_EQ(mixed.size(), 4u);
  mixed.erase(mixed.begin() + 1);
  EXPECT_EQ(mixed, (std::vector<std::string>{a[2], a[0], a[1]}));
}

}  // namespace

// A host gives coded access units of a camera format back in place of frames.
#include <algorithm>
#include <random>

#include "recording_stream.h"
#include "small_pictures.h"
#include "stream/decoder.h"

namespace {

constexpr int32_t kWidth = 1280, kHeight = 720;

using Bytes = std::vector<uint8_t>;

class CameraSession {
 public:
  CameraSession() {
    EncoderSettings settings;
    EXPECT_NE(h264OutVideoDefaultSettings(H264OUT_TYPE_P2_INTRA_100, kWidth, kHeight, 59.94,
                                          H264OUT_PROGRESSIVE, silent_host, &settings, nullptr),
              H264OUT_ERROR);
    settings.num_parallel_pics = 3;
    encoder_ = make_encoder(settings);
    EXPECT_EQ(h264OutVideoInit(encoder_.get(), &stream, 0, nullptr), H264OUT_OK);
  }

  void put(uint32_t scene) { EXPECT_EQ(SmallPicture(scene, 0).put(encoder_.get()), H264OUT_OK); }

  bool give(const Bytes& unit, uint16_t type = H264OUT_EXTERNAL_ACCESS_UNIT) {
    ExternalData data{type, 0, static_cast<uint32_t>(unit.size()), unit.data(), nullptr};
    void* const records[] = {&data};
    return SmallPicture(0, 0).put(encoder_.get(), H264OUT_FRAME_EXTERNAL_DATA, records) == H264OUT_OK;
  }

  std::vector<Bytes> done() {
    EXPECT_EQ(h264OutVideoDone(encoder_.get(), 0), H264OUT_OK);
    return stream.access_units();
  }

  RecordingStream stream;

 private:
  Encoder encoder_{nullptr, h264OutVideoFree};
};

std::vector<Bytes> pictures_of(const RecordingStream& stream) {
  constexpr ptrdiff_t kSize = kWidth * kHeight * 4;  // 4:2:2, two bytes a sample
  const Bytes all = decoded_pictures(stream.bytes);
  std::vector<Bytes> pictures;
  for (auto next = all.begin(); all.end() - next >= kSize; next += kSize)
    pictures.emplace_back(next, next + kSize);
  return pictures;
}

TEST(GivenAccessUnits, TakeThePlacesOfFrames) {
  CameraSession first;
  for (uint32_t scene = 0; scene < 3; ++scene) first.put(scene);
  const std::vector<Bytes> units = first.done(), pictures = pictures_of(first.stream);
  ASSERT_EQ(pictures.size(), 3u);

  // In another order, so that identifiers and parameter sets must be made to fit.
  CameraSession second;
  EXPECT_TRUE(second.give(units[2]));
  second.put(100);
  EXPECT_TRUE(second.give(units[0]));
  second.put(101);
  EXPECT_TRUE(second.give(units[1]));
  second.done();
  const std::vector<Bytes> mixed = pictures_of(second.stream);
  ASSERT_EQ(mixed.size(), 5u);
  EXPECT_TRUE(mixed[0] == pictures[2] && mixed[2] == pictures[0] && mixed[4] == pictures[1]);

  const auto sets = second.stream.all<ParameterSetsMessage>(H264OUT_MESSAGE_PARAMETER_SETS);
  ASSERT_EQ(sets.size(), 1u);
  EXPECT_EQ(sets[0].offset, first.stream.last<ParameterSetsMessage>(H264OUT_MESSAGE_PARAMETER_SETS).offset);
  EXPECT_EQ(second.stream.last<PictureSizeMessage>(H264OUT_MESSAGE_PICTURE_SIZE).planning_passes, 0);
}

TEST(GivenAccessUnits, ThatAreEmptyOrOfAnUnknownKindLeaveTheFrameItsPlace) {
  CameraSession plain, session;
  for (int i = 0; i < 2; ++i) plain.put(0);
  EXPECT_TRUE(session.give({}));
  EXPECT_TRUE(session.give({1, 2, 3}, 5));
  EXPECT_TRUE(session.done() == plain.done());
}

TEST(GivenAccessUnits, ThatAreDamagedAreRefusedOrDelivered) {
  CameraSession session;
  CameraSession source;
  source.put(0);
  const Bytes whole = source.done().at(0);

  // Little is left of each NAL unit, and any byte of them may be wrong.
  const uint8_t start_code[] = {0, 0, 1};
  std::minstd_rand random(1);
  size_t accepted = 0;
  constexpr size_t kTrials = 300;
  for (size_t trial = 0; trial < kTrials; ++trial) {
    Bytes unit;
    const auto next_unit = [&](Bytes::const_iterator from) {
      return std::search(from, whole.end(), std::begin(start_code), std::end(start_code));
    };
    for (auto begin = next_unit(whole.begin()); begin != whole.end();) {
      const auto end = next_unit(begin + 3);
      const auto kept = static_cast<ptrdiff_t>(random() % 12 == 0 ? random() % 12 : 490 + random() % 200);
      unit.insert(unit.end(), begin, begin + std::min(end - begin, kept));
      if (random() % 12 == 0 && !unit.empty())
        unit[random() % unit.size()] = static_cast<uint8_t>(random() % 8);
      begin = end;
    }
    accepted += session.give(Bytes(unit));  // a copy has no room behind its end
  }
  EXPECT_EQ(session.done().size(), accepted);
  EXPECT_GT(accepted, 0u);
  EXPECT_LT(accepted, kTrials);
}

}  // namespace

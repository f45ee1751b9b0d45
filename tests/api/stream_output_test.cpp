/*
 * Feeds coded pictures to a StreamOutput and checks what a recording host received: the bytes, the
 * chunks they came in and the messages around them. The fixture begins a session before each test,
 * and deliver() makes one coded picture from a size. Settings, statistics and stream belong to the
 * fixture, so a test can change them between two pictures.
 */
#include "api/stream_output.h"

#include <gtest/gtest.h>
#include <h264out/messages.h>

#include "recording_stream.h"
#include "records/source_frame.h"
#include "runtime/memory.h"
#include "settings/frame_timing.h"

namespace h264out {
namespace {

class StreamOutputTest : public testing::Test {
 protected:
  StreamOutputTest() {
    settings_.TimeScale = 25;
    settings_.NumUnitsInTick = 1;
    settings_.AvgBitrate = 123'456;
    output_.begin(stream_, settings_);
  }

  // Delivers one picture of `size` bytes.
  bool deliver(size_t size, bool with_parameter_sets = false) {
    unit_.assign(size, 7);
    OutputRecord record;
    record.settings = &settings_;
    record.data = unit_.data();
    record.size = static_cast<int32_t>(size);
    record.picture_type = kPictureP;
    record.has_sps = record.has_pps = with_parameter_sets;
    // The callback hands out these statistics during the call below, so the picture is counted
    // before it.
    ++statistics_.frames_coded;
    return output_.on_coded_picture(record);
  }

  std::vector<uint32_t> ids() const {
    std::vector<uint32_t> ids;
    for (const RecordingStream::Message& message : stream_.messages) ids.push_back(message.id);
    return ids;
  }

  const HostCallbacks host_{nullptr, HostCallbacks::MissingPrinters::kAreSilent};
  HostMemory memory_;
  InternalSettings settings_;
  EncoderStatistics statistics_;
  RecordingStream stream_;
  std::vector<uint8_t> unit_;
  // Declared last, as it gets the memory's address and a callback that reads statistics_: members
  // are destroyed in reverse order, so both outlive it.
  StreamOutput output_{nullptr, host_, [this] { return statistics_; }, &memory_};
};

TEST_F(StreamOutputTest, WritesInTheHostsChunksWithMessagesAround) {
  ASSERT_TRUE(deliver(10'000, true));
  EXPECT_EQ(stream_.confirmed, (std::vector<uint32_t>{4096, 4096, 1808}));
  EXPECT_EQ(stream_.bytes, unit_);
  EXPECT_EQ(ids(),
            (std::vector<uint32_t>{0x1B3, 0x1B8, 0x1F001000, 0x100, 0xF000001, 0xF000002, 0xF0009, 0xF0001}));
  EXPECT_EQ(stream_.last<TimingMessage>(H264OUT_MESSAGE_TIMING).size, 10'000u);

  // The first stream information can only tell the rate that is wanted, later ones that since the last.
  const auto bit_rate = [&] { return stream_.last<StreamInfoMessage>(H264OUT_MESSAGE_STREAM_INFO).bit_rate; };
  EXPECT_EQ(bit_rate(), 123'456u);
  deliver(2'000);
  deliver(500, true);
  // The 500 bytes bring this message but are not in it: 10'000 + 2'000 bytes in two pictures at 25
  // a second make 1'200'000 bits per second.
  EXPECT_EQ(bit_rate(), 12'000u * 8 * 25 / 2);
  deliver(1'500, true);
  EXPECT_EQ(bit_rate(), 500u * 8 * 25);
}

TEST_F(StreamOutputTest, TellsTheDisplayedRate) {
  settings_.TimeScale = 24;
  // The code has to follow the displayed rate, not TimeScale. Mode 1 shows frames for 2 and 3
  // fields in turn, so 24 frames fill 60 fields, or 30 displayed frames; mode 4, with 4 and 6
  // fields, comes to 60.
  for (const auto& [pulldown, code] : {std::pair{0, 2u}, {1, 5u}, {4, 8u}}) {
    settings_.PulldownMode = pulldown;
    ASSERT_TRUE(deliver(10, true));
    EXPECT_EQ(stream_.last<StreamInfoMessage>(H264OUT_MESSAGE_STREAM_INFO).frame_rate_code, code) << pulldown;
  }
}

TEST_F(StreamOutputTest, TellsWhichFramesRepeatAField) {
  const uint8_t byte = 0;
  OutputRecord picture;
  picture.data = &byte;
  picture.size = 1;
  picture.settings = &settings_;
  picture.picture_type = kPictureP;
  for (const auto& [pic_struct, repeats] :
       {std::pair{kShowBottomTop, 0u}, {kShowTopBottomTop, 1u}, {kShowBottomTopBottom, 1u}}) {
    picture.pic_struct = pic_struct;
    ASSERT_TRUE(output_.on_coded_picture(picture));
    EXPECT_EQ(stream_.last<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO).repeats_field, repeats)
        << pic_struct;
  }
}

TEST_F(StreamOutputTest, StopsWhenTheHostRefusesData) {
  // 10'000 bytes take three chunks, so the third request is the one refused.
  stream_.requests_left = 2;
  EXPECT_FALSE(deliver(10'000));
  EXPECT_TRUE(output_.failed());
  const size_t messages = stream_.messages.size();
  stream_.requests_left = 100;
  // The error lasts: the host would give chunks again, but neither data nor messages may follow.
  EXPECT_FALSE(deliver(10));
  EXPECT_EQ(stream_.messages.size(), messages);

  // A new session begins without the old one's error.
  output_.begin(stream_, settings_);
  EXPECT_TRUE(deliver(10));
}

TEST_F(StreamOutputTest, RefusesChunksOfNothing) {
  stream_.area.clear();
  EXPECT_FALSE(deliver(10));
}

TEST_F(StreamOutputTest, EndOfSequenceTakesTheTimeOfTheLastPicture) {
  OutputRecord picture, end;
  const uint8_t byte = 0;
  picture.data = end.data = &byte;
  picture.size = end.size = 1;
  picture.settings = &settings_;
  picture.picture_type = kPictureP;
  picture.presentation_count = 6;
  ASSERT_TRUE(output_.on_coded_picture(picture));
  stream_.messages.clear();
  ASSERT_TRUE(output_.on_coded_picture(end));
  EXPECT_EQ(ids(), (std::vector<uint32_t>{0xF0009, 0xF0001}));
  // The end has no count of its own here: the 6 fields of the picture before it are 3 frames of
  // 1'080'000 ticks, so 3'240'000.
  EXPECT_EQ(stream_.last<TimingMessage>(H264OUT_MESSAGE_TIMING).presentation_time, 3 * 27'000'000 / 25);
}

}  // namespace
}  // namespace h264out

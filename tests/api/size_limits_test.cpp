// Pictures that don't fit their limits are coded again, and with them those that refer to them.
#include <algorithm>
#include <thread>

#include "stream/decoder.h"
#include "watched_session.h"

namespace {

constexpr int kFrames = 24;

// Headers are not part of the estimated size. With so much user data in them, a picture is often found too
// large only when later ones are already being coded.
const std::vector<uint8_t> kUserData(200, 0x5A);

// The scene changes every seven frames, so frames 0 to 6 resemble each other and frame 7 starts
// afresh. All frames share one user data item, which points into kUserData.
void put_frames(WatchedSession& session, bool slowly = false) {
  HostUserDataItem item{H264OUT_USER_DATA_UNREGISTERED,
                        static_cast<uint32_t>(kUserData.size()),
                        kUserData.data(),
                        0,
                        nullptr,
                        0};
  for (int i = 0; i < kFrames; ++i) {
    if (slowly) std::this_thread::sleep_for(std::chrono::microseconds(i % 4 * 700));
    session.put(SmallPicture(static_cast<uint32_t>(i / 7), 3 * i), &item);
    if (i == 13) session.flush();  // the next pictures begin anew after a ring that was only partly full
  }
  session.done();
}

// Both limits are in bits and are set for all four entries. The quantisers are a constant 20, so a
// picture whose size does not fit can only be kept within the limits by coding it again with
// another one.
EncoderSettings limited(int32_t smallest, int32_t largest) {
  EncoderSettings settings = quick_settings();
  settings.num_parallel_pics = 3;
  settings.reordering_delay = 3;
  settings.quant_pI = settings.quant_pP = settings.quant_pB = 20;
  for (int type = 0; type < 4; ++type) {
    settings.min_frame_size[type] = smallest;
    settings.max_frame_size[type] = largest;
  }
  return settings;
}

// The search moves on by one byte behind a match, so a run of 200 equal bytes counts once, but one
// of 201 would count twice.
int count_user_data(const std::vector<uint8_t>& bytes) {
  int count = 0;
  for (auto at = bytes.begin();
       (at = std::search(at, bytes.end(), std::begin(kUserData), std::end(kUserData))) != bytes.end(); ++at)
    ++count;
  return count;
}

ptrdiff_t pictures_coded_again(const RecordingStream& stream) {
  return std::ranges::count_if(stream.all<PictureSizeMessage>(H264OUT_MESSAGE_PICTURE_SIZE),
                               [](const PictureSizeMessage& size) { return size.committed_passes > 1; });
}

TEST(SizeLimits, AreKeptWhereAQuantiserFits) {
  struct Case {
    int32_t smallest, largest;
    bool can_be_kept;
  };
  // Equal limits pull the quantiser both ways; the last one is too small for any.
  for (const Case& c : {Case{0, 8000, true}, Case{8000, 8000, true}, Case{0, 1000, false}}) {
    SCOPED_TRACE(testing::Message() << c.smallest << " to " << c.largest << " bits");
    WatchedSession session(limited(c.smallest, c.largest));
    put_frames(session);
    const auto units = session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING);
    ASSERT_EQ(units.size(), size_t{kFrames});
    EXPECT_EQ(count_user_data(session.stream.bytes), kFrames);
    EXPECT_TRUE(decoded_pictures(session.stream.bytes) == session.reconstructions());
    // Where no quantiser fits, the frames still have to come out complete, with their user data,
    // and decode to the encoder's own reconstructions.
    if (!c.can_be_kept) continue;
    EXPECT_GT(pictures_coded_again(session.stream), 0);
    constexpr uint32_t kSmallestFiller = 6;
    for (const TimingMessage& unit : units) {
      EXPECT_GE(8 * unit.size, static_cast<uint32_t>(c.smallest));
      // Padding can't be smaller than one filler unit. A picture of 999 bytes that needs 1000
      // becomes 1005, so the upper limit of 1000 bytes has to give way by up to 6.
      EXPECT_LE(unit.size, c.largest / 8 + (c.smallest != 0 ? kSmallestFiller : 0));
    }
  }
}

EncoderSettings with_rate_control(int32_t performance) {
  EncoderSettings settings = limited(0, 8000);
  h264OutVideoPerformance(&settings, nullptr, performance, nullptr);
  // Set behind the preset, so that the values of the test stand whatever the preset has chosen.
  settings.num_parallel_pics = 3;
  settings.bit_rate_mode = H264OUT_RATE_CBR;
  // At 25 pictures a second this is 6400 bits for a picture on average, below the limit of 8000.
  settings.bit_rate = settings.max_bit_rate = 160'000;
  settings.hrd_maintain = settings.hrd_preview = 1;
  settings.me_weighted_p_mode = 1;
  EXPECT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
  return settings;
}

std::vector<uint8_t> stream_of(const EncoderSettings& settings, bool slowly = false) {
  WatchedSession session(settings);
  put_frames(session, slowly);
  // If no picture were coded again, equal streams would say nothing about the repeated passes.
  EXPECT_GT(pictures_coded_again(session.stream), 0);
  return session.stream.bytes;
}

TEST(SameStream, WithAnyNumberOfThreadsAndAnySpeedOfTheHost) {
  EncoderSettings settings = with_rate_control(3);
  const std::vector<uint8_t> first = stream_of(settings);
  for (int run = 0; run < 50; ++run) {
    // Thread counts repeat after 8 runs and slow hosts after 3, so 24 runs meet every combination,
    // and 50 runs meet each of them at least twice.
    settings.num_threads = 1 + run % 8;
    ASSERT_TRUE(stream_of(settings, run % 3 == 0) == first) << "run " << run;
  }
}

TEST(SameStream, BesideAnEncoderWithOtherSettings) {
  const EncoderSettings settings = with_rate_control(3);
  EncoderSettings other = with_rate_control(7);
  other.cpu_opt = 1;
  const std::vector<uint8_t> alone = stream_of(settings), other_alone = stream_of(other);
  // Declared behind the data it refers to, because a jthread joins when it is destroyed, and that
  // has to happen before `other` and `other_alone` go.
  const std::jthread beside([&] { EXPECT_TRUE(stream_of(other) == other_alone); });
  EXPECT_TRUE(stream_of(settings) == alone);
}

}  // namespace

// Settings that change while a session runs, and the parameter sets that are known before it.
#include <algorithm>
#include <numeric>

#include "stream/decoder.h"
#include "watched_session.h"

namespace {

// The sizes of the pictures in a session that gets other settings before frame 40 of 80.
std::vector<uint32_t> run(const EncoderSettings& before, const EncoderSettings& after) {
  WatchedSession session(before);
  for (int i = 0; i < 80; ++i) {
    // The update comes before the put, so frame 40 is the first one handed over after the change.
    if (i == 40) session.update(after);
    session.put(SmallPicture(0, 5 * i));
  }
  session.done();
  std::vector<uint32_t> sizes;
  // There is one timing message per access unit, so the sizes are in the order of the stream,
  // which need not be the order of input when pictures are reordered.
  for (const auto& unit : session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING))
    sizes.push_back(unit.size);
  return sizes;
}

EncoderSettings variable_rate() {
  EncoderSettings settings = quick_settings();
  settings.bit_rate_mode = H264OUT_RATE_VBR;
  settings.bit_rate = 200'000;
  settings.max_bit_rate = 4'000'000;
  // Frame 40, where run() changes the settings, is a multiple of 20. A change that waits for an
  // IDR picture can therefore take effect right there, and the pictures before it must stay as
  // they were.
  settings.idr_interval = 20;
  settings.idr_frequency = 1;
  settings.vcsd_mode = 0;
  return settings;
}

TEST(RunTimeChanges, BitRateHoldsFromTheNextIdrPictureOn) {
  EncoderSettings held_back = variable_rate();  // all frames still wait when the input ends
  held_back.buffering = held_back.encoding_buffering = 4;
  EncoderSettings synchronous = variable_rate();  // no frame waits
  synchronous.detach_thread = 0;
  // With an interval of 1, the next IDR picture is the very next frame, so the same expectations
  // hold as for the other two variants.
  synchronous.reordering_delay = synchronous.idr_interval = 1;
  for (EncoderSettings settings : {variable_rate(), held_back, synchronous}) {
    SCOPED_TRACE(testing::Message() << settings.encoding_buffering << " " << settings.detach_thread);
    // Adjusts the settings once, before they are copied, so that both runs start from identical
    // values and differ only in the later bit rate.
    ASSERT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
    EncoderSettings faster = settings;
    faster.bit_rate = 1'000'000;
    const std::vector<uint32_t> constant = run(settings, settings), changed = run(settings, faster);
    ASSERT_EQ(changed.size(), 80u);
    // Up to the change both runs must agree picture by picture; a difference here would mean that
    // the new rate leaked into frames already handed over.
    EXPECT_TRUE(std::equal(changed.begin(), changed.begin() + 40, constant.begin()));
    const auto bits = [](const std::vector<uint32_t>& sizes) {
      // Counts the last 20 pictures only, which leaves the rate control 20 pictures after the
      // change to settle.
      return 8 * std::accumulate(sizes.begin() + 60, sizes.end(), 0u);
    };
    // The target is five times as high, but half as much again is enough to show that it was
    // adopted without demanding an exact rate.
    EXPECT_GT(bits(changed), 3 * bits(constant) / 2);
  }
}

TEST(RunTimeChanges, QuantiserLimitsHoldFromTheNextIdrPictureOn) {
  EncoderSettings settings = variable_rate();
  WatchedSession session(settings);
  // Set once the session exists, so the old limit applies at the start and the new one arrives
  // through update().
  settings.max_quant = 20;
  for (int i = 0; i < 30; ++i) {
    if (i == 10) session.update(settings);
    session.put(SmallPicture(0, 5 * i));
  }
  session.done();
  const auto pictures = session.stream.all<EncoderStatisticsMessage>(H264OUT_MESSAGE_ENCODER_STATISTICS);
  // The update comes at frame 10, and the next IDR picture is due at frame 20. Picture 9 must
  // still exceed the new limit, or the last check would prove nothing; pictures in between are not
  // checked.
  EXPECT_GT(pictures.at(9).max_quant, 20);
  EXPECT_LE(pictures.back().max_quant, 20);
}

// The encoder is always many frames behind this host, which never stops changing something.
TEST(RunTimeChanges, HoldAlthoughNewerOnesFollow) {
  EncoderSettings settings = variable_rate();
  settings.buffering = settings.encoding_buffering = 4;
  EncoderSettings full_range = settings;
  full_range.convert_pixel_range = H264OUT_RANGE_LIMITED_TO_FULL;
  std::vector<uint8_t> sets(1000);
  auto size = static_cast<uint32_t>(sets.size());
  // Without an encoder, the call describes the settings alone. The size goes in as the capacity of
  // the buffer and comes back as the length written, to which the vector is then cut.
  ASSERT_EQ(h264OutVideoGetParSets(nullptr, &full_range, sets.data(), &size), H264OUT_OK);
  sets.resize(size);

  WatchedSession session(settings);
  for (int i = 0; i < 300; ++i) {
    if (i == 50) settings.convert_pixel_range = full_range.convert_pixel_range;
    if (i >= 50 && i % 5 == 0) {
      // Up to frame 149 the rate stays as it was. From 150 on each update brings another value,
      // such as 1'000'150 and then 1'000'155, so a newer change keeps arriving while earlier ones
      // are still on their way.
      settings.bit_rate = i < 150 ? 200'000 : 1'000'000 + i;
      session.update(settings);
    }
    session.put(SmallPicture(0, 5 * i));
  }
  session.done();
  const std::vector<std::vector<uint8_t>> units = session.stream.access_units();
  ASSERT_EQ(units.size(), 300u);
  EXPECT_FALSE(contains_bytes(units[0], sets));
  // 50 is no multiple of the IDR interval of 20, so the changed pixel range must bring its
  // parameter sets with the frame of the change and not wait until frame 60.
  EXPECT_TRUE(contains_bytes(units[50], sets));
  const auto bytes = [&](int first) {
    return std::accumulate(units.begin() + first, units.begin() + first + 60, size_t{0},
                           [](size_t sum, const auto& unit) { return sum + unit.size(); });
  };
  // Compares units 200 to 259, well after the rise at 150, with units 80 to 139, which all have
  // the low rate. If newer updates displaced waiting ones, the rate would not rise.
  EXPECT_GT(bytes(200), 3 * bytes(80) / 2);
}

// A new encoder reads any value of a flag as 1; inside, 2 would mean "in some pictures".
TEST(RunTimeChanges, ToTheSameSettingsAreNone) {
  EncoderSettings settings = variable_rate();
  h264OutVideoPerformance(&settings, nullptr, 9, nullptr);
  settings.fast_multi_ref_me = settings.fast_sub_block_me = 2;
  std::vector<uint8_t> streams[2];
  for (const bool updated : {false, true}) {
    WatchedSession session(settings);
    for (int i = 0; i < 30; ++i) {
      // Frame 10 lies in the middle of an IDR interval. If the repeated settings counted as a
      // change, an extra IDR picture or new parameter sets could make the streams differ.
      if (updated && i == 10) session.update(settings);
      session.put(SmallPicture(0, 5 * i));
    }
    session.done();
    // The flag serves as the index: 0 for the run without an update, 1 for the run with it.
    streams[updated] = session.stream.bytes;
  }
  EXPECT_TRUE(streams[0] == streams[1]);
}

// Numbers of frames begin again after a flush.
TEST(RunTimeChanges, WaitNoLongerThanUntilAFlush) {
  EncoderSettings settings = variable_rate();
  WatchedSession session(settings);
  for (int i = 0; i < 5; ++i) session.put(SmallPicture(0, i));
  settings.max_bit_rate = 2'048'000;
  session.update(settings);
  // Only five frames have gone in, so the IDR picture at frame 20 that the change might wait for
  // does not come. The flush starts the count anew, and the next frame must already have the new
  // limit.
  session.flush();
  session.put(SmallPicture(0, 0));
  session.done();
  const auto told = session.stream.all<StreamInfoMessage>(H264OUT_MESSAGE_STREAM_INFO);
  // One message belongs to the start and one to the restart after the flush. The first must still
  // tell the old limit of 4'000'000, the second the new one.
  ASSERT_EQ(told.size(), 2u);
  EXPECT_GT(told[0].max_bit_rate, 3'000'000u);
  EXPECT_EQ(told[1].max_bit_rate, 2'048'000u);
}

TEST(RunTimeChanges, LeaveAStreamThatDecodes) {
  EncoderSettings settings = variable_rate();
  settings.idr_interval = 10;
  settings.num_parallel_pics = 3;
  settings.reordering_delay = 3;
  WatchedSession session(settings);
  for (int32_t round = 0; round < 12; ++round) {
    // The multipliers make each round differ in several ways at once. As 7 and 16 have no common
    // factor, the 12 levels are all different: 0, 7, 14, 5 and so on.
    h264OutVideoPerformance(&settings, nullptr, round * 7 % 16, nullptr);
    settings.bit_rate_mode = round % 4;
    settings.entropy_coding_mode = round % 2;
    // Goes through 2, 5, 3, 6 and 4 reference frames, so the number both rises and falls between
    // rounds.
    settings.num_reference_frames = 2 + round * 3 % 5;
    settings.cb_offset = round % 3;
    session.update(settings);
    // 17 frames a round do not fit the IDR interval of 10, so updates arrive at changing positions
    // within an interval.
    for (int i = 0; i < 17; ++i) session.put(SmallPicture(0, i % 3 * 5));
  }
  session.done();
  // The decoder's pictures must equal what the encoder itself reconstructed. A tool or reference
  // list that changes at the wrong picture would make the two drift apart.
  EXPECT_TRUE(decoded_pictures(session.stream.bytes) == session.reconstructions());
}

// With fields, reference lists have more entries than the decoder keeps frames.
TEST(RunTimeChanges, FewerReferencesHoldFromTheIdrPictureOn) {
  EncoderSettings settings = variable_rate();
  h264OutVideoPerformance(&settings, nullptr, 9, nullptr);
  settings.level_id = 30;
  settings.interlace_mode = H264OUT_INTERLACED;
  settings.reordering_delay = 1;
  settings.num_reference_frames = 6;
  WatchedSession session(settings);
  for (int i = 0; i < 30; ++i) {
    settings.num_reference_frames = 2;
    // The smaller number was set above in each pass, but the encoder learns of it only here, at a
    // multiple of the IDR interval.
    if (i == 20) session.update(settings);
    // Each frame is built like the one two before it, which gives the encoder a reason to use
    // references older than the latest.
    session.put(SmallPicture(i % 2, 0));
  }
  session.done();
  EXPECT_TRUE(decoded_pictures(session.stream.bytes) == session.reconstructions());
}

TEST(RunTimeChanges, TimeStampsFollowTheFrameRate) {
  EncoderSettings settings = variable_rate();
  settings.reordering_delay = 3;
  WatchedSession session(settings);
  for (int i = 0; i < 40; ++i) {
    if (i == 20) {
      settings.frame_rate = 50;
      // The tick has to shrink together with the frame duration, or the two fields would
      // contradict each other.
      settings.num_units_in_tick /= 2;
      session.update(settings);
    }
    session.put(SmallPicture(0, i));
  }
  session.done();
  const auto pictures = session.stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO);
  const auto times = session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING);
  ASSERT_EQ(session.stream.last<StreamInfoMessage>(H264OUT_MESSAGE_STREAM_INFO).frame_rate_code, 6u);
  for (size_t i = 1; i < times.size(); ++i) {
    const uint32_t frame = pictures[i].frame_number;
    // Counts in fiftieths of a second on a 27 MHz clock, 540'000 ticks each. The first 20 frames
    // last two of them and later ones one: frame 10 is shown at 20 * 540'000, or 0.4 s, and frame
    // 30 at 50 * 540'000, or 1 s.
    EXPECT_EQ(times[i].presentation_time, (frame + std::min(frame, 20u)) * (27'000'000 / 50)) << frame;
    EXPECT_LE(times[i].decoding_time, times[i].presentation_time) << frame;
    // Pictures are coded in another order than they are shown, yet their decoding times must not
    // go back.
    EXPECT_GE(times[i].decoding_time, times[i - 1].decoding_time) << frame;
  }
}

// Profile and structure are used as positions in tables, so they must never be out of range.
TEST(RunTimeChanges, SurviveAnyProfileAndStructure) {
  WatchedSession session(quick_settings());
  for (const int32_t value : {INT32_MIN, -1, 100, INT32_MAX}) {
    EncoderSettings settings = quick_settings();
    settings.profile_id = settings.interlace_mode = value;
    // The results of both calls are ignored on purpose: the values may be refused or adjusted, as
    // long as the session goes on and its stream still decodes.
    h264OutVideoUpdateSettings(session.encoder(), &settings);
    uint8_t sets[1000];
    uint32_t size = sizeof sets;
    h264OutVideoGetParSets(nullptr, &settings, sets, &size);
    session.put(SmallPicture(0, 0));
  }
  session.done();
  EXPECT_TRUE(decoded_pictures(session.stream.bytes) == session.reconstructions());
}

TEST(RunTimeChanges, ToolsHoldFromTheNextPictureOn) {
  EncoderSettings settings = quick_settings();
  // Longer than the 80 frames of run(), so no regular IDR picture falls after the change and the
  // tools have to change between ordinary pictures.
  settings.idr_interval = 300;
  settings.vcsd_mode = 0;
  EncoderSettings thorough = settings;
  h264OutVideoPerformance(&thorough, nullptr, 12, nullptr);
  const std::vector<uint32_t> constant = run(settings, settings), changed = run(settings, thorough);
  ASSERT_EQ(changed.size(), 80u);
  // Pictures that were on their way when the settings came may have either.
  EXPECT_TRUE(std::equal(changed.begin(), changed.begin() + 30, constant.begin()));
  // Starts at 41 to leave out the picture at the change itself; one different size among the rest
  // is enough.
  EXPECT_FALSE(std::equal(changed.begin() + 41, changed.end(), constant.begin() + 41));
}

TEST(RunTimeChanges, ReachTheInputQueue) {
  EncoderSettings settings = quick_settings();
  EncoderSettings masked = settings, deinterlaced = settings;
  masked.adaptive_quant_strength[0] = 100;
  deinterlaced.deinterlacing_mode = 1;
  // This run calls update() as well, so a difference can come only from the changed field and not
  // from the call.
  const std::vector<uint32_t> constant = run(settings, settings);
  for (const EncoderSettings& changed : {masked, deinterlaced})
    EXPECT_NE(run(settings, changed).back(), constant.back());
}

// Blue frames in RGB change with the matrix that the stream names, grey ones in Y'CbCr don't depend on it.
TEST(RunTimeChanges, AMatrixHoldsFromTheNextRgbFrameOn) {
  EncoderSettings settings = quick_settings();
  settings.idr_interval = 300;
  settings.reordering_delay = 3;
  // Fine quantisation keeps the decoded luma within the tolerance of 1 that is checked below.
  settings.quant_pI = settings.quant_pP = settings.quant_pB = 4;
  settings.matrix_coefficients = 1;
  EncoderSettings changed = settings;
  changed.matrix_coefficients = 6;
  std::vector<uint8_t> sets(1000);
  auto size = static_cast<uint32_t>(sets.size());
  ASSERT_EQ(h264OutVideoGetParSets(nullptr, &changed, sets.data(), &size), H264OUT_OK);
  sets.resize(size);

  constexpr size_t kPixels = SmallPicture::kWidth * SmallPicture::kHeight;
  // In little-endian memory each pixel is the bytes FF 00 00 FF, which BGRA reads as full blue, no
  // green or red, and opaque.
  const std::vector<uint32_t> blue(kPixels, 0xFF0000FF);
  const std::vector<uint8_t> grey(SmallPicture::kSize, 128);
  WatchedSession session(settings);
  const auto put = [&](const void* samples, uint32_t fourcc) {
    EXPECT_EQ(h264OutVideoPutFrame(session.encoder(), samples, 0, SmallPicture::kWidth, SmallPicture::kHeight,
                                   fourcc, 0, nullptr),
              H264OUT_OK);
  };
  for (int i = 0; i < 12; ++i) {
    if (i == 5) session.update(changed);
    // The change arrives with two grey Y'CbCr frames, so the first RGB frame that can use the new
    // matrix is frame 7.
    if (i == 5 || i == 6)
      put(grey.data(), H264OUT_FOURCC_I420);
    else
      put(blue.data(), H264OUT_FOURCC_BGRA);
  }
  session.done();
  const std::vector<std::vector<uint8_t>> units = session.stream.access_units();
  const std::vector<uint8_t> pictures = decoded_pictures(session.stream.bytes);
  ASSERT_EQ(units.size(), 12u);
  ASSERT_EQ(pictures.size(), 12 * SmallPicture::kSize);
  for (size_t i = 0; i < units.size(); ++i) {
    // Only unit 7 may have the new parameter sets. In unit 5 they would come too early, and in
    // later units they would be a repetition.
    EXPECT_EQ(contains_bytes(units[i], sets), i == 7) << i;
    // Looks at the first luma sample of each picture. Blue weighs 0.0722 in matrix 1 and 0.114 in
    // matrix 6, so limited range gives about 16 + 219 * 0.0722 = 32 before the change and 16 + 219
    // * 0.114 = 41 after it.
    EXPECT_NEAR(pictures[i * SmallPicture::kSize], i < 5 ? 31 : i < 7 ? 128 : 41, 1) << i;
  }
}

// Camera formats send parameter sets only once, and a decoder must not go on with the old ones.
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
  // The first frame brings the original sets and the third the changed ones. The second and fourth
  // updates repeat what already holds and must add none, which makes two messages in all.
  for (const EncoderSettings* update : {&settings, &settings, &other_chroma, &other_chroma}) {
    EXPECT_EQ(h264OutVideoUpdateSettings(encoder.get(), update), H264OUT_OK);
    EXPECT_EQ(SmallPicture(0, 0).put(encoder.get()), H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
  EXPECT_EQ(
      std::ranges::count(stream.messages, H264OUT_MESSAGE_PARAMETER_SETS, &RecordingStream::Message::id), 2);
}

// The configuration module is loaded with the encoder, and again by the first change in a later session. What
// it says of the new settings comes with them.
TEST(RunTimeChanges, AreDescribedByTheConfigurationModule) {
  EncoderSettings settings = quick_settings();
  settings.write_settings_info = 2;
  // Makes the next picture an IDR picture, so the second frame of a session can already take over
  // the new settings.
  settings.idr_interval = settings.idr_frequency = settings.reordering_delay = 1;
  const Encoder encoder = make_encoder(settings);
  // Changed after the encoder was made, so the first session, which gets no update, must not show
  // this value.
  settings.bit_rate = settings.max_bit_rate = 0x01234540;
  for (const bool changes : {false, true}) {
    RecordingStream stream;
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
    SmallPicture(0, 0).put(encoder.get());
    if (changes) {
      EXPECT_EQ(h264OutVideoUpdateSettings(encoder.get(), &settings), H264OUT_OK);
    }
    SmallPicture(0, 0).put(encoder.get());
    ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    // The bit rate 0x01234540 in little-endian order. It has no zero bytes, so no emulation
    // prevention byte can split the pattern in the stream.
    const uint8_t bit_rate[] = {0x40, 0x45, 0x23, 0x01};
    EXPECT_EQ(contains_bytes(stream.bytes, bit_rate), changes);
  }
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
    // Demands only that there is no error, so a result that reports adjusted settings is accepted
    // too.
    ASSERT_NE(h264OutVideoDefaultSettings(c.type, 640, 360, c.frame_rate, c.structure, silent_host, &settings,
                                          nullptr),
              H264OUT_ERROR);
    settings.write_settings_info = 0;
    std::vector<uint8_t> sets(1000);
    auto size = static_cast<uint32_t>(sets.size());
    // Written without an encoder; below, a real session with the same settings must produce these
    // very bytes in one piece.
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &size), H264OUT_OK);
    sets.resize(size);

    RecordingStream stream;
    const Encoder encoder = make_encoder(settings);
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
    EXPECT_EQ(SmallPicture(0, 0).put(encoder.get()), H264OUT_OK);
    EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    EXPECT_NE(std::search(stream.bytes.begin(), stream.bytes.end(), sets.begin(), sets.end()),
              stream.bytes.end());
  }
}

}  // namespace

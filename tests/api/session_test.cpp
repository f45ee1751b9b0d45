// What a host is told and shown in a whole session is true of the stream that it gets.
#include <algorithm>
#include <cmath>
#include <filesystem>

#include "stream/decoder.h"
#include "watched_session.h"

namespace {

constexpr int kFrames = 30;

// Chroma has half the width and half the height of luma, hence a quarter of its samples per plane.
constexpr size_t kLumaSize = SmallPicture::kWidth * SmallPicture::kHeight, kChromaSize = kLumaSize / 4;

// A frame in which Cb has less contrast than Cr, so that the test would notice if they were exchanged.
SmallPicture frame(int number) {
  // The first argument changes every 12 frames, in step with the IDR interval of with_buffer():
  // frames 0 to 11, 12 to 23 and 24 to 29 belong together.
  SmallPicture picture(static_cast<uint32_t>(number / 12), 2 * number);
  for (size_t i = 0; i < kChromaSize; ++i) {
    const uint8_t sample = picture.samples[4 * i];
    // Takes every fourth luma sample. Cb then lies between 100 and 115 and Cr between 60 and 187,
    // so neither can overflow a byte.
    picture.samples[kLumaSize + i] = static_cast<uint8_t>(100 + sample / 16);
    picture.samples[kLumaSize + kChromaSize + i] = static_cast<uint8_t>(60 + sample / 2);
  }
  return picture;
}

void put_frames(WatchedSession& session) {
  for (int i = 0; i < kFrames; ++i) session.put(frame(i));
  session.done();
}

EncoderSettings with_buffer() {
  EncoderSettings settings = quick_settings();
  h264OutVideoPerformance(&settings, nullptr, 3, nullptr);
  settings.bit_rate_mode = H264OUT_RATE_VBR;
  settings.bit_rate = 300'000;
  settings.hrd_maintain = 1;
  settings.reordering_delay = 3;
  settings.adaptive_b_frames = 0;
  settings.idr_interval = 12;
  settings.idr_frequency = 1;
  settings.calc_quality = 1;
  return settings;
}

TEST(Session, PreviewsShowTheSourceAndWhatDecodersSee) {
  std::vector<uint8_t> frames;
  // Joins the samples in input order, which is the order in which sources() is expected to return
  // them although pictures are coded in another.
  for (int i = 0; i < kFrames; ++i) std::ranges::copy(frame(i).samples, std::back_inserter(frames));
  for (const int32_t structure : {H264OUT_PROGRESSIVE, H264OUT_INTERLACED}) {
    SCOPED_TRACE(structure);
    EncoderSettings settings = with_buffer();
    settings.level_id = 30;
    settings.interlace_mode = structure;
    settings.field_order = structure == H264OUT_INTERLACED;  // the bottom field is coded first
    WatchedSession session(settings);
    put_frames(session);
    EXPECT_EQ(session.stream.last<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO).frame_picture,
              structure == H264OUT_PROGRESSIVE);
    EXPECT_TRUE(session.sources() == frames);
    // Checks the previews against an independent decoder, so an error that the encoder made in
    // both its stream and its own picture would not go unnoticed.
    EXPECT_TRUE(session.reconstructions() == decoded_pictures(session.stream.bytes));
  }
}

double psnr(const uint8_t* a, const uint8_t* b, size_t samples) {
  double error = 0;
  for (size_t i = 0; i < samples; ++i) error += (a[i] - b[i]) * (a[i] - b[i]);
  // A constant difference of 1 gives 10 * log10(65025), about 48.13 dB. Identical planes make the
  // error zero and the result infinite.
  return 10 * std::log10(255.0 * 255 * static_cast<double>(samples) / error);
}

// Where the first NAL unit of this type has its start code; the size of the access unit if there is none.
size_t find_unit(const std::vector<uint8_t>& unit, uint8_t type) {
  // Looks for 00 00 01 and returns the byte before it, where a four-byte start code begins: 00 00
  // 00 01 67 matches at i = 1, as 0x67 & 31 is 7, and gives 0. Starting at 1 keeps i - 1 from
  // wrapping. After a short start code the result is one byte early.
  for (size_t i = 1; i + 3 < unit.size(); ++i)
    if (unit[i] == 0 && unit[i + 1] == 0 && unit[i + 2] == 1 && (unit[i + 3] & 31) == type) return i - 1;
  return unit.size();
}

// Previews go where the records of a frame say. Without records, nothing may be written to those of the
// session before.
TEST(Session, ForgetsTheRecordsOfTheOneBefore) {
  WatchedSession session(quick_settings());
  session.put(frame(0));
  session.done();
  // A copy, taken before the second session could write to the same buffers.
  const std::vector<uint8_t> shown = session.sources();
  ASSERT_EQ(h264OutVideoInit(session.encoder(), &session.stream, 0, nullptr), H264OUT_OK);
  // Goes to the encoder directly, without records. The frame differs from frame 0, so a stray
  // preview would change the stored pictures.
  ASSERT_EQ(frame(20).put(session.encoder()), H264OUT_OK);
  session.done();
  EXPECT_TRUE(session.sources() == shown);
}

TEST(Session, MessagesTellTheTruth) {
  constexpr uint8_t kSlice = 1, kIdrSlice = 5, kSps = 7, kPps = 8;
  constexpr int64_t kFrameTicks = 27'000'000 / 25;
  WatchedSession session(with_buffer());
  put_frames(session);
  const RecordingStream& stream = session.stream;
  const std::vector<uint8_t> decoded = decoded_pictures(stream.bytes);
  const auto units = stream.access_units();
  const auto pictures = stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO);
  const auto statistics = stream.all<EncoderStatisticsMessage>(H264OUT_MESSAGE_ENCODER_STATISTICS);
  const auto buffers = stream.all<BufferFullnessMessage>(H264OUT_MESSAGE_BUFFER_FULLNESS);
  const auto sizes = stream.all<PictureSizeMessage>(H264OUT_MESSAGE_PICTURE_SIZE);
  const auto times = stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING);
  const auto streams = stream.all<StreamInfoMessage>(H264OUT_MESSAGE_STREAM_INFO);
  const auto sets = stream.all<ParameterSetsMessage>(H264OUT_MESSAGE_PARAMETER_SETS);
  // The loop below uses one index for all of these lists, so each must have exactly one entry per
  // picture.
  for (const size_t count : {units.size(), pictures.size(), statistics.size(), buffers.size(), sizes.size(),
                             decoded.size() / SmallPicture::kSize})
    ASSERT_EQ(count, size_t{kFrames});

  size_t bytes = 0, with_sps = 0, with_pps = 0, bytes_at_sps = 0, frame_at_sps = 0;
  bool estimates_differ = false;
  for (size_t i = 0; i < kFrames; ++i) {
    SCOPED_TRACE(i);
    const std::vector<uint8_t>& unit = units[i];
    // Messages and units are in coding order, decoded pictures in display order. This number leads
    // from one to the other.
    const uint32_t shown = pictures[i].frame_number;
    ASSERT_LT(shown, uint32_t{kFrames});

    const bool has_sps = find_unit(unit, kSps) < unit.size();
    EXPECT_EQ(times[i].parameter_sets, has_sps ? 3 : 0);
    if (has_sps) {
      // The first stream information tells the target; later ones tell the average since the
      // previous SPS. For example, 18'000 bytes in 12 pictures give 8 * 25 * 18'000 / 12 =
      // 300'000. The current unit must not be counted yet, so bytes grows only further down.
      const double rate = i == 0 ? 300'000 : 8.0 * 25 * (bytes - bytes_at_sps) / (i - frame_at_sps);
      EXPECT_NEAR(streams.at(with_sps++).bit_rate, rate, 1);
      bytes_at_sps = bytes;
      frame_at_sps = i;
    }
    if (const size_t pps = find_unit(unit, kPps); pps < unit.size()) {
      EXPECT_EQ(sets.at(with_pps++).offset, pps);
    }
    bytes += unit.size();

    // find_unit() returns the size of the unit for the type that is absent, so the smaller value
    // is the first slice of either type. Parameter sets before it are not part of coded_bits.
    const size_t slices = std::min(find_unit(unit, kSlice), find_unit(unit, kIdrSlice));
    EXPECT_NEAR(sizes[i].coded_bits, 8.0 * (unit.size() - slices), 8);  // a start code may be a short one
    // The planned fullness falls by the estimate and the committed one by the real size.
    EXPECT_EQ(sizes[i].planned_fullness_after, sizes[i].planned_fullness - sizes[i].estimated_bits);
    EXPECT_EQ(sizes[i].committed_fullness_after, sizes[i].committed_fullness - sizes[i].coded_bits);
    // If estimates and real sizes were equal throughout, the two checks above could not tell the
    // fields apart, so at least one difference is required in the end.
    estimates_differ |= sizes[i].estimated_bits != sizes[i].coded_bits;
    EXPECT_GT(buffers[i].fullness_before, 0);
    EXPECT_GE(buffers[i].fullness_before, buffers[i].fullness_after);

    EXPECT_EQ(statistics[i].frames_coded, i + 1);
    // The total includes the current picture, which was added above.
    EXPECT_DOUBLE_EQ(statistics[i].kilobits, 8.0 * bytes / 1000);
    const SmallPicture source = frame(static_cast<int>(shown));
    const size_t planes[][2] = {
        {0, kLumaSize}, {kLumaSize, kChromaSize}, {kLumaSize + kChromaSize, kChromaSize}};
    for (int c = 0; c < 3; ++c) {
      const auto [first, samples] = planes[c];
      // Recalculates the quality of each plane from the source and the decoded picture, so the
      // statistics are checked against what a decoder shows.
      EXPECT_NEAR(statistics[i].picture_psnr[c],
                  psnr(&source.samples[first], &decoded[shown * SmallPicture::kSize + first], samples), 1e-9)
          << c;
    }

    EXPECT_EQ(times[i].type, pictures[i].type);
    EXPECT_EQ(times[i].presentation_time, shown * kFrameTicks);
    EXPECT_LE(times[i].decoding_time, times[i].presentation_time);
    // The first picture has no predecessor and is compared with zero.
    EXPECT_GE(times[i].decoding_time, i == 0 ? 0 : times[i - 1].decoding_time);
  }
  uint32_t elapsed = 0;
  for (const auto& picture : statistics) elapsed += picture.picture_elapsed_time;
  EXPECT_LE(elapsed, statistics.back().elapsed_time);
  // The units, cut by the timing messages, must cover the whole stream without a remainder.
  EXPECT_EQ(bytes, stream.bytes.size());
  // Without a second SPS, the average rate in the loop would not have been tested.
  EXPECT_GT(with_sps, 1u);
  // Rules out messages beyond those matched to an SPS in the loop.
  EXPECT_EQ(with_sps, streams.size());
  EXPECT_EQ(with_pps, sets.size());
  EXPECT_TRUE(estimates_differ);
}

// The host's times are rounded to milliseconds, so they are not quite a frame apart.
TEST(Session, DecodingTimesNeverGoBackWithTheHostsClock) {
  EncoderSettings settings = with_buffer();
  settings.frame_rate = 29.97;
  ASSERT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
  WatchedSession session(settings);
  for (int i = 0; i < kFrames; ++i) {
    // Integer division rounds down to milliseconds before scaling to 10 MHz: frames 1, 2 and 3
    // come at 33, 66 and 100 ms, so the gaps are 33, 33 and 34.
    FrameTimeStamp time{i * 1001 / 30 * 10'000, {}, H264OUT_TIME_10MHZ};
    void* const records[] = {&time};
    ASSERT_EQ(frame(i).put(session.encoder(), H264OUT_FRAME_TIME_STAMP, records), H264OUT_OK);
  }
  session.done();
  EXPECT_TRUE(std::ranges::is_sorted(session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING), {},
                                     &TimingMessage::decoding_time));
}

TEST(Session, SourcePreviewIsTrueWhereLumaAndChromaDifferInDepth) {
  for (const auto& [luma, chroma] : {std::pair{8, 10}, {10, 9}}) {
    EncoderSettings settings = quick_settings();
    settings.profile_id = H264OUT_PROFILE_HIGH_10;
    settings.bit_depth_luma = luma;
    settings.bit_depth_chroma = chroma;
    WatchedSession session(settings);
    session.put(frame(0));
    session.done();
    // The samples pass through another bit depth on their way, so a rounding error of 1 is
    // allowed.
    const auto close = [](int a, int b) { return std::abs(a - b) <= 1; };
    EXPECT_TRUE(std::ranges::equal(session.sources(), frame(0).samples, close)) << luma << " " << chroma;
  }
}

TEST(Session, CarriesWhatTheConfigurationModuleSays) {
  // Width and height are neighbouring 32-bit little-endian values. After the first two zeros of
  // the width the stream has an emulation prevention byte, 3, hence this pattern. Both sizes must
  // fit in a byte.
  const std::vector<uint8_t> width = {SmallPicture::kWidth, 0, 0, 3, 0, SmallPicture::kHeight};  // escaped
  for (const int32_t wanted : {0, 1}) {
    EncoderSettings settings = quick_settings();
    settings.write_settings_info = wanted;
    WatchedSession session(settings);
    session.put(frame(0));
    session.done();
    const std::vector<uint8_t>& bytes = session.stream.bytes;
    EXPECT_EQ(std::search(bytes.begin(), bytes.end(), width.begin(), width.end()) == bytes.end(),
              wanted == 0);
  }
}

// The encoder writes its statistics file to the current folder.
class StatisticsFile : public testing::Test {
 protected:
  StatisticsFile() {
    std::filesystem::create_directories(folder_);
    std::filesystem::current_path(folder_);
  }
  ~StatisticsFile() override {
    // Leaves the folder before removing it, so that the process is not left in one that no longer
    // exists.
    std::filesystem::current_path(home_);
    std::filesystem::remove_all(folder_);
  }

 private:
  // Initialised before the constructor's body changes the current folder, so it still names the
  // original one.
  const std::filesystem::path home_ = std::filesystem::current_path();
  // The process id keeps tests that run at the same time in separate processes out of each other's
  // folder.
  const std::filesystem::path folder_ = testing::TempDir() + "h264out_passes" + std::to_string(getpid());
};

TEST_F(StatisticsFile, LeadsTheSecondPassToItsRate) {
  std::vector<double> misses;
  for (const bool first : {true, false}) {
    WatchedSession session(with_buffer(), H264OUT_INIT_PASS_BY_FILE);
    put_frames(session);
    // The file must exist after the first pass and be gone after the second.
    EXPECT_EQ(std::filesystem::exists("avcstat.log"), first);
    // The distance from the target rate: 45'000 bytes in 30 frames would be exactly 300'000 bits
    // per second, a miss of 0.
    misses.push_back(std::abs(8.0 * 25 * session.stream.bytes.size() / kFrames - 300'000));
  }
  EXPECT_LT(misses[1], misses[0]);
}

TEST_F(StatisticsFile, ThatCannotBeWrittenFailsTheSession) {
  // A link into a folder that does not exist makes creating the file fail whatever rights the user
  // has, which removing write permission would not do for root.
  std::filesystem::create_symlink("no/such/folder", "avcstat.log");
  WatchedSession session(with_buffer(), H264OUT_INIT_PASS_BY_FILE);
  session.put(frame(0));
  // Putting the frame does not reveal the failure to this test; it is the result of the final call
  // that must.
  EXPECT_EQ(h264OutVideoDone(session.encoder(), 0), H264OUT_ERROR);
}

}  // namespace

/*
 * Checks how a Multipass settles which pass a session is, and how it stores statistics and reads
 * them back, through the host's stream or a file. StatisticsStream plays the host: it keeps the
 * records in a string and logs every command, so that tests can compare the exact sequence. The
 * fixture's begin() passes options with their records, add_pictures() adds statistics, and end()
 * closes the pass. Stream and Multipass live as long as the test, so a second begin() finds what
 * the first pass has left. One test goes through the public interface instead and measures the
 * rate of real streams.
 */
#include "api/multipass.h"

#include <gtest/gtest.h>
#include <h264out/session.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "recording_stream.h"
#include "runtime/memory.h"
#include "small_pictures.h"

namespace h264out {
namespace {

// The stream of a host that keeps statistics.
struct StatisticsStream : ByteStream {
  StatisticsStream() : ByteStream{} {
    auxinfo = [](ByteStream* stream, uint64_t, uint32_t id, void* data, uint32_t size) {
      auto& self = *static_cast<StatisticsStream*>(stream);
      self.commands.push_back(id);
      if (id == H264OUT_STATISTICS_PICTURE) self.stored.append(static_cast<const char*>(data), size);
      if (id == H264OUT_STATISTICS_SIZE)
        *static_cast<uint32_t*>(data) = static_cast<uint32_t>(self.stored.size());
      if (id == H264OUT_STATISTICS_READ)
        std::copy(self.stored.begin(), self.stored.end(), static_cast<char*>(data));
      // Only a query while nothing is stored gets 1, which tells the library that there are no
      // statistics to read.
      return id == H264OUT_STATISTICS_QUERY && self.stored.empty() ? 1 : 0;
    };
  }
  std::string stored;
  std::vector<uint32_t> commands;
};

// Global, because a printer gets no pointer to its host; tests that read it clear it first. Only
// the format is kept, so they look for words that stand in the format itself.
std::string errors;
void record_error(const char* format, ...) {
  errors += format;
}
HostFunction host_with_errors(const char* name) {
  return name == std::string("err_printf") ? reinterpret_cast<HostFunction>(record_error) : nullptr;
}

class MultipassTest : public testing::Test {
 protected:
  // The stream comes before the chapters. After Multipass has taken its own record, the chapters
  // must be the next one, which shows that it took neither too few nor too many.
  void begin(uint32_t options) {
    void* const records[] = {&stream_, &chapters_};
    OptionRecords reader(options, records);
    multipass_.begin(reader, host_, settings_);
    // Cleared, so that a pointer from an earlier begin() cannot satisfy a test.
    next_record_ = nullptr;
    reader.take(H264OUT_INIT_CHAPTERS, next_record_);
  }

  // Numbers count up from 0, so the third record that is read back must have number 2.
  void add_pictures(int count) {
    for (int i = 0; i < count; ++i) {
      StatsRecord record;
      record.number = i;
      record.duration = 2;
      multipass_.statistics()->add(record);
    }
  }

  const HostCallbacks host_{nullptr, HostCallbacks::MissingPrinters::kAreSilent};
  HostMemory memory_;
  InternalSettings settings_;
  StatisticsStream stream_;
  ChapterPoint chapters_{H264OUT_CHAPTERS_END, 0};
  const void* next_record_ = nullptr;
  Multipass multipass_{&memory_};
};

TEST_F(MultipassTest, SecondPassReadsWhatTheFirstHasStored) {
  begin(H264OUT_INIT_FIRST_PASS);
  EXPECT_EQ(settings_.Pass, 1);
  add_pictures(3);
  // The command 0x100004 appears three times, once for each picture added.
  EXPECT_TRUE(multipass_.end(host_, settings_));
  EXPECT_EQ(stream_.commands,
            (std::vector<uint32_t>{0x100007, 0x100001, 0x100004, 0x100004, 0x100004, 0x100003}));

  stream_.commands.clear();
  // Left over on purpose: begin() has to reset these values to zero.
  settings_.StatPass2Values = {1, 1};  // of a session before
  begin(H264OUT_INIT_SECOND_PASS | H264OUT_INIT_CHAPTERS);
  EXPECT_EQ(settings_.Pass, 2);
  EXPECT_EQ(settings_.StatPass2Values, Ints<2>());
  ASSERT_EQ(multipass_.statistics()->records().size(), 3u);
  EXPECT_EQ(multipass_.statistics()->records()[2].number, 2);
  EXPECT_EQ(next_record_, &chapters_);
  multipass_.end(host_, settings_);
  EXPECT_EQ(stream_.commands,
            (std::vector<uint32_t>{0x100002, 0x100009, 0x100005, 0x100003, 0x100007, 0x100001, 0x100003}));
}

TEST_F(MultipassTest, TheHostsStatisticsLeadTheSecondPassToItsRate) {
  constexpr int kFrames = 50;
  EncoderSettings settings = quick_settings();
  settings.bit_rate_mode = H264OUT_RATE_VBR;
  settings.bit_rate = 300'000;
  const Encoder encoder = make_encoder(settings);
  // The scene changes every 12 frames, so frames 24 to 47 are the scenes 2 and 3.
  StatisticsRange part = {24, 24};  // two scenes
  // Codes some frames in one session and returns the size of the stream. The same encoder serves
  // every call, which is why statistics of one session can be used in the next.
  const auto bytes_of = [&](uint32_t pass, void* record, int first, int frames) {
    RecordingStream output;
    EXPECT_EQ(h264OutVideoInit(encoder.get(), &output, pass, &record), H264OUT_OK);
    for (int i = first; i < first + frames; ++i)
      EXPECT_EQ(SmallPicture(i / 12, 2 * i).put(encoder.get()), H264OUT_OK);
    EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    return static_cast<double>(output.bytes.size());
  };
  // How far each pass is from the wanted rate. At 300,000 bits per second, 50 frames at 25 per
  // second should take 75,000 bytes, since 8 * 25 * 75,000 / 50 = 300,000.
  std::vector<double> misses;
  for (const uint32_t pass : {H264OUT_INIT_FIRST_PASS, H264OUT_INIT_SECOND_PASS})
    misses.push_back(std::abs(8 * 25 * bytes_of(pass, &stream_, 0, kFrames) / kFrames - settings.bit_rate));
  EXPECT_LT(misses[1], misses[0]);

  // The encoder still has them for a part of the frames, but uses them only if it is asked to.
  const double wanted = settings.bit_rate / 8.0 / 25 * part.used_pictures;
  // Here 24 frames should take 300,000 / 8 / 25 * 24 = 36,000 bytes. Without the statistics the
  // stream exceeds 46,800; with them it stays within 3600 of the goal.
  EXPECT_GT(bytes_of(0, nullptr, part.skipped_pictures, part.used_pictures), 1.3 * wanted);
  EXPECT_NEAR(bytes_of(H264OUT_INIT_STATISTICS_RANGE, &part, part.skipped_pictures, part.used_pictures),
              wanted, 0.1 * wanted);
}

// The query is answered with 1, so the library turns to the commands that open a first pass and
// reads nothing.
TEST_F(MultipassTest, SecondPassWithoutStatisticsBecomesTheFirst) {
  begin(H264OUT_INIT_SECOND_PASS);
  EXPECT_EQ(settings_.Pass, 1);
  EXPECT_EQ(stream_.commands, (std::vector<uint32_t>{0x100002, 0x100007, 0x100001}));
}

TEST_F(MultipassTest, DamagedStatisticsAreRefusedWithAMessage) {
  errors.clear();
  const HostCallbacks host(host_with_errors, HostCallbacks::MissingPrinters::kAreSilent);
  begin(H264OUT_INIT_FIRST_PASS);
  add_pictures(3);
  multipass_.end(host_, settings_);
  // One missing byte leaves the last record incomplete. The session is not refused for it, but
  // becomes a first pass again.
  stream_.stored.pop_back();
  void* const records[] = {&stream_};
  OptionRecords reader(H264OUT_INIT_SECOND_PASS, records);
  multipass_.begin(reader, host, settings_);
  EXPECT_EQ(settings_.Pass, 1);
  EXPECT_NE(errors.find("damaged"), std::string::npos) << errors;
}

// The store is not empty, so a buffer is needed to read it, and every allocation fails. Unlike
// damage, this makes begin() return false.
TEST_F(MultipassTest, StatisticsThatFindNoMemoryFailTheSession) {
  errors.clear();
  HostMemory full([](size_t) -> void* { return nullptr; }, std::free);
  const HostCallbacks host(host_with_errors, HostCallbacks::MissingPrinters::kAreSilent);
  stream_.stored = std::string(100, 'x');
  void* const records[] = {&stream_};
  OptionRecords reader(H264OUT_INIT_SECOND_PASS, records);
  EXPECT_FALSE(Multipass(&full).begin(reader, host, settings_));
  EXPECT_NE(errors.find("Memory for statistics input buffer"), std::string::npos) << errors;
}

// No pass is set and no command sent, yet the stream's record must still be taken, or the chapters
// would be looked for in the wrong place.
TEST_F(MultipassTest, ConstantQuantisersNeedNone) {
  settings_.RCMode = kConstantQp;
  begin(H264OUT_INIT_FIRST_PASS | H264OUT_INIT_CHAPTERS);
  multipass_.end(host_, settings_);
  EXPECT_EQ(settings_.Pass, 0);
  EXPECT_TRUE(stream_.commands.empty());
  EXPECT_EQ(next_record_, &chapters_);
}

// Without a file the session is a first pass; with the one it leaves, the next is the second,
// whose end removes the file. The name avcstat.log is relative, so the test works in a folder of
// its own, named after the process to keep parallel runs apart.
TEST_F(MultipassTest, TheFileTellsThePasses) {
  const std::filesystem::path home = std::filesystem::current_path();
  const std::filesystem::path folder = testing::TempDir() + "h264out_multipass" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  std::filesystem::current_path(folder);

  begin(H264OUT_INIT_PASS_BY_FILE);
  EXPECT_EQ(settings_.Pass, 1);
  add_pictures(2);
  multipass_.end(host_, settings_);
  begin(H264OUT_INIT_PASS_BY_FILE);
  EXPECT_EQ(settings_.Pass, 2);
  EXPECT_EQ(multipass_.statistics()->records().size(), 2u);
  multipass_.end(host_, settings_);
  EXPECT_FALSE(std::filesystem::exists("avcstat.log"));

  // Back first, so that the folder is not the working directory when it is removed.
  std::filesystem::current_path(home);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace h264out

// The encoder as a host uses it: through the exported functions alone.
#include <gtest/gtest.h>
#include <h264out/h264out.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "recording_stream.h"

namespace {

// An I420 frame of this size takes 64 * 48 * 3 / 2 = 4608 bytes. The tests derive their odd and
// refused sizes from these two.
constexpr int32_t kWidth = 64, kHeight = 48;

// A host's memory: it counts blocks, fills them with garbage, and can run out.
std::atomic<int> blocks_in_use;
// How many more calls of counting_malloc() succeed. The fixture sets it to 1 << 30, which is as
// good as no limit.
std::atomic<int> mallocs_left;

void* counting_malloc(size_t size) {
  // The counter goes on falling below 0, so that after the first refusal all later calls fail as
  // well, until a test sets it again.
  if (mallocs_left-- <= 0) return nullptr;
  void* const block = std::malloc(size);
  // Code that takes fresh memory to be zeroed gets 0xA5 in each byte instead, which makes the
  // mistake visible.
  std::memset(block, 0xA5, size);
  ++blocks_in_use;
  return block;
}

void counting_free(void* block) {
  // A null pointer was not counted when malloc returned it, so freeing one must not count either.
  if (block != nullptr) --blocks_in_use;
  std::free(block);
}

void print_nothing(const char*, ...) {}

std::string formatted(const char* format, va_list arguments) {
  // Longer text is cut to 511 characters; a test that looks for words beyond that would not find
  // them.
  char line[512];
  std::vsnprintf(line, sizeof line, format, arguments);
  return line;
}

std::string information;

void keep_information(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  information += formatted(format, arguments);
  va_end(arguments);
}

// What the encoder has told the host about failures.
std::string complaints;
// Held while a line is added, since failures may be reported by more than one thread.
std::mutex complaints_mutex;

void keep_failure(EncoderInstance*, int32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = formatted(format, arguments);
  va_end(arguments);
  // Other debugging output is dropped. An empty `complaints` therefore means that no failure has
  // been told, which SurviveAHostWithoutMemory relies on.
  if (line.find("failed") == std::string::npos) return;
  const std::lock_guard lock(complaints_mutex);
  complaints += line;
}

HostFunction get_rc(const char* name) {
  const std::string wanted = name;
  if (wanted == "malloc") return reinterpret_cast<HostFunction>(counting_malloc);
  if (wanted == "free") return reinterpret_cast<HostFunction>(counting_free);
  if (wanted == "inf_printf" || wanted == "err_printf")
    return reinterpret_cast<HostFunction>(keep_information);
  if (wanted == "dbg_printf") return reinterpret_cast<HostFunction>(keep_failure);
  // Names that are not listed get a function, too, not null, so a lookup by itself doesn't fail
  // here.
  return reinterpret_cast<HostFunction>(print_nothing);
}

// Few frames are held back, so that pictures come out while frames go in.
EncoderSettings settings_for_tests() {
  EncoderSettings settings;
  // EXPECT rather than ASSERT, since the fatal assertions of GoogleTest need a function that
  // returns void.
  EXPECT_EQ(h264OutVideoDefaultSettings(H264OUT_TYPE_HIGH, kWidth, kHeight, 25, H264OUT_PROGRESSIVE, get_rc,
                                        &settings, nullptr),
            H264OUT_OK);
  settings.bit_rate_mode = H264OUT_RATE_CONSTANT_QUANT;
  settings.hrd_maintain = settings.hrd_preview = 0;
  settings.buffering = settings.encoding_buffering = 0;
  settings.write_settings_info = 0;
  settings.num_threads = 2;
  return settings;
}

using Encoder = std::unique_ptr<EncoderInstance, decltype(&h264OutVideoFree)>;

// Gives each test a stream that records what it receives, and checks for leaks at the end. The
// encoders are locals of the test bodies, so they are freed before the destructor counts the
// blocks. A block that is still in use then belongs to nobody.
class Exports : public testing::Test {
 protected:
  // SurviveAHostWithoutMemory leaves the counter at another value, and the tests may run in any
  // order.
  Exports() { mallocs_left = 1 << 30; }
  ~Exports() override { EXPECT_EQ(blocks_in_use, 0); }

  static Encoder make_encoder(const EncoderSettings& settings) {
    // The deleter isn't called for null, so a failed h264OutVideoNew() needs no special care.
    return {h264OutVideoNew(get_rc, &settings), h264OutVideoFree};
  }

  int32_t put_frame(const Encoder& encoder, int number) {
    // The chroma planes stay at 128, which is grey. The buffer dies when this function returns, so
    // the encoder must not need the samples after the call.
    std::vector<uint8_t> frame(kWidth * kHeight * 3 / 2, 128);
    // The pattern is brighter by 3 from one number to the next, modulo 256, so successive pictures
    // differ.
    for (int32_t i = 0; i < kWidth * kHeight; ++i) frame[i] = static_cast<uint8_t>(i * 7 + number * 3);
    return h264OutVideoPutFrame(encoder.get(), frame.data(), 0, kWidth, kHeight, H264OUT_FOURCC_I420, 0,
                                nullptr);
  }

  // Counts one message for each access unit. The messages of earlier sessions stay in the stream
  // unless a test clears them.
  size_t access_units() const {
    return std::count_if(
        stream_.messages.begin(), stream_.messages.end(),
        [](const RecordingStream::Message& message) { return message.id == H264OUT_MESSAGE_PICTURE_INFO; });
  }

  RecordingStream stream_;
};

TEST_F(Exports, SessionsFollowEachOtherAndLoseNoFrame) {
  const Encoder encoder = make_encoder(settings_for_tests());
  ASSERT_TRUE(encoder);
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK) << "there has been no session";
  // Goes on counting over both sessions, as the recorded messages do: 7 after the first flush, 10
  // after the first session, then 17 and 20.
  size_t frames = 0;
  for (int session = 0; session < 2; ++session) {
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
    // The refused call must also leave the running session intact, because the frames that follow
    // have to come out in full.
    EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_ERROR) << "one is running";
    for (int i = 0; i < 7; ++i, ++frames) ASSERT_EQ(put_frame(encoder, i), H264OUT_OK);
    ASSERT_EQ(h264OutVideoFlush(encoder.get(), 0), H264OUT_OK);
    EXPECT_EQ(access_units(), frames);
    for (int i = 0; i < 3; ++i, ++frames) ASSERT_EQ(put_frame(encoder, i), H264OUT_OK);
    ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    EXPECT_EQ(access_units(), frames);
  }
  EXPECT_EQ(put_frame(encoder, 0), H264OUT_ERROR) << "no session runs";
  // Ending a session that doesn't run is no error, unlike putting a frame into it.
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
}

// Each failure has its reason, also for a host without printers.
TEST_F(Exports, SayWhyACallFails) {
  // Searches everything that has been printed since `information` was last cleared, and shows that
  // text if the reason is absent.
  const auto says = [](const std::string& reason) {
    const bool found = information.find(reason) != std::string::npos;
    return testing::AssertionResult(found) << information;
  };
  const EncoderSettings settings = settings_for_tests();
  const Encoder encoder = make_encoder(settings);
  information.clear();
  EXPECT_EQ(put_frame(encoder, 0), H264OUT_ERROR);
  EXPECT_TRUE(says("no session"));
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
  EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_ERROR);
  EXPECT_TRUE(says("running already"));
  // Four bytes for each pixel. The same buffer serves the calls with different formats, which are
  // refused for their width or their format.
  const std::vector<uint8_t> samples(kWidth * kHeight * 4);
  const auto put = [&](uint32_t fourcc, int32_t width) {
    return h264OutVideoPutFrame(encoder.get(), samples.data(), 0, width, kHeight, fourcc, 0, nullptr);
  };
  // The line size is 0, so the encoder has to derive the rows from the width. With 63 pixels, a
  // row of I420 chroma would have 31.5 samples.
  EXPECT_EQ(put(H264OUT_FOURCC_I420, kWidth - 1), H264OUT_ERROR);
  EXPECT_TRUE(says("I420 frames of 63x48 pixels cannot be read"));
  EXPECT_EQ(put(H264OUT_FOURCC('A', 'B', 'C', 'D'), kWidth), H264OUT_ERROR);
  EXPECT_TRUE(says("ABCD color space isn't supported"));

  EncoderSettings refused = settings;
  refused.search_range = 300;
  refused.level_id = 30;
  testing::internal::CaptureStdout();
  // Without a get_rc there is no printer to ask for, so the reason is expected on the standard
  // output, which has to be captured before the call.
  EXPECT_EQ(h264OutVideoNew(nullptr, &refused), nullptr);
  EXPECT_NE(testing::internal::GetCapturedStdout().find("search_range"), std::string::npos);
}

TEST_F(Exports, ReportWhatTheHostRefuses) {
  const Encoder encoder = make_encoder(settings_for_tests());
  // Moves the refusal on by one request in each round. The encoder is the same throughout, so a
  // failed session must not keep the next one from starting.
  for (int accepted = 0; accepted < 6; ++accepted) {
    stream_.requests_left = accepted;
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
    // The results are not checked, since a call may return before the refusal is noticed. It has
    // to be reported by the calls below at the latest.
    for (int i = 0; i < 8; ++i) put_frame(encoder, i);
    // Rounds 0, 2 and 4 flush first, the others go straight to the end. The error that a flush has
    // returned must be returned once more by h264OutVideoDone().
    if (accepted % 2 == 0) {
      EXPECT_EQ(h264OutVideoFlush(encoder.get(), 0), H264OUT_ERROR);
    }
    EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_ERROR);
  }
}

TEST_F(Exports, RefuseAStreamThatLacksAFunction) {
  EncoderSettings settings = settings_for_tests();
  settings.bit_rate_mode = H264OUT_RATE_VBR;  // constant quantisers need no statistics
  const Encoder encoder = make_encoder(settings);
  // Each copy lacks one function, so that each refusal has a single cause.
  ByteStream no_request = stream_, no_confirm = stream_, no_size = stream_, no_messages = stream_;
  no_request.request = nullptr;
  no_confirm.confirm = nullptr;
  no_size.chunk_size = nullptr;
  no_messages.auxinfo = nullptr;
  information.clear();
  for (ByteStream* const stream : {&no_request, &no_confirm, &no_size, &no_messages})
    EXPECT_EQ(h264OutVideoInit(encoder.get(), stream, 0, nullptr), H264OUT_ERROR);
  // The reasons of the four calls have been gathered in one text, which must name each function
  // that was absent.
  for (const char* const function : {"request", "confirm", "chunk_size", "auxinfo"})
    EXPECT_NE(information.find(function), std::string::npos) << function;
  // A stream that is handed over as the record of a pass must meet the same demand, even though
  // the main stream is complete.
  void* const records[] = {&no_messages};
  EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream_, H264OUT_INIT_FIRST_PASS, records), H264OUT_ERROR);

  // After five refusals the same encoder still has to run a session with a good stream.
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
  EXPECT_EQ(put_frame(encoder, 0), H264OUT_OK);
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
}

TEST_F(Exports, SurviveAHostWithoutMemory) {
  const EncoderSettings settings = settings_for_tests();
  bool whole = false;
  // Allows no block at first and one more in each round, so that memory runs out at a later point
  // each time. The loop ends with the first round that codes all four frames and finishes without
  // error.
  for (int mallocs = 0; !whole; ++mallocs) {
    mallocs_left = mallocs;
    complaints.clear();
    const Encoder encoder = make_encoder(settings);
    // Creation and start may fail, but not silently. The encoder is freed at the end of the round,
    // also after `continue`.
    if (!encoder || h264OutVideoInit(encoder.get(), &stream_, 0, nullptr) != H264OUT_OK) {
      EXPECT_NE(complaints, "") << mallocs << " blocks";
      continue;
    }
    // Messages of the rounds before would spoil the comparison with `accepted`.
    stream_.messages.clear();
    size_t accepted = 0;
    for (int i = 0; i < 4; ++i) accepted += put_frame(encoder, i) == H264OUT_OK;
    const bool flushed = h264OutVideoFlush(encoder.get(), 0) == H264OUT_OK;
    const bool done = h264OutVideoDone(encoder.get(), 0) == H264OUT_OK;
    // Either each accepted frame has come out, or both calls have reported a failure. A frame that
    // is lost without an error breaks the test.
    EXPECT_TRUE(access_units() == accepted || (!flushed && !done)) << mallocs << " blocks";
    whole = accepted == 4 && done;
    // With memory again, a new session must start even if h264OutVideoDone() has failed. That
    // session is left running and ends when the encoder is freed.
    mallocs_left = 1 << 30;
    EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK) << "the session has ended";
  }
}

TEST_F(Exports, FreeAndAbortEndARunningSession) {
  // In the first round the encoder is freed while its session runs, in the second the session is
  // aborted before. Whether either leaks is checked by the fixture's destructor.
  for (const bool abort : {false, true}) {
    const Encoder encoder = make_encoder(settings_for_tests());
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
    for (int i = 0; i < 5; ++i) ASSERT_EQ(put_frame(encoder, i), H264OUT_OK);
    if (abort) {
      EXPECT_EQ(h264OutVideoDone(encoder.get(), 1), H264OUT_OK);
    }
  }
}

// Often this happens before the encoder's thread has started.
TEST_F(Exports, AbortAtOnce) {
  const Encoder encoder = make_encoder(settings_for_tests());
  // How far the thread has come differs from run to run, so one pass would seldom meet the
  // critical moments.
  for (int i = 0; i < 200; ++i) {
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
    ASSERT_EQ(h264OutVideoFlush(encoder.get(), 1), H264OUT_OK);
    ASSERT_EQ(h264OutVideoDone(encoder.get(), 1), H264OUT_OK);
  }
}

TEST_F(Exports, SumUpASessionWithOrWithoutFrames) {
  EncoderSettings settings = settings_for_tests();
  settings.write_seq_end_code = 0;  // only pictures count
  const Encoder encoder = make_encoder(settings);
  // Without frames, averages over them would divide by 0; the check for "nan" and "inf" below is
  // aimed at that.
  for (const int frames : {0, 3}) {
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
    for (int i = 0; i < frames; ++i) put_frame(encoder, i);
    // Cleared just before the end, so that the text searched is what h264OutVideoDone() prints.
    information.clear();
    ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
    const auto says = [](const std::string& text) { return information.find(text) != std::string::npos; };
    EXPECT_TRUE(says("(incoming/encoding): " + std::to_string(frames) + "/" + std::to_string(frames)));
    EXPECT_TRUE(says("Total size: " + std::to_string(stream_.bytes.size()) + " bytes")) << information;
    EXPECT_FALSE(says("nan") || says("inf")) << information;
  }
}

TEST_F(Exports, GiveEveryFrameBack) {
  const Encoder encoder = make_encoder(settings_for_tests());
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
  std::vector<uint8_t> samples(kWidth * kHeight * 4);
  const auto put = [&](uint32_t fourcc, int32_t width) {
    FrameDescriptor frame{};
    frame.plane[0] = {samples.data(), 0, width, kHeight};
    frame.fourcc = fourcc;
    // Leaves a mark in `owner`, which starts as null. The lambda captures nothing, as it has to
    // convert to a plain function pointer.
    frame.release = [](FrameDescriptor* f) { f->owner = reinterpret_cast<EncoderInstance*>(f); };
    const int32_t result = h264OutVideoPutFrameV(encoder.get(), &frame, 0, nullptr);
    // The descriptor is a local variable, so it must have been released by the time the call
    // returns, whether the frame was taken or refused.
    EXPECT_NE(frame.owner, nullptr) << "released";
    return result;
  };
  EXPECT_EQ(put(H264OUT_FOURCC_I420, kWidth), H264OUT_OK);
  EXPECT_EQ(put(H264OUT_FOURCC('A', 'B', 'C', 'D'), kWidth), H264OUT_ERROR);
  EXPECT_EQ(put(H264OUT_FOURCC_Y41P, kWidth - 4), H264OUT_ERROR);  // units of eight pixels
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);
}

// A host may already have filled in its next frame, or free whatever planes the descriptor names.
TEST_F(Exports, ChangeNothingInADescriptorButAnOddSize) {
  const Encoder encoder = make_encoder(settings_for_tests());
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
  // Enough for 66 x 49 pixels of 6 bytes, more than any format below reads.
  const std::vector<uint8_t> samples(6 * (kWidth + 2) * (kHeight + 1));
  FrameDescriptor frame{};
  frame.plane[0] = {samples.data(), 0, kWidth + 1, kHeight + 1};
  frame.fourcc = H264OUT_FOURCC_I444;
  EXPECT_EQ(h264OutVideoPutFrameV(encoder.get(), &frame, 0, nullptr), H264OUT_OK);
  // The odd size 65 x 49 is rounded down to 64 x 48 in the descriptor. The line size stays 0 and
  // the second plane null, although the encoder has to work out both for itself.
  EXPECT_EQ(frame.plane[0].width, kWidth);
  EXPECT_EQ(frame.plane[0].height, kHeight);
  EXPECT_EQ(frame.plane[0].line_size, 0);
  EXPECT_EQ(frame.plane[1].data, nullptr);

  // If the host gives a line size, the rows of an odd width are known, too.
  frame.plane[0] = {samples.data(), 2 * (kWidth + 2), kWidth + 1, kHeight + 1};
  // In YUY2 two pixels share their chroma in 4 bytes, so a row of 65 pixels takes up 132 bytes,
  // the line size given here.
  frame.fourcc = H264OUT_FOURCC_YUY2;
  EXPECT_EQ(h264OutVideoPutFrameV(encoder.get(), &frame, 0, nullptr), H264OUT_OK);

  // Those of chroma are, if it gives one for whole samples of chroma, or if they are like those of luma.
  struct Case {
    uint32_t fourcc;
    int32_t line_size, result;
  };
  // For 65 pixels, I420 needs 33 chroma samples in a row. A line size of 66 halves to 33, while 65
  // has no whole half and is refused.
  for (const Case& c : {Case{H264OUT_FOURCC_I420, kWidth + 2, H264OUT_OK},
                        Case{H264OUT_FOURCC_I420, kWidth + 1, H264OUT_ERROR},
                        Case{H264OUT_FOURCC_X410, 2 * (kWidth + 1) + 1, H264OUT_OK}}) {
    EXPECT_EQ(h264OutVideoPutFrame(encoder.get(), samples.data(), c.line_size, kWidth + 1, kHeight, c.fourcc,
                                   0, nullptr),
              c.result)
        << c.line_size;
  }
}

TEST_F(Exports, ParameterSetsAreThoseOfTheStream) {
  EncoderSettings settings = settings_for_tests();
  settings.log2_max_frame_num = 0;  // left to the check, which an encoder runs by itself
  uint32_t size = 0;
  // With no buffer the call fails, but it still tells the size that is needed. The second call
  // then fills a buffer of that size.
  EXPECT_EQ(h264OutVideoGetParSets(nullptr, &settings, nullptr, &size), H264OUT_ERROR);
  ASSERT_GT(size, 0u);
  std::vector<uint8_t> sets(size);
  ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &size), H264OUT_OK);

  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream_, 0, nullptr), H264OUT_OK);
  put_frame(encoder, 0);
  h264OutVideoDone(encoder.get(), 0);
  // The sets must stand in the stream byte for byte and in one piece, since a host may send them
  // ahead by another way.
  EXPECT_NE(std::search(stream_.bytes.begin(), stream_.bytes.end(), sets.begin(), sets.end()),
            stream_.bytes.end());

  settings.width = 0;
  EXPECT_EQ(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &size), H264OUT_ERROR);
}

TEST_F(Exports, ProductInformation) {
  // An unknown id yields null, so a host must check the pointer before it calls the function.
  EXPECT_EQ(h264OutVideoGetAPIExt(2), nullptr);
  const auto query = reinterpret_cast<ProductInfoFunction>(h264OutVideoGetAPIExt(H264OUT_API_PRODUCT_INFO));
  ASSERT_NE(query, nullptr);
  char text[64] = {};
  EXPECT_EQ(query(H264OUT_PRODUCT_VERSION, text), H264OUT_OK);
  // Twelve characters with three dots make four groups. The count is taken over exactly these
  // characters, as the length has been checked just before.
  EXPECT_EQ(std::strlen(text), 12u);
  EXPECT_EQ(std::count(text, text + 12, '.'), 3);
  uint32_t number = 0;
  EXPECT_EQ(query(H264OUT_PRODUCT_NUMBER_1, &number), H264OUT_OK);
  EXPECT_EQ(number, 4u);
  // An unknown query and a null destination are both refused with an error.
  EXPECT_EQ(query(6, text), H264OUT_ERROR);
  EXPECT_EQ(query(H264OUT_PRODUCT_NAME, nullptr), H264OUT_ERROR);
}

}  // namespace

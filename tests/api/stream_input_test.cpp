// A host gives pieces of coded streams in place of frames, or beside them.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdarg>
#include <functional>
#include <numeric>
#include <random>
#include <set>
#include <span>
#include <utility>

#include "recording_stream.h"
#include "small_pictures.h"
#include "stream/decoder.h"
#include "watchdog.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Host functions get no context pointer, so what they hear is kept in globals. Each new Session
// empties this list and shown_frames, and so does a Clip, which runs a session of its own. Create
// clips before the session whose complaints or frames a test reads.
std::vector<std::string> complaints;
void keep_complaint(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char text[300];
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  complaints.push_back(text);
}
HostFunction listening_host(const char* name) {
  return std::strcmp(name, "err_printf") == 0 ? reinterpret_cast<HostFunction>(keep_complaint)
                                              : silent_host(name);
}

// The samples are the three planes one after the other without gaps, the same layout the tests
// expect from decoded_pictures(), so that both can be compared byte by byte.
struct ShownFrame {
  int64_t order;
  Bytes samples;
};
std::vector<ShownFrame> shown_frames;
// Copies line by line, because line_size may be larger than the width. Chroma has half the width
// and height: a 64x64 picture gives 4096 + 1024 + 1024 = 6144 bytes, which is SmallPicture::kSize.
void keep_frame(const RecodedPicture* picture, int32_t, int32_t, int32_t) {
  ShownFrame& frame = shown_frames.emplace_back(ShownFrame{picture->order, {}});
  for (int i = 0; i < 3; ++i) {
    const int32_t width = picture->width >> (i > 0), height = picture->height >> (i > 0);
    for (int32_t y = 0; y < height; ++y) {
      const auto* const line = static_cast<const uint8_t*>(picture->plane[i]) + y * picture->line_size[i];
      frame.samples.insert(frame.samples.end(), line, line + width);
    }
  }
}

// One encoder with the stream that records its output. The stream and the watchdog are declared
// before the encoder, so the encoder is destroyed first, while both still exist. Because the hook
// and the complaints write to globals, only the session created last can be judged by them.
class Session {
 public:
  explicit Session(const EncoderSettings& settings)
      : encoder_(h264OutVideoNew(listening_host, &settings), h264OutVideoFree) {
    complaints.clear();
    shown_frames.clear();
    void* const records[] = {reinterpret_cast<void*>(keep_frame)};
    EXPECT_EQ(h264OutVideoInit(encoder_.get(), &stream, H264OUT_INIT_PICTURE_HOOK, records), H264OUT_OK);
  }

  // Puts every piece, even if some calls fail. Returns whether none did.
  bool put(const Bytes& bytes, uint16_t mode, size_t piece_size = SIZE_MAX) {
    bool good = true;
    // The step is the smaller of piece size and rest, which keeps SIZE_MAX, meaning one single
    // piece, from overflowing the sum. 2000 bytes in pieces of 777 give 777, 777 and 446. Empty
    // input makes no call at all and counts as good.
    for (size_t begin = 0; begin < bytes.size(); begin += std::min(piece_size, bytes.size() - begin)) {
      // The copy dies before the next call, so the encoder can't rely on the bytes of an earlier
      // piece still being there.
      const Bytes piece(
          bytes.begin() + static_cast<ptrdiff_t>(begin),
          bytes.begin() + static_cast<ptrdiff_t>(begin + std::min(piece_size, bytes.size() - begin)));
      ExternalData data = {H264OUT_EXTERNAL_STREAM, mode, static_cast<uint32_t>(piece.size()), piece.data(),
                           nullptr};
      void* const records[] = {&data};
      good &= h264OutVideoPutFrame(encoder_.get(), nullptr, 0, 0, 0, 0, H264OUT_FRAME_EXTERNAL_DATA,
                                   records) == H264OUT_OK;
    }
    return good;
  }
  // The shift grows by one with each frame, so the pictures of a call are one slowly moving scene.
  // A failed call is reported here and does not stop the others.
  void put_frames(uint32_t scene, int32_t count) {
    for (int32_t i = 0; i < count; ++i) EXPECT_EQ(SmallPicture(scene, i).put(encoder()), H264OUT_OK);
  }
  bool flush() { return h264OutVideoFlush(encoder(), 0) == H264OUT_OK; }
  bool done() { return h264OutVideoDone(encoder(), 0) == H264OUT_OK; }
  EncoderInstance* encoder() const { return encoder_.get(); }

  std::vector<uint32_t> picture_types() const {
    std::vector<uint32_t> types;
    for (const auto& picture : stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO))
      types.push_back(picture.type);
    return types;
  }

  RecordingStream stream;

 private:
  Watchdog watchdog_{"a session with coded streams"};
  Encoder encoder_;
};

EncoderSettings settings_with_b_frames() {
  EncoderSettings settings = quick_settings();
  settings.reordering_delay = 3;
  return settings;
}

// The pictures are padded to this rate, and tell how long they stay in the buffer.
EncoderSettings settings_with_constant_rate(int32_t bit_rate) {
  EncoderSettings settings = settings_with_b_frames();
  settings.bit_rate_mode = H264OUT_RATE_CBR;
  settings.hrd_maintain = settings.hrd_preview = 1;
  settings.bit_rate = settings.max_bit_rate = bit_rate;
  settings.bit_rate_buffer_size = 200'000;
  // The check may adjust the settings in place, so the values in force afterwards need not be the
  // ones set above. Only an outright error counts as a failure.
  EXPECT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
  return settings;
}

// A stream of our own, and the types of its pictures.
struct Clip {
  // Runs a whole session and keeps only its results. The session is gone when the constructor
  // returns, but it has emptied the global lists on the way.
  explicit Clip(uint32_t scene, EncoderSettings settings = settings_with_b_frames(), int32_t frames = 10) {
    Session session(settings);
    session.put_frames(scene, frames);
    EXPECT_TRUE(session.done());
    bytes = session.stream.bytes;
    types = session.picture_types();
  }
  Bytes bytes;
  std::vector<uint32_t> types;
};

// Has to equal the default number of frames of a Clip, since the tests count the pictures of their
// clips with it.
constexpr size_t kFrames = 10;

// Turns the P slice of an access unit into one that can't be used.
void make_data_partition(Bytes& unit) {
  // The low five bits of the header byte are the unit type: 0x41 is type 1, a slice that is not
  // IDR, and 0x42 is type 2, data partition A, with the same reference bits. Only the first match
  // is changed. The unit has to contain such a slice, because the result of the search is written
  // to directly.
  constexpr uint8_t kSlice[] = {0, 0, 1, 0x41};
  find_bytes(unit, kSlice)[3] = 0x42;
}

// The stream has filler and several slices. Only its end-of-sequence units may be left out.
TEST(CodedStreams, PassThroughUnitByUnit) {
  // At 25 pictures a second, this rate asks for 40,000 bytes per picture, while the raw samples of
  // one are only 6144. So there has to be filler, which the test then makes sure of.
  EncoderSettings settings = settings_with_constant_rate(8'000'000);
  settings.slice_arg = 2;
  const Clip clip(1, settings);
  constexpr uint8_t kFiller[] = {0, 0, 1, 12, 0xFF};
  ASSERT_TRUE(contains_bytes(clip.bytes, kFiller));
  // Pieces of one byte split every start code and header, those of 777 bytes end at arbitrary
  // places, and SIZE_MAX gives the whole stream at once. The output must not depend on it.
  for (size_t piece_size : {SIZE_MAX, size_t{1}, size_t{777}}) {
    Session session(quick_settings());
    EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_PASS, piece_size));
    EXPECT_TRUE(session.done());
    EXPECT_TRUE(session.stream.bytes == clip.bytes);
    EXPECT_EQ(session.picture_types(), clip.types);
    const auto statistics = session.stream.last<EncoderStatisticsMessage>(H264OUT_MESSAGE_ENCODER_STATISTICS);
    EXPECT_EQ(statistics.frames_coded, kFrames);
    EXPECT_EQ(statistics.kilobits, 8 * static_cast<double>(clip.bytes.size()) / 1000);
    // Ten pictures at 25 per second last 0.4 seconds, so the rate is the size divided by 10 and
    // multiplied by 25.
    EXPECT_DOUBLE_EQ(statistics.kilobits_per_second, statistics.kilobits * 25 / kFrames);
  }
}

TEST(CodedStreams, PassThroughWithTheDelimiterInFront) {
  const Clip clip(1);
  constexpr uint8_t kDelimiter[] = {0, 0, 0, 1, 9}, kPicParams[] = {0, 0, 0, 1, 0x68};
  ASSERT_EQ(find_bytes(clip.bytes, kDelimiter), clip.bytes.begin());
  Bytes misplaced = clip.bytes;
  // The delimiter takes six bytes: a start code of four, the header byte and one byte of payload.
  // The rotation moves it from the front to just before the picture parameter set, behind the
  // sequence parameter set. The output has to equal the clip again, with the delimiter back in its
  // first place.
  std::rotate(misplaced.begin(), misplaced.begin() + 6, find_bytes(misplaced, kPicParams));
  ASSERT_FALSE(misplaced == clip.bytes);
  Session session(quick_settings());
  EXPECT_TRUE(session.put(misplaced, H264OUT_STREAM_PASS));
  EXPECT_TRUE(session.done());
  EXPECT_TRUE(session.stream.bytes == clip.bytes);
}

TEST(CodedStreams, AreCodedAgainInPiecesOfAnySize) {
  const Clip clip(1);
  Bytes expected;
  for (size_t piece_size : {SIZE_MAX, size_t{1}, size_t{777}}) {
    EncoderSettings settings = quick_settings();
    // Far below what the clip takes, so that coding again has to make the stream smaller, as is
    // checked below.
    settings.bit_rate = settings.max_bit_rate = 20'000;
    Session session(settings);
    EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_RECODE, piece_size));
    EXPECT_TRUE(session.flush());
    EXPECT_EQ(session.picture_types(), clip.types);
    EXPECT_TRUE(session.done());
    // The first round, with the whole stream in one piece, sets the result that the rounds with
    // smaller pieces have to repeat.
    if (expected.empty()) expected = session.stream.bytes;
    EXPECT_TRUE(session.stream.bytes == expected);
    EXPECT_LT(expected.size(), clip.bytes.size());

    // Sorted by their order, the frames seen by the hook line up with the decoded pictures of the
    // new stream. This shows that the hook gets the recoded pictures and not those of the input.
    // The list holds this round only, because each Session empties it.
    std::ranges::sort(shown_frames, {}, &ShownFrame::order);
    Bytes shown;
    for (const ShownFrame& frame : shown_frames)
      shown.insert(shown.end(), frame.samples.begin(), frame.samples.end());
    EXPECT_TRUE(decoded_pictures(expected) == shown);
  }
}

// Expects `count` pictures, whose frame numbers go on from `first` when they are sorted.
void expect_frame_numbers(const Session& session, int32_t first, size_t count) {
  // Sorting makes the check independent of the coding order, while a gap or a double still shows.
  // With first = -2 and count = 14, the numbers have to be -2 to 11. They are converted to signed
  // ones because leading frames count from below zero.
  std::vector<int32_t> numbers, expected(count);
  for (const auto& picture : session.stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO))
    numbers.push_back(static_cast<int32_t>(picture.frame_number));
  std::ranges::sort(numbers);
  std::iota(expected.begin(), expected.end(), first);
  EXPECT_EQ(numbers, expected);
}

TEST(CodedStreams, TakeTurnsWithFrames) {
  EncoderSettings settings = settings_with_b_frames();
  const Clip first(1, settings);
  settings.vui_presentation = H264OUT_VUI_CUSTOM;  // the second stream doesn't tell how deeply it reorders
  const Clip second(2, settings);
  settings.vui_presentation = 0;
  settings.bit_rate = settings.max_bit_rate = 100'000'000;  // enough to keep every level
  settings.num_reference_frames = 4;  // also from before a stream, which must not be used behind it
  Session session(settings);
  // Raw frames and streams alternate, with two streams in direct succession and different modes.
  // That gives 4 + 10 + 4 + 10 + 10 + 3 = 41 pictures.
  session.put_frames(3, 4);
  EXPECT_TRUE(session.put(first.bytes, H264OUT_STREAM_RECODE));
  session.put_frames(4, 4);
  EXPECT_TRUE(session.put(second.bytes, H264OUT_STREAM_PASS));
  EXPECT_TRUE(session.put(first.bytes, H264OUT_STREAM_RECODE));
  session.put_frames(5, 3);
  EXPECT_TRUE(session.done());

  // Each part is expected to decode as if it had been coded alone, so nothing in it may refer to
  // pictures across a boundary. For the recoded parts this also needs the high bit rate set above,
  // with which their levels stay as they are.
  Bytes expected;
  const auto expect = [&](const Bytes& stream) {
    const Bytes pictures = decoded_pictures(stream);
    expected.insert(expected.end(), pictures.begin(), pictures.end());
  };
  expect(Clip(3, settings, 4).bytes);
  expect(first.bytes);
  expect(Clip(4, settings, 4).bytes);
  expect(second.bytes);
  expect(first.bytes);
  expect(Clip(5, settings, 3).bytes);
  EXPECT_TRUE(decoded_pictures(session.stream.bytes) == expected);

  for (const auto& timing : session.stream.all<PictureTimingMessage>(H264OUT_MESSAGE_PICTURE_TIMING))
    EXPECT_LE(timing.dpb_output_delay, 8u);
  // Times and numbers go on from one to the next.
  std::vector<int64_t> times, decoding_times;
  for (const auto& timing : session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING)) {
    times.push_back(timing.presentation_time);
    decoding_times.push_back(timing.decoding_time);
  }
  std::ranges::sort(times);
  ASSERT_EQ(times.size(), 4 + kFrames + 4 + 2 * kFrames + 3);
  // Presentation times are sorted and must be 1,080,000 ticks of 27 MHz apart, which is one frame
  // at 25 per second. Decoding times stay in the order of delivery: each one has to equal the
  // presentation time one frame earlier, so the picture delivered at place 5 is decoded when frame
  // 4 is shown. The first has no predecessor and is not checked.
  for (size_t i = 1; i < times.size(); ++i) {
    EXPECT_EQ(times[i] - times[i - 1], 27'000'000 / 25) << i;
    EXPECT_EQ(decoding_times[i], times[i - 1]) << i;
  }
  expect_frame_numbers(session, 0, times.size());
}

TEST(CodedStreams, KeepTheirNumbersBeforeFramesThatMayLead) {
  const Clip clip(1);
  EncoderSettings settings = settings_with_b_frames();
  settings.leading_b_frames = 1;
  Session session(settings);
  EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_PASS));
  session.put_frames(2, 8);
  // A lone access unit delimiter, type 9, has no picture, but as a piece of a stream it still
  // comes between the frames before and behind it. The numbers have to run from 0 to 19 without a
  // gap for it.
  constexpr uint8_t kNoPicture[] = {0, 0, 1, 9, 0xF0};
  EXPECT_TRUE(session.put({std::begin(kNoPicture), std::end(kNoPicture)}, H264OUT_STREAM_RECODE));
  session.put_frames(3, 2);
  EXPECT_TRUE(session.done());
  expect_frame_numbers(session, 0, kFrames + 8 + 2);
}

// The first frames count from -2 on, so that the frame with number 0 is a B picture behind the one with 1.
TEST(CodedStreams, GetTheirNumbersBehindFramesThatLead) {
  const Clip clip(1);
  EncoderSettings settings = settings_with_b_frames();
  settings.leading_b_frames = 1;
  settings.adaptive_b_frames = settings.vcsd_mode = 0;
  Session session(settings);
  for (int32_t i = 0; i < 4; ++i)
    EXPECT_EQ(SmallPicture(2, i).put(session.encoder(), i == 1 ? H264OUT_FRAME_REQUEST_IDR : 0), H264OUT_OK);
  EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_PASS));
  EXPECT_TRUE(session.done());
  // The four frames take -2 to 1, and the ten pictures of the stream have to go on with 2 to 11.
  expect_frame_numbers(session, -2, 4 + kFrames);
}

// The stream is cut out of a longer one. It begins with an I picture and B pictures that are shown before it.
// It comes twice, without anything in between that would tell its end. The session itself has no B pictures.
TEST(CodedStreams, TakeTheirPlaceInTimeFromAnyPicture) {
  EncoderSettings settings = settings_with_b_frames();
  settings.reordering_delay = 4;
  settings.b_slice_reference = settings.b_slice_pyramid = 1;
  settings.idr_interval = 6;
  settings.idr_frequency = settings.adaptive_b_frames = settings.vcsd_mode = 0;
  Session source(settings);
  source.put_frames(1, 30);
  EXPECT_TRUE(source.done());
  const std::vector<Bytes> units = source.stream.access_units();
  const std::vector<uint32_t> types = source.picture_types();
  const auto first = std::find(types.begin() + 1, types.end(), 1u) - types.begin();
  ASSERT_EQ(types[static_cast<size_t>(first) + 1], 3u);
  constexpr uint8_t kIdrSlice[] = {0, 0, 1, 0x65};
  // Everything in front of the first IDR slice. The place of the cut has no parameter sets of its
  // own to rely on, so they are put in front.
  Bytes cut(units[0].begin(), find_bytes(units[0], kIdrSlice));  // the parameter sets
  for (auto unit = units.begin() + first; unit != units.end(); ++unit)
    cut.insert(cut.end(), unit->begin(), unit->end());

  settings.reordering_delay = 1;
  for (uint16_t mode : {H264OUT_STREAM_PASS, H264OUT_STREAM_RECODE}) {
    Session session(settings);
    session.put_frames(2, 4);
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(session.put(cut, mode));
    session.put_frames(3, 4);
    EXPECT_TRUE(session.done());
    std::vector<int64_t> frames;
    int64_t decoded = 0;
    for (const auto& timing : session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING)) {
      frames.push_back(timing.presentation_time / (27'000'000 / 25));
      // `exchange` hands back the previous decoding time and stores the current one, so this
      // checks that decoding times don't run backwards, also not where the two copies or the
      // frames meet.
      EXPECT_GE(timing.decoding_time, std::exchange(decoded, timing.decoding_time));
    }
    EXPECT_EQ(frames[4], 4) << "the first picture of the stream";
    std::ranges::sort(frames);
    ASSERT_EQ(frames.size(), 4 + 2 * (units.size() - static_cast<size_t>(first)) + 4);
    // Once sorted, the times counted in frames have to be 0, 1, 2 and so on. A missing time, or
    // one used by two pictures, would shift all that follow.
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i], i);
  }
}

// One field after another is lost. What is left of its frame stays alone, and nothing moves.
TEST(CodedStreams, KeepTheirTimesWhereAFieldIsLost) {
  EncoderSettings settings = quick_settings();
  settings.interlace_mode = H264OUT_INTERLACED;
  settings.reordering_delay = 2;
  EXPECT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);
  Session source(settings);
  source.put_frames(1, kFrames);
  EXPECT_TRUE(source.done());
  const auto times_of = [](const Session& session) {
    std::vector<int64_t> times;
    for (const auto& timing : session.stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING))
      times.push_back(timing.presentation_time);
    return times;
  };
  const std::vector<Bytes> units = source.stream.access_units();
  // Each field is an access unit of its own, so ten frames give twenty units.
  ASSERT_EQ(units.size(), 2 * kFrames);
  for (uint16_t mode : {H264OUT_STREAM_PASS, H264OUT_STREAM_RECODE}) {
    // Field 0 stays in place, and each of the other 19 is left out once, in both modes. In the
    // loop below, `i == lost ||` skips the call for that field entirely.
    for (size_t lost = 1; lost < units.size(); ++lost) {
      Session session(settings);
      for (size_t i = 0; i < units.size(); ++i) EXPECT_TRUE(i == lost || session.put(units[i], mode));
      EXPECT_TRUE(session.done());
      std::vector<int64_t> expected = times_of(source);
      // The expected times are those of the source with one entry taken out. If a lone field were
      // paired with the next one, or the gap were closed, later times would move and differ.
      expected.erase(expected.begin() + static_cast<ptrdiff_t>(lost));
      EXPECT_EQ(times_of(session), expected) << "mode " << mode << ", without field " << lost;
    }
  }
}

// Frames are put into a stream that has sent its parameter sets only once. Those of the frames are others.
TEST(CodedStreams, GetTheirParameterSetsBackBehindFrames) {
  constexpr size_t kIdr = 5;
  EncoderSettings settings = quick_settings();
  settings.idr_interval = settings.min_idr_interval = kIdr;
  Session source(settings);
  source.put_frames(1, kFrames);
  EXPECT_TRUE(source.done());
  std::vector<Bytes> units = source.stream.access_units();
  constexpr uint8_t kIdrSlice[] = {0, 0, 1, 0x65};
  // The second IDR picture loses everything in front of its slice, so the parameter sets in the
  // first unit are the only ones this stream sends.
  units[kIdr].erase(units[kIdr].begin(), find_bytes(units[kIdr], kIdrSlice));

  settings.bit_rate = settings.max_bit_rate = 100'000'000;  // enough to keep every level
  // Makes the picture parameter set of the frames differ from that of the stream. With the wrong
  // set in force, the slices behind the frame would be decoded with other quantisers.
  settings.pic_init_qp = 40;
  Session session(settings);
  for (size_t i = 0; i < kFrames; ++i) {
    // The frame comes right before the IDR picture that has lost its parameter sets, which is
    // where the session has to send those of the stream again.
    if (i == kIdr) session.put_frames(2, 1);
    EXPECT_TRUE(session.put(units[i], H264OUT_STREAM_RECODE));
  }
  EXPECT_TRUE(session.done());
  const Bytes pictures = decoded_pictures(source.stream.bytes),
              shown = decoded_pictures(session.stream.bytes);
  // Compares the last five pictures, 5 * 6144 = 30,720 bytes on both sides. Counting from the end
  // leaves out the inserted frame, which would shift any comparison from the front.
  EXPECT_TRUE(std::ranges::equal(std::span(pictures).last(kIdr * SmallPicture::kSize),
                                 std::span(shown).last(kIdr * SmallPicture::kSize)));
}

// An update in the middle of a stream is for the next one.
TEST(CodedStreams, BeginWithTheSettingsInForce) {
  const Clip clip(1);
  const auto half = clip.bytes.begin() + static_cast<ptrdiff_t>(clip.bytes.size() / 2);
  // The three rates are the one at creation, the one set before the stream begins and the one set
  // in its middle. The frames in between have constant quantisers, so a difference in size comes
  // from the stream.
  const auto coded = [&](std::array<int32_t, 3> bit_rates) {
    EncoderSettings settings = quick_settings();
    settings.bit_rate = bit_rates[0];
    Session session(settings);
    const auto update = [&](int32_t bit_rate) {
      settings.bit_rate = bit_rate;
      EXPECT_EQ(h264OutVideoUpdateSettings(session.encoder(), &settings), H264OUT_OK);
    };
    session.put_frames(2, 2);
    update(bit_rates[1]);
    session.put_frames(2, 2);
    EXPECT_TRUE(session.put({clip.bytes.begin(), half}, H264OUT_STREAM_RECODE));
    update(bit_rates[2]);
    EXPECT_TRUE(session.put({half, clip.bytes.end()}, H264OUT_STREAM_RECODE));
    EXPECT_TRUE(session.done());
    return session.stream.bytes;
  };
  constexpr int32_t kSlow = 20'000, kFast = 1'000'000;
  const Bytes slow = coded({kSlow, kSlow, kSlow});
  // Only the second rate is slow here, and the bytes still match those of a session that is slow
  // throughout. The next line is the counterpart: a fast second rate alone makes the result
  // larger.
  EXPECT_TRUE(coded({kFast, kSlow, kFast}) == slow);
  EXPECT_GT(coded({kSlow, kFast, kSlow}).size(), slow.size());
}

TEST(CodedStreams, MayEachGetAnotherEntropyCoder) {
  const Clip clip(1);
  const Bytes pictures = decoded_pictures(clip.bytes);
  EncoderSettings settings = quick_settings();
  settings.bit_rate = settings.max_bit_rate = 100'000'000;  // enough to keep every level
  Session session(settings);
  Bytes expected;
  for (const int32_t cabac : {0, 1, 0}) {
    settings.entropy_coding_mode = cabac;
    EXPECT_EQ(h264OutVideoUpdateSettings(session.encoder(), &settings), H264OUT_OK);
    EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_RECODE));
    // Ends the stream before the next update. As an update in the middle of a stream is for the
    // next one, the new entropy coder would otherwise not be in force for the stream that follows.
    EXPECT_TRUE(session.flush());
    expected.insert(expected.end(), pictures.begin(), pictures.end());
  }
  EXPECT_TRUE(session.done());
  EXPECT_TRUE(decoded_pictures(session.stream.bytes) == expected);
}

TEST(CodedStreams, FillTheBufferAtTheRateInForce) {
  constexpr int32_t kSlow = 300'000, kFast = 1'000'000;
  const Clip clip(1, settings_with_constant_rate(kFast));
  // The rate is replaced before anything is put, so the first one must leave no trace. Padding or
  // buffer delays worked out from it would make the two results differ.
  const auto coded = [&](int32_t first_rate) {
    const EncoderSettings slow = settings_with_constant_rate(kSlow);
    Session session(settings_with_constant_rate(first_rate));
    EXPECT_EQ(h264OutVideoUpdateSettings(session.encoder(), &slow), H264OUT_OK);
    EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_RECODE));
    EXPECT_TRUE(session.done());
    return session.stream.bytes;
  };
  EXPECT_TRUE(coded(kFast) == coded(kSlow));
}

TEST(CodedStreams, GiveTheirUserDataToFrames) {
  EncoderSettings settings = quick_settings();
  settings.stream_type = 1;
  // Two messages in the SEI unit of every frame but the second.
  std::vector<std::array<Bytes, 2>> data;
  Session side(settings);
  for (uint8_t i = 0; i < 4; ++i) {
    data.push_back({Bytes(20, static_cast<uint8_t>(50 + i)), Bytes(300, static_cast<uint8_t>(100 + i))});
    // Registered user data begins with a country code, and 0xB5 is a valid one.
    data.back()[0][0] = 0xB5;
    HostUserDataItem second = {H264OUT_USER_DATA_UNREGISTERED, 300, data.back()[1].data(), 0, nullptr, 0};
    // The first item links to the second, which therefore has to be declared before it.
    HostUserDataItem first = {H264OUT_USER_DATA_REGISTERED, 20, data.back()[0].data(), 0, &second, 0};
    void* const records[] = {&first};
    // The record is passed for the second frame too, but without its option it is not used, so
    // that access unit has no user data.
    SmallPicture(1, i).put(side.encoder(), i == 1 ? 0 : H264OUT_FRAME_USER_DATA, records);
  }
  EXPECT_TRUE(side.done());
  const std::vector<Bytes> units = side.stream.access_units();
  ASSERT_EQ(units.size(), 4u);

  Session session(settings);
  const Bytes other(50, 77);
  for (uint8_t i = 0; i < 4; ++i) {
    ExternalData piece = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_USER_DATA,
                          static_cast<uint32_t>(units[i].size()), units[i].data(), nullptr};
    HostUserDataItem replaced = {H264OUT_USER_DATA_UNREGISTERED, 50, other.data(), 0, nullptr, 0};
    // The host gives an item of its own together with a piece of the stream. The user data found
    // in the piece has to take its place.
    void* const records[] = {&replaced, &piece};
    EXPECT_EQ(SmallPicture(2, i).put(session.encoder(), H264OUT_FRAME_USER_DATA | H264OUT_FRAME_EXTERNAL_DATA,
                                     records),
              H264OUT_OK);
  }
  EXPECT_TRUE(session.done());
  const std::vector<Bytes> coded = session.stream.access_units();
  ASSERT_EQ(coded.size(), 4u);
  const auto holds = [&](size_t unit, const Bytes& bytes) { return contains_bytes(coded[unit], bytes); };
  for (size_t i = 0; i < 4; ++i) {
    // The messages of the stream are expected in units 0, 2 and 3. The host's own item must not
    // appear in any, not even in unit 1, where the piece has nothing to replace it with.
    for (const Bytes& message : data[i]) EXPECT_EQ(holds(i, message), i != 1) << i;
    EXPECT_FALSE(holds(i, other)) << i;
  }
}

// Here each access unit comes with a time, and with its picture as the host has decoded it.
TEST(CodedStreams, BringBackTimesAndDecodedPictures) {
  Session source(settings_with_b_frames());
  source.put_frames(1, kFrames);
  EXPECT_TRUE(source.done());
  for (uint16_t mode : {H264OUT_STREAM_PASS, H264OUT_STREAM_RECODE}) {
    Session session(quick_settings());
    int64_t time = 1000;
    for (const Bytes& unit : source.stream.access_units()) {
      // The time serves as the scene, so each picture gets a texture of its own. It starts at
      // 1000, so none is scene 0, with which `shown` is filled at first, and an untouched buffer
      // can't pass the comparison below.
      SmallPicture decoded(static_cast<uint32_t>(time), 0), shown(0, 0);
      const auto preview_of = [](SmallPicture& picture) {
        constexpr int32_t kWidth = SmallPicture::kWidth, kLuma = kWidth * SmallPicture::kHeight;
        PreviewFrame preview = {};
        preview.width = kWidth;
        preview.height = SmallPicture::kHeight;
        preview.fourcc = H264OUT_FOURCC_I420;
        uint8_t* const samples = picture.samples.data();
        // Planes of I420 in one buffer: luma takes 4096 bytes, the first chroma plane begins at
        // 4096 and the second at 4096 * 5 / 4 = 5120.
        void* const planes[] = {samples, samples + kLuma, samples + kLuma * 5 / 4};
        std::ranges::copy(planes, preview.plane);
        preview.line_size[0] = kWidth;
        preview.line_size[1] = preview.line_size[2] = kWidth / 2;
        return preview;
      };
      PreviewFrame from = preview_of(decoded), to = preview_of(shown);
      ExternalPreviewLink link = {H264OUT_EXTERNAL_PREVIEW_VALID, &from};
      // The preview hangs at the end of a chain from the piece over `second` and `third` to the
      // link. Each refers to the one after it, so they are declared from the end.
      const ExternalData third = {0, 0, 0, nullptr, &link}, second = {0, 0, 0, nullptr, &third};
      ExternalData piece = {H264OUT_EXTERNAL_STREAM, mode, static_cast<uint32_t>(unit.size()), unit.data(),
                            &second};
      FrameTimeStamp stamp = {time++, {}, H264OUT_TIME_27MHZ};
      void* const records[] = {&to, &stamp, &piece};
      EXPECT_EQ(
          h264OutVideoPutFrame(
              session.encoder(), nullptr, 0, 0, 0, 0,
              H264OUT_FRAME_SOURCE_PREVIEW | H264OUT_FRAME_TIME_STAMP | H264OUT_FRAME_EXTERNAL_DATA, records),
          H264OUT_OK);
      // Checked right after the call, while both buffers are still alive: the preview has to be
      // written before the call returns, not when the picture is delivered.
      EXPECT_EQ(to.flags, H264OUT_PREVIEW_WRITTEN);
      EXPECT_TRUE(shown.samples == decoded.samples);
    }
    EXPECT_TRUE(session.flush());
    time = 1000;
    // The stamps have to come back in the order in which they were given, 1000 to 1009. The check
    // behind the loop fails if some are missing, because `time` then stops short of 1010.
    for (const auto& stamp : session.stream.all<FrameTimeStamp>(H264OUT_MESSAGE_HOST_DATA))
      EXPECT_EQ(stamp.time, time++);
    EXPECT_EQ(time, 1000 + static_cast<int64_t>(kFrames));
  }
}

// The call that meets the damage fails, with a reason, and takes all other pictures of the piece.
TEST(CodedStreams, FailWithAReasonAndGoOn) {
  const Clip clip(1, quick_settings());
  // Returns the position of the header byte, three bytes behind the beginning of the start code,
  // of the unit with this type and number, counted from 0. The number only goes down on units of
  // the right type, because it comes last in the condition. Zero means that there is none.
  const auto unit_begin = [&](int type, int number) {
    for (size_t i = 0; i + 4 < clip.bytes.size(); ++i)
      if (clip.bytes[i] == 0 && clip.bytes[i + 1] == 0 && clip.bytes[i + 2] == 1 &&
          (clip.bytes[i + 3] & 31) == type && number-- == 0)
        return static_cast<ptrdiff_t>(i + 3);
    return ptrdiff_t{0};
  };
  for (uint16_t mode : {H264OUT_STREAM_PASS, H264OUT_STREAM_RECODE}) {
    Session session(quick_settings());
    Bytes partitioned = clip.bytes;
    partitioned[static_cast<size_t>(unit_begin(1, 2))] = 0x42;
    EXPECT_FALSE(session.put(partitioned, mode));
    ASSERT_EQ(complaints.size(), 2u);
    EXPECT_NE(complaints[0].find("data partitions"), std::string::npos);
    EXPECT_EQ(complaints[1], "H.264/AVC Error: failed to attach video data.");
    EXPECT_TRUE(session.put(clip.bytes, mode));
    EXPECT_TRUE(session.done());
    // The damaged stream gives nine pictures, and the intact one that follows in the same session
    // gives all ten.
    EXPECT_EQ(session.picture_types().size(), 2 * kFrames - 1);
  }

  // Later pictures need the parameter sets in front of a lost one, but not its filler.
  Session passing(quick_settings());
  Bytes headless = clip.bytes;
  // Turns the first IDR slice into a data partition, so the first picture is lost while the
  // parameter sets in front of it are intact.
  headless[static_cast<size_t>(unit_begin(5, 0))] = 0x62;
  constexpr uint8_t kFiller[] = {0, 0, 1, 12, 0xFF, 0x80};
  // The second delimiter begins the second picture, so filler put in front of it still belongs to
  // the lost one. Subtracting 3 leads from the header byte back to the start code.
  headless.insert(headless.begin() + unit_begin(9, 1) - 3, std::begin(kFiller), std::end(kFiller));
  EXPECT_FALSE(passing.put(headless, H264OUT_STREAM_PASS));
  EXPECT_TRUE(passing.done());
  constexpr uint8_t kSps[] = {0, 0, 1, 0x67}, kPps[] = {0, 0, 1, 0x68};
  EXPECT_TRUE(contains_bytes(passing.stream.bytes, kSps) && contains_bytes(passing.stream.bytes, kPps));
  EXPECT_FALSE(contains_bytes(passing.stream.bytes, kFiller));
}

// That a stream is cut shows when something else follows. This is taken all the same, and the next flush
// tells of the loss, unless the same call has put more of a stream.
TEST(CodedStreams, CostOnlyTheirLastPictureIfTheyAreCut) {
  const Clip clip(1, quick_settings()), next(2, quick_settings());
  // Without its last 20 bytes the stream ends within the last slice, and nothing in the bytes
  // themselves says so.
  const Bytes cut(clip.bytes.begin(), clip.bytes.end() - 20);
  const struct {
    int32_t frames;
    uint16_t next_mode;  // 0: no other stream follows
    bool fails_at_once;
  } kCases[] = {{0, 0, false},
                {3, 0, false},
                {3, H264OUT_STREAM_RECODE, false},
                {0, H264OUT_STREAM_PASS, false},
                {0, H264OUT_STREAM_RECODE, true}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    Session session(quick_settings());
    EXPECT_TRUE(session.put(cut, H264OUT_STREAM_RECODE));
    session.put_frames(3, test.frames);
    if (test.next_mode != 0) {
      EXPECT_EQ(session.put(next.bytes, test.next_mode), !test.fails_at_once);
    }
    // The loss is told once. Where the next stream has already failed for it, the flush succeeds,
    // and otherwise the flush is the call that fails. Either way there are two complaints in all.
    EXPECT_EQ(session.flush(), test.fails_at_once);
    EXPECT_EQ(complaints.size(), 2u) << "the reason, and that a call has failed";
    EXPECT_TRUE(session.done());
    // The cut costs one picture and nothing of what follows. With three frames and another stream,
    // for example, 9 + 3 + 10 = 22 pictures have to come out.
    EXPECT_EQ(session.picture_types().size(),
              kFrames - 1 + static_cast<size_t>(test.frames) + (test.next_mode != 0 ? kFrames : 0));
  }
}

// The damaged unit only ends with the next piece, whose own picture is intact. That an IDR picture is missing
// altogether does not show.
TEST(CodedStreams, KeepTheirTimesAndOrderAfterALoss) {
  constexpr size_t kIdr = 5;
  EncoderSettings settings = quick_settings();
  settings.idr_interval = settings.min_idr_interval = kIdr;
  Session source(settings);
  source.put_frames(1, kFrames);
  EXPECT_TRUE(source.done());
  const struct {
    uint16_t mode;
    size_t lost;
    bool is_told;
    std::function<void(Bytes&)> damage;
  } kCases[] = {
      {H264OUT_STREAM_PASS, 2, true, make_data_partition},
      {H264OUT_STREAM_RECODE, 2, true, make_data_partition},
      {H264OUT_STREAM_RECODE, kIdr, true, [](Bytes& unit) { unit.resize(unit.size() / 2); }},
      {H264OUT_STREAM_RECODE, kIdr, false, [](Bytes& unit) { unit.clear(); }},
  };
  for (const auto& test : kCases) {
    std::vector<Bytes> units = source.stream.access_units();
    // The unit keeps its place in the list even when it is emptied, so the call for it is still
    // made, with its own time stamp and a size of 0.
    test.damage(units[test.lost]);
    FrameTimeStamp stamp = {0, {}, H264OUT_TIME_27MHZ};  // later frames without one use it, too
    Session session(quick_settings());
    std::vector<int64_t> expected, times;
    for (size_t i = 0; i < units.size(); ++i) {
      ExternalData piece = {H264OUT_EXTERNAL_STREAM, test.mode, static_cast<uint32_t>(units[i].size()),
                            units[i].data(), nullptr};
      stamp.time = static_cast<int64_t>(i);
      void* const records[] = {&stamp, &piece};
      const bool good =
          h264OutVideoPutFrame(session.encoder(), nullptr, 0, 0, 0, 0,
                               H264OUT_FRAME_TIME_STAMP | H264OUT_FRAME_EXTERNAL_DATA, records) == H264OUT_OK;
      // The end of a unit shows when the next one begins, so the damage to unit 2 is reported by
      // the call that puts unit 3, although the picture in that one is kept.
      EXPECT_EQ(good, !test.is_told || i != test.lost + 1);
      // The time of a lost picture must go with it. If its stamp stayed in line, the following
      // pictures would all come back with the time of the one before.
      if (i != test.lost) expected.push_back(stamp.time);
    }
    EXPECT_TRUE(session.flush());
    for (const auto& delivered : session.stream.all<FrameTimeStamp>(H264OUT_MESSAGE_HOST_DATA))
      times.push_back(delivered.time);
    EXPECT_EQ(times, expected);

    // After a flush, the stream may go on anywhere.
    EXPECT_TRUE(session.put(units[1], test.mode));
    EXPECT_TRUE(session.done());
    if (test.mode != H264OUT_STREAM_RECODE) continue;
    EXPECT_EQ(shown_frames.size(), kFrames);
    EXPECT_TRUE(std::ranges::is_sorted(shown_frames, std::ranges::less(), &ShownFrame::order));
  }
}

// Only the picture that lacks a slice is lost, and the host is told. The IDR picture behind it is intact.
TEST(CodedStreams, NeedEverySliceInItsPlace) {
  constexpr size_t kIdr = 5;
  EncoderSettings settings = quick_settings();
  settings.slice_arg = 2;
  settings.idr_interval = settings.min_idr_interval = kIdr;
  const Clip clip(1, settings);
  const Bytes pictures = decoded_pictures(clip.bytes);
  constexpr uint8_t kStartCode[] = {0, 0, 1};
  std::vector<Bytes> units;
  // Splits the stream at its three-byte start codes, so that each unit begins with 0, 0, 1 and has
  // its header byte at index 3. The additional zero of a longer start code stays at the end of the
  // unit before it, and joining the units gives the stream back without its first byte.
  for (auto begin = clip.bytes.begin() + 1; begin != clip.bytes.end();) {  // behind zero_byte
    const auto end = std::search(begin + 3, clip.bytes.end(), std::begin(kStartCode), std::end(kStartCode));
    units.emplace_back(begin, end);
    begin = end;
  }
  std::vector<ptrdiff_t> slices;  // of P pictures, two of each
  for (const Bytes& unit : units)
    if ((unit[3] & 31) == 1) slices.push_back(&unit - units.data());
  ASSERT_EQ(slices.size(), 2 * (kFrames - 2));
  // Pictures 0 and 5 are IDR pictures, so the P pictures in front of the second one are 1 to 4,
  // with two slices each. Entry 6 is the first slice of picture 4, and entry 4 that of picture 3.
  const ptrdiff_t before = slices[2 * (kIdr - 3)], first = slices[2 * (kIdr - 2)];  // of the last P pictures

  const struct {
    size_t lost_pictures;
    size_t failed_calls;  // if each byte is a piece
    std::function<void(std::vector<Bytes>&)> change;
  } kCases[] = {
      {1, 1, [&](auto& changed) { changed.erase(changed.begin() + first); }},
      {1, 1, [&](auto& changed) { changed.erase(changed.begin() + first + 1); }},
      {2, 2,
       [&](auto& changed) {
         // The later slice goes first, since erasing the earlier one would move it and make
         // `first` point one unit too far.
         changed.erase(changed.begin() + first);
         changed.erase(changed.begin() + before);
       }},
      {1, 2, [&](auto& changed) { std::swap(changed[size_t(first)], changed[size_t(first) + 1]); }},
      {1, 1,
       [&](auto& changed) {  // another sequence begins within the picture
         Bytes other = *std::ranges::find_if(units, [](const Bytes& unit) { return (unit[3] & 31) == 7; });
         // Behind the start code and the header byte come the profile, the constraint flags and
         // then the level, at index 6. Raising it by one makes the set differ from the one in use.
         constexpr size_t kLevel = 6;
         ++other[kLevel];
         changed.insert(changed.begin() + first + 1, other);
       }},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    std::vector<Bytes> changed = units;
    test.change(changed);
    Bytes bytes;
    for (const Bytes& unit : changed) bytes.insert(bytes.end(), unit.begin(), unit.end());
    for (const size_t piece_size : {SIZE_MAX, size_t{1}}) {
      EncoderSettings generous = quick_settings();
      generous.bit_rate = generous.max_bit_rate = 100'000'000;
      Session session(generous);
      EXPECT_FALSE(session.put(bytes, H264OUT_STREAM_RECODE, piece_size));
      // Each failed call leaves two complaints, the reason and the failure itself. Given in one
      // piece, the stream has only one call that can fail, however many pictures are lost.
      EXPECT_EQ(complaints.size(), 2 * (piece_size == 1 ? test.failed_calls : 1));
      EXPECT_NE(complaints.at(0).find("missing"), std::string::npos) << complaints[0];
      EXPECT_TRUE(session.done());
      EXPECT_EQ(session.picture_types().size(), kFrames - test.lost_pictures);
      ASSERT_EQ(shown_frames.size(), kFrames - test.lost_pictures);
      // The losses all lie before the IDR picture 5, so from there on the shown pictures are the
      // source's, moved forward by the number lost. With two lost, picture 5 is the fourth one
      // shown. The generous bit rate lets them match exactly.
      for (size_t i = kIdr; i < kFrames; ++i)
        EXPECT_TRUE(
            std::ranges::equal(shown_frames[i - test.lost_pictures].samples,
                               std::span(pictures).subspan(i * SmallPicture::kSize, SmallPicture::kSize)))
            << i;
    }
  }

  // The first picture of any stream.
  Bytes headless;
  const auto idr_slice = std::ranges::find_if(units, [](const Bytes& unit) { return (unit[3] & 31) == 5; });
  for (auto unit = units.begin(); unit != units.end(); ++unit)
    if (unit != idr_slice) headless.insert(headless.end(), unit->begin(), unit->end());
  Session session(quick_settings());
  // The second round comes behind a flush in the same session, where a new stream begins and its
  // first picture must again be found incomplete.
  for (int stream = 0; stream < 2; ++stream) {
    EXPECT_FALSE(session.put(headless, H264OUT_STREAM_RECODE));
    EXPECT_TRUE(session.flush());
  }
}

// It is shown when the next picture comes, which may have another format.
TEST(CodedStreams, ShowAFieldThatStaysAlone) {
  EncoderSettings settings = quick_settings();
  settings.level_id = 30;  // has fields
  settings.interlace_mode = H264OUT_INTERLACED;
  Session source(settings);
  source.put_frames(1, 2);
  EXPECT_TRUE(source.done());
  const Clip progressive(2);
  // Fields 2 and 3 make up the second frame, so first its second field is lost and then its first.
  // Both are P fields, as make_data_partition() needs.
  for (const size_t lost : {3, 2}) {
    std::vector<Bytes> fields = source.stream.access_units();
    ASSERT_EQ(fields.size(), 4u);
    make_data_partition(fields[lost]);
    Session session(quick_settings());
    // The results are ignored, since one of these calls fails. The two complaints counted below
    // show that it is no more than one.
    for (const Bytes& field : fields) session.put(field, H264OUT_STREAM_RECODE);
    session.put(progressive.bytes, H264OUT_STREAM_RECODE);
    EXPECT_EQ(complaints.size(), 2u);
    EXPECT_TRUE(session.done());
    // The field left alone counts as a whole frame, both for the hook and in the statistics.
    EXPECT_EQ(shown_frames.size(), 2 + kFrames);
    const auto statistics = session.stream.last<EncoderStatisticsMessage>(H264OUT_MESSAGE_ENCODER_STATISTICS);
    EXPECT_EQ(statistics.frames_coded, 2 + kFrames);
  }
}

TEST(CodedStreams, AreShownInLaterSessionsToo) {
  const Clip clip(1, quick_settings(), 2);
  Session session(quick_settings());
  EXPECT_TRUE(session.done());
  void* const none[] = {nullptr};
  // The session above has set a hook. Options of 0 leave it in place, so the first round shows two
  // pictures. The second round replaces it by null, and the third has nothing to bring it back.
  // The list is not emptied in between, so its size stays at two.
  for (const uint32_t options : {0u, H264OUT_INIT_PICTURE_HOOK, 0u}) {
    ASSERT_EQ(h264OutVideoInit(session.encoder(), &session.stream, options, none), H264OUT_OK);
    EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_RECODE));
    EXPECT_TRUE(session.done());
    EXPECT_EQ(shown_frames.size(), 2u) << "only the first of these sessions has a hook";
  }
}

// Streams are delivered on the host's thread, frames on the encoder's.
TEST(CodedStreams, LetNobodyWaitForHimself) {
  // Static, because the callback below is a plain function pointer and a lambda can only become
  // one without captures. Both are set again before the callback is installed.
  static EncoderInstance* encoder;
  static size_t calls;
  const Clip clip(1, quick_settings(), 2);
  Session session(quick_settings());
  encoder = session.encoder();
  calls = 0;
  session.stream.auxinfo = [](ByteStream*, uint64_t, uint32_t, void*, uint32_t) {
    // The callback runs while the encoder is delivering. A flush that waited here for the delivery
    // to end would wait for itself, so it has to return an error at once.
    EXPECT_EQ(h264OutVideoFlush(encoder, 0), H264OUT_ERROR);
    return static_cast<int32_t>(++calls);
  };
  for (const uint16_t mode : {H264OUT_STREAM_PASS, H264OUT_STREAM_RECODE}) {
    EXPECT_TRUE(session.put(clip.bytes, mode));
    session.put_frames(2, 2);
  }
  EXPECT_TRUE(session.done());
  // Two rounds of two stream pictures and two frames are eight pictures, and there must be more
  // calls than that.
  EXPECT_GT(calls, 8u);
}

// Atomic, because the encoder may allocate on several threads at once.
std::atomic<int64_t> mallocs_left;
void* scarce_malloc(size_t size) {
  // Only the call that brings the count to exactly 0 fails. Later ones go below zero and succeed
  // again, so each round tests one single shortage.
  return --mallocs_left == 0 ? nullptr : std::malloc(size);
}
// Looks at the format and not at the finished text. A shortage must not be reported as invalid
// input.
void check_complaint(const char* format, ...) {
  EXPECT_EQ(std::strstr(format, "invalid"), nullptr) << format;
}
HostFunction scarce_host(const char* name) {
  if (std::strcmp(name, "malloc") == 0) return reinterpret_cast<HostFunction>(scarce_malloc);
  if (std::strcmp(name, "err_printf") == 0) return reinterpret_cast<HostFunction>(check_complaint);
  return std::strcmp(name, "free") == 0 ? reinterpret_cast<HostFunction>(std::free) : silent_host(name);
}

// A shortage either does no harm, or a call fails. What is delivered has its own place in time. The first
// frame ends the coded stream, and takes user data from another one, which have to outlive that.
TEST(CodedStreams, SurviveEveryShortageOfMemory) {
  const Clip clip(1, quick_settings(), 3);
  EncoderSettings settings = quick_settings();
  settings.stream_type = 1;  // has user data
  // A unit of type 6 with one message of payload type 5 and size 16, written as octal 20, which is
  // the length of the text. The delimiter at the end makes it plain that the unit is complete. The
  // lengths are given because the zero bytes would end the strings early.
  const std::string sei =
      std::string("\0\0\1\6\5\20", 6) + "sixteen letters." + std::string("\x80\0\0\1\t", 5);
  ExternalData user_data = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_USER_DATA,
                            static_cast<uint32_t>(sei.size()), sei.data(), nullptr};
  void* const of_first_frame[] = {&user_data};
  bool ran_out = true;
  for (int64_t i = 1; ran_out; ++i) {
    // Creation and initialisation get all the memory they want, so the shortages counted from here
    // on fall into the calls that put and deliver pictures.
    mallocs_left = INT64_MAX;
    const Encoder encoder(h264OutVideoNew(scarce_host, &settings), h264OutVideoFree);
    RecordingStream stream;
    ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
    ExternalData data = {H264OUT_EXTERNAL_STREAM, H264OUT_STREAM_RECODE,
                         static_cast<uint32_t>(clip.bytes.size()), clip.bytes.data(), nullptr};
    void* const records[] = {&data};
    mallocs_left = i;
    bool put = h264OutVideoPutFrame(encoder.get(), nullptr, 0, 0, 0, 0, H264OUT_FRAME_EXTERNAL_DATA,
                                    records) == H264OUT_OK;
    for (int frame = 0; frame < 3; ++frame)
      put &= SmallPicture(2, frame).put(encoder.get(), frame == 0 ? H264OUT_FRAME_EXTERNAL_DATA : 0,
                                        of_first_frame) == H264OUT_OK;
    const bool done = h264OutVideoDone(encoder.get(), 0) == H264OUT_OK;
    // The count reaches 0 only if the allocation with number i was asked for. The first round that
    // gets by with fewer has met no shortage, has to succeed, and ends the loop.
    ran_out = mallocs_left <= 0;
    const bool good = put && done;
    EXPECT_TRUE(good || ran_out) << i;
    if (good) {
      EXPECT_EQ(stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO).size(), 6u) << i;
    }
    // insert() tells whether the time was new, so this fails as soon as two pictures share one,
    // even in a round where some calls have failed.
    std::set<int64_t> times;
    for (const auto& timing : stream.all<TimingMessage>(H264OUT_MESSAGE_TIMING))
      EXPECT_TRUE(times.insert(timing.presentation_time).second) << i;
  }
}

TEST(CodedStreams, ThatAreDamagedEnd) {
  const Clip clip(1);
  // A fixed seed makes all trials repeatable.
  std::minstd_rand random(1);
  Session session(quick_settings());
  for (int trial = 0; trial < 200; ++trial) {
    Bytes damaged = clip.bytes;
    // Up to five bytes are changed, sometimes none. Even trials hit the first 60 bytes, where the
    // stream has its headers, and odd ones any place.
    for (uint32_t i = random() % 6; i > 0; --i)
      damaged[random() % (trial % 2 == 0 ? 60 : damaged.size())] = static_cast<uint8_t>(random() >> 8);
    // The result is ignored, because a damaged stream may fail or get through. What counts is that
    // the call returns.
    session.put(damaged, H264OUT_STREAM_RECODE, 1 + random() % 1000);
    if (trial % 10 == 0) session.flush();
  }
  // Ends whatever the last damaged stream has left open, so that its pictures are counted before
  // the intact one begins. From there on exactly ten more have to come.
  session.flush();
  const size_t before = session.picture_types().size();
  EXPECT_TRUE(session.put(clip.bytes, H264OUT_STREAM_RECODE));
  EXPECT_TRUE(session.done());
  EXPECT_EQ(session.picture_types().size(), before + kFrames);
}

}  // namespace

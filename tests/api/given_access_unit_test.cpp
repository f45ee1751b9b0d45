// A host gives coded access units of a camera format back in place of frames.
#include <algorithm>
#include <cstdarg>
#include <random>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"
#include "stream/decoder.h"

namespace {

// pictures_of() cuts decoded bytes by this size, so streams of other sizes can't go through it.
constexpr int32_t kWidth = 1280, kHeight = 720;

using Bytes = std::vector<uint8_t>;

// The host's print function gets no pointer to a session, so the messages of all sessions end up
// here, one behind the other. Clear it before a call whose message matters.
std::string complaints;
// A message of more than 299 characters loses its end, which a search for a reason wouldn't find.
void keep_complaint(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char text[300];
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  complaints += text;
}
// The encoder asks for its host functions by name. Only the one for errors is replaced here, the
// rest come from silent_host.
HostFunction listening_host(const char* name) {
  return std::strcmp(name, "err_printf") == 0 ? reinterpret_cast<HostFunction>(keep_complaint)
                                              : silent_host(name);
}

EncoderSettings settings_of(int32_t type, int32_t width = kWidth, int32_t height = kHeight) {
  EncoderSettings settings;
  EXPECT_NE(h264OutVideoDefaultSettings(type, width, height, 59.94, H264OUT_PROGRESSIVE, silent_host,
                                        &settings, nullptr),
            H264OUT_ERROR);
  settings.num_parallel_pics = 3;
  return settings;
}

// An encoder with the stream that records its output. Calls that the tests expect to succeed are
// checked in here, while give(), put_stream() and update() return their result, because refusals
// are tested as well.
class CameraSession {
 public:
  explicit CameraSession(const EncoderSettings& settings = settings_of(H264OUT_TYPE_P2_INTRA_100))
      : encoder_(h264OutVideoNew(listening_host, &settings), h264OutVideoFree) {
    EXPECT_EQ(h264OutVideoInit(encoder_.get(), &stream, 0, nullptr), H264OUT_OK);
  }

  void put(uint32_t scene, uint32_t options = 0, void* const* records = nullptr) {
    EXPECT_EQ(SmallPicture(scene, 0).put(encoder_.get(), options, records), H264OUT_OK);
  }
  void flush() { EXPECT_EQ(h264OutVideoFlush(encoder_.get(), 0), H264OUT_OK); }

  // The unit travels as a record of an ordinary frame of scene 0. If the encoder passes over the
  // data, that frame is coded instead, and the result is true all the same; false means that the
  // unit was refused.
  bool give(const Bytes& unit, uint16_t type = H264OUT_EXTERNAL_ACCESS_UNIT) {
    ExternalData data{type, 0, static_cast<uint32_t>(unit.size()), unit.data(), nullptr};
    void* const records[] = {&data};
    return SmallPicture(0, 0).put(encoder_.get(), H264OUT_FRAME_EXTERNAL_DATA, records) == H264OUT_OK;
  }

  // There is no frame to fall back on here: the picture is null and its sizes are 0. `mode` tells
  // whether the coded pictures are passed on or coded again.
  bool put_stream(const Bytes& bytes, uint16_t mode) {
    ExternalData data{H264OUT_EXTERNAL_STREAM, mode, static_cast<uint32_t>(bytes.size()), bytes.data(),
                      nullptr};
    void* const records[] = {&data};
    return h264OutVideoPutFrame(encoder_.get(), nullptr, 0, 0, 0, 0, H264OUT_FRAME_EXTERNAL_DATA, records) ==
           H264OUT_OK;
  }

  int32_t update(const EncoderSettings& settings) {
    return h264OutVideoUpdateSettings(encoder_.get(), &settings);
  }

  // The recording is read only after the encoder has finished, since pictures may still be in work
  // before.
  std::vector<Bytes> done() {
    EXPECT_EQ(h264OutVideoDone(encoder_.get(), 0), H264OUT_OK);
    return stream.access_units();
  }

  // Must stand before `encoder_`: members are destroyed in reverse order, so the encoder is freed
  // while the stream it was given still exists.
  RecordingStream stream;

 private:
  Encoder encoder_;
};

// Decodes the whole recording and cuts it into pictures of 1280 * 720 * 4 = 3'686'400 bytes. A
// rest that is shorter than a picture is dropped, so callers check the number of pictures.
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
  // The order matters: done() completes the recording that pictures_of() then reads.
  const std::vector<Bytes> units = first.done(), pictures = pictures_of(first.stream);
  ASSERT_EQ(pictures.size(), 3u);

  // Here they come in another order, so that identifiers and parameter sets must be made to fit.
  CameraSession second;
  EXPECT_TRUE(second.give(units[2]));
  second.put(100);
  EXPECT_TRUE(second.give(units[0]));
  second.put(101);
  EXPECT_TRUE(second.give(units[1]));
  second.done();
  const std::vector<Bytes> mixed = pictures_of(second.stream);
  ASSERT_EQ(mixed.size(), 5u);
  // The given units are at the even places, the frames of scenes 100 and 101 between them. The
  // samples must be equal to the last bit, which coding them again would not achieve.
  EXPECT_TRUE(mixed[0] == pictures[2] && mixed[2] == pictures[0] && mixed[4] == pictures[1]);

  const auto sets = second.stream.all<ParameterSetsMessage>(H264OUT_MESSAGE_PARAMETER_SETS);
  // Parameter sets are reported once, at the same place as in a stream of frames only, although
  // this one begins with a given unit.
  ASSERT_EQ(sets.size(), 1u);
  EXPECT_EQ(sets[0].offset, first.stream.last<ParameterSetsMessage>(H264OUT_MESSAGE_PARAMETER_SETS).offset);
  // The last picture was a given one, for which nothing had to be planned.
  EXPECT_EQ(second.stream.last<PictureSizeMessage>(H264OUT_MESSAGE_PICTURE_SIZE).planning_passes, 0);
}

// The records of earlier frames stay in force, with what is written there.
TEST(GivenAccessUnits, ShowNoPreviews) {
  CameraSession first;
  first.put(0);
  const Bytes unit = first.done().at(0);

  CameraSession session;
  // YUY2 has two bytes a pixel. Both previews may write to the same samples because only their
  // flags are looked at.
  Bytes samples(2 * kWidth * kHeight);
  PreviewFrame source{}, decoded{};
  for (PreviewFrame* const preview : {&source, &decoded}) {
    preview->width = kWidth;
    preview->height = kHeight;
    preview->line_size[0] = 2 * kWidth;
    preview->fourcc = H264OUT_FOURCC_YUY2;
    preview->plane[0] = samples.data();
  }
  void* const records[] = {&source, &decoded};
  session.put(1, H264OUT_FRAME_SOURCE_PREVIEW | H264OUT_FRAME_RECONSTRUCTED_PREVIEW, records);
  // Without the flush the frame might still be in work when the flags are read.
  session.flush();
  EXPECT_TRUE(source.flags == H264OUT_PREVIEW_WRITTEN && decoded.flags == H264OUT_PREVIEW_WRITTEN);
  // give() brings a record array without previews, so the encoder can clear the flags only through
  // the pointers it kept from put().
  EXPECT_TRUE(session.give(unit));
  session.done();
  EXPECT_TRUE(source.flags == 0 && decoded.flags == 0);
}

TEST(GivenAccessUnits, ThatAreEmptyOrOfAnUnknownKindLeaveTheFrameItsPlace) {
  CameraSession plain, session;
  for (int i = 0; i < 2; ++i) plain.put(0);
  EXPECT_TRUE(session.give({}));
  EXPECT_TRUE(session.give({1, 2, 3}, 5));
  // Compares the coded bytes: both calls must leave exactly what two plain frames of scene 0 do.
  EXPECT_TRUE(session.done() == plain.done());
}

TEST(GivenAccessUnits, TakeTurnsWithStreamsAndFrames) {
  CameraSession source;
  for (uint32_t scene = 0; scene < 3; ++scene) source.put(scene);
  const std::vector<Bytes> units = source.done(), pictures = pictures_of(source.stream);
  ASSERT_EQ(pictures.size(), 3u);

  CameraSession session;
  EXPECT_TRUE(session.put_stream(source.stream.bytes, H264OUT_STREAM_PASS));
  EXPECT_TRUE(session.give(units[2]));
  EXPECT_TRUE(session.put_stream(source.stream.bytes, H264OUT_STREAM_RECODE));
  EXPECT_FALSE(session.give({0, 0, 1, 0x65}));  // the stream goes on
  EXPECT_TRUE(session.put_stream(units[1], H264OUT_STREAM_RECODE));
  session.put(100);
  EXPECT_TRUE(session.give(units[0]));
  EXPECT_TRUE(session.give(units[1]));
  EXPECT_TRUE(session.put_stream(units[0], H264OUT_STREAM_PASS));
  session.done();

  const std::vector<Bytes> mixed = pictures_of(session.stream);
  ASSERT_EQ(mixed.size(), 12u);
  constexpr int kCodedAnew = -1;
  // By call: three pictures passed, unit 2, then three and one coded again and the frame of scene
  // 100, which makes five new ones, then units 0 and 1 and unit 0 passed as a stream. That is 3 +
  // 1 + 5 + 2 + 1 = 12; the refused unit adds none. New ones are only counted, as their samples
  // differ from the source.
  const int expected[] = {0, 1, 2, 2, kCodedAnew, kCodedAnew, kCodedAnew, kCodedAnew, kCodedAnew, 0, 1, 0};
  for (size_t i = 0; i < mixed.size(); ++i) {
    const int source_picture = expected[i];
    EXPECT_TRUE(source_picture == kCodedAnew || mixed[i] == pictures[static_cast<size_t>(source_picture)])
        << i;
  }
}

Bytes first_unit(const EncoderSettings& settings) {
  CameraSession session(settings);
  session.put(7);
  return session.done().at(0);
}

// Leaves out the NAL units of the given types. `kept` changes only at a start code of four bytes
// and holds until the next one, so a start code goes with its unit. The type is in the low five
// bits of the byte behind it: 0x65 & 31 = 5, a slice of an IDR picture. A unit behind a start code
// of three bytes shares the fate of the one before.
Bytes without(const Bytes& unit, std::initializer_list<int> types) {
  Bytes rest;
  bool kept = true;
  for (size_t i = 0; i < unit.size(); ++i) {
    if (i + 4 < unit.size() && unit[i] == 0 && unit[i + 1] == 0 && unit[i + 2] == 0 && unit[i + 3] == 1)
      kept = std::ranges::find(types, unit[i + 4] & 31) == types.end();
    if (kept) rest.push_back(unit[i]);
  }
  return rest;
}

// A picture of the right size that is not one of a camera format.
Bytes foreign_unit(int32_t bit_depth, int32_t entropy_coding_mode) {
  // Size and chroma format fit, so the two parameters decide how far the encoder gets: 8 bits fail
  // on the bit depth, 10 bits with mode 1 on the entropy coding, and 10 bits with mode 0 pass both
  // and fail later.
  EncoderSettings settings = settings_of(H264OUT_TYPE_HIGH);
  settings.profile_id = H264OUT_PROFILE_HIGH_422;
  settings.chroma_format = H264OUT_CHROMA_422;
  settings.bit_depth_luma = settings.bit_depth_chroma = bit_depth;
  settings.entropy_coding_mode = entropy_coding_mode;
  return without(first_unit(settings), {6});
}

// As the format's own units, but for what their parameter sets say.
Bytes unit_with(void (*change)(EncoderSettings&)) {
  EncoderSettings settings = settings_of(H264OUT_TYPE_P2_INTRA_100);
  change(settings);
  return first_unit(settings);
}

TEST(GivenAccessUnits, MustFitIntoTheStream) {
  const Bytes own = first_unit(settings_of(H264OUT_TYPE_P2_INTRA_100));
  // Small, of another chroma format and cut in half: the complaint must still name the chroma
  // format, which the parameter sets at the front already tell.
  Bytes cut = without(first_unit(settings_of(H264OUT_TYPE_BASELINE, 176, 144)), {6});
  cut.resize(cut.size() / 2);
  Bytes two = own;
  two.insert(two.end(), own.begin(), own.end());

  // Filler and the end of the sequence may stand behind the picture.
  Bytes ended = own;
  // Type 12 is filler, here two bytes of 0xFF and the closing 0x80; type 10 ends the sequence and
  // has no content.
  ended.insert(ended.end(), {0, 0, 0, 1, 12, 0xFF, 0xFF, 0x80, 0, 0, 0, 1, 10});

  const struct {
    const char* reason;  // null: the unit is accepted
    // Parameter sets may be missing altogether, as in the case without types 7 and 8, but a
    // sequence parameter set without its picture parameter set is refused.
    Bytes unit;
  } cases[] = {
      {nullptr, own},
      {nullptr, ended},
      {nullptr, without(own, {7, 8, 9, 12})},
      {nullptr, without(own, {6})},
      {nullptr, first_unit(settings_of(H264OUT_TYPE_P2_INTRA_200))},
      {"another size", first_unit(settings_of(H264OUT_TYPE_P2_INTRA_100, 1920, 1080))},
      {"chroma format", first_unit(settings_of(H264OUT_TYPE_P2_INTRA_50, 960, 720))},
      {"chroma format", cut},
      {"bit depth", foreign_unit(8, 0)},
      {"entropy coding", foreign_unit(10, 1)},
      {"scaling lists", unit_with([](EncoderSettings& s) { s.intra_y_8x8_scaling_list[9] += 8; })},
      {"scaling lists", unit_with([](EncoderSettings& s) { s.intra_cr_4x4_scaling_list[3] += 8; })},
      {"other QPs", unit_with([](EncoderSettings& s) { s.cb_offset -= 2; })},
      {"other QPs", unit_with([](EncoderSettings& s) { s.cr_offset -= 2; })},
      {"can't be read with the parameter sets", foreign_unit(10, 0)},
      {"start code", {0, 0, 1, 0x65}},
      {"slice header", {0, 0, 0, 1, 0x65}},
      {"more than one access unit delimiter", two},
      {"no picture parameter set", without(own, {8})},
      {"hold one picture", without(own, {5})},
  };
  // All cases share one session, so a refused unit that left something behind would spoil the
  // comparison at the end.
  CameraSession session;
  RecordingStream accepted;
  for (const auto& [reason, unit] : cases) {
    complaints.clear();
    EXPECT_EQ(session.give(unit), reason == nullptr) << complaints;
    if (reason != nullptr) {
      EXPECT_NE(complaints.find(reason), std::string::npos) << complaints;
      continue;
    }
    // A unit without parameter sets can't be decoded first or alone. `own` shows the same picture
    // and has them, so it takes its place in the reference.
    const bool has_sets = without(unit, {7}) != unit;
    const Bytes& whole = has_sets ? unit : own;
    accepted.bytes.insert(accepted.bytes.end(), whole.begin(), whole.end());
  }
  session.done();
  EXPECT_TRUE(pictures_of(session.stream) == pictures_of(accepted));

  CameraSession other(quick_settings());
  complaints.clear();
  EXPECT_FALSE(other.give(own));
  EXPECT_NE(complaints.find("video type of this stream takes none"), std::string::npos) << complaints;
}

// A format that sends parameter sets with every picture, and one whose time code is longer.
TEST(GivenAccessUnits, KeepTheirPicturesInOtherFormats) {
  const struct {
    int32_t type, width, height;
    void (*change)(EncoderSettings&);  // of the session that makes the unit
  } cases[] = {
      {H264OUT_TYPE_AVC_INTRA_HD, 1920, 1080, [](EncoderSettings&) {}},
      {H264OUT_TYPE_RP2027_INTRA_100, kWidth, kHeight,
       [](EncoderSettings& s) {
         // Only the session that makes the unit gets these settings. The one that receives it has
         // others and must accept it nevertheless, with its picture unchanged.
         s.use_scaling_matrix = s.scaling_list_present[6] = 1;
         std::ranges::fill(s.intra_y_8x8_scaling_list, 40);
         s.cb_offset = -3;
       }},
  };
  for (const auto& [type, width, height, change] : cases) {
    SCOPED_TRACE(type);
    const EncoderSettings settings = settings_of(type, width, height);
    EncoderSettings changed = settings;
    change(changed);
    CameraSession source(changed), plain(settings), session(settings);
    for (uint32_t scene = 0; scene < 2; ++scene) source.put(scene);
    // The second picture, not the first, and it is decoded by itself below, so it must carry its
    // own parameter sets.
    const Bytes unit = source.done().at(1);
    plain.put(2);
    plain.done();

    EXPECT_TRUE(session.give(unit)) << complaints;
    session.put(2);
    // The same unit twice in a row: H.264 wants different idr_pic_id values in successive IDR
    // pictures, so the bytes must change while the decoded samples stay equal.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(session.give(unit)) << complaints;
    const std::vector<Bytes> units = session.done();
    ASSERT_EQ(units.size(), 4u);
    EXPECT_FALSE(units[2] == units[3]) << "IDR pictures in a row need different numbers";
    const Bytes picture = decoded_pictures(unit);
    Bytes expected;
    // The frame of scene 2 is compared with that of a session without given units: its neighbours
    // must not influence how it is coded.
    for (const Bytes& next : {picture, decoded_pictures(plain.stream.bytes), picture, picture})
      expected.insert(expected.end(), next.begin(), next.end());
    EXPECT_TRUE(decoded_pictures(session.stream.bytes) == expected);
  }
}

TEST(GivenAccessUnits, FollowAnUpdateOfTheSettings) {
  const auto lower_offset = [](EncoderSettings& s) { s.cb_offset -= 2; };
  const Bytes before = unit_with([](EncoderSettings&) {}), after = unit_with(lower_offset);
  EncoderSettings settings = settings_of(H264OUT_TYPE_P2_INTRA_100);
  CameraSession session(settings);
  EXPECT_TRUE(session.give(before));
  lower_offset(settings);
  EXPECT_EQ(session.update(settings), H264OUT_OK);
  // The same unit that was accepted a moment ago: units are measured against the settings in
  // force, not those the session began with.
  EXPECT_FALSE(session.give(before));
  EXPECT_TRUE(session.give(after));
  session.done();
  RecordingStream both;
  both.bytes = before;
  both.bytes.insert(both.bytes.end(), after.begin(), after.end());
  EXPECT_TRUE(pictures_of(session.stream) == pictures_of(both));
}

TEST(GivenAccessUnits, ThatAreDamagedAreRefusedOrDelivered) {
  CameraSession session;
  CameraSession source;
  source.put(0);
  const Bytes whole = source.done().at(0);

  // Little is left of each NAL unit, and any byte of them may be wrong.
  const uint8_t start_code[] = {0, 0, 0, 1};
  // The fixed seed makes each run try the same 300 units.
  std::minstd_rand random(1);
  size_t accepted = 0;
  constexpr size_t kTrials = 300;
  for (size_t trial = 0; trial < kTrials; ++trial) {
    Bytes unit;
    const auto next_unit = [&](Bytes::const_iterator from) {
      // Yields whole.end() when no start code follows, which ends the loop below. The search for
      // the end of a unit begins 4 bytes on, or it would find the unit's own start code.
      return std::search(from, whole.end(), std::begin(start_code), std::end(start_code));
    };
    for (auto begin = next_unit(whole.begin()); begin != whole.end();) {
      const auto end = next_unit(begin + 4);
      // One time in twelve only 0 to 11 bytes stay, perhaps not even the start code, otherwise 490
      // to 689. Shorter NAL units, such as parameter sets, then stay whole.
      const auto kept = static_cast<ptrdiff_t>(random() % 12 == 0 ? random() % 12 : 490 + random() % 200);
      unit.insert(unit.end(), begin, begin + std::min(end - begin, kept));
      // The byte may lie in any NAL unit copied so far. Values of 0 to 7 include the 0 and 1 of
      // which start codes are made.
      if (random() % 12 == 0 && !unit.empty())
        unit[random() % unit.size()] = static_cast<uint8_t>(random() % 8);
      begin = end;
    }
    accepted += session.give(Bytes(unit));  // a copy has no room behind its end
  }
  // Each accepted unit comes out as one access unit, and a refused one leaves nothing.
  EXPECT_EQ(session.done().size(), accepted);
  // If all were accepted or all refused, the trials would have tested only one of the two ways.
  EXPECT_GT(accepted, 0u);
  EXPECT_LT(accepted, kTrials);
}

}  // namespace

/*
 * Composes the headers in front of a picture, splits the bytes back into NAL units and SEI
 * messages, and compares their types, payloads and sizes with expected ones. A Scene holds the
 * parameters, the source frame, the picture and the Composer; a test changes these fields, calls
 * compose() or summary(), and then looks at the units, the headers record or the raw output.
 * split_stream() takes out the emulation prevention bytes before messages_of() walks a unit, so
 * the sizes it meets are those of the plain payloads. The Timecode tests call the time code
 * functions directly.
 */
#include "bitstream/composer.h"

#include <gtest/gtest.h>

#include <h264out/video_types.h>

#include <functional>
#include <memory>
#include <sstream>

#include "bit_reader.h"
#include "bitstream/nal.h"

namespace h264out::test {
namespace {

std::pmr::memory_resource* const kMemory = std::pmr::get_default_resource();
using Bytes = std::vector<uint8_t>;

struct Message {
  int type;
  Bytes payload;
};

// Walks the type, size and payload of one message after another. The unit must have at least one
// byte after its header, because the last byte is looked at in any case.
std::vector<Message> messages_of(const NalUnit& unit) {
  std::vector<Message> messages;
  for (size_t at = 0; at + 1 < unit.rbsp.size();) {  // up to the trailing bits
    // A run of 0xFF bytes adds 255 each and the first other byte ends the number, so 0xFF 0x01 is
    // 256 and 0xFF 0x00 is 255. at() throws if a unit ends within such a run.
    const auto number = [&] {
      int value = 0;
      while (unit.rbsp.at(at) == 0xFF) value += unit.rbsp[at++];
      return value + unit.rbsp[at++];
    };
    // Declarators are initialised from left to right, so the type is taken before the size. Two
    // calls as function arguments would have no fixed order.
    const int type = number(), size = number();
    messages.push_back({type, Bytes(unit.rbsp.begin() + at, unit.rbsp.begin() + at + size)});
    at += size;
  }
  // Messages are whole bytes, so the trailing bits are exactly one byte 0x80. A wrong size in an
  // earlier message usually shows up here too.
  EXPECT_EQ(unit.rbsp.back(), 0x80);
  return messages;
}

// A picture with everything that its headers are made of.
struct Scene {
  explicit Scene(int32_t video_type = H264OUT_TYPE_MAIN) {
    params->settings.VideoType = video_type;
    params->settings.SeiMask = 0x70 | kSeiBufferingPeriod | kSeiPicTiming;
    // The settings count frames and the VUI below counts fields: 25 / 1 and 50 / 1 both mean 25
    // frames a second.
    params->settings.TimeScale = 25;
    params->settings.NumUnitsInTick = 1;
    params->luma.aligned_height = 1088;
    // Has to come before picture.pps takes the address of this element; adding another one later
    // may move it and leave that pointer dangling.
    params->pic_params.emplace_back();
    SeqParams& seq = params->seq;
    seq.profile_idc = 100;
    seq.vui_parameters_present_flag = true;
    seq.vui.nal_hrd_parameters_present_flag = true;
    seq.vui.nal_hrd.bit_rate_value = seq.vui.nal_hrd.cpb_size_value = 1;
    seq.vui.pic_struct_present_flag = true;
    seq.vui.time_scale = 50;
    seq.vui.num_units_in_tick = 1;
    // The source and the picture point at members of this object, so a Scene must stay where it
    // was built and not be copied.
    source.user_data = &user_data;
    source.idr_user_data = &idr_user_data;
    picture.params = params;
    picture.pps = params->pic_params.data();
    picture.source = &source;
    become(kPictureI, kPicFrame | kPicReference | kPicIdr | kPicNewParameterSets, 0);
  }

  // Replaces the flags instead of adding to them. The buffering period flag is worked out last,
  // from the new type, flags and number, and isn't worked out again if a test changes settings
  // afterwards.
  void become(PictureType type, uint32_t flags, uint32_t coding_number) {
    picture.type = type;
    picture.flags = flags;
    picture.coding_number = coding_number;
    if (begins_buffering_period(picture)) picture.flags |= kPicBufferingPeriod;
  }

  // Kind 1 is expected back as message type 4 and kind 2 as type 5.
  static void add(UserDataList& list, uint32_t kind, const Bytes& payload) {
    list.emplace_back(kMemory).kind = kind;
    list.back().payload.assign(payload.begin(), payload.end());
  }

  // Empties the output first, so each call yields one picture's headers, while the Composer is
  // kept between calls. The units own copies of their bytes, but their begin and end refer to the
  // output as it was at this call.
  std::vector<NalUnit> compose() {
    clear_bits(out);
    headers = composer.compose_picture_headers(picture, out);
    return split_stream(out.bytes());
  }

  // Types of the NAL units, with those of the messages of SEI units.
  std::string summary() {
    // An SPS, a PPS and one SEI unit with messages 0 and 1 give "7 8 6.0.1". Each call composes
    // again and renews headers.
    std::ostringstream text;
    for (const NalUnit& unit : compose()) {
      text << (text.tellp() > 0 ? " " : "") << int{unit.type};
      if (unit.type != kNalSei) continue;
      for (const Message& message : messages_of(unit)) text << '.' << message.type;
    }
    return text.str();
  }

  // Shared with the picture, so a change made through this pointer is seen by the next compose().
  std::shared_ptr<CodingParams> params = std::make_shared<CodingParams>(kMemory);
  SourceFrame source{kMemory};
  UserDataList user_data{kMemory}, idr_user_data{kMemory};
  EncoderPicture picture;
  Composer composer{kMemory};
  BitWriter out{kMemory};
  PictureHeaders headers;
};

constexpr uint32_t kFrame = kPicFrame | kPicReference,
                   kFirstTop = kPicTopField | kPicFirstField | kPicReference;

// Each case changes the settings, describes a picture and compares the summary of what is sent in
// front of it.
TEST(Composer, ChoosesUnitsAndMessages) {
  struct Case {
    // NAL unit types 6 to 9 are SEI, SPS, PPS and access unit delimiter, and 12 is filler data.
    // Messages 0, 1, 2, 5, 6 and 45 are buffering period, picture timing, pan-scan rectangle,
    // unregistered user data, recovery point and frame packing arrangement.
    const char* expected;
    int32_t video_type;
    PictureType type;
    uint32_t flags;
    uint32_t coding_number;
    std::function<void(InternalSettings&)> change;
  };
  const auto nothing = [](InternalSettings&) {};
  // The flags replace those of the Scene's constructor, so kPicNewParameterSets is set only where
  // a case names it. The first case sends parameter sets with an IDR picture without it; the
  // second P2 case does not.
  const Case kCases[] = {
      {"7 8 6.0.1", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10, nothing},
      {"6.1", H264OUT_TYPE_MAIN, kPictureI, kFrame, 10, nothing},
      {"6.1", H264OUT_TYPE_MAIN, kPictureB, kPicFrame, 10, nothing},
      {"9 7 8 6.0 6.1", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.WriteAUD = s.WriteSingleSEI = 1; }},
      {"7 6.0.1", H264OUT_TYPE_MAIN, kPictureI, kFrame, 10, [](InternalSettings& s) { s.WriteSPS = 1; }},
      {"8 6.0.1.6", H264OUT_TYPE_MAIN, kPictureI, kFrame, 10,
       [](InternalSettings& s) { s.WritePPS = kPpsWithIntra; }},
      {"6.1", H264OUT_TYPE_MAIN, kPictureP, kFrame, 10,
       [](InternalSettings& s) { s.WritePPS = kPpsWithIntra; }},
      // Only I pictures are points to start at, whatever brings a parameter set.
      {"8 6.1", H264OUT_TYPE_IPTV_1080I, kPictureP, kFrame, 10,
       [](InternalSettings& s) { s.WritePPS = kPpsWithAll; }},
      {"8 6.0.6.1", H264OUT_TYPE_IPTV_1080I, kPictureI, kFrame, 10,
       [](InternalSettings& s) { s.WritePPS = kPpsWithAll; }},
      {"6.0.1", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.StreamType = kSendSei; }},
      {"7 8", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.StreamType = kSendParameterSets; }},
      {"", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.StreamType = kSlicesOnly; }},
      {"7 8 6.0.1.45", H264OUT_TYPE_MAIN, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.SeiMask |= kSeiFramePacking, s.FramePackingArrangementMode = 4; }},
      {"7 6.0 8 6.1.2", H264OUT_TYPE_HD_DVD, kPictureI, kFrame | kPicIdr, 10,
       [](InternalSettings& s) { s.SeiMask |= kSeiPanScan; }},
      {"6.0.1.6", H264OUT_TYPE_XAVC_LONG_HD_MXF, kPictureI, kFrame, 10, nothing},
      {"7 8 6.0.1.5", H264OUT_TYPE_ZYRA, kPictureI, kFrame | kPicIdr, 0, nothing},
      {"7 8 6.0.1", H264OUT_TYPE_MAIN, kPictureI, kFirstTop | kPicIdr, 10, nothing},
      // The second field of an I frame has a parameter set, but begins nothing.
      {"8 6.1", H264OUT_TYPE_MAIN, kPictureI, kPicBottomField, 11,
       [](InternalSettings& s) { s.WriteSPS = s.WritePPS = kPpsWithIntra; }},
      // Camera formats send parameter sets with the first picture that uses them.
      {"7 8 12 6.5 6.5", H264OUT_TYPE_P2_INTRA_100, kPictureI, kFrame | kPicIdr | kPicNewParameterSets, 2,
       nothing},
      {"6.5 6.5", H264OUT_TYPE_P2_INTRA_100, kPictureI, kFrame | kPicIdr, 2, nothing},
      {"7 8 6.0.1 6.5 6.5", H264OUT_TYPE_LONG_G_50, kPictureI, kFrame | kPicIdr, 0, nothing},
  };
  for (const Case& test : kCases) {
    Scene scene(test.video_type);
    test.change(scene.params->settings);
    // Comes after the change of settings, so that the buffering period flag is worked out with the
    // settings of the case.
    scene.become(test.type, test.flags, test.coding_number);
    EXPECT_EQ(scene.summary(), test.expected)
        << "type " << test.video_type << ", coding number " << test.coding_number;
    // The digit 7 stands for nothing but an SPS in the expected texts, so searching for the
    // character is enough.
    EXPECT_EQ(scene.headers.has_sps, scene.summary().find('7') != std::string::npos);
  }
}

// Reads both payloads bit by bit, first with NAL HRD parameters and clock timestamps, then with
// the shorter fields of VCL HRD parameters, and last checks that an empty VUI leaves no SEI unit.
TEST(Composer, BufferingPeriodAndTiming) {
  Scene scene;
  scene.picture.bp_delay = 0x12345678;
  scene.picture.bp_offset = 0x9ABCDEF0;
  scene.picture.ticks_since_bp = (1 << 18) + 77;  // longer than its field: a modulo counter
  scene.picture.output_delay = 4;
  scene.picture.pic_struct = 5;
  scene.params->settings.WriteTS = kShortTimestamps;
  // An hour, 90 seconds and 3 fields at 50 fields a second. Three fields are frame 1 and one field
  // more, so the time is 01:01:30, frame 1, with an offset of one tick.
  scene.source.number_offset = 3600 * 50 + 90 * 50 + 3;  // fields
  const std::vector<NalUnit> units = scene.compose();
  const std::vector<Message> messages = messages_of(units.back());
  ASSERT_EQ(messages.size(), 2u);

  RbspReader period(messages[0].payload);
  EXPECT_EQ(period.ue(), 0u);
  EXPECT_EQ(period.u(32), 0x12345678u);
  EXPECT_EQ(period.u(32), 0x9ABCDEF0u);

  RbspReader timing(messages[1].payload);
  EXPECT_EQ(timing.u(18), 77u);
  EXPECT_EQ(timing.u(18), 4u);
  EXPECT_EQ(timing.u(4), 5u);
  for (int i = 0; i < 3; ++i) {  // fields of a repeated first field
    EXPECT_EQ(timing.u(1), 1u);
    // ct_type 0, nuit_field_based_flag 1, counting_type 1, then full_timestamp_flag,
    // discontinuity_flag and cnt_dropped_flag, all 0.
    EXPECT_EQ(timing.u(2 + 1 + 5 + 3), 0b00'1'00001'000u);
    EXPECT_EQ(timing.u(8), 1u);  // n_frames
    // Without full_timestamp_flag each part has its own flag in front. 64 is the flag above six
    // bits of seconds or minutes, 32 the one above five bits of hours.
    EXPECT_EQ(timing.u(1 + 6), 64u + 30);
    EXPECT_EQ(timing.u(1 + 6), 64u + 1);
    EXPECT_EQ(timing.u(1 + 5), 32u + 1);
    EXPECT_EQ(timing.u(24), 1u);  // time_offset of the odd field
  }
  EXPECT_EQ(scene.headers.timing.clock.time.minutes, 1);

  // Lengths are those of the parameters that are sent.
  scene.params->seq.vui.nal_hrd_parameters_present_flag = false;
  scene.params->seq.vui.vcl_hrd_parameters_present_flag = true;
  // The lengths are stored minus one, so the delays take 10 and 5 bits below instead of 18 each.
  scene.params->seq.vui.vcl_hrd = {.bit_rate_value = 1,
                                   .cpb_size_value = 1,
                                   .cpb_removal_delay_length_minus1 = 9,
                                   .dpb_output_delay_length_minus1 = 4,
                                   .time_offset_length = 0};
  scene.params->settings.WriteTS = kNoTimestamps;
  // The reader copies the payload, so it may outlive the temporary list of messages.
  RbspReader vcl(messages_of(scene.compose().back())[1].payload);
  // The counter is still 262144 + 77, and 262144 is a multiple of 1024, so 10 bits leave 77 as
  // well.
  EXPECT_EQ(vcl.u(10), 77u);
  EXPECT_EQ(vcl.u(5), 4u);
  EXPECT_EQ(vcl.u(4), 5u);

  scene.params->seq.vui = {};
  EXPECT_EQ(scene.summary(), "7 8") << "messages without content";
  EXPECT_FALSE(scene.headers.has_timing);
}

// Whatever the host gives comes back, and composing twice gives the same bytes.
TEST(Composer, UserDataOfEveryLength) {
  // 16 bytes are just the UUID that unregistered user data starts with. From 254 to 255 the coded
  // size grows from one byte to two, and at 510 to three.
  for (const size_t size : {16, 17, 254, 255, 256, 510, 5000, 65536}) {
    // Zeros need emulation prevention bytes all through the payload, 0xFF needs none.
    for (const uint8_t fill : {0x00, 0xFF}) {
      Scene scene;
      const Bytes data(size, fill);
      Scene::add(scene.user_data, 2, data);
      Scene::add(scene.user_data, 1, {0xFF});  // a country code without its extension is no message
      Scene::add(scene.user_data, 1, {0xB5, 0, 0, 0, 1});
      scene.params->settings.WriteSettingsInfo = 1;
      scene.params->settings.SeiMask |= kSeiSettingsInfo;
      scene.params->config_param_set.assign(20, 7);
      const std::vector<NalUnit> units = scene.compose();
      const std::vector<Message> messages = messages_of(units.back());
      // Buffering period, picture timing, the valid kind 1 data, the kind 2 data and the settings.
      // Kind 1 comes first although it was added after kind 2.
      ASSERT_EQ(messages.size(), 5u);
      EXPECT_EQ(messages[2].type, 4);
      EXPECT_EQ(messages[2].payload, (Bytes{0xB5, 0, 0, 0, 1}));
      EXPECT_EQ(messages[3].type, 5);
      EXPECT_EQ(messages[3].payload, data);
      EXPECT_EQ(messages[4].payload, Bytes(20, 7));
      // Has to be a copy, as the next compose() clears the output.
      const Bytes first(scene.out.bytes().begin(), scene.out.bytes().end());
      scene.compose();
      EXPECT_TRUE(std::ranges::equal(first, scene.out.bytes()));
    }
  }
}

// The host's data for the next IDR picture follows its buffering period, with or without a parameter set.
TEST(Composer, UserDataForTheNextIdrPicture) {
  Scene scene;
  Scene::add(scene.idr_user_data, 2, Bytes(16, 1));
  Scene::add(scene.user_data, 2, Bytes(16, 2));
  // The IDR data shares a unit with the buffering period between the two parameter sets, and the
  // picture's own data follows its timing.
  EXPECT_EQ(scene.summary(), "7 6.0.5 8 6.1.5");
  scene.params->settings.StreamType = kSendSei;
  EXPECT_EQ(scene.summary(), "6.0.5 6.1.5");
}

// The unit is written only if WriteEOS is set and the stream type lets it through; the result
// tells whether it was.
TEST(Composer, EndOfSequence) {
  Scene scene;
  EXPECT_FALSE(scene.composer.compose_end_of_sequence(scene.params->settings, scene.out));
  scene.params->settings.WriteEOS = 1;
  EXPECT_TRUE(scene.composer.compose_end_of_sequence(scene.params->settings, scene.out));
  // The unit is a four-byte start code and a header byte of type 10, without payload. Comparing
  // from the start also shows that the refused call before wrote nothing.
  EXPECT_TRUE(std::ranges::equal(scene.out.bytes(), Bytes{0, 0, 0, 1, 10}));
  scene.params->settings.StreamType = kSendSei;
  EXPECT_FALSE(scene.composer.compose_end_of_sequence(scene.params->settings, scene.out));
}

// Readers of camera formats find parameter sets and user data at fixed places.
TEST(Composer, CameraFormatsKeepTheirLayout) {
  struct Case {
    int32_t video_type;
    int height;
    // pps_begin 0 means that the position isn't checked. The other two are byte counts that add up
    // to the whole output.
    size_t pps_begin, headers, user_data;
  };
  // The first row gives 518 + 9210 = 9728 bytes, and the RP2027 row reaches the same total as 512
  // + 9216.
  const Case kCases[] = {
      {H264OUT_TYPE_P2_INTRA_100, 1088, 256, 512 + 6, 506 + 8704},
      {H264OUT_TYPE_P2_INTRA_100, 720, 256, 512 + 6, 506 + 4608},
      {H264OUT_TYPE_AVC_INTRA_HD, 1088, 0, 512, 512 + 8704},
      {H264OUT_TYPE_RP2027_INTRA_100, 1088, 0, 512, 9216},
      {H264OUT_TYPE_XAVC_INTRA_HD_100, 720, 256, 512, 5120},
      {H264OUT_TYPE_LONG_G_50, 1088, 0, 2048 + 64, 512 + 8704},
  };
  for (const Case& test : kCases) {
    // The total must not depend on the content, although zeros grow by emulation prevention bytes
    // and 0xFF doesn't.
    for (const uint8_t fill : {0x00, 0xFF}) {
      for (const int single : {0, 1}) {
        Scene scene(test.video_type);
        AncillaryData ancillary(kMemory);
        // More than the largest user data area of 9216 bytes can hold, so the total also shows
        // that too much data doesn't stretch it.
        ancillary.vanc.assign(70000, fill);
        scene.source.ancillary = &ancillary;
        for (int i = 0; i < 3; ++i) Scene::add(scene.user_data, 2 - i % 2, Bytes(i == 1 ? 5 : 4000, fill));
        scene.params->luma.aligned_height = test.height;
        scene.params->seq.chroma_format_idc = kChroma422;
        scene.params->settings.WriteAUD = 1;
        scene.params->settings.WriteSingleSEI = single;
        const std::vector<NalUnit> units = scene.compose();
        SCOPED_TRACE(testing::Message()
                     << test.video_type << ", fill " << int{fill} << ", single " << single);
        if (test.pps_begin != 0) {
          EXPECT_EQ(scene.headers.pps_begin, test.pps_begin);
        }
        // Only picture timing has room reserved for it. A buffering period in a unit of its own comes on top.
        const size_t period = single && test.video_type == H264OUT_TYPE_LONG_G_50 ? 20 : 0;
        EXPECT_EQ(scene.out.bytes_written(), test.headers + period + test.user_data);
        // Called for the check of the trailing byte inside; the messages themselves aren't needed.
        for (const NalUnit& unit : units)
          if (unit.type == kNalSei) messages_of(unit);

        // In front of a later picture there is only its delimiter.
        scene.become(kPictureI, kFrame | kPicIdr, 2);
        scene.compose();
        if (test.video_type == H264OUT_TYPE_RP2027_INTRA_100) {
          EXPECT_EQ(scene.out.bytes_written(), test.user_data);
        }
      }
    }
  }
}

TEST(Composer, CameraTimeCode) {
  Scene scene(H264OUT_TYPE_P2_INTRA_100);
  scene.params->settings.TimeScale = 30000;
  scene.params->settings.NumUnitsInTick = 1001;
  scene.params->settings.NonStandardRate = 1;
  scene.params->settings.FormatClassCode = 0x5A;
  // Two ticks make a frame. Drop-frame counting has 17982 frames in ten minutes, so six times that
  // is an hour; 1800 more is label 02 of the next minute, and 7 more is label 09.
  scene.picture.tick_position = 2 * (17982 * 6 + 1800 + 7);  // an hour, a minute, nine labels
  scene.picture.display_number = -4;                         // numbers may start below 0, time codes don't
  // The units are SPS, PPS, filler and then SEI, so index 3 is the first SEI unit.
  const Message message = messages_of(scene.compose()[3]).at(0);
  ASSERT_EQ(message.payload.size(), 497u);
  const Bytes expected = {'U',  'M',  'I',  'D',  0x13, 0xFF, 0x49, 0x00, 0xFF, 0x01, 0x01, 0xFF, 0x14, 0xFF,
                          0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x60, 0xFF, 0xFF, 0xFF, 0xFF, 0x5A, 0x10, 0xFF};
  // Skips the 16 bytes of the UUID.
  EXPECT_EQ(Bytes(message.payload.begin() + 16, message.payload.begin() + 16 + expected.size()), expected);
}

TEST(Timecode, CountsAndDrops) {
  struct Case {
    uint32_t frame;
    double rate;
    bool drop;
    const char* expected;
  };
  // Frame 1800 at 29.97 takes label 02 because labels 00 and 01 are skipped, but not at the start
  // of a tenth minute or at a whole rate of 30. Above 30 frames a second two frames share a label:
  // frame 101 at 50 is pair 50, two seconds at 25 labels. The last case wraps after 24 hours.
  const Case kCases[] = {
      {25 * 3723 + 24, 25, false, "01:02:03:24"},
      {17982, 29.97, true, "00:10:00:00"},
      {1799, 29.97, true, "00:00:59:29"},
      {1800, 29.97, true, "00:01:00:02"},
      {1800, 30, true, "00:01:00:00"},
      {3600, 59.94, true, "00:01:00:02"},
      {101, 50, false, "00:00:02:00"},
      {24 * 86400 + 1, 23.976, false, "00:00:00:01"},
  };
  for (const Case& test : kCases) {
    const TimeCode time = frame_to_timecode(test.frame, test.rate, test.drop);
    char text[32];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d:%02d", time.hours, time.minutes, time.seconds,
                  time.frames);
    EXPECT_STREQ(text, test.expected);
  }
}

TEST(Timecode, ClockTimestampsSkipLabels) {
  SeqParams seq;
  seq.vui.time_scale = 60000;
  seq.vui.num_units_in_tick = 1001;
  // Positions are in fields: 3598 is frame 1799, and 3601 is the second field of frame 1800, which
  // gives the time_offset of one tick, 1001.
  const ClockTimestamp last = clock_timestamp(2 * 1799, seq, true),
                       first = clock_timestamp(2 * 1800 + 1, seq, true);
  EXPECT_EQ(last.time.frames, 29);
  EXPECT_FALSE(last.cnt_dropped_flag);
  EXPECT_EQ(first.time.frames, 2);
  EXPECT_EQ(first.time.minutes, 1);
  EXPECT_TRUE(first.cnt_dropped_flag);
  EXPECT_EQ(first.counting_type, 4);
  EXPECT_EQ(first.time_offset, 1001);
  seq.vui.num_units_in_tick = 1000;
  // 60000 / 1000 is exactly 30 frames a second, so no labels are dropped even if asked for.
  EXPECT_EQ(clock_timestamp(3600, seq, true).counting_type, 1);
}

}  // namespace
}  // namespace h264out::test

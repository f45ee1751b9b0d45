// SEI user data on its whole way, from the host's list to the stream.
#include <algorithm>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"

namespace {

TEST(UserDataOfFrames, ArrivesInTheirPicturesAlthoughTheHostReusesItsList) {
  EncoderSettings settings = quick_settings();
  // The string expected at the end needs a fixed coding order: with 3, d is coded before b and c,
  // and g before e and f. Seven frames leave no incomplete group.
  settings.reordering_delay = 3;
  settings.adaptive_b_frames = settings.vcsd_mode = 0;
  RecordingStream stream;
  const Encoder encoder = make_encoder(settings);
  ASSERT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  const std::string uuid = "sixteen letters.";
  const SmallPicture picture(0, 0);
  for (const char name : std::string("abcdefg")) {
    std::string text = uuid + name;
    HostUserDataItem item{H264OUT_USER_DATA_UNREGISTERED, 17, text.data(), 0, nullptr, 0};
    void* records[] = {&item};
    ASSERT_EQ(
        h264OutVideoPutFrame(encoder.get(), picture.samples.data(), 0, SmallPicture::kWidth,
                             SmallPicture::kHeight, H264OUT_FOURCC_I420, H264OUT_FRAME_USER_DATA, records),
        H264OUT_OK);
    // Frames can still wait for their turn here, so a kept pointer to the host's text would put
    // x's into the stream.
    std::ranges::fill(text, 'x');
  }
  ASSERT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  // The names, and a stroke for every slice.
  const std::string bytes(stream.bytes.begin(), stream.bytes.end());
  std::string seen;
  // Each picture's text comes before its slices, so a letter and its stroke stay together. The low
  // five bits after a start code are the unit type; 1 and 5 are slices.
  for (size_t i = 0; i + 3 < bytes.size(); ++i) {
    if (bytes.compare(i, uuid.size(), uuid) == 0) seen += bytes.at(i + uuid.size());
    const int unit_type = bytes[i + 3] & 31;
    if (bytes.compare(i, 3, "\0\0\1", 3) == 0 && (unit_type == 1 || unit_type == 5)) seen += '|';
  }
  EXPECT_EQ(seen, "a|d|b|c|g|e|f|");
}

}  // namespace

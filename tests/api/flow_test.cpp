// Host and encoder wait for each other: the host while the encoder is full, the encoder for frames that must
// be known first. There is always one of them that can go on.
#include <random>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"
#include "watchdog.h"

namespace {

struct Flow {
  int32_t b_frames, references, parallel_pictures, scene_changes;
  int32_t buffering, encoding_buffering, threads, fields, adaptive, leading;
};

std::string describe(const Flow& f) {
  std::string text;
  for (const int32_t value : {f.b_frames, f.references, f.parallel_pictures, f.scene_changes, f.buffering,
                              f.encoding_buffering, f.threads, f.fields, f.adaptive, f.leading})
    text += " " + std::to_string(value);
  return text;
}

// Frames that come out, when cuts and wishes of the host put anchors at any distance.
int frames_out(const Flow& flow, uint32_t seed) {
  EncoderSettings settings = quick_settings();
  settings.level_id = 30;  // has fields
  settings.frame_rate = 10;
  settings.time_scale = 10 * settings.num_units_in_tick;
  settings.reordering_delay = flow.b_frames + 1;
  settings.b_slice_reference = flow.references != 0;
  settings.b_slice_pyramid = flow.references == 2;
  settings.num_parallel_pics = flow.parallel_pictures;
  settings.vcsd_mode = flow.scene_changes;
  settings.buffering = flow.buffering;
  settings.encoding_buffering = flow.encoding_buffering;
  settings.num_threads = flow.threads;
  settings.interlace_mode = flow.fields != 0 ? H264OUT_INTERLACED : H264OUT_PROGRESSIVE;
  settings.adaptive_b_frames = flow.adaptive;
  settings.leading_b_frames = flow.leading;
  settings.min_idr_interval = 1;
  EXPECT_NE(h264OutVideoChkSettings(silent_host, &settings, H264OUT_CHECK_ADJUST, nullptr), H264OUT_ERROR);

  RecordingStream stream;
  const Encoder encoder = make_encoder(settings);
  EXPECT_EQ(h264OutVideoInit(encoder.get(), &stream, 0, nullptr), H264OUT_OK);
  std::minstd_rand random(seed);
  uint32_t scene = 0;
  for (int i = 0; i < 60; ++i) {
    if (random() % 6 == 0) ++scene;
    const uint32_t wish = random() % 10 == 0 ? H264OUT_FRAME_REQUEST_IDR : 0;
    EXPECT_EQ(SmallPicture(scene, i).put(encoder.get(), wish), H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  int fields = 0;
  for (const RecordingStream::Message& message : stream.messages) {
    PictureInfoMessage picture;
    if (message.id != H264OUT_MESSAGE_PICTURE_INFO) continue;
    std::memcpy(&picture, message.data.data(), sizeof picture);
    fields += picture.frame_picture != 0 ? 2 : 1;
  }
  return fields / 2;
}

TEST(Flow, NeverBlocks) {
  uint32_t number = 0;
  for (int32_t b_frames = 0; b_frames <= 7; ++b_frames)
    for (int32_t references = 0; references <= 2; ++references)
      for (int32_t parallel_pictures = 1; parallel_pictures <= 4; ++parallel_pictures)
        for (int32_t scene_changes = 0; scene_changes <= 1; ++scene_changes) {
          // The others take turns.
          const uint32_t n = ++number;
          const auto turn = [&](uint32_t prime, int32_t values) {
            return static_cast<int32_t>(n * 7919 / prime % static_cast<uint32_t>(values));
          };
          const Flow flow{b_frames,   references,     parallel_pictures, scene_changes, turn(2, 3),
                          turn(3, 3), 1 + turn(5, 4), turn(7, 2),        turn(11, 2),   turn(13, 2)};
          Watchdog watchdog("flow" + describe(flow));
          ASSERT_EQ(frames_out(flow, n), 60) << describe(flow);
        }
}

}  // namespace

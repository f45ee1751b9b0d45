// Host and encoder wait for each other: the host while the encoder is full, the encoder for frames that must
// be known first. There is always one of them that can go on.
#include <sched.h>

#include <random>
#include <string>

#include "recording_stream.h"
#include "small_pictures.h"
#include "watchdog.h"

namespace {

struct Flow {
  int32_t b_frames, references, parallel_pictures, scene_changes;
  int32_t buffering, encoding_buffering, threads, fields, adaptive, leading, frames;
};

std::string describe(const Flow& f) {
  std::string text;
  for (const int32_t value : {f.b_frames, f.references, f.parallel_pictures, f.scene_changes, f.buffering,
                              f.encoding_buffering, f.threads, f.fields, f.adaptive, f.leading, f.frames})
    text += " " + std::to_string(value);
  return text;
}

// The number of frames that come out. Scene cuts and requests of the host put anchors at any distance.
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
  for (int i = 0; i < flow.frames; ++i) {
    if (random() % 6 == 0) ++scene;
    const uint32_t wish = random() % 10 == 0 ? H264OUT_FRAME_REQUEST_IDR : 0;
    EXPECT_EQ(SmallPicture(scene, i).put(encoder.get(), wish), H264OUT_OK);
  }
  EXPECT_EQ(h264OutVideoDone(encoder.get(), 0), H264OUT_OK);

  int fields = 0;
  for (const auto& picture : stream.all<PictureInfoMessage>(H264OUT_MESSAGE_PICTURE_INFO))
    fields += picture.frame_picture != 0 ? 2 : 1;
  return fields / 2;
}

// Tries every order of pictures with every number of parallel pictures, while the other settings take turns.
// There are 1 to `most_threads` threads, or with 0 as many as there are processors.
void expect_all_frames(int32_t b_frames, int32_t most_threads, const std::vector<int32_t>& lengths) {
  auto number = static_cast<uint32_t>(100 * b_frames);
  for (int32_t references = 0; references <= 2; ++references)
    for (int32_t parallel_pictures = 1; parallel_pictures <= 4; ++parallel_pictures)
      for (const int32_t frames : lengths) {
        const uint32_t n = ++number;
        const auto turn = [&](uint32_t prime, int32_t values) {
          return static_cast<int32_t>(n * 7919 / prime % static_cast<uint32_t>(values));
        };
        const int32_t threads = most_threads == 0 ? 0 : 1 + turn(5, most_threads);
        const Flow flow{b_frames, references, parallel_pictures, turn(17, 2), turn(2, 3), turn(3, 3),
                        threads,  turn(7, 2), turn(11, 2),       turn(13, 2), frames};
        Watchdog watchdog("flow" + describe(flow));
        ASSERT_EQ(frames_out(flow, n), frames) << describe(flow);
      }
}

class Flows : public testing::TestWithParam<int32_t> {};
INSTANTIATE_TEST_SUITE_P(BFrames, Flows, testing::Range(0, 8), testing::PrintToStringParamName());

TEST_P(Flows, NeverBlock) {
  expect_all_frames(GetParam(), 8, {1, 2, 3, 60, 100});
}

// An encoder that may use a single processor has no workers: its tasks run on the threads that fork them.
TEST_P(Flows, NeedOnlyOneProcessor) {
  cpu_set_t all, one;
  ASSERT_EQ(sched_getaffinity(0, sizeof all, &all), 0);
  CPU_ZERO(&one);
  CPU_SET(sched_getcpu(), &one);
  ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
  expect_all_frames(GetParam(), 0, {20});
  sched_setaffinity(0, sizeof all, &all);
}

}  // namespace

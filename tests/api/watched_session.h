/*
 * Runs one encoder session for a test and collects everything it returns. put() adds a pair of
 * empty previews for each picture, which the encoder fills by the time the session ends, so
 * sources() and reconstructions() are to be read after done(). Failed calls are reported as test
 * failures, and the session goes on.
 */
#pragma once

#include <deque>
#include <vector>

#include "recording_stream.h"
#include "small_pictures.h"
#include "watchdog.h"

// A session of small pictures whose host keeps all that it can get: bytes, messages and both previews.
class WatchedSession {
 public:
  explicit WatchedSession(const EncoderSettings& settings, uint32_t options = 0)
      : encoder_(make_encoder(settings)) {
    EXPECT_EQ(h264OutVideoInit(encoder(), &stream, options, nullptr), H264OUT_OK);
  }

  EncoderInstance* encoder() const { return encoder_.get(); }

  void put(const SmallPicture& picture, HostUserDataItem* user_data = nullptr, uint32_t more_options = 0) {
    // The records stand in the order of the three options below; user_data keeps its place even
    // when it is null.
    void* const records[] = {&sources_.emplace_back(), &reconstructions_.emplace_back(), user_data};
    const uint32_t options = H264OUT_FRAME_SOURCE_PREVIEW | H264OUT_FRAME_RECONSTRUCTED_PREVIEW |
                             H264OUT_FRAME_USER_DATA | more_options;
    EXPECT_EQ(picture.put(encoder(), options, records), H264OUT_OK);
  }
  void update(const EncoderSettings& settings) {
    EXPECT_EQ(h264OutVideoUpdateSettings(encoder(), &settings), H264OUT_OK);
  }
  void flush() { EXPECT_EQ(h264OutVideoFlush(encoder(), 0), H264OUT_OK); }
  void done() { EXPECT_EQ(h264OutVideoDone(encoder(), 0), H264OUT_OK); }

  // All frames in display order, when the session is done.
  std::vector<uint8_t> sources() const { return joined(sources_); }
  std::vector<uint8_t> reconstructions() const { return joined(reconstructions_); }

  RecordingStream stream;

 private:
  // The planes point into the object's own samples, so a copy would still point to the old ones. A
  // deque adds previews without moving those the encoder already knows.
  struct Preview : PreviewFrame {
    Preview() : PreviewFrame{} {
      width = SmallPicture::kWidth;
      height = SmallPicture::kHeight;
      fourcc = H264OUT_FOURCC_I420;
      plane[0] = samples;
      plane[1] = samples + width * height;
      plane[2] = samples + width * height * 5 / 4;
      line_size[0] = SmallPicture::kWidth;
      line_size[1] = line_size[2] = SmallPicture::kWidth / 2;
    }
    uint8_t samples[SmallPicture::kSize] = {};
  };

  static std::vector<uint8_t> joined(const std::deque<Preview>& previews) {
    std::vector<uint8_t> all;
    for (const Preview& preview : previews)
      all.insert(all.end(), std::begin(preview.samples), std::end(preview.samples));
    return all;
  }

  // Declared before the encoder, it also watches over the encoder's destruction. The session
  // reports no moves, so the program is aborted after two waits of 60 seconds.
  Watchdog watchdog_{"a session of small pictures"};
  std::deque<Preview> sources_, reconstructions_;
  Encoder encoder_;  // last: it uses the others
};

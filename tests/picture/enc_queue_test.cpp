/*
 * Puts identical frames into a source queue, draws pictures from a CEncQueue on top of it and
 * compares their types, numbers and removal times with fixed lists. Each test hands pictures() a
 * change of the settings and a function that describes one picture. Frames are put one at a time
 * with the queue drained after each, and a flush at the end brings out what was held back.
 */
#include "picture/enc_queue.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "inque/queue_fixture.h"

namespace h264out {
namespace {

constexpr int32_t kHeight = 320;  // enough for the slices of every format

// Codes `frames` frames, every third an IDR frame, and describes each picture.
std::vector<std::string> pictures(const std::function<void(InternalSettings&)>& change, int frames,
                                  const std::function<std::string(const EncPicture&)>& describe) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 0;
  settings.MaxIntraPeriod = 3;
  // Runs after the defaults and before coding_params() reads them, so a test can override each
  // default.
  change(settings);
  const auto params = coding_params(settings, 64, kHeight);
  QueueUnderTest source(params);
  CEncQueue queue(params, *source.queue, 2, std::pmr::get_default_resource());
  TestPicture frame(64, kHeight);
  std::vector<std::string> result;
  // Drains until nothing is ready, since one source frame can yield two fields. The description is
  // taken before the release, after which the picture must not be used.
  const auto take = [&] {
    while (queue.Peek()) {
      EncPicture* picture = queue.NextPicture();
      result.push_back(describe(*picture));
      queue.ReleasePicture(picture);
    }
  };
  for (int i = 0; i < frames; ++i) {
    EXPECT_EQ(source.queue->PutFrame(frame.request), src_queue_c::kOk);
    take();
  }
  source.queue->Flush();
  take();
  return result;
}

std::string type_of(const EncPicture& picture) {
  // The IDR check goes first, so an IDR picture shows as D and not as I. Frames get no suffix,
  // bottom fields v and top fields ^.
  return (picture.is(kPicIdr) ? "D" : std::string(1, "IPBb"[picture.type])) + (picture.is(kPicFrame) ? ""
                                                                               : picture.is_bottom() ? "v"
                                                                                                     : "^");
}

TEST(EncQueue, NumbersFrames) {
  const auto numbers = [](const EncPicture& p) {
    return type_of(p) + " poc " + std::to_string(p.poc) + " frame " + std::to_string(p.frame_num) + " idr " +
           std::to_string(p.idr_pic_id);
  };
  // A frame advances poc by 2. The fourth frame is an IDR frame again, so poc and frame_num
  // restart while idr_pic_id moves from 0 to 1.
  EXPECT_EQ(pictures([](auto&) {}, 4, numbers),
            (std::vector<std::string>{"D poc 0 frame 0 idr 0", "P poc 2 frame 1 idr 0",
                                      "P poc 4 frame 2 idr 0", "D poc 0 frame 0 idr 1"}));
  const auto bottom_first = [](auto& s) { s.InterlaceMode = 1, s.TopFieldFirst = 0; };
  // Each field advances poc by 1, and both fields of a frame share its frame_num. The second field
  // of the IDR frame is a P field.
  EXPECT_EQ(pictures(bottom_first, 2, numbers),
            (std::vector<std::string>{"Dv poc 0 frame 0 idr 0", "P^ poc 1 frame 0 idr 0",
                                      "Pv poc 2 frame 1 idr 0", "P^ poc 3 frame 1 idr 0"}));
}

TEST(EncQueue, CountsRemovalTimesFromTheLastPeriod) {
  const auto times = [](const EncPicture& p) {
    return type_of(p) + std::to_string(p.ticks_since_bp) + "+" + std::to_string(p.duration_ticks);
  };
  const auto delayed = [](auto& s) { s.CpbRemovalDelay = 5; };
  // The first picture starts at the delay of 5. The next IDR frame still counts from the period
  // before it, three frames of 2 ticks, hence D6, and only the pictures behind it count from its
  // own removal.
  EXPECT_EQ(pictures(delayed, 7, times),
            (std::vector<std::string>{"D5+2", "P2+2", "P4+2", "D6+2", "P2+2", "P4+2", "D6+2"}));
  const auto fields = [](auto& s) { s.InterlaceMode = 1; };
  EXPECT_EQ(pictures(fields, 4, times), (std::vector<std::string>{"D^0+1", "Pv1+1", "P^2+1", "Pv3+1", "P^4+1",
                                                                  "Pv5+1", "D^6+1", "Pv1+1"}));
}

TEST(EncQueue, CameraFormatsCycleThroughThreeIds) {
  std::string ids;
  pictures([](auto& s) { s.VideoType = 18; }, 7,
           [&](const EncPicture& p) {
             ids += std::to_string(p.idr_pic_id);
             return "";
           });
  // Each picture adds one digit, so seven frames give 3, 4, 5 and then 3 again, and neighbours
  // always differ.
  EXPECT_EQ(ids, "3453453");
}

}  // namespace
}  // namespace h264out

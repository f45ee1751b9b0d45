/*
 * Sends frames through the input queue, the picture queue and the decoded picture buffer and
 * checks the reference lists that come out. One class keeps several pictures in flight and holds
 * the lists against a model of a decoder that stores the same pictures in the same order. A
 * separate function codes one picture at a time and writes the lists as text, which two tests
 * compare with fixed strings. Both take a picture through the same steps: get a buffer, prepare,
 * store, release.
 */
#include <gtest/gtest.h>

#include <deque>
#include <functional>

#include "input/queue_fixture.h"
#include "picture/decoder_references.h"
#include "picture/dpb.h"
#include "picture/picture_queue.h"
#include "runtime/cpu.h"

namespace h264out {
namespace {

using test::DecoderReferences;

// Puts a reference in the terms of the decoder model, its frame_num and a number from -1 to 1
// taken from the id. Ids run in threes: 1, 2 and 3 give -1, 0 and 1, and 4 begins again at -1.
DecoderReferences::Entry entry(const DpbPicture& reference) {
  return {reference.frame_num, (reference.id - 1) % 3 - 1};
}

// Takes pictures from the input queue through both modules as the loop does, several at a time, and compares
// their references with those of a decoder.
class Road {
 public:
  // The members are built in the order of their declaration, so memory_, params_ and source_ must
  // stay above the modules that take them here.
  Road(const InternalSettings& settings, int in_flight)
      : params_(coding_params(settings)),
        source_(params_, in_flight),
        queue_(params_, *source_.queue, in_flight + 1, memory_),
        dpb_(params_, in_flight, cpu_level(0), memory_),
        decoder_(params_->seq),
        in_flight_(static_cast<size_t>(in_flight)) {}

  // Offers the pictures to take() after each frame, and once more after the flush, when the rest
  // comes out. With requests, frames 16, 33, 50 and 67 of 70 ask for an IDR picture and 10, 21,
  // 32, 43, 54 and 65 for an intra picture. The final count shows that no picture is lost; field
  // coding makes two of each frame.
  void code(int frames, bool with_requests = true) {
    TestPicture picture;
    for (int i = 0; i < frames; ++i) {
      if (with_requests)
        picture.request.type_request = i % 17 == 16   ? kRequestIdr
                                       : i % 11 == 10 ? kRequestIntra
                                                      : kRequestNone;
      ASSERT_EQ(source_.queue->put_frame(picture.request), SourceQueue::kOk);
      take();
    }
    source_.queue->flush();
    take();
    EXPECT_EQ(pictures_, frames * (params_->seq.field_pic_coding ? 2 : 1));
  }

 private:
  // Drains what the queue has ready. The model must see a picture after its lists are checked and
  // before the next one is prepared, or it would not be in the state of a decoder at that point.
  void take() {
    while (queue_.peek()) {
      EncoderPicture& picture = *queue_.next_picture();
      picture.recon = dpb_.take_buffer(picture);
      // A buffer must not be given out again while a picture still in flight reads from it.
      // Released pictures have left flying_ and no longer count.
      for (const EncoderPicture* earlier : flying_) {
        EXPECT_FALSE(refers_to(*earlier, *picture.recon->frame)) << "picture " << pictures_;
      }
      dpb_.prepare_picture(picture);
      EXPECT_FALSE(decoder_.confuses(picture)) << "picture " << pictures_;
      check_lists(picture);
      dpb_.store_picture(picture);
      EXPECT_TRUE(decoder_.store(picture)) << "picture " << pictures_;
      ++pictures_;
      flying_.push_back(&picture);
      // The oldest picture is released once in_flight_ of them have gathered. With 3, two are
      // still in flight when the next takes its buffer; with 1, none is.
      if (flying_.size() < in_flight_) continue;
      queue_.release_picture(flying_.front());
      flying_.pop_front();
    }
    if (!source_.queue->ended()) return;
    for (EncoderPicture* picture : flying_) queue_.release_picture(picture);
    flying_.clear();
  }

  // Compares the frames that references belong to, so a reference to a single field counts as use
  // of the whole frame.
  static bool refers_to(const EncoderPicture& picture, const DpbPicture& frame) {
    for (const RefLists& refs : picture.refs)
      for (int l = 0; l < 2; ++l)
        for (int i = 0; i < refs.count[l]; ++i)
          if (refs.list[l][i]->frame == &frame) return true;
    return false;
  }

  // Runs after prepare_picture, which fills the lists. Frames use refs[0] and fields refs[1]; a P
  // picture has list 0 alone.
  void check_lists(const EncoderPicture& picture) {
    if (picture.type == kPictureI) return;
    const auto initial = decoder_.initial_lists(picture);
    const RefLists& refs = picture.refs[picture.is_field()];
    EXPECT_GT(refs.count[0], 0);
    for (int l = 0; l < (picture.type == kPictureP ? 1 : 2); ++l) {
      const DecoderReferences::List& expected = l == 0 ? initial.first : initial.second;
      for (int i = 0; i < refs.count[l]; ++i) {
        const DecoderReferences::Entry chosen = entry(*refs.list[l][i]);
        EXPECT_TRUE(decoder_.has(chosen)) << "picture " << pictures_ << " list " << l << " entry " << i;
        // Lists marked as modified may be in another order, so for them it is enough that the
        // decoder has the entry.
        if (picture.list_modified[l]) continue;
        // The list may be shorter than that of the decoder but not longer. Stopping here also
        // keeps the index below in range.
        ASSERT_LT(static_cast<size_t>(i), expected.size());
        EXPECT_EQ(chosen, expected[i]) << "picture " << pictures_ << " list " << l << " entry " << i;
      }
    }
  }

  std::pmr::memory_resource* const memory_ = std::pmr::get_default_resource();
  std::shared_ptr<const CodingParams> params_;
  QueueUnderTest source_;
  PictureQueue queue_;
  DecodedPictureBuffer dpb_;
  DecoderReferences decoder_;
  const size_t in_flight_;
  // In coding order, oldest first. The pictures belong to queue_ and go back to it through
  // release_picture.
  std::deque<EncoderPicture*> flying_;
  int pictures_ = 0;
};

// Unless a picture says that its lists are modified, they are those of a decoder; and a decoder always has
// what they refer to.
TEST(References, AreThoseOfADecoder) {
  const struct {
    const char* name;
    std::function<void(InternalSettings&)> change;
  } kinds[] = {
      {"P", [](auto& s) { s.BFramesCount = 0; }},
      {"B", [](auto& s) { s.BFramesCount = 2; }},
      {"referenced B", [](auto& s) { s.BFramesCount = 3, s.BFramesReference = 1; }},
      {"pyramid", [](auto& s) { s.BFramesCount = 7, s.BFramesReference = s.PyramidCoding = 1; }},
      {"pyramid, one active",
       [](auto& s) {
         s.BFramesCount = 3, s.BFramesReference = s.PyramidCoding = 1;
         s.MaxL0Active = s.MaxL1Active = 0;
       }},
      {"isolated groups", [](auto& s) { s.BFramesCount = 1, s.IsolatedGops = 1; }},
      {"leading B", [](auto& s) { s.BFramesCount = 2, s.LeadingBFrames = 1; }},
      {"constrained", [](auto& s) { s.BFramesCount = 2, s.ConstrainedME = 1; }},
  };
  // Eight kinds, three interlace modes and two depths make 48 runs of 70 frames.
  for (const auto& kind : kinds)
    for (int interlace = 0; interlace < 3; ++interlace)
      for (int in_flight : {1, 3}) {
        SCOPED_TRACE(std::string(kind.name) + ", interlace mode " + std::to_string(interlace) + ", " +
                     std::to_string(in_flight) + " in flight");
        InternalSettings settings = quick_settings();
        settings.InterlaceMode = interlace;
        settings.TopFieldFirst = in_flight == 1;
        settings.NumRefFrames = 5;
        settings.MaxIntraPeriod = 0;
        // Comes after the common settings, so that a kind can override them.
        kind.change(settings);
        Road(settings, in_flight).code(70);
      }
}

// A pyramid drops its B pictures, so its references are older than their number suggests. They must leave
// before a new frame has the same frame_num.
TEST(References, LeaveBeforeTheirNumberComesAgain) {
  for (const auto& [frames, b_frames] : {std::pair{16, 0}, {16, 2}, {10, 3}})
    for (int interlace = 0; interlace < 3; ++interlace) {
      SCOPED_TRACE(std::to_string(b_frames) + " B frames, interlace mode " + std::to_string(interlace));
      InternalSettings settings = quick_settings();
      settings.InterlaceMode = interlace;
      // frame_num is then counted modulo 16, so in the first two cases there are as many reference
      // frames as numbers.
      settings.Log2MaxFrameNum = 4;
      settings.MaxIntraPeriod = 0;
      settings.NumRefFrames = frames;
      settings.BFramesCount = b_frames;
      settings.BFramesReference = settings.PyramidCoding = b_frames == 3;
      settings.MaxL0Active = interlace == 1;
      settings.MaxL1Active = 0;
      // Without requests, since an IDR picture would restart frame_num and hide a reference that
      // stays too long.
      Road(settings, 3).code(70, false);
    }
}

// The lists of all pictures in coding order: frames by their place in display order, fields by order count.
std::string lists_of(const InternalSettings& settings, int frames) {
  const auto params = coding_params(settings);
  QueueUnderTest source(params);
  PictureQueue queue(params, *source.queue, 2, std::pmr::get_default_resource());
  DecodedPictureBuffer dpb(params, 1, cpu_level(0), std::pmr::get_default_resource());
  TestPicture frame;
  for (int i = 0; i < frames; ++i) source.queue->put_frame(frame.request);
  source.queue->flush();

  std::string lists;
  while (queue.peek()) {
    EncoderPicture& picture = *queue.next_picture();
    picture.recon = dpb.take_buffer(picture);
    dpb.prepare_picture(picture);
    const bool field = picture.is_field();
    // Order counts go up by two per frame, so half of one is the place of a frame: 8 becomes 4.
    // Fields keep theirs, 6 and 7 for frame 3.
    const auto name = [&](int32_t poc) { return std::to_string(field ? poc : poc / 2); };
    lists += name(picture.poc) + ":";
    for (int l = 0; l < 2; ++l) {
      for (int i = 0; i < picture.refs[field].count[l]; ++i)
        lists += " " + name(picture.refs[field].list[l][i]->poc);
      lists += l == 0 ? " |" : "\n";
    }
    dpb.store_picture(picture);
    queue.release_picture(&picture);
  }
  return lists;
}

// The referenced B picture 2 is coded before 1 and 3, so both can use it. For 1, list 1 starts
// with the nearest later picture, 2, goes on to 4 and ends with the earlier 0.
TEST(References, NearestPicturesComeFirst) {
  InternalSettings settings = quick_settings();
  settings.BFramesCount = 3;
  settings.BFramesReference = 1;
  EXPECT_EQ(lists_of(settings, 9),
            "0: |\n4: 0 |\n2: 0 | 4 0\n1: 0 | 2 4 0\n3: 2 0 | 4 2 0\n"
            "8: 4 0 |\n6: 4 0 | 8 4 0\n5: 4 | 6 8 4\n7: 6 4 | 8 6 4\n");
}

// The second field of a B frame looks forward where the first looks back.
TEST(References, OfBFieldsAreFewWhenConstrained) {
  InternalSettings settings = quick_settings();
  settings.InterlaceMode = kFieldCoding;
  settings.BFramesCount = 2;
  settings.ConstrainedME = 1;
  settings.MaxL0Active = 1;
  settings.MaxL1Active = 0;
  // Fields 2 and 3 are one B frame: 2 has two entries in list 0 and one in list 1, while 3 has one
  // and two. A second field can also use the first of its own frame, as 1 does with 0 and 7 with
  // 6.
  EXPECT_EQ(lists_of(settings, 4),
            "0: |\n1: 0 |\n6: 0 1 |\n7: 1 6 |\n2: 0 1 | 6\n3: 1 | 7 6\n4: 0 1 | 6\n5: 1 | 7 6\n");
}

}  // namespace
}  // namespace h264out

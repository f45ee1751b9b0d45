// These cases are not in the random streams, because decoders differ in them: gaps in frame_num, single
// fields and missing references. Order counts of type 1 are tested here, too.
#include "reader/references.h"

#include <gtest/gtest.h>

namespace h264out {
namespace {

// Plays a stream of pictures to StreamReferences without any coded data. Each add() makes one
// slice, runs it through begin_picture(), make_lists() and finish_picture(), and leaves the state
// in public members for the tests to look at.
class Stream {
 public:
  explicit Stream(int max_num_ref_frames, int32_t order_count_type = 0)
      : references(std::pmr::get_default_resource()) {
    seq->max_num_ref_frames = max_num_ref_frames;
    seq->pic_order_cnt_type = order_count_type;
    // Order counts are sent with 8 bits, so the tests can use values up to 255 without a wrap.
    seq->log2_max_pic_order_cnt_lsb_minus4 = 4;
    seq->frame_mbs_only_flag = false;
    references.reset(*seq);
  }

  // By default a P frame that serves as reference, so that a test names only what differs.
  struct Picture {
    SliceType type = kSliceP;
    uint32_t frame_num = 0;
    uint32_t order = 0;
    bool reference = true;
    PictureStructure structure = PictureStructure::frame;
    bool idr = false;
    std::vector<RefMarking> marking = {};
  };
  // Its first slice, with lists of four entries.
  const StreamSlice& add(const Picture& picture) {
    slice = {.nal = {.ref_idc = picture.reference, .type = picture.idr ? kNalIdrSlice : kNalSlice},
             .rbsp = {}};
    slice.seq = seq;
    SliceHeaderFields& header = slice.header;
    header.slice_type = picture.type;
    header.frame_num = picture.frame_num;
    header.pic_order_cnt_lsb = picture.order;
    header.delta_pic_order_cnt_bottom = 0;
    header.field_pic_flag = picture.structure != PictureStructure::frame;
    header.bottom_field_flag = picture.structure == PictureStructure::bottom_field;
    // Both lists ask for four entries even if there are fewer references. The tests thus see what
    // fills the rest.
    header.num_ref_idx_active[0] = header.num_ref_idx_active[1] = 4;
    // A marking list has to end with an empty entry, as operation 0 closes it; the tests add that
    // entry themselves.
    header.adaptive_ref_pic_marking_mode_flag = !picture.marking.empty();
    std::ranges::copy(picture.marking, header.marking.begin());
    // After add(), fills holds only what this picture caused.
    fills.clear();
    references.begin_picture(slice, current, fills);
    // The lists are made before the picture is finished, so the marking of a picture shows only in
    // the lists of later ones.
    references.make_lists(slice, current);
    current.slices.clear();
    current.slices.push_back(slice);
    references.finish_picture(current);
    // The result refers into current.slices, which the next add() clears. Read it before that.
    return current.slices.front();
  }

  std::shared_ptr<SeqParams> seq = std::make_shared<SeqParams>();
  StreamReferences references;
  StreamPicture current;
  StreamSlice slice;
  std::pmr::vector<StreamReferences::Fill> fills;
};

// Fields of one frame share its number, so a number can occur twice without being a repeated
// entry.
std::vector<uint32_t> frame_nums(const StreamSlice& slice, int list = 0) {
  std::vector<uint32_t> numbers;
  for (int i = 0; i < slice.refs.count[list]; ++i)
    numbers.push_back(slice.refs.list[list][i].frame->frame_num);
  return numbers;
}

TEST(StreamReferences, FillGapsInFrameNum) {
  Stream stream(3);
  stream.add({.type = kSliceI, .idr = true});
  stream.add({.frame_num = 1, .order = 2});
  const int32_t shown = stream.current.frame->planes;
  // Frames 2 to 13 are missing. Only three can stay.
  const StreamSlice& next = stream.add({.frame_num = 14, .order = 28});
  // The three newest of the filled frames are left, and the fourth entry repeats the first.
  EXPECT_EQ(frame_nums(next), (std::vector<uint32_t>{13, 12, 11, 13}));
  ASSERT_EQ(stream.fills.size(), 3u);
  EXPECT_EQ(stream.fills[0].from, shown);
  // Frame numbers wrap at 16.
  EXPECT_EQ(frame_nums(stream.add({.frame_num = 1, .order = 34})), (std::vector<uint32_t>{0, 15, 14, 0}));
}

// A damaged stream may have any number of them.
TEST(StreamReferences, FillEveryFrameOnceBehindDroppedPictures) {
  Stream stream(3);
  stream.add({.type = kSliceI, .idr = true});
  const int32_t shown = stream.current.frame->planes;
  // The slice left by add() is used again, now as one that is no IDR slice.
  stream.slice.nal.type = kNalSlice;
  for (uint32_t i = 1; i < 100; ++i) {
    // The numbers go 5, 10, 15, 4, 9 and so on, five further each time modulo 16, so there is a
    // new gap before every picture. No finish_picture() follows, which makes these the dropped
    // pictures, and fills is not cleared in between.
    stream.slice.header.frame_num = 5 * i % 16;
    stream.references.begin_picture(stream.slice, stream.current, stream.fills);
  }
  EXPECT_LE(stream.fills.size(), size_t{kStreamFrames});
  // All are filled from the one picture that was finished, not from a dropped one.
  for (const StreamReferences::Fill& fill : stream.fills) EXPECT_EQ(fill.from, shown);
}

TEST(StreamReferences, AreNeverMissing) {
  // The first picture is a B picture without anything before it, so all eight entries must be made
  // up. They share the last of the stream's frames. Once picture 5 is there, it takes all four
  // places of the next list.
  Stream stream(2);
  const StreamSlice& first = stream.add({.type = kSliceB, .frame_num = 5, .order = 9});
  EXPECT_TRUE(stream.fills.empty()) << "a stream may begin anywhere";
  for (int list = 0; list < 2; ++list)
    for (int i = 0; i < 4; ++i) EXPECT_EQ(first.refs.list[list][i].frame->planes, kStreamFrames - 1);
  EXPECT_EQ(frame_nums(stream.add({.frame_num = 6, .order = 12})), (std::vector<uint32_t>{5, 5, 5, 5}));
}

TEST(StreamReferences, KeepLoneFieldsOutOfFrames) {
  Stream stream(4);
  constexpr auto kTop = PictureStructure::top_field, kBottom = PictureStructure::bottom_field;
  stream.add({.type = kSliceI, .idr = true});
  stream.add({.frame_num = 1, .order = 4, .structure = kTop});
  // Another top field can't be its second one.
  stream.add({.frame_num = 2, .order = 6, .structure = kTop});
  // Fields are taken in turns, beginning with the parity of the current one. The only bottom field
  // is that of frame 0; then comes the top field of 2, the first field of this very frame. As no
  // bottom field is left, the top fields of 1 and 0 follow.
  const StreamSlice& second = stream.add({.frame_num = 2, .order = 7, .structure = kBottom});
  EXPECT_TRUE(stream.current.second_field);
  EXPECT_EQ(frame_nums(second), (std::vector<uint32_t>{0, 2, 1, 0}))
      << "bottom, top, then the top fields left";
  // Frame 1 has only a top field and is left out of the lists of a frame, so 2 and 0 remain and 2
  // fills up.
  EXPECT_EQ(frame_nums(stream.add({.frame_num = 3, .order = 10})), (std::vector<uint32_t>{2, 0, 2, 2}));
  // Nor can a reference be that of a field that is none.
  stream.add({.frame_num = 4, .order = 13, .reference = false, .structure = kBottom});
  stream.add({.frame_num = 4, .order = 16, .structure = kTop});
  EXPECT_FALSE(stream.current.second_field);
}

// A long-term field leaves the other field of its frame a short-term reference.
TEST(StreamReferences, MarkFieldsByThemselves) {
  Stream stream(4);
  constexpr auto kTop = PictureStructure::top_field, kBottom = PictureStructure::bottom_field;
  stream.add({.type = kSliceI, .idr = true});
  // Operation 3 makes a short-term field a long-term one. In fields this picture has the number 2
  // * 1 + 1 = 3, and the 1 stands for a difference of 2. That gives number 1, the field of frame 0
  // with the same parity, its top field.
  stream.add({.frame_num = 1, .order = 4, .structure = kTop, .marking = {{3, 1, 0}, {}}});
  const StreamSlice& slice = stream.add({.frame_num = 1, .order = 5, .structure = kBottom});
  const RefPicture* const list = slice.refs.list[0];
  EXPECT_TRUE(list[0].frame->frame_num == 0 || list[0].structure == kTop);
  int long_term = 0;
  // Only three fields are references here; the fourth entry is a repeat and could count the
  // long-term one twice.
  for (int i = 0; i < 3; ++i) long_term += list[i].long_term;
  EXPECT_EQ(long_term, 1);
}

TEST(StreamReferences, LimitLongTermIndices) {
  Stream stream(4);
  stream.add({.type = kSliceI, .idr = true});
  // A difference is sent less one, so 0 means the frame just before. Frame 0 gets the long-term
  // index 0, and then frame 1 gets index 1. Operation 4 with 1 allows index 0 alone, which drops
  // frame 1. Short-term frames 3 and 2 come first in the list, then 0.
  stream.add({.frame_num = 1, .order = 2, .marking = {{3, 0, 0}, {}}});
  stream.add({.frame_num = 2, .order = 4, .marking = {{3, 0, 1}, {}}});
  stream.add({.frame_num = 3, .order = 6, .marking = {{4, 1}, {}}});
  const StreamSlice& slice = stream.add({.frame_num = 4, .order = 8});
  EXPECT_EQ(frame_nums(slice), (std::vector<uint32_t>{3, 2, 0, 3}));
}

TEST(OrderCounts, FollowTheCycleOfType1) {
  Stream stream(1, 1);
  SeqParams& seq = *stream.seq;
  seq.offset_for_non_ref_pic = -2;
  seq.offset_for_top_to_bottom_field = 1;
  seq.num_ref_frames_in_pic_order_cnt_cycle = 2;
  // One cycle adds 4 + 6 = 10. Frame 15 is 14 steps behind the first of its cycle, which makes 7
  // cycles and one more offset: 70 + 4 = 74. The frame number 0 after it counts as 16, hence 70 +
  // 10 = 80. The picture that is no reference counts one frame less and adds -2: 4 - 2 = 2.
  seq.offset_for_ref_frame = {4, 6};
  OrderCounts counts;
  const struct {
    uint32_t frame_num;
    bool reference;
    int32_t delta, top;
  } kPictures[] = {{0, true, 0, 0},  {1, true, 0, 4},   {2, false, 0, 2},
                   {2, true, 3, 13}, {15, true, 0, 74}, {0, true, 0, 80}};
  for (const auto& picture : kPictures) {
    // Only the first picture has both values 0. The last one has the frame number 0 again but must
    // not be an IDR picture, or the count would start anew.
    StreamSlice slice{.nal = {.ref_idc = picture.reference,
                              .type = picture.frame_num + picture.top == 0 ? kNalIdrSlice : kNalSlice},
                      .rbsp = {}};
    slice.seq = stream.seq;
    slice.header.frame_num = picture.frame_num;
    slice.header.delta_pic_order_cnt[0] = picture.delta;
    const OrderCounts::Counts result = counts.begin(slice);
    EXPECT_EQ(result.top, picture.top) << picture.frame_num;
    EXPECT_EQ(result.bottom, picture.top + 1) << picture.frame_num;
    // Hands the state on to the next picture, which needs it to notice that the frame number has
    // wrapped.
    counts.finish(slice, result);
  }
}

}  // namespace
}  // namespace h264out

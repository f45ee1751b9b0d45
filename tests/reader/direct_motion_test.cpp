#include "reader/direct_motion.h"

#include <gtest/gtest.h>

namespace h264out::test {
namespace {

using enum PictureStructure;

// The second field of a frame whose first field is the co-located picture. The independent decoder, which
// judges all other cases, takes the macroblock from the wrong field here.
TEST(DirectMotion, FindsTheCoLocatedMacroblockInTheFirstFieldOfTheFrame) {
  StreamFrame earlier, current;
  earlier.id = 1;
  earlier.poc[1] = 1;
  earlier.fields = current.fields = 3;
  earlier.coded_as_fields = current.coded_as_fields = true;
  current.id = 2;
  current.poc[0] = 8;
  current.poc[1] = 9;
  current.motion.resize(2);
  ColocatedMb& first_field = current.motion[0];
  first_field = {};
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    first_field.ref_id[0][quadrant] = 4 * earlier.id + static_cast<uint32_t>(bottom_field);
    first_field.ref_idx[1][quadrant] = -1;
  }
  for (MotionVector& mv : first_field.mv[0]) mv = {70, -14};
  current.motion[1].intra = true;  // of what the second field has no use for

  StreamPicture picture;
  picture.structure = bottom_field;
  picture.second_field = true;
  picture.width = picture.height = 1;
  picture.frame = &current;
  StreamSlice slice;
  slice.header.direct_spatial_mv_pred_flag = false;
  slice.refs.count[0] = 3;
  slice.refs.count[1] = 1;
  slice.refs.list[0][0] = {&current, top_field, false};
  slice.refs.list[0][1] = {&earlier, top_field, false};
  slice.refs.list[0][2] = {&earlier, bottom_field, false};
  slice.refs.list[1][0] = {&current, top_field, false};

  MbInfo mb = {};
  mb.flags = kMbSkip | kMbField;
  mb.mb_a = mb.mb_b = -1;
  MbParts parts = {};
  const SliceSyntax syntax = {.mbs = &mb, .width = 1, .type = kSliceB, .parts = &parts};
  DirectMotion(picture, slice).derive(MbContext(syntax, mb, 0), 0, 15, parts);
  // From the earlier bottom field (1) the first field (8) is 7 away, and the second one 8.
  for (int block = 0; block < 16; ++block) {
    EXPECT_EQ(parts.ref_idx[0][block / 4], 2);
    EXPECT_EQ(parts.ref_idx[1][block / 4], 0);
    EXPECT_EQ(parts.mv[0][block], (MotionVector{80, -16}));
    EXPECT_EQ(parts.mv[1][block], (MotionVector{10, -2}));
  }
}

}  // namespace
}  // namespace h264out::test

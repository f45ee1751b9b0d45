#include "slice/part_search.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <vector>

#include "slice/motion_search.h"

namespace h264out {
namespace {

// A part is searched for up to the reference that was the best for it. In list 1, references only count if
// they are better than those of list 0.
TEST(PartSearch, RemembersReferencesThatAreTheBestOfBothLists) {
  CodingParams params(std::pmr::new_delete_resource());
  params.luma.aligned_width = params.luma.aligned_height = 16;
  params.settings.SearchRange = 0;
  const SliceTools tools(params, std::pmr::new_delete_resource());

  // A flat macroblock between one earlier and two later pictures. The earlier one is the most similar to it,
  // and the first of the later ones the least.
  constexpr int kPast = 104, kNext = 130, kLast = 110;
  std::vector<uint8_t> samples[3];
  DpbPicture pictures[3];
  for (int i = 0; i < 3; ++i) {
    samples[i].assign(256, std::array{kPast, kNext, kLast}[i]);
    pictures[i].planes.y = samples[i].data();
  }
  EncoderPicture picture;
  picture.flags = kPicFrame;
  RefLists& refs = picture.refs[0];
  refs.list[0][0] = refs.list[1][2] = &pictures[0];
  refs.list[1][0] = &pictures[1];
  refs.list[1][1] = &pictures[2];
  refs.count[0] = refs.candidates[0] = 1;
  refs.count[1] = 3;
  refs.candidates[1] = 2;

  const auto mb = std::make_unique<SliceMbContext<uint8_t>>();
  mb->picture = &picture;
  mb->params = &params;
  mb->tools = &tools;
  mb->pixel = &pixel_kernels<uint8_t>(CpuLevel::plain);
  mb->refs = &refs;
  mb->is_b = true;
  mb->on.sub_blocks = kPartitions8x8;
  mb->qp = 30;
  mb->step[0] = 16;
  std::fill_n(mb->source[0], 256, 100);
  begin_search(*mb);
  for (auto& list : mb->candidates)
    for (SearchCandidates& candidates : list) candidates.count = 1;
  search_partition(*mb, kWholeMb, mb->whole);
  for (const PartRecords& records : mb->records_of_whole)
    for (const PartRecords::Record& part : records.part) EXPECT_EQ(part.ref, 0);
}

}  // namespace
}  // namespace h264out

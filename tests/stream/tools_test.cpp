// Tests streams in which every two coding tools meet.
#include <sstream>

#include "stream/closed_loop.h"
#include "stream/tool_pairs.h"

namespace {

// Describes one choice within a group, and also the sum of such choices: combinations() adds up a
// whole row in the same type.
struct Tool {
  std::string name = {};
  std::string clip = {};                     // its part of the arguments of make_clip
  std::string options = {};                  // of h264enc
  std::vector<HeaderElement> evidence = {};  // that the stream really uses the tool
};

// GoogleTest finds this function by the argument's type and prints the name in its messages
// instead of the raw bytes of the struct.
void PrintTo(const Tool& tool, std::ostream* out) {
  *out << tool.name;
}

// A scaling list whose weights grow from corner to corner.
std::string scaling_list(int size, int step) {
  // A weight is 8 plus `step` for each column and row away from the first corner. With size 4 and
  // step 5, entry 5 is in column 1 of row 1 and gets 8 + 2 * 5 = 18, and the last one gets 8 + 6 *
  // 5 = 38.
  std::string list = "8";
  for (int i = 1; i < size * size; ++i) list += "," + std::to_string(8 + (i % size + i / size) * step);
  return list;
}

// The flags follow the standard's order: intra Y, Cb and Cr, inter Y, Cb and Cr, then the two 8x8
// lists. The zeros stand for intra Cb and inter Cr, which get no list here and fall back to the
// one before them. So the stream has custom, default and inherited lists at once. A list that is
// added or removed needs its flag changed too.
std::string custom_scaling_lists() {
  return "--set use_scaling_matrix=1 --set scaling_list_present=1,0,1,1,1,0,1,1"
         " --set intra_y_4x4_scaling_list=" +
         scaling_list(4, 5) +
         " --set intra_cr_4x4_scaling_list=0"  // the default list of the standard
         " --set inter_y_4x4_scaling_list=" +
         scaling_list(4, 7) + " --set inter_cb_4x4_scaling_list=" + scaling_list(4, 3) +
         " --set intra_y_8x8_scaling_list=" + scaling_list(8, 2) +
         " --set inter_y_8x8_scaling_list=" + scaling_list(8, 4);
}

// Begins with a space, because it is appended to options that end without one.
std::string deep(int bits) {
  const std::string depth = std::to_string(bits);
  return " --set bit_depth_luma=" + depth + " --set bit_depth_chroma=" + depth;
}

const std::string k422 = "--set profile_id=5 --set chroma_format=3";

// Each stream uses one tool of each group.
const std::vector<std::vector<Tool>> kTools = {
    {{.name = "motion", .clip = "motion 176x144 18 "},
     {.name = "fields", .clip = "fields 112x96 18 "},
     {.name = "cuts", .clip = "cuts 90x76 18 "},
     {.name = "noise", .clip = "noise 64x64 18 "},
     {.name = "fade",
      .clip = "fade 160x80 18 ",
      .options = "--set me_weighted_p_mode=1 --set me_weighted_b_mode=1"}},
    {{.name = "420_8bit", .clip = "420"},
     {.name = "420_9bit", .clip = "420p9", .options = "--set profile_id=4" + deep(9)},
     {.name = "420_10bit", .clip = "420p10", .options = "--set profile_id=4" + deep(10)},
     {.name = "422_8bit", .clip = "422", .options = k422},
     {.name = "422_9bit", .clip = "422p9", .options = k422 + deep(9)},
     {.name = "422_10bit", .clip = "422p10", .options = k422 + deep(10)}},
    {{.name = "frame"},
     {.name = "field", .options = "--structure 1 --set level_id=30", .evidence = {{"field_pic_flag", 1}}},
     {.name = "mbaff",
      .options = "--structure 2 --set level_id=30",
      .evidence = {{"mb_adaptive_frame_field_flag", 1}}}},
    {{.name = "cavlc", .options = "--set entropy_coding_mode=0"},
     {.name = "cabac",
      .options = "--set entropy_coding_mode=1",
      .evidence = {{"entropy_coding_mode_flag", 1}}}},
    {{.name = "1slice"},
     {.name = "4slices", .options = "--set slice_arg=4", .evidence = {{"first_mb_in_slice", 1}}}},
    {{.name = "noB", .options = "--set reordering_delay=1"},
     {.name = "2B",
      .options = "--set adaptive_b_frames=0 --set reordering_delay=3 --set b_slice_reference=0",
      .evidence = {{"direct_spatial_mv_pred_flag"}}},
     {.name = "2refB",
      .options = "--set adaptive_b_frames=0 --set reordering_delay=3 --set b_slice_reference=1",
      .evidence = {{"direct_spatial_mv_pred_flag"}}},
     {.name = "pyramid",
      .options = "--set adaptive_b_frames=0 --set reordering_delay=8 --set b_slice_reference=1 --set "
                 "b_slice_pyramid=1"
                 " --set num_reference_frames=4",
      .evidence = {{"max_num_reorder_frames", 2}}}},
    {{.name = "coarse", .options = "--qp 40"},
     {.name = "fine", .options = "--qp 3"},
     {.name = "vbr", .options = "--bitrate 300k"},
     {.name = "cbr", .options = "--bitrate 300k --set bit_rate_mode=0", .evidence = {{"cbr_flag[0]", 1}}},
     {.name = "tight", .options = "--bitrate 300k --set max_frame_size=16k,8k,4k,6k"}},
    {{.name = "flat"},
     {.name = "scaling",
      .options = custom_scaling_lists(),
      .evidence = {{"seq_scaling_matrix_present_flag", 1}}}},
    {{.name = "free"},
     {.name = "constrained",
      .options = "--set air_flag=1",
      .evidence = {{"constrained_intra_pred_flag", 1}}}},
    {{.name = "level0", .options = "--performance 0"},
     {.name = "level9", .options = "--performance 9"},
     {.name = "level15", .options = "--performance 15"}},
    {{.name = "1thread", .options = "--threads 1"}, {.name = "8threads", .options = "--threads 8"}},
};

// Merges the tools of each row from cover_pairs into one stream. All combinations of the eleven
// groups would be 172800 streams, while pairs can't need fewer than 30, the product of the two
// largest groups, 5 clips and 6 formats.
std::vector<Tool> combinations() {
  std::vector<size_t> sizes;
  for (const std::vector<Tool>& group : kTools) sizes.push_back(group.size());
  std::vector<Tool> all;
  for (const std::vector<size_t>& row : cover_pairs(sizes)) {
    Tool together;
    for (size_t group = 0; group < row.size(); ++group) {
      // A row holds one index for each group, in the order in which the sizes were collected
      // above.
      const Tool& tool = kTools[group][row[group]];
      together.name += (group == 0 ? "" : "_") + tool.name;
      // Nothing is put between the parts, so a clip of the first group has to end with a space and
      // come before the sample format: "motion 176x144 18 " and "420p9" become "motion 176x144 18
      // 420p9". The other groups add nothing.
      together.clip += tool.clip;
      together.options += " " + tool.options;
      // The stream has to show the evidence of every tool in its row. A tool without a telling
      // header element, such as a qp, adds none.
      together.evidence.insert(together.evidence.end(), tool.evidence.begin(), tool.evidence.end());
    }
    all.push_back(together);
  }
  return all;
}

class Tools : public testing::TestWithParam<Tool> {};

// The evidence goes along with the options, so that a tool which was silently left out can't pass
// just because the pictures match.
TEST_P(Tools, DecodeToWhatWasCoded) {
  EXPECT_TRUE(closes_loop(GetParam().clip, GetParam().options, GetParam().evidence));
}

// GoogleTest wants unique names of letters, digits and underscores, so the names in kTools must
// keep to these. Each row brings at least one new pair, so no two rows choose the same tools.
INSTANTIATE_TEST_SUITE_P(Pairs, Tools, testing::ValuesIn(combinations()),
                         [](const auto& info) { return info.param.name; });

}  // namespace

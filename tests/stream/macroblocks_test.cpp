// What the decisions make of slices and macroblocks, seen from outside. Every stream also closes the loop.
#include <algorithm>
#include <cmath>
#include <set>

#include "stream/closed_loop.h"
#include "stream/reader/parsed_stream.h"
#include "stream/work_folder.h"

namespace h264out::test {
namespace {

// Each string begins with a space, so that they can be joined in any order. A reordering_delay of
// 1 leaves out B pictures, and 3 makes room for two of them between other pictures.
const std::string kNoB = " --set reordering_delay=1";
const std::string kTwoB = " --set adaptive_b_frames=0 --set reordering_delay=3";
const std::string kFields = " --structure 1 --set level_id=30", kMbaff = " --structure 2 --set level_id=30";
const std::string k10Bits = " --set profile_id=5 --set bit_depth_luma=10 --set bit_depth_chroma=10";
const std::string k422 = " --set profile_id=5 --set chroma_format=3";
const std::string kNoIntraInInter =
    " --set enable_inter_big=0 --set enable_inter_8x8=0 --set enable_inter_4x4=0";

// The first weight acts on the DC level and the others are 16, the flat value, so only the scale
// of DC changes.
std::string first_intra_weight(int weight) {
  return " --set use_scaling_matrix=1 --set scaling_list_present=1 --set intra_y_4x4_scaling_list=" +
         std::to_string(weight) + ",16,16,16,16,16,16,16,16,16,16,16,16,16,16,16";
}

CodedClip code(const std::string& clip, const std::string& options) {
  CodedClip coded;
  EXPECT_TRUE(closes_loop(clip, options + " --set write_settings_info=0", {}, &coded));
  return coded;
}

// The tests loop over the pictures, so an empty result would pass unseen if it did not fail here.
std::vector<ParsedPicture> parse(const std::string& clip, const std::string& options) {
  const std::vector<ParsedPicture> pictures = parse_stream(code(clip, options).stream);
  EXPECT_FALSE(pictures.empty());
  return pictures;
}

using Kind = bool (*)(const ParsedMb&);

// The share of macroblocks of a kind in pictures of one type.
double share(const std::vector<ParsedPicture>& pictures, SliceType type, Kind kind) {
  double found = 0, all = 0;
  for (const ParsedPicture& picture : pictures) {
    if (picture.type != type) continue;
    found += std::count_if(picture.mbs.begin(), picture.mbs.end(), kind);
    all += picture.mbs.size();
  }
  // Where no picture has the type, 0 / 0 gives NaN, which fails both comparisons in the test, even
  // for a share that should be 0.
  return found / all;
}

// In P pictures the types 0 to 3 are 16x16, 16x8, 8x16 and 8x8. In B pictures 0 is direct, 1 to 3
// are 16x16 from list 0, list 1 or both, and 22 is 8x8. Skipped macroblocks send no type and are
// left out.
template <int kType>
bool has_type(const ParsedMb& mb) {
  return !mb.skip && mb.mb_type == kType;
}
// B types 4 to 21 are halves: the even ones 16x8 and the odd ones 8x16.
template <int kParity>
bool has_b_halves(const ParsedMb& mb) {
  return mb.mb_type >= 4 && mb.mb_type <= 21 && mb.mb_type % 2 == kParity;
}
bool has_both_lists(const ParsedMb& mb) {
  return mb.mb_type == 3 || (mb.mb_type >= 12 && mb.mb_type <= 21);
}
bool is_skipped(const ParsedMb& mb) {
  return mb.skip;
}
bool is_intra(const ParsedMb& mb) {
  return mb.intra();
}
bool is_field(const ParsedMb& mb) {
  return mb.field;
}
bool is_intra_16x16(const ParsedMb& mb) {
  return mb.kind == ParsedMb::kI16x16;
}
template <int kSize>
bool is_intra_nxn(const ParsedMb& mb) {
  return mb.kind == ParsedMb::kINxN && mb.transform_8x8 == (kSize == 8);
}
// The low four bits of cbp stand for luma. Without luma levels the size of the transform says
// nothing about the residual.
template <int kSize>
bool has_inter_levels(const ParsedMb& mb) {
  return !mb.intra() && (mb.cbp & 15) != 0 && mb.transform_8x8 == (kSize == 8);
}
bool has_parts(const ParsedMb& mb) {
  return !mb.intra() && mb.mb_type != 0;
}
template <int kRef>
bool has_reference(const ParsedMb& mb) {
  return std::count(mb.ref_idx[0], mb.ref_idx[0] + 4, kRef) != 0;
}
// Whether a vector of the macroblock is not a multiple of kUnit. Its difference shows that: predictors are
// multiples if all vectors are.
template <int kUnit>
bool is_finer_than(const ParsedMb& mb) {
  // Differences are in quarter samples: 2 is a half sample, so it is finer than 4 but not finer
  // than 2. Only one difference of list 0 is looked at, so the share found is a lower bound.
  return mb.mvd[0][0][0] % kUnit != 0 || mb.mvd[0][0][1] % kUnit != 0;
}

// Both limits are inclusive. The upper one is 1 by default, so a lone number asks for a minimum,
// and 0, 0 forbids the kind.
struct Share {
  const char* name;
  SliceType type;
  Kind kind;
  double least, most = 1;
};

// The name becomes part of the test's name, so it may hold only letters, digits and underscores.
struct Case {
  std::string name, clip, options;
  std::vector<Share> shares = {};

  // Makes GoogleTest print the name of a failing case, not the raw bytes of the object.
  friend std::ostream& operator<<(std::ostream& out, const Case& c) { return out << c.name; }
};

const auto kCaseName = [](const auto& info) { return info.param.name; };
// Asks for at least one macroblock: even among the 2772 macroblocks of seven 352x288 pictures, a
// single one is a share of 0.0004.
constexpr double kSome = 1e-6;

const std::vector<Share> kEveryKind = {
    {"intra 8x8", kSliceI, is_intra_nxn<8>, kSome}, {"intra 4x4", kSliceI, is_intra_nxn<4>, kSome},
    {"P intra", kSliceP, is_intra, kSome},          {"P 16x16", kSliceP, has_type<0>, kSome},
    {"P 16x8", kSliceP, has_type<1>, kSome},        {"P 8x16", kSliceP, has_type<2>, kSome},
    {"P 8x8", kSliceP, has_type<3>, kSome},         {"B skip", kSliceB, is_skipped, kSome},
    {"B direct", kSliceB, has_type<0>, kSome},      {"B list 0", kSliceB, has_type<1>, kSome},
    {"B list 1", kSliceB, has_type<2>, kSome},      {"B both lists", kSliceB, has_both_lists, kSome},
    {"B 16x8", kSliceB, has_b_halves<0>, kSome},    {"B 8x16", kSliceB, has_b_halves<1>, kSome},
    {"B 8x8", kSliceB, has_type<22>, kSome},        {"quarter samples", kSliceP, is_finer_than<2>, 0.1}};

// The limits of a case work together. HalfSamples wants a tenth of the macroblocks with
// differences off whole positions and none off half ones. ConstrainedIntraInMbaff wants field
// pairs between 0.2 and 0.8, so that both kinds of pairs meet. OnlyIntra4x4 wants a share of 1,
// which a single other macroblock breaks.
const Case kKinds[] = {
    {"AllAtLevel9", "tiles 352x288 7", "--qp 24 --performance 9" + kTwoB, kEveryKind},
    {"AllAtLevel15", "tiles 240x192 7", "--qp 20 --performance 15" + kTwoB, kEveryKind},
    {"HalfSamples",
     "tiles 176x144 3",
     "--qp 24 --set me_subpel_mode=1" + kNoB,
     {{"half", kSliceP, is_finer_than<4>, 0.1}, {"quarter", kSliceP, is_finer_than<2>, 0, 0}}},
    {"WholeSamples",
     "tiles 176x144 3",
     "--qp 24 --set me_subpel_mode=0" + kNoB,
     {{"fractions", kSliceP, is_finer_than<4>, 0, 0}}},
    {"NoPartitions",
     "tiles 176x144 3",
     "--qp 24 --set inter_search_shape=0" + kNoB,
     {{"parts", kSliceP, has_parts, 0, 0}}},
    {"ThreeReferences",
     "grain 176x144 8",
     "--qp 20 --set num_reference_frames=3" + kNoB,
     {{"second", kSliceP, has_reference<1>, 0.01}, {"third", kSliceP, has_reference<2>, kSome}}},
    {"AllReferencesOfBPictures",
     "grain 176x144 10",
     "--qp 20 --set num_reference_frames=4 --set fast_multi_ref_me=0" + kTwoB,
     {{"second", kSliceB, has_reference<1>, 0.01}, {"third", kSliceB, has_reference<2>, kSome}}},
    {"BothTransformsInHighProfile",
     "motion 176x144 4",
     "--qp 24 --performance 4 --set profile_id=3" + kNoB,
     {{"4x4", kSliceP, has_inter_levels<4>, 0.05}, {"8x8", kSliceP, has_inter_levels<8>, 0.05}}},
    {"Intra4x4InPPicturesAtLevel4",
     "cuts 176x144 7",
     "--qp 24 --performance 4 --set vcsd_mode=0" + kNoB,
     {{"4x4", kSliceP, is_intra_nxn<4>, 0.01}}},
    {"NoIntra4x4InPPictures",
     "cuts 176x144 7",
     "--qp 24 --performance 4 --set vcsd_mode=0 --set enable_inter_4x4=0" + kNoB,
     {{"4x4", kSliceP, is_intra_nxn<4>, 0, 0}, {"8x8", kSliceP, is_intra_nxn<8>, 0.01}}},
    {"StillPictureAtLevel0",
     "still 352x288 4",
     "--qp 30 --performance 0" + kTwoB,
     {{"P skip", kSliceP, is_skipped, 0.5}, {"B skip", kSliceB, is_skipped, 0.5}}},
    // The loop filter needs the QP that whole rows without levels take over from the row above.
    {"RowsWithoutLevelsUnderMasking",
     "still 352x288 6",
     "--qp 46 --set adaptive_quant_strength=100,100,100" + kNoB,
     {{"P skip", kSliceP, is_skipped, 0.5}}},
    {"OnlyIntra16x16",
     "motion 96x96 1",
     "--qp 24 --set enable_intra_8x8=0 --set enable_intra_4x4=0",
     {{"16x16", kSliceI, is_intra_16x16, 1}}},
    {"OnlyIntra4x4",
     "patch 96x96 1",
     "--qp 24 --set enable_intra_big=0 --set enable_intra_8x8=0",
     {{"4x4", kSliceI, is_intra_nxn<4>, 1}}},
    // At this QP, FFmpeg's H.264 decoder (seen in 5.1) drops bits of the DC levels of a whole macroblock.
    {"NoIntra16x16WithAnOddLargeScale",
     "fields 176x144 1",
     "--qp 25 --set enable_intra_8x8=0 --set enable_intra_4x4=0" + first_intra_weight(47),
     {{"16x16", kSliceI, is_intra_16x16, 0, 0}}},
    {"Intra16x16WithAnEvenLargeScale",
     "fields 176x144 1",
     "--qp 25 --set enable_intra_8x8=0 --set enable_intra_4x4=0" + first_intra_weight(254),
     {{"16x16", kSliceI, is_intra_16x16, 1}}},
    {"NoIntraAfterACut",
     "cuts 96x96 7",
     "--qp 24 --set vcsd_mode=0" + kTwoB + kNoIntraInInter,
     {{"P intra", kSliceP, is_intra, 0, 0}, {"B intra", kSliceB, is_intra, 0, 0}}},
    {"FieldPairsInAnInterlacedPan",
     "fields 176x160 4",
     "--qp 24" + kMbaff + kTwoB,
     {{"I", kSliceI, is_field, 0.3}, {"P", kSliceP, is_field, 0.3}, {"B", kSliceB, is_field, 0.3}}},
    {"FramePairsInAProgressivePan",
     "motion 176x160 3",
     "--qp 24" + kMbaff + kNoB,
     {{"I", kSliceI, is_field, 0, 0.2}, {"P", kSliceP, is_field, 0, 0.2}}},
    // Pairs of both kinds side by side, with inter macroblocks among the intra ones.
    {"ConstrainedIntraInMbaff",
     "torn 352x288 6",
     "--qp 28 --set air_flag=1" + kMbaff + kTwoB,
     {{"field", kSliceP, is_field, 0.2, 0.8}, {"intra", kSliceP, is_intra, 0.1, 0.9}}},
    {"ConstrainedIntraInMbaff422",
     "torn 176x160 4 422p10",
     "--qp 28 --set air_flag=1 --performance 13 --set slice_arg=2" + kMbaff + kNoB + k10Bits + k422,
     {{"field", kSliceP, is_field, 0.2, 0.8}, {"intra", kSliceP, is_intra, 0.1, 0.9}}},
    // In the first and the last row, chroma from the other field lies beyond the picture.
    {"FieldPairsWithoutSearch",
     "torn 704x64 6",
     "--qp 33 --performance 0 --set search_range=0" + kMbaff + kNoB,
     {{"other field", kSliceP, has_reference<1>, 0.02}}},
    {"FieldPairsWithoutRoom",
     "torn 704x32 4",
     "--qp 33" + kMbaff + kNoB,
     {{"field", kSliceP, is_field, 0.2}}},
    // Two fields in each list, of which list 1 must not be left without a match.
    {"ConstrainedListsOfFields",
     "fields 176x160 7",
     "--qp 24 --set constrained_ref_list=1" + kFields + kTwoB,
     {{"list 1", kSliceB, has_type<2>, 0.01}}},
};

class Kinds : public testing::TestWithParam<Case> {};

TEST_P(Kinds, HaveTheirShare) {
  const std::vector<ParsedPicture> pictures = parse(GetParam().clip, GetParam().options);
  for (const Share& expected : GetParam().shares) {
    const double found = share(pictures, expected.type, expected.kind);
    EXPECT_GE(found, expected.least) << expected.name;
    EXPECT_LE(found, expected.most) << expected.name;
  }
}

INSTANTIATE_TEST_SUITE_P(Macroblocks, Kinds, testing::ValuesIn(kKinds), kCaseName);

const Case kThreadCases[] = {
    {"Level0", "motion 352x288 6", "--performance 0"},
    {"Level9", "cuts 352x288 8", "--performance 9 --set air_mode=2 --set adaptive_quant_strength=30,30,30"},
    {"FieldsWithTrialCoding", "fields 176x192 5", "--performance 11 --set slice_arg=2" + kFields},
    {"MbaffAtLevel15", "torn 176x192 4 422p10", "--performance 15" + kMbaff + k10Bits + k422},
};

class Threads : public testing::TestWithParam<Case> {};

TEST_P(Threads, DoNotChangeTheStream) {
  const std::string options = GetParam().options + " --qp 26 --threads ";
  EXPECT_TRUE(code(GetParam().clip, options + "1").stream == code(GetParam().clip, options + "8").stream);
}

INSTANTIATE_TEST_SUITE_P(Macroblocks, Threads, testing::ValuesIn(kThreadCases), kCaseName);

// With one thread the loop filter is done before the slices are written; with eight, rows race.
TEST(Slices, BeginWhereTheTypeSays) {
  // The picture is divided evenly, rounding down: 720 lines are 45 rows, and 45 * i / 4 gives 0,
  // 11, 22 and 33. With MBAFF, first_mb_in_slice counts pairs, so 576 lines are 18 rows of pairs,
  // and slices begin at 0, 4, 9 and 13. The units 360 and 306 are not whole rows: 80 * 45
  // macroblocks and 90 * 34 pairs are cut into ten equal parts, within a row where need be.
  const struct {
    const char *clip, *options;
    int unit;  // macroblocks or pairs
    std::vector<int> firsts;
  } kCases[] = {
      {"motion 64x720 3", "--qp 30 --set slice_arg=4 --threads 1", 4, {0, 11, 22, 33}},
      {"torn 64x576 3", "--qp 30 --set slice_arg=4 --structure 2 --set level_id=30", 4, {0, 4, 9, 13}},
      {"motion 1280x720 1 422p10 50:1", "--type 19 --threads 8", 360, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
      {"torn 1440x1080 1 420p10", "--type 18 --structure 2 --threads 8", 306, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
      {"ramp 2048x1080 1 422p10", "--type 104 --performance 0", 128, {0, 8, 17, 25, 34, 42, 51, 59}},
  };
  for (const auto& c : kCases)
    for (const ParsedPicture& picture : parse(c.clip, c.options)) {
      ASSERT_EQ(picture.slices.size(), c.firsts.size()) << c.options;
      for (size_t i = 0; i < c.firsts.size(); ++i)
        EXPECT_EQ(static_cast<int>(picture.slices[i].first_mb_in_slice), c.firsts[i] * c.unit) << c.options;
    }
}

TEST(Slices, SayTheAdaptiveFilterOffsetsOnce) {
  for (const ParsedPicture& picture :
       parse("motion 96x96 3",
             "--qp 30 --set adaptive_deblocking=1 --set deblocking_alphaC0_offset=0"
             " --set deblocking_beta_offset=2")) {
    // Both lie 3 below the settings 0 and 2. Adding the adaptive part twice would give -6 and -4.
    EXPECT_EQ(picture.slices[0].slice_alpha_c0_offset_div2, -3);
    EXPECT_EQ(picture.slices[0].slice_beta_offset_div2, -1);
  }
}

double size_ratio(const std::string& clip, const std::string& options, const std::string& a,
                  const std::string& b) {
  // Above 1, the stream with a is the larger one. All other options are the same, so the
  // difference comes from this setting.
  return static_cast<double>(code(clip, options + " --set " + a).stream.size()) /
         static_cast<double>(code(clip, options + " --set " + b).stream.size());
}

TEST(Macroblocks, SettingsChangeTheSize) {
  EXPECT_GT(size_ratio("motion 176x144 7", "--qp 24", "me_subpel_mode=0", "me_subpel_mode=2"), 1.05);
  // Where only a difference from 1 is asked, the test shows that the setting reaches the coded
  // data, not which way it moves the size.
  EXPECT_NE(size_ratio("motion 176x144 4", "--qp 24", "fast_rd_optimization=0", "fast_rd_optimization=1"), 1);
  EXPECT_NE(size_ratio("grain 176x144 4", "--qp 24", "quant_mode=0", "quant_mode=2"), 1);
  EXPECT_NE(size_ratio("grain 176x144 4", "--qp 24", "grain_opt_strength=100", "grain_opt_strength=0"), 1);
  EXPECT_LT(size_ratio("grain 176x144 4", "--qp 20", "denoise_strength_y=50", "denoise_strength_y=0"), 0.9);
  EXPECT_LT(size_ratio("grain 176x144 4", "--qp 20", "denoise_strength_c=50", "denoise_strength_c=0"), 0.97);
  // Macroblocks at the border may stand still.
  EXPECT_LT(size_ratio("still 176x144 8", "--qp 24" + kFields, "out_of_pic_mvs=0", "out_of_pic_mvs=1"), 1.2);
}

// A macroblock without levels normally sends no mb_qp_delta and takes over the QP of the one
// before, so it would say nothing about the choice made for it.
std::set<int> sent_qps(const ParsedPicture& picture) {
  std::set<int> qps;
  for (const ParsedMb& mb : picture.mbs)
    if (mb.cbp != 0) qps.insert(mb.qp);
  return qps;
}

TEST(Macroblocks, FollowTheQpMap) {
  for (const std::string& structure : {std::string(), kFields, kMbaff}) {
    const std::string clip = "torn 176x160 2", options = "--qp 24" + structure;
    for (const ParsedPicture& picture : parse(clip, options + " --set adaptive_quant_strength=50,50,50"))
      EXPECT_GE(sent_qps(picture).size(), 3u) << structure;
    for (const ParsedPicture& picture : parse(clip, options + " --set adaptive_quant_strength=0,0,0"))
      EXPECT_EQ(sent_qps(picture), std::set<int>{24}) << structure;
  }
}

TEST(Macroblocks, StayBelowTheLargestSize) {
  const struct {
    std::string colour, options;
  } kFormats[] = {{"420", ""}, {"422p10", k10Bits + k422 + kMbaff}};
  for (const auto& format : kFormats)
    for (const std::string level : {"0", "9", "13"})
      for (const std::string cabac : {"0", "1"}) {
        const std::string options =
            "--qp 0 --performance " + level + " --set entropy_coding_mode=" + cabac + format.options;
        SCOPED_TRACE(options);
        for (const ParsedPicture& picture : parse("patch 128x256 2 " + format.colour, options)) {
          for (const ParsedMb& mb : picture.mbs) ASSERT_LE(mb.bits, picture.max_mb_bits);
          // The picture is coded at QP 0, yet more than one QP is sent: some macroblocks had to be
          // coarser to keep the limit, which shows that the clip does reach it.
          EXPECT_EQ(picture.qp, 0);
          EXPECT_GT(sent_qps(picture).size(), 1u);
        }
      }
}

// Rate control has bits to spare here, and tries the QPs at which modelled rates are too low.
TEST(Macroblocks, StayBelowTheLargestSizeWithModelledRates) {
  for (const std::string level : {"1", "4"})
    for (const ParsedPicture& picture : parse("patch 144x40 12 420 30000:1001", "--performance " + level))
      for (const ParsedMb& mb : picture.mbs) ASSERT_LE(mb.bits, picture.max_mb_bits) << "level " << level;
}

// The QP of a refreshed row lies further from that of its neighbours than mb_qp_delta reaches.
TEST(Macroblocks, WrapLargeStepsOfTheQp) {
  for (const std::string cabac : {"0", "1"}) {
    const auto pictures = parse("motion 96x96 3",
                                "--qp 4 --set air_mode=1 --set air_qp_offset=1 --set min_quant=40"
                                " --set entropy_coding_mode=" +
                                    cabac + kNoB);
    const std::set<int> qps = sent_qps(pictures.at(1));
    // The refreshed row goes to 40 by min_quant while the others stay at 4. mb_qp_delta reaches
    // from -26 to 25 and the sum is taken modulo 52, so a step of 36 is sent as -16: (4 - 16 + 52)
    // % 52 = 40.
    EXPECT_GT(*qps.rbegin() - *qps.begin(), 26);
  }
}

TEST(Macroblocks, AreAllSkippedWhenTheBufferStarves) {
  for (const std::string& structure : {std::string(), kFields, kMbaff}) {
    std::set<SliceType> skipped;
    for (const ParsedPicture& picture :
         parse("cuts 352x288 16",
               "--bitrate 4k --set bit_rate_mode=0 --set bit_rate_buffer_size=8k"
               " --set vcsd_mode=0" +
                   kTwoB + structure)) {
      // Pictures that still have something coded are passed over; what counts is that the starved
      // buffer forces some P and some B pictures to be skipped whole.
      if (!std::all_of(picture.mbs.begin(), picture.mbs.end(), is_skipped)) continue;
      skipped.insert(picture.type);
      EXPECT_LT(picture.bytes, 40u);  // that is enough for a table of weights, too
    }
    EXPECT_EQ(skipped, (std::set{kSliceP, kSliceB})) << structure;
  }
}

// No other macroblock is intra here, so a picture shows exactly its band.
TEST(IntraRefresh, TravelsOverThePicture) {
  // A picture of 64x96 has six rows, so a period of 6 is one band for the whole height; 64x128 has
  // eight, so a period of 4 gives two bands at once. For fields, rows are those of a field, and
  // 64x128 has four.
  const struct {
    std::string clip, options;
    int height, period;  // the rows of the band, and how many rows further it comes again
    int step;
    int fields = 1;  // that share a band
    int unit = 1;    // rows that are refreshed together, which their first one decides
  } kCases[] = {
      {"motion 64x96 20", "--qp 30 --set air_mode=1" + kTwoB, 1, 6, 1},
      {"motion 32x720 11", "--qp 30 --set air_mode=3" + kNoB, 6, 48, 6},
      {"motion 64x128 6", "--qp 30 --set air_mode=4" + kNoB, 1, 4, 1},
      {"motion 32x768 8", "--qp 30 --set air_mode=4" + kNoB, 1, 6, 1},
      {"motion 64x128 5", "--qp 30 --set air_mode=4 --set air_split_frequency=3" + kNoB, 1, 3, 1},
      {"motion 64x96 8", "--qp 30 --set air_mode=4 --set air_split_frequency=20" + kNoB, 1, 6, 1},
      {"torn 64x128 6", "--qp 30 --set air_mode=2" + kNoB + kMbaff, 2, 8, 2},
      {"torn 64x128 6", "--qp 30 --set air_mode=4" + kNoB + kMbaff, 1, 4, 1, 1, 2},
      {"fields 64x128 6", "--qp 30 --set air_mode=1" + kNoB + kFields, 1, 4, 1, 2},
      // Pictures are coded again while later ones are on their way.
      {"grain 64x96 14",
       "--bitrate 300k --set max_frame_size=8k,3k,3k,3k --set num_parallel_pics=4 --set air_mode=1" + kNoB, 1,
       6, 1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.options);
    int references = 0;
    for (const ParsedPicture& picture : parse(c.clip, c.options + " --set vcsd_mode=0" + kNoIntraInInter)) {
      // With a step of 6 and a period of 48, nine references give 54 % 48 = 6, so the band is back
      // at row 6. Two fields of a frame share references / 2 and with it their band.
      const int first = references / c.fields * c.step % c.period;
      for (int address = 0; picture.type != kSliceI && address < std::ssize(picture.mbs); ++address) {
        // Rows are rounded down to the first of their unit. With units of 2 and a period of 4,
        // rows 2 and 3 both become 2, and 6 and 7 too; when first is 1 or 3, nothing matches and
        // no row is refreshed.
        const int row = picture.row_of(address) / c.unit * c.unit % c.period;
        // Holds in both directions: a missing row fails as well as an intra macroblock elsewhere
        // or in a picture that is not used for reference.
        ASSERT_EQ(picture.mbs[address].intra(), picture.reference && row >= first && row < first + c.height)
            << "macroblock " << address << " after " << references << " references";
      }
      references += picture.reference;
    }
    // The band must have passed the end of a period, or its return to the top would go untested.
    EXPECT_GT(references / c.fields * c.step, c.period);
  }
}

TEST(IntraRefresh, HasItsOwnQp) {
  // 24 - 7 gives 17, which min_quant raises to 19. In the second picture the band is at row 1,
  // after the one reference before.
  const std::string options = "--qp 24 --set air_mode=1 --set air_qp_offset=-7 --set min_quant=19" + kNoB;
  const ParsedPicture picture = parse("grain 96x96 2", options).at(1);
  for (int address = 0; address < std::ssize(picture.mbs); ++address) {
    if (picture.mbs[address].cbp == 0) continue;
    EXPECT_EQ(picture.mbs[address].qp, picture.row_of(address) == 1 ? 19 : 24);
  }
  EXPECT_EQ(sent_qps(picture).size(), 2u);
}

// Wide samples are two bytes, the lower first: 0x90, 0x01 gives 144 + 256 = 400. The size must
// then be even.
std::vector<int> samples_of(const std::string& bytes, bool wide) {
  std::vector<int> samples;
  for (size_t i = 0; i < bytes.size(); i += 1 + wide)
    samples.push_back(static_cast<uint8_t>(bytes[i]) + (wide ? static_cast<uint8_t>(bytes[i + 1]) << 8 : 0));
  return samples;
}

TEST(Samples, NearBlackBecomeBlack) {
  // Returns the largest of the 64 * 64 luma samples that the picture begins with; chroma follows
  // them and is left out.
  const auto brightest = [](const std::string& colour, const std::string& options) {
    const std::vector<int> samples =
        samples_of(code("dark 64x64 1 " + colour, "--qp 10 " + options).pictures, colour != "420");
    return *std::max_element(samples.begin(), samples.begin() + std::min<size_t>(64 * 64, samples.size()));
  };
  // Shows that the clip is not black from the start, or the next checks would prove nothing.
  EXPECT_GT(brightest("420", ""), 20);
  EXPECT_NEAR(brightest("420", "--set black_norm_level=24"), 16, 1);
  // Black is 16 at eight bits and four times that, 64, at ten.
  EXPECT_NEAR(brightest("420p10", "--set black_norm_level=99" + k10Bits), 64, 2);
}

// Denoising brings a clip with grain nearer to the one without.
TEST(Samples, LoseTheirGrain) {
  const auto pictures = [](const std::string& clip, const std::string& strength) {
    return samples_of(code(clip + " 176x144 2", "--qp 10 --set denoise_strength_y=" + strength).pictures,
                      false);
  };
  const std::vector<int> clean = pictures("motion", "0");
  const auto error = [&](const std::vector<int>& samples) {
    double sum = 0;
    for (int i = 0; i < 176 * 144; ++i) sum += std::pow(samples[i] - clean[i], 2);
    return sum;
  };
  EXPECT_LT(error(pictures("grain", "50")), 0.8 * error(pictures("grain", "0")));
}

TEST(Samples, OfTenBitsKeepTheirLowBits) {
  const std::vector<int> samples =
      samples_of(code("ramp 256x32 3 420p10", "--qp 0" + k10Bits).pictures, true);
  ASSERT_EQ(samples.size(), 3 * 256 * 32 * 3 / 2u);
  int exact = 0;
  // Along a row the ramp climbs by one every 16 samples, from 400 to 415. Of these 16 values only
  // 400, 404, 408 and 412 have no low bits, which is the quarter named below.
  for (int i = 0; i < 256 * 32; ++i) exact += samples[i] == 400 + i % 256 / 16;
  EXPECT_GT(exact, 256 * 32 / 2);  // a quarter would be, if these bits were lost
}

// The decoder refuses such streams, so they are read back, and the reconstruction is held against the clip.
TEST(Samples, MayDifferInDepthBetweenLumaAndChroma) {
  for (const auto& [luma, chroma] : {std::pair(8, 10), std::pair(10, 8)}) {
    const WorkFolder folder;
    std::string messages;
    ASSERT_TRUE(folder.run(MAKE_CLIP " still 64x64 4 420p10 | tee clip.y4m | timeout 120 " H264ENC
                                     " --qp 16 --set profile_id=4 --set bit_depth_luma=" +
                               std::to_string(luma) + " --set bit_depth_chroma=" + std::to_string(chroma) +
                               kTwoB + " - stream.264 --recon recon.yuv",
                           messages))
        << messages;
    EXPECT_EQ(parse_stream(folder.read("stream.264")).size(), 4u);
    constexpr int kSamples = 64 * 64 * 3 / 2;
    const std::string clip = folder.read("clip.y4m");
    // The clip stands still, so its last picture serves for all four. Taken from the end of the
    // file, its two bytes a sample need no parsing of headers.
    const std::vector<int> source = samples_of(clip.substr(clip.size() - 2 * kSamples), true);
    const std::vector<int> recon = samples_of(folder.read("recon.yuv"), true);
    ASSERT_EQ(recon.size(), 4u * kSamples);
    // Luma and chroma are both compared on the ten-bit scale of the clip, also the one coded with
    // eight bits. Left at eight bits, a sample of 400 would be 100 and far out of reach.
    for (int i = 0; i < 4 * kSamples; ++i) ASSERT_NEAR(recon[i], source[i % kSamples], 48) << i;
  }
}

}  // namespace
}  // namespace h264out::test

// Tests what frames become, from the headers of whole streams: types, order, weights, quantisers and sizes.
#include <algorithm>
#include <numeric>
#include <vector>

#include "stream/clips.h"
#include "stream/closed_loop.h"
#include "stream/decoder.h"
#include "stream/header_trace.h"

namespace {

using Values = std::vector<int>;

// One run's coded bytes, with the headers that were traced from them. The tests read both through
// the methods below, so they judge pictures by syntax elements and sizes and not by samples.
struct Stream {
  std::string bytes, statistics;
  std::vector<TracedUnit> pictures;  // in coding order, of one slice each

  // The values of an element for each picture, from the slice header, or else from what comes before it.
  std::vector<int> each(const std::string& element) const {
    std::vector<int> values;
    for (const TracedUnit& picture : pictures)
      values.push_back(static_cast<int>(picture.slice(element, picture(element))));
    return values;
  }
  int count(const std::string& element) const {
    return static_cast<int>(std::ranges::count_if(each(element), [](int value) { return value != 0; }));
  }
  std::string types() const {
    std::string all;
    // Slice types 5 to 9 mean the same as 0 to 4, with the promise that the whole picture has that
    // type. So 7 gives 7 % 5 = 2, an I, just as 2 does.
    for (const TracedUnit& picture : pictures) all += "PBI"[picture["slice_type"] % 5];
    return all;
  }
  double rate() const {
    // Bits per second, if 25 pictures make a second: 200,000 bytes in 400 pictures are 8 * 25 *
    // 200,000 / 400 = 100,000. In a field stream a picture is half a frame, so the caller has to
    // double the result. There must be at least one picture.
    return 8.0 * 25 * static_cast<double>(bytes.size()) / static_cast<double>(pictures.size());
  }
};

// Codes scenes and reads the stream, which is that of the second pass if there are two.
Stream code(const std::vector<std::string>& scenes, const std::string& options, bool two_passes = false) {
  const std::string encode = " && timeout 300 " H264ENC " " + options + " clip.y4m stream.264";
  // Both passes write stream.264, so what is read below comes from the last one. The statistics
  // are copied between the passes, which keeps them as the first pass left them.
  const std::string command =
      draw_scenes(scenes, "160x96") + " >clip.y4m" +
      (two_passes ? encode + " --pass 1 && cp stream.264.stats first.stats" + encode + " --pass 2" : encode);
  const WorkFolder folder;
  std::string output;
  // ASSERT_TRUE can't be used here, as it returns without a value. After a failed command the
  // function still goes on and returns a Stream, which is why tests check the number of pictures
  // before they index them.
  EXPECT_TRUE(folder.run(command, output)) << output;
  EXPECT_TRUE(decode(folder));
  const std::string bytes = folder.read("stream.264");
  return {bytes, folder.read("first.stats"), trace_units(bytes)};
}

// The options begin with a space because they are appended to others. Without B pictures the
// coding order is the display order, so an index into `pictures` is also the number of a frame.
const std::string kNoB = " --set reordering_delay=1";
const std::string kFast = " --performance 3";

TEST(Pictures, ACutBeginsWithAnIntraPictureAndAFlashDoesNot) {
  const Stream stream = code({"still 4", "noise 1", "still 3", "cuts 9"}, "--qp 30" + kNoB);
  EXPECT_EQ(stream.types(), "IPPPPPPPPPPPPIPPP");
}

TEST(Pictures, OfAPyramidComeBeforeThoseThatReferToThem) {
  const Stream stream =
      code({"motion 9"},
           "--qp 30 --set adaptive_b_frames=0 --set reordering_delay=8 --set b_slice_reference=1"
           " --set b_slice_pyramid=1 --set num_reference_frames=4");
  // The count rises by 2 for a frame, so the coding order is frame 0, 8, 4, 2, 1, 3, 6, 5, 7: the
  // far end first, then the middle of each gap before its neighbours.
  EXPECT_EQ(stream.each("pic_order_cnt_lsb"), Values({0, 16, 8, 4, 2, 6, 12, 10, 14}));
  std::string references;
  // A nal_ref_idc other than 0 marks a picture that others may refer to. Here these are frames 0,
  // 8, 4, 2 and 6; the odd frames are the leaves of the pyramid.
  for (const int importance : stream.each("nal_ref_idc")) references += importance != 0 ? 'r' : '-';
  EXPECT_EQ(references, "rrrr--r--");
}

TEST(Pictures, HaveSeveralReferences) {
  const Stream stream = code({"motion 5"}, "--qp 30 --set num_reference_frames=3" + kNoB);
  EXPECT_EQ(stream.pictures.at(0)["num_ref_idx_l0_default_active_minus1"], 2);
  // The default is three references, but picture 1 has one before it and picture 2 has two, so
  // these override it. Picture 0 is intra coded and has no such flag, which reads as 0.
  EXPECT_EQ(stream.each("num_ref_idx_active_override_flag"), Values({0, 1, 1, 0, 0}));
  EXPECT_EQ(stream.pictures.at(2)["num_ref_idx_l0_active_minus1"], 1);
}

TEST(Pictures, AtTheEndKeepTheirPlaces) {
  EXPECT_EQ(code({"motion 1"}, "").each("pic_order_cnt_lsb"), Values({0}));
  EXPECT_EQ(code({"motion 2"}, "").each("pic_order_cnt_lsb"), Values({0, 2}));
  // The last frame is coded before the B picture in front of it. In a clip of two frames there is
  // nothing between the ends, so the order stays 0, 2.
  EXPECT_EQ(code({"motion 3"}, "").each("pic_order_cnt_lsb"), Values({0, 4, 2}));
  const Stream stream = code({"motion 68"}, "--qp 40 --set idr_interval=66" + kFast);
  ASSERT_EQ(stream.pictures.size(), 68u);
  // Type 5 is a slice of an IDR picture. It restarts the picture order count, so the single frame
  // after it has 2 and not 134.
  EXPECT_EQ(stream.pictures[66].slice["nal_unit_type"], 5);
  EXPECT_EQ(stream.pictures[67]["pic_order_cnt_lsb"], 2);
}

TEST(Pictures, OfFieldsComeInPairs) {
  for (const int bottom_first : {0, 1}) {
    // H.264 allows field coding from level 2.1 to 4.1 only, hence a level of 3 for so small a
    // picture.
    const Stream stream = code({"fields 2"}, "--qp 30 --structure 1 --set level_id=30 --set field_order=" +
                                                 std::to_string(bottom_first));
    EXPECT_EQ(stream.types(), "IPPP");
    EXPECT_EQ(stream.each("bottom_field_flag"),
              Values({bottom_first, !bottom_first, bottom_first, !bottom_first}));
  }
}

TEST(Pictures, FollowThePullDown) {
  const Stream stream = code({"motion 8 420 30000:1001"}, "--set video_pulldown_flag=1" + kNoB);
  // In pic_struct, 3 and 4 are two fields with the top or the bottom one first, and 5 and 6 repeat
  // the first field as a third. Four frames last 2 + 3 + 2 + 3 = 10 fields, and parity alternates
  // from frame to frame.
  EXPECT_EQ(stream.each("pic_struct"), Values({3, 5, 4, 6, 3, 5, 4, 6}));
  // The same cycle, begun one step later, with a frame of three fields.
  EXPECT_EQ(code({"motion 4 420 30000:1001"}, "--set video_pulldown_flag=2" + kNoB).each("pic_struct"),
            Values({5, 4, 6, 3}));
}

TEST(Weights, SaveBitsInFades) {
  const size_t without = code({"fade 20"}, "--qp 28 --set me_weighted_p_mode=0").bytes.size();
  const Stream in_p = code({"fade 20"}, "--qp 28");
  EXPECT_GE(in_p.count("luma_weight_l0_flag[0]"), 5);
  // At least a fifth must be saved. The product comes first because 8 / 10 alone is 0 in integers.
  EXPECT_LT(in_p.bytes.size(), without * 8 / 10);
  const Stream in_b = code({"fade 20"}, "--qp 28 --set me_weighted_b_mode=1");
  // Weights for list 1 exist in B slices only, so this count can't be met by P pictures.
  EXPECT_GE(in_b.count("luma_weight_l1_flag[0]"), 5);
  EXPECT_LT(in_b.bytes.size(), without * 8 / 10);
}

TEST(Weights, AreThoseOfTheDecoder) {
  const std::string options = "--qp 28 --set me_weighted_b_mode=1 ";
  const std::vector<HeaderElement> weights = {{"luma_weight_l0_flag[0]", 1}, {"luma_weight_l1_flag[0]", 1}};
  EXPECT_TRUE(closes_loop("fade 160x96 16", options, weights));
  EXPECT_TRUE(closes_loop("fade 160x96 16", options + "--structure 1 --set level_id=30", weights));
  EXPECT_TRUE(closes_loop("fade 160x96 16 420p10",
                          options + "--set profile_id=4 --set bit_depth_luma=10 --set bit_depth_chroma=10",
                          weights));
}

// In a pan the mean brightness changes, too, and now and then as it does in a fade.
TEST(Weights, StayOutOfAPan) {
  EXPECT_LE(code({"motion 60"}, "--qp 28").count("luma_weight_l0_flag[0]"), 3);
}

TEST(Rates, OfStillPicturesAreKeptConstantByFiller) {
  const Stream stream =
      code({"still 60"}, "--bitrate 2M --set bit_rate_mode=0 --set idr_interval=100" + kFast);
  ASSERT_EQ(stream.pictures.size(), 60u);
  // Filler is due only once the buffer would overflow, so the first 40 pictures are left out, and
  // so is the last one.
  for (size_t i = 40; i < 59; ++i) {
    EXPECT_TRUE(stream.pictures[i].has("ff_byte")) << i;
    // 2,000,000 bits a second over 25 pictures are 80,000 bits, or 10,000 bytes for each.
    EXPECT_NEAR(stream.pictures[i].size, 2'000'000 / 25 / 8, 20) << i;
  }
}

TEST(Rates, AreKeptOverAMinute) {
  const std::string options = "--bitrate 150k --set idr_interval=33" + kFast;
  EXPECT_NEAR(
      code({"motion 1500"},
           options + " --set bit_rate_mode=0 --set vbv_buffer_units=1 --set bit_rate_buffer_size=153600"
                     " --set vbv_buffer_fullness=15360 --set vbv_buffer_fullness_trg=153600")
          .rate(),
      150'000, 4500);
  // 1500 frames are a minute at 25 a second. The tolerance is 3% with bit_rate_mode=0 above, 5%
  // here and with short groups, and 2% with a second pass, which can plan from the statistics of
  // the first.
  EXPECT_NEAR(code({"motion 1500"}, options).rate(), 150'000, 7500);
  const std::string short_groups = "--bitrate 150k --set idr_interval=12 --set hrd_preview=0" + kFast;
  EXPECT_NEAR(code({"motion 1500"}, short_groups).rate(), 150'000, 7500);
  EXPECT_NEAR(code({"motion 1500"}, options, true).rate(), 150'000, 3000);
}

// The look-ahead finds no cost in a still scene, but its slice headers and second fields take bits.
TEST(Rates, RecoverFromStillScenes) {
  const std::string level = " --set level_id=30" + kFast;
  const Stream frames = code({"still 300", "motion 600"}, "--bitrate 75k" + level);
  // The average includes the still scene. If that took no bits at all, the 600 moving frames would
  // have to be coded at 75,000 * 900 / 600 = 112,500 bits a second to reach the target.
  EXPECT_NEAR(frames.rate(), 75'000, 7'500);
  const Stream fields = code({"still 300", "fields 600"}, "--bitrate 300k --structure 1" + level);
  // Each field counts as a picture in rate(), which therefore gives half of the real rate.
  EXPECT_NEAR(2 * fields.rate(), 300'000, 15'000);
}

// Quantisers are chosen before the sizes of the pictures in flight are known.
TEST(Rates, HardlyDependOnThePicturesInFlight) {
  const auto rate = [](const std::string& pictures) {
    return code({"motion 250"},
                "--bitrate 400k --set idr_interval=1 --set num_parallel_pics=" + pictures + kFast)
        .rate();
  };
  const double one_by_one = rate("1");
  // The two runs are compared with each other and not with the 400k that were asked for.
  EXPECT_NEAR(rate("4"), one_by_one, 0.01 * one_by_one);
}

TEST(Rates, OfASecondPassGoWhereTheyAreNeeded) {
  const auto bytes_of_hard_half = [](const Stream& stream) {
    // Pictures from 200 on belong to the tiles. The iterator is valid only for a longer stream, so
    // the sizes are asserted before this is called.
    return std::accumulate(stream.pictures.begin() + 200, stream.pictures.end(), size_t{0},
                           [](size_t sum, const TracedUnit& picture) { return sum + picture.size; });
  };
  const std::vector<std::string> scenes = {"still 200", "tiles 200"};
  const std::string options = "--bitrate 100k" + kFast;
  const Stream once = code(scenes, options), twice = code(scenes, options, true);
  ASSERT_EQ(once.pictures.size(), 400u);
  ASSERT_EQ(twice.pictures.size(), 400u);
  EXPECT_EQ(twice.statistics.size(), 8u + 72 * 400);
  // The length must be given, as the literal contains zero bytes: without it the string would end
  // after five characters.
  EXPECT_EQ(twice.statistics.substr(0, 8), std::string("AVCS\x07\0\x48\0", 8));
  EXPECT_NEAR(twice.rate(), 100'000, 2000);
  EXPECT_GT(bytes_of_hard_half(twice), bytes_of_hard_half(once));
  EXPECT_GT(bytes_of_hard_half(twice), twice.bytes.size() * 2 / 3);
}

// A second of noise can take most of the rate, so it is only worth a coarse quantiser.
TEST(Rates, OfASecondPassLeaveBitsBesideNoise) {
  const Stream stream = code({"tiles 200", "noise 25", "tiles 200"}, "--bitrate 140k" + kFast, true);
  ASSERT_EQ(stream.pictures.size(), 425u);
  EXPECT_NEAR(stream.rate(), 140'000, 2800);
  size_t noise = 0;
  // These are 25 of 425 pictures, one second of 17. Half of the stream is far more than their
  // share of the time, but still leaves as much for the tiles.
  for (size_t i = 200; i < 225; ++i) noise += stream.pictures[i].size;
  EXPECT_LT(noise, stream.bytes.size() / 2);
}

// The motion search of a fade reads references that are weighted for one picture at a time. The last but one
// picture is coded again after the last one has had them.
TEST(Weights, AreThoseOfAPictureThatIsCodedAgain) {
  const Stream stream = code({"fade 20"},
                             "--qp 22 --set max_frame_size=900k,6000,6000,6000"
                             " --set num_parallel_pics=4" +
                                 kNoB);
  ASSERT_EQ(stream.pictures.size(), 20u);
  // slice_qp_delta counts from a base in the parameter sets, so a larger delta means a coarser
  // quantiser as long as both pictures share that base.
  EXPECT_GT(stream.pictures[18]["slice_qp_delta"], stream.pictures[0]["slice_qp_delta"]);
  // The limit of 6000 bits is 750 bytes, so keeping to it isn't enough to pass.
  EXPECT_LT(stream.pictures[18].size, 600u);
}

TEST(Quantisers, ByRatioFollowTheContentSlowly) {
  const Stream stream = code({"still 15", "cuts 15"},
                             "--set bit_rate_mode=3 --set hrd_maintain=0 --set vcsd_mode=0" + kNoB + kFast);
  const std::vector<int> qps = stream.each("slice_qp_delta");
  ASSERT_EQ(stream.types(), "I" + std::string(29, 'P'));
  for (size_t i = 2; i < qps.size(); ++i) EXPECT_LE(std::abs(qps[i] - qps[i - 1]), 4) << i;
  // Picture 14 is the last still one. A rise of more than 4 takes at least two of the steps
  // allowed above.
  EXPECT_GT(qps.back(), qps[14] + 4);
}

TEST(Quantisers, ByRatioNeedNoPPictures) {
  const Stream stream = code({"motion 10"},
                             "--set bit_rate_mode=3 --set hrd_maintain=0 --set idr_interval=2"
                             " --set adaptive_b_frames=0 --set idr_frequency=0" +
                                 kFast);
  ASSERT_EQ(stream.types().substr(0, 5), "IIBIB");
  EXPECT_GT(26 + std::ranges::min(stream.each("slice_qp_delta")), 5);
}

TEST(Quantisers, RiseUntilPicturesFit) {
  const auto largest = [](const Stream& stream) {
    return 8 * std::ranges::max(stream.pictures, {}, &TracedUnit::size).size;
  };
  // Shows that the limits below have something to do: without them the largest picture has over
  // twice the 15,000 bits.
  ASSERT_GT(largest(code({"cuts 20"}, "--bitrate 500k")), 30'000u);
  EXPECT_LE(largest(code({"cuts 20"}, "--bitrate 500k --set max_frame_size=15k,15k,15k,15k")), 15'000u);
  // A picture is one slice here, so the limit for slices bounds pictures as well, with 1000 bits
  // allowed on top.
  EXPECT_LE(largest(code({"cuts 20"}, "--bitrate 500k --set max_slice_size=25k")), 25'000u + 1000);
}

// Level 3.1 allows 3600 macroblocks, compressed to at most a quarter of their samples (MinCR, A.3.3).
TEST(Quantisers, KeepPicturesWithinTheLevel) {
  const std::string stream =
      encode_clip("noise 1280x720 3", "--bitrate 14M --performance 0 --set level_id=31" + kNoB);
  // A 4:2:0 macroblock has 256 + 2 * 64 = 384 samples of 8 bits, which makes the limit 2,764,800
  // bits.
  EXPECT_LE(8 * trace_units(stream).at(0).size, 8u * 384 * 3600 / 4);
}

TEST(Quantisers, DoNotDependOnThreads) {
  for (const std::string mode : {"0", "2"}) {
    const std::vector<std::string> scenes = {"fade 40", "cuts 30", "motion 30"};
    // The number of pictures in flight is fixed, since it may change the quantisers; the number of
    // threads may not.
    const std::string options = "--bitrate 200k --set num_parallel_pics=3 --set bit_rate_mode=" + mode;
    // Compared inside EXPECT_TRUE, so that a failure doesn't print two whole streams.
    EXPECT_TRUE(code(scenes, options + " --threads 1").bytes == code(scenes, options + " --threads 8").bytes)
        << mode;
  }
}

}  // namespace

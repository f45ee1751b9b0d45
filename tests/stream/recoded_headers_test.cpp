// Tests the headers of streams that are coded again.
#include <gtest/gtest.h>
#include <h264out/encoder_settings.h>

#include <map>

#include "stream/clips.h"
#include "stream/header_trace.h"

namespace {

std::string recode(const std::string& stream, const std::string& options) {
  const WorkFolder folder;
  folder.write("stream.264", std::span(reinterpret_cast<const uint8_t*>(stream.data()), stream.size()));
  std::string messages;
  if (!folder.run("timeout 200 " H264ENC " --recode " + options + " stream.264 recoded.264", messages))
    throw std::runtime_error(messages);
  return folder.read("recoded.264");
}

// The buffer model has the new rate and its own times, not the input's.
TEST(RecodedHeaders, DescribeTheNewStream) {
  const int both = H264OUT_VUI_CUSTOM | H264OUT_VUI_TIMING | H264OUT_VUI_NAL_HRD | H264OUT_VUI_VCL_HRD;
  const std::string input =
      encode_clip("motion 176x144 50",
                  "--bitrate 600k --set hrd_maintain=1 --set reordering_delay=3 --set idr_interval=12"
                  " --set vui_presentation=" +
                      std::to_string(both));
  size_t idr_pictures = 0;
  const std::vector<TracedUnit> units = trace_units(recode(input, "--bitrate 300k"));
  EXPECT_EQ(units.size(), 50u);
  for (const TracedUnit& unit : units) {
    const bool idr = unit.count_of(5) == 1;
    idr_pictures += idr;
    EXPECT_EQ(unit.has("initial_cpb_removal_delay"), idr);
    EXPECT_TRUE(unit.has("cpb_removal_delay"));
    ASSERT_EQ(unit.has("bit_rate_value_minus1"), idr);
    if (!idr) continue;
    ASSERT_EQ(unit.all("bit_rate_value_minus1").size(), 2u);
    for (const int64_t value : unit.all("bit_rate_value_minus1"))
      EXPECT_NEAR(static_cast<double>((value + 1) << (6 + unit["bit_rate_scale"])), 3e5, 2e3);
  }
  EXPECT_GT(idr_pictures, 1u);
}

// Two streams of one picture are joined. Both give their IDR picture the same idr_pic_id, which is not
// allowed in one stream.
TEST(RecodedHeaders, FitTheEntropyCoderAndTheIdrPictureBefore) {
  const std::string one = encode_clip("motion 64x64 1", "--type 0");
  for (const int cabac : {0, 1}) {
    const std::vector<TracedUnit> units =
        trace_units(recode(one + one, "--bitrate 10M --set entropy_coding_mode=" + std::to_string(cabac)));
    ASSERT_EQ(units.size(), 2u);
    EXPECT_EQ(units[0]["entropy_coding_mode_flag"], cabac);
    EXPECT_EQ(units[0]["profile_idc"], cabac ? 77 : 66) << "Baseline has no CABAC";
    EXPECT_NE(units[0].slice["idr_pic_id"], units[1].slice["idr_pic_id"]);
  }
}

// Timing SEI messages say when a picture is shown. The delay from decoding has to suit the input, whatever
// the settings of the session are, and a stream that follows may need a shorter one.
TEST(RecodedHeaders, ShowPicturesInTheirOrder) {
  const std::string options = "--set hrd_maintain=1 --set vcsd_mode=0 --set reordering_delay=";
  const std::string pyramid =
      "8 --set b_slice_reference=1 --set b_slice_pyramid=1 --set num_reference_frames=5";
  const std::string one_b = encode_clip("motion 176x144 9", options + "2");
  for (const std::string& kind : {std::string("2"), pyramid, pyramid + " --set vui_presentation=0x281"}) {
    SCOPED_TRACE(kind);
    const std::string input = encode_clip("motion 176x144 18", options + kind) + one_b;
    std::map<std::pair<size_t, int64_t>, int64_t> shown;  // by IDR period and order count
    size_t periods = 0;
    int64_t period_begin = 0;
    for (const TracedUnit& unit : trace_units(recode(input, "--bitrate 200k"))) {
      const int64_t removed = period_begin + unit["cpb_removal_delay"];
      if (unit.count_of(5) == 1) period_begin = removed, ++periods;
      shown[{periods, unit.slice["pic_order_cnt_lsb"]}] = removed + unit["dpb_output_delay"];
    }
    EXPECT_EQ(periods, 2u);
    ASSERT_EQ(shown.size(), 18u + 9);
    int64_t next = shown.begin()->second;
    for (const auto& [place, time] : shown) {
      EXPECT_EQ(time, next) << place.first << ", " << place.second;
      next = time + 2;
    }
  }
}

// Filler fills up what the pictures don't need.
TEST(RecodedHeaders, AreFollowedByStuffingAtAHighRate) {
  const std::string input = encode_clip("motion 64x64 800", "--qp 40 --performance 1");
  const double rate = 2 * 8 * 25.0 * static_cast<double>(input.size()) / 800;
  const std::string output = recode(input, "--bitrate " + std::to_string(static_cast<int>(rate)));
  EXPECT_NEAR(static_cast<double>(output.size()), 2.0 * static_cast<double>(input.size()),
              0.2 * static_cast<double>(input.size()));
}

}  // namespace

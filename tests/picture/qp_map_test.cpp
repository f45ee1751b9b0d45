/*
 * Computes the QPs of a picture with twelve macroblocks from given masking values or activity
 * ratios and compares them with fixed maps. map_of() builds just as much of a picture as
 * compute_qp_map() needs here, and each test changes the strengths and limits through a function.
 * The maps are in raster order, four macroblocks to a row.
 */
#include "picture/qp_map.h"

#include <gtest/gtest.h>

#include <functional>

#include "input/queue_fixture.h"

namespace h264out {
namespace {

// The QPs of a picture with 4x3 macroblocks.
std::vector<int> map_of(const std::function<void(InternalSettings&)>& change, int32_t qp,
                        const std::vector<uint16_t>& masking, const std::vector<double>& ratios = {},
                        uint32_t masking_mean = 100) {
  InternalSettings settings = quick_settings();
  const auto params = std::make_shared<CodingParams>(std::pmr::get_default_resource());
  *params = *coding_params(settings);
  // Changes a copy of the finished parameters, so the map is computed from exactly the values that
  // a test sets.
  change(params->settings);
  SourceFrame source(std::pmr::get_default_resource());
  // Only pointers are stored, so the vectors of the caller must outlive the computation.
  source.masking = masking.data();
  source.masking_mean = masking_mean;
  source.activity_ratios = ratios.data();
  EncoderPicture picture;
  picture.params = params;
  picture.source = &source;
  std::pmr::vector<int8_t> map(12);
  compute_qp_map(picture, qp, map);
  return {map.begin(), map.end()};
}

TEST(QpMap, FollowsTheMaskingValues) {
  const std::vector<uint16_t> masking = {100, 0, 255, 100, 100, 100, 100, 100, 100, 100, 100, 100};
  const auto none = [](InternalSettings&) {};
  EXPECT_EQ(map_of(none, 30, masking), std::vector<int>(12, 30));
  const auto luma = [](InternalSettings& s) { s.MaskingStrength[0] = 100; };
  // A macroblock at the mean of 100 keeps the picture's QP. The value 0 lowers it by 6 and 255
  // raises it by 10.
  EXPECT_EQ(map_of(luma, 30, masking), (std::vector<int>{30, 24, 40, 30, 30, 30, 30, 30, 30, 30, 30, 30}));
  const auto narrow = [](InternalSettings& s) {
    s.MaskingStrength[1] = -100;
    s.QuantMin = 28;
    s.QuantMax = 35;
  };
  // The same two macroblocks now run into the limits, 28 below and 35 above.
  EXPECT_EQ(map_of(narrow, 30, masking)[1], 28);
  EXPECT_EQ(map_of(narrow, 30, masking)[2], 35);
  EXPECT_EQ(map_of(narrow, 40, masking)[2], 40) << "the picture's own QP is always allowed";
}

TEST(QpMap, SmoothsComplexity) {
  std::vector<uint16_t> masking(12, 100);
  // This is the second macroblock of the second row. Its own QP rises by 2, those beside, above
  // and below it by 1, and those at its corners stay at 30.
  masking[5] = 220;  // with neighbours on all sides
  const auto map = map_of([](InternalSettings& s) { s.MaskingStrength[2] = 100; }, 30, masking);
  EXPECT_EQ(map, (std::vector<int>{30, 31, 30, 30, 31, 32, 31, 30, 30, 31, 30, 30}));
}

// The masking of these macroblocks is so far from the mean that their QPs would differ by more than
// mb_qp_delta can express (7.4.5).
TEST(QpMap, ReachesAsFarAsTheSyntax) {
  const std::vector<uint16_t> dark(12, 0), light(12, 255);
  // The ends lie 25 apart at 8 bits and 31 at 10 bits, so a macroblock at the highest QP can
  // directly follow one at the lowest.
  const struct { int depth, lowest, highest; } cases[] = {{8, 30 - 13, 30 + 12}, {10, 30 - 16, 30 + 15}};
  for (const auto& c : cases) {
    const auto wide = [&](InternalSettings& s) {
      s.MaskingStrength[0] = 100;
      s.BitDepthLuma = c.depth;
      // Otherwise the lower limit of the settings could cut the range before the syntax does.
      s.QuantMin = 0;
    };
    // The mean is set to the opposite end of the scale, which is as far away as a masking value
    // can be.
    EXPECT_EQ(map_of(wide, 30, dark, {}, 255), std::vector<int>(12, c.lowest)) << c.depth;
    EXPECT_EQ(map_of(wide, 30, light, {}, 0), std::vector<int>(12, c.highest)) << c.depth;
  }
}

TEST(QpMap, IntraFormatsSpreadAroundThePictureQp) {
  std::vector<double> ratios(12, 1.0);
  ratios[0] = 2;
  ratios[1] = 100;
  const std::vector<uint16_t> unused(12);
  const auto strength = [](int32_t percent) {
    return [percent](InternalSettings& s) {
      s.RCMode = kIntraSize;
      s.MaskingStrength[2] = percent;
    };
  };
  // The ratios 2 and 100 both give 34, so the rise is capped at 4 here. A ratio of 1 changes
  // nothing.
  EXPECT_EQ(map_of(strength(40), 30, unused, ratios),
            (std::vector<int>{34, 34, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30}));
  // At a picture QP of 16 the same ratios have no effect.
  EXPECT_EQ(map_of(strength(40), 16, unused, ratios), std::vector<int>(12, 16));
}

}  // namespace
}  // namespace h264out

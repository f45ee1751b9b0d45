/*
 * Checks the integers designed for colour conversion and resizing, without converting a picture.
 * One test pins the factors, lifts and shifts of both conversion directions for five matrices, one
 * feeds in an impossible standard and bounds the resulting shifts, and one runs filters over
 * ratios and sizes to check the sum of the taps in each phase.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "csc/colour.h"
#include "csc/filters.h"

namespace h264out {
namespace {

CscColour standard(uint32_t matrix) {
  CscColour colour;
  colour.matrix = matrix;
  return complete_colour(colour);
}

// The expected factors are those for 8-bit codes.
TEST(Design, FixedPointMatrices) {
  // A factor counts only together with its lift. For matrix 0 the luma factors shifted left by
  // their lifts give 27865 * 16 + 23435 * 64 + 18926 * 8 = 2097088, just under 2^21, so a changed
  // lift needs a changed factor.
  struct Case {
    uint32_t matrix;
    std::array<int32_t, 3> luma, luma_lifts;  // of red, green, blue
    std::array<int32_t, 2> differences;       // Cb, Cr
    std::array<int32_t, 4> rgb;               // red, green from Cb, green from Cr, blue
    std::array<int32_t, 2> green_lifts;
    int32_t green_shift;
  };
  for (const Case& c : {
           Case{0,
                {27865, 23435, 18926},
                {4, 6, 3},
                {17658, 20807},
                {25801, -24552, -30678, 30402},
                {6, 7},
                7},
           {1, {19601, 19215, 30015}, {5, 6, 3}, {18502, 23375}, {22967, -22662, -23429, 29016}, {6, 7}, 6},
           {2, {27839, 22970, 22701}, {4, 6, 3}, {17937, 20802}, {25808, -29580, -31278, 29930}, {6, 7}, 7},
           {4, {17216, 22216, 31090}, {5, 6, 2}, {17416, 22221}, {24159, -21568, -18722, 30824}, {5, 7}, 6},
           {6, {19660, 19333, 28835}, {5, 6, 3}, {18408, 23405}, {22937, -21749, -23326, 29163}, {6, 7}, 6},
       }) {
    SCOPED_TRACE(c.matrix);
    const CscColour colour = standard(c.matrix);
    const RgbToYccNumbers to_ycc = rgb_to_ycc_numbers(colour, colour, false);
    // The extra parentheses keep the commas inside the braces from splitting the macro's
    // arguments.
    EXPECT_EQ((std::array{to_ycc.fixed_red.factor, to_ycc.fixed_green.factor, to_ycc.fixed_blue.factor}),
              c.luma);
    EXPECT_EQ((std::array{to_ycc.fixed_red.lift, to_ycc.fixed_green.lift, to_ycc.fixed_blue.lift}),
              c.luma_lifts);
    EXPECT_EQ((std::array{to_ycc.fixed_cb.factor, to_ycc.fixed_cr.factor}), c.differences);
    const YccToRgbNumbers to_rgb = ycc_to_rgb_numbers(colour, colour, false);
    EXPECT_EQ((std::array{to_rgb.fixed_red_cr.factor, to_rgb.fixed_green_cb.factor,
                          to_rgb.fixed_green_cr.factor, to_rgb.fixed_blue_cb.factor}),
              c.rgb);
    EXPECT_EQ((std::array{to_rgb.fixed_green_cb.lift, to_rgb.fixed_green_cr.lift}), c.green_lifts);
    EXPECT_EQ(to_rgb.green_shift, c.green_shift);
  }
}

// Standards that a caller makes up may be impossible. They must lead to numbers all the same.
TEST(Design, ImpossibleStandardsStayWithinTheirWords) {
  CscColour colour;
  colour.primaries = 4;  // three equal ones, around no white
  colour.matrix = 3;
  colour.kr = colour.kb = 0.5f;  // nothing is left for green
  for (const bool deep : {false, true}) {
    const RgbToYccNumbers to_ycc = rgb_to_ycc_numbers(colour, colour, deep);
    const YccToRgbNumbers to_rgb = ycc_to_rgb_numbers(standard(0), colour, deep);
    // Only the shifts are checked here, as no factor is right for such a colour; each must lie in
    // 1 to 16.
    for (const int32_t shift :
         {to_ycc.luma_shift, to_ycc.chroma_shift, to_rgb.red_shift, to_rgb.green_shift}) {
      EXPECT_GT(shift, 0);
      EXPECT_LE(shift, 16);
    }
  }
}

// Taps that add up to 1 << shift turn a constant v into v << shift, which shifts back to exactly
// v. The sum runs over the whole array, so slots a filter leaves unused must add nothing.
void expect_whole(const FilterDesign& design) {
  for (const FilterTaps& taps : design.phases) {
    EXPECT_EQ(std::accumulate(std::begin(taps.taps), std::end(taps.taps), 0), 1 << design.shift);
  }
}

// A plane with the same value everywhere must not be changed by any filter.
TEST(Design, TapsAddUpToOne) {
  for (int32_t filter = kCscFilterCubic; filter <= kCscFilterWideGaussian; filter++) {
    const FilterCurve curve = resizing_curve(filter);
    // One design is reused for all calls, so each must replace the phases of the last; appended
    // ones would fail the size check below.
    FilterDesign design(std::pmr::get_default_resource());
    for (const bool deep : {false, true}) {
      for (const int32_t ratio : {1, 2, 4, 8}) {
        design_enlarging(design, ratio, centred_enlarging(ratio), curve, deep);
        EXPECT_EQ(design.phases.size(), static_cast<size_t>(ratio));
        expect_whole(design);
        // Ratios 1 and 8 are only enlarged, so the next check then sees the enlarging design
        // again.
        if (ratio == 2 || ratio == 4) design_shrinking(design, ratio, kCentredShrinking, curve, deep);
        expect_whole(design);
      }
    }
    // The first pair names its type so that the bare ones can follow. 722 to 1920 reduces only to
    // 361 to 960, unlike the simple 3 to 2 of 1080 to 720.
    for (const auto& [from, to] : {std::pair{1080u, 720u}, {720u, 1080u}, {722u, 1920u}, {1920u, 358u}}) {
      for (const ResizedRows rows : {ResizedRows::kTopField, ResizedRows::kAll, ResizedRows::kBottomField}) {
        design_resizing(design, from, to, rows, curve, false);
        expect_whole(design);
      }
    }
  }
}

}  // namespace
}  // namespace h264out

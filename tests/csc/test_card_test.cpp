/*
 * Converts test cards between the codes of hosts and the layouts of coded pictures, and compares
 * colours instead of bytes. InputCard goes from each host format to planar YUV, PreviewCard from
 * planar YUV to the formats that can be shown. Both run once per format, and their cards come from
 * written descriptions of the formats, independent of the converter.
 */
#include "csc/test_card.h"

#include <gtest/gtest.h>

#include "csc/card_checks.h"
#include "csc/card_frames.h"
#include "runtime/memory.h"

namespace h264out {
namespace {

using test_card::Format;
using test_card::Picture;

// Two rows of patches and the ramp of greys, 24 rows each.
constexpr int kHeight = 3 * test_card::kPatch;

// A width that the code allows and, if it can be, that ends inside a group of pixels.
int card_width(uint32_t code) {
  // Eight patches and 10 pixels more make 202, which is no multiple of 4, 6 or 8. A code that
  // takes only multiples of 8 gets 208.
  int width = 8 * test_card::kPatch + 10;
  while (!csc_frame_size_fits(code, width, kHeight)) width += 2;
  return width;
}

// Gtest allows only letters, digits and underscores here, but some codes hold spaces or control
// characters: " Y10" becomes "_32Y10".
std::string name_of(const testing::TestParamInfo<Format>& info) {
  std::string name;
  for (const char c : info.param.name) name += std::isalnum(c) ? std::string(1, c) : "_" + std::to_string(c);
  return name;
}

// Frames in every code that hosts may use, made into pictures to be coded.
class InputCard : public testing::TestWithParam<Format> {};

TEST_P(InputCard, KeepsItsColours) {
  const uint32_t code = test_card::fourcc(GetParam().name);
  const int width = card_width(code);
  // The padding grows with each plane, to 3, 6 and 9 bytes, so a mixed-up line size shows.
  Picture card = test_card::make_card(GetParam(), width, kHeight, 3);
  const CscFrame source = describe(card, find_csc_fourcc(code)->full_range_input);
  HostMemory memory;
  const CscContextPtr context = make_csc_context(&memory);
  for (const char* name : {"I420", "I422", "I444", "X010", "X212"}) {
    SCOPED_TRACE(name);
    Picture coded(format_named(name), width, kHeight);
    ASSERT_EQ(convert_frame(*context, describe(coded, false), source, {.threads = 1}), CscResult::kOk);
    expect_same_colours(coded, card, input_tolerance(GetParam()));
  }
}

INSTANTIATE_TEST_SUITE_P(, InputCard, testing::ValuesIn(test_card::all_formats()), name_of);

// Pictures of the encoder, shown in every code that hosts may ask for.
class PreviewCard : public testing::TestWithParam<Format> {};

std::vector<Format> preview_formats() {
  std::vector<Format> formats;
  for (const Format& format : test_card::all_formats()) {
    if (find_csc_fourcc(test_card::fourcc(format.name))->preview) formats.push_back(as_preview(format));
  }
  return formats;
}

TEST_P(PreviewCard, KeepsItsColours) {
  const uint32_t code = test_card::fourcc(GetParam().name);
  const int width = card_width(code);
  Picture shown(GetParam(), width, kHeight, 3);
  const CscFourcc& info = *find_csc_fourcc(code);
  const bool rgb = csc_format_info(info.format).model == CscModel::kRgb;
  // Only RGB codes marked as limited get a limited range. For YUV, source and destination are both
  // described as full below, so no change of range is asked for.
  const CscFrame destination = describe(shown, !(rgb && info.limited_range));
  HostMemory memory;
  const CscContextPtr context = make_csc_context(&memory);
  for (const char* name : {"I420", "I422", "I444", "W009", "W010", "W212"}) {
    SCOPED_TRACE(name);
    Picture coded = test_card::make_card(format_named(name), width, kHeight);
    ASSERT_EQ(convert_frame(*context, destination, describe(coded, !rgb), {.threads = 1}), CscResult::kOk);
    expect_preview_of(shown, coded);
  }
}

INSTANTIATE_TEST_SUITE_P(, PreviewCard, testing::ValuesIn(preview_formats()), name_of);

}  // namespace
}  // namespace h264out

#include "csc/test_card.h"

#include <gtest/gtest.h>

#include "csc/card_frames.h"
#include "runtime/memory.h"

namespace h264out {
namespace {

using test_card::Format;
using test_card::Picture;

constexpr int kHeight = 3 * test_card::kPatch;

// Compares pictures of the same card where filters for chroma have changed nothing.
void expect_same_colours(const Picture& found, const Picture& expected, double tolerance) {
  const int width = found.width(), height = found.height();
  double worst = 0;
  std::string where;
  for (int y = 0; y < height; y += 3) {  // meets every phase of chroma
    for (int x = 0; x < width; x++) {
      if (!test_card::is_flat(x, y, width, height)) continue;
      const auto codes = test_card::encoded(found, x, y);
      const auto wanted = test_card::encoded(expected, x, y);
      for (int component = 0; component < 3; component++) {
        const double error = std::abs(codes[component] - wanted[component]);
        if (error <= worst) continue;
        worst = error;
        where = "component " + std::to_string(component) + " at " + std::to_string(x) + ", " +
                std::to_string(y) + ": " + std::to_string(codes[component]) + ", not " +
                std::to_string(wanted[component]);
      }
    }
  }
  EXPECT_LE(worst, tolerance) << where;
}

// A width that the code allows and, if it can be, that ends inside a group of pixels.
int card_width(uint32_t code) {
  int width = 8 * test_card::kPatch + 10;
  while (!csc_frame_size_fits(code, width, kHeight)) width += 2;
  return width;
}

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
  Picture card = test_card::make_card(GetParam(), width, kHeight, 3);
  const CscFrameDesc source = describe(card, csc_find_fourcc(code)->full_range_input);
  HostMemory memory;
  const CscContextPtr context = csc_create(&memory);
  for (const char* name : {"I420", "I422", "I444", "X010", "X212"}) {
    SCOPED_TRACE(name);
    Picture coded(format_named(name), width, kHeight);
    ASSERT_EQ(csc_convert(*context, describe(coded, false), source, {.threads = 1}), CscResult::kOk);
    // The matrix of CIE XYZ enlarges roundings.
    expect_same_colours(coded, card, GetParam().meaning == test_card::Meaning::kXyz ? 2.5 : 2);
  }
}

INSTANTIATE_TEST_SUITE_P(, InputCard, testing::ValuesIn(test_card::all_formats()), name_of);

// Pictures of the encoder, shown in every code that hosts may ask for.
class PreviewCard : public testing::TestWithParam<Format> {};

std::vector<Format> preview_formats() {
  using enum test_card::Meaning;
  std::vector<Format> formats;
  for (Format format : test_card::all_formats()) {
    const CscFourcc& code = *csc_find_fourcc(test_card::fourcc(format.name));
    if (!code.preview) continue;
    // RGB is shown in full range unless its code names the other one; Y'CbCr keeps its codes.
    if (format.meaning == kRgb && !code.limited_range) format.meaning = kRgbFull;
    if (format.meaning == kYccFull) format.meaning = kYcc;
    formats.push_back(format);
  }
  return formats;
}

TEST_P(PreviewCard, KeepsItsColours) {
  const uint32_t code = test_card::fourcc(GetParam().name);
  const int width = card_width(code);
  Picture shown(GetParam(), width, kHeight, 3);
  const CscFourcc& info = *csc_find_fourcc(code);
  const bool rgb = csc_format_info(info.format).model == CscModel::kRgb;
  const CscFrameDesc destination = describe(shown, !(rgb && info.limited_range));
  HostMemory memory;
  const CscContextPtr context = csc_create(&memory);
  for (const char* name : {"I420", "I422", "I444", "W009", "W010", "W212"}) {
    SCOPED_TRACE(name);
    Picture coded = test_card::make_card(format_named(name), width, kHeight);
    ASSERT_EQ(csc_convert(*context, destination, describe(coded, !rgb), {.threads = 1}), CscResult::kOk);
    int bits = 8;
    shown.read(0, 0, 0, &bits);
    // RGB of limited range has a little less room for colours.
    expect_same_colours(shown, coded, bits < 8 ? 9 : GetParam().meaning == test_card::Meaning::kRgb ? 3 : 2);
    int alpha_bits = 0;
    const int64_t alpha = shown.read(3, 0, 0, &alpha_bits);
    EXPECT_TRUE(alpha < 0 || alpha == (int64_t{1} << alpha_bits) - 1);
  }
}

INSTANTIATE_TEST_SUITE_P(, PreviewCard, testing::ValuesIn(preview_formats()), name_of);

}  // namespace
}  // namespace h264out

#include "csc/pairs.h"

#include <gtest/gtest.h>

#include "csc/card_frames.h"
#include "runtime/memory.h"

namespace h264out {
namespace {

using test_card::Format;
using test_card::Meaning;
using test_card::Picture;

// The description of a layout, with samples of full range.
Format full_range_format(CscFormat layout) {
  if (layout == CscFormat::kARGB64BE) return {"b64a", Meaning::kRgbFull, ">2A16R16G16B16@1x1"};
  const auto codes = csc_fourccs();
  const auto code = std::ranges::find(codes, layout, &CscFourcc::format);
  Format format = format_named({reinterpret_cast<const char*>(&code->code), 4});
  if (format.meaning == Meaning::kYcc) format.meaning = Meaning::kYccFull;
  if (format.meaning == Meaning::kRgb) format.meaning = Meaning::kRgbFull;
  return format;
}

// How far samples are from the codes that the colours of `source` have in their layout, in codes of 8 bits or
// of the layout's own if those are coarser.
double worst_error(const Picture& result, const Picture& source) {
  double worst = 0;
  for (int y = 0; y < result.height(); y += test_card::kPatch) {
    for (int x = 0; x < result.width(); x++) {
      const test_card::Rgb colour = test_card::to_rgb(test_card::colour_of(source, x, y));
      for (int component = 0; component < 3; component++) {
        int bits = 8;
        const int64_t code = result.read(component, x, y, &bits);
        if (code < 0) continue;
        const int64_t ideal = test_card::code_of(result.format().meaning, colour, component, bits);
        const double error = bits == 32
                                 ? 255 * (test_card::from_bits(code) - test_card::from_bits(ideal))
                                 : static_cast<double>(code - ideal) / std::max(1.0, test_card::scale(bits));
        worst = std::max(worst, std::abs(error));
      }
    }
  }
  return worst;
}

// Pictures whose planes are changed one after the other have no layout for a while.
TEST(Pairs, NeedTwoLayouts) {
  for (uint32_t i = 0; i < kCscFormatCount; i++) {
    EXPECT_FALSE(is_direct_pair(CscFormat{i}, CscFormat::kNone)) << i;
  }
}

// Every pair of layouts with a direct way between them, in fixed point and in float. The width leaves a tail
// behind the main part of each row.
TEST(Pairs, KeepColours) {
  constexpr int kWidth = 204, kHeight = 3 * test_card::kPatch;
  std::vector<Picture> cards;
  for (uint32_t i = 0; i < kCscFormatCount; i++) {
    cards.push_back(test_card::make_card(full_range_format(CscFormat{i}), kWidth, kHeight, 1));
  }
  HostMemory memory;
  const CscContextPtr context = make_csc_context(&memory);
  for (uint32_t from = 0; from < kCscFormatCount; from++) {
    for (uint32_t to = 0; to < kCscFormatCount; to++) {
      if (!is_direct_pair(CscFormat{from}, CscFormat{to})) continue;
      for (const uint32_t option : {0u, uint32_t{kCscOptionFloat}}) {
        Picture result(cards[to].format(), kWidth, kHeight, 1);
        CscFrame source = describe(cards[from], true), destination = describe(result, true);
        source.format = CscFormat{from};
        destination.format = CscFormat{to};
        ASSERT_EQ(convert_frame(*context, destination, source, {.option_bits = option, .threads = 1}),
                  CscResult::kOk);
        EXPECT_LE(worst_error(result, cards[from]), 2)
            << cards[from].format().name << " to " << result.format().name << ", options " << option;
      }
    }
  }
}

}  // namespace
}  // namespace h264out

#pragma once

#include <gtest/gtest.h>

#include "csc/test_card.h"

// What is expected of a test card that has come a long way. Tolerances are in codes of 8 bits.
namespace test_card {

// Compares pictures of the same card where filters for chroma have changed nothing.
inline void expect_same_colours(const Picture& found, const Picture& expected, double tolerance) {
  const int width = found.width(), height = found.height();
  double worst = 0;
  std::string where;
  for (int y = 0; y < height; y += 3) {  // meets every phase of chroma
    for (int x = 0; x < width; x++) {
      if (!is_flat(x, y, width, height)) continue;
      const auto codes = encoded(found, x, y);
      const auto wanted = encoded(expected, x, y);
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

// CIE XYZ has a larger tolerance, since its matrix enlarges rounding errors.
inline double input_tolerance(const Format& format) {
  return format.meaning == Meaning::kXyz ? 2.5 : 2;
}

// RGB is shown in full range unless its code names the other one; Y'CbCr keeps its codes.
inline Format as_preview(Format format) {
  if (format.name == "RGBA") format.meaning = Meaning::kRgbFull;
  if (format.meaning == Meaning::kYccFull) format.meaning = Meaning::kYcc;
  return format;
}

inline void expect_preview_of(const Picture& shown, const Picture& coded) {
  int bits = 8;
  shown.read(0, 0, 0, &bits);
  // RGB of limited range has a little less room for colours.
  expect_same_colours(shown, coded, bits < 8 ? 9 : shown.format().meaning == Meaning::kRgb ? 3 : 2);
  const int64_t alpha = shown.read(3, 0, 0, &bits);
  EXPECT_TRUE(alpha < 0 || alpha == (int64_t{1} << bits) - 1);
}

}  // namespace test_card

#pragma once

// The arithmetic between layouts. Steps with a parameter kTail round as ConversionStep says.

#include "csc/kernels/block.inl"

namespace h264out::H264OUT_LEVEL {
namespace {

using Step = void(Block& block, const ConversionNumbers& numbers);

template <bool kTail>
inline int32_t to_code(float value, int32_t low, int32_t high) {
  const float least = static_cast<float>(low);
  const float most = static_cast<float>(high);
  return kTail ? static_cast<int32_t>(bound(value + 0.5f, least, most)) : nearest(bound(value, least, most));
}

template <typename F>
inline void each_pixel(F f) {
  for (int i = 0; i < kBlock; i++) f(i);
}

// Calls f(component, pixel) for all three components.
template <typename F>
inline void each_sample(F f) {
  for (int component = 0; component < 3; component++) {
    for (int i = 0; i < kBlock; i++) f(component, i);
  }
}

// ---- Fixed point: words of 16 bits for codes of 8, of 32 bits for deeper ones.

// Multiplies by a FixedFactor.
template <typename Word>
class Factor;

template <>
class Factor<int16_t> {
 public:
  Factor(const FixedFactor& number)
      : factor_(static_cast<int16_t>(number.factor)), lift_(static_cast<int16_t>(1 << number.lift)) {}
  // The lift is a multiplication, too: vectors of 16-bit words cannot be shifted by a variable.
  int16_t operator*(int16_t value) const {
    return static_cast<int16_t>(static_cast<int16_t>(value * lift_) * factor_ >> 16);
  }

 private:
  int16_t factor_;
  int16_t lift_;
};

// This one is for values of 16 bits and a sign. Products of 64 bits would halve the number of values in a
// vector, so the two halves of the factor are multiplied separately, the lower one by half the value.
template <>
class Factor<int32_t> {
 public:
  Factor(const FixedFactor& number)
      : upper_(number.factor >> 16), lower_(number.factor & 0xFFFF), shift_((16 - number.lift) & 31) {}
  int32_t operator*(int32_t value) const {
    const int32_t odd = -(value & 1) & (lower_ >> 1);
    return (times(value, upper_) + ((times(value >> 1, lower_) + odd) >> 15)) >> shift_;
  }
  // A code has no sign, so its product with the lower half fits as it is.
  int32_t operator*(uint16_t code) const {
    const auto lower = static_cast<uint16_t>(uint32_t{code} * lower_ >> 16);
    return (times(code, upper_) + lower) >> shift_;
  }

 private:
  // Overflows only for impossible colour standards, and wraps then.
  static int32_t times(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
  }

  int32_t upper_;
  uint16_t lower_;
  int32_t shift_;
};

// (value + half) >> shift
template <typename Word>
inline Word scale_down(Word value, int32_t shift) {
  return static_cast<Word>(static_cast<Word>(value + (1 << (shift - 1))) >> shift);
}

template <typename Word>
void rgb_to_ycc(Block& block, const ConversionNumbers& numbers) {
  const RgbToYccNumbers& to_ycc = numbers.to_ycc;
  const Factor<Word> red(to_ycc.fixed_red), green(to_ycc.fixed_green), blue(to_ycc.fixed_blue);
  const Factor<Word> to_cr(to_ycc.fixed_cr), to_cb(to_ycc.fixed_cb);
  const int32_t luma_shift = to_ycc.luma_shift & 31, chroma_shift = to_ycc.chroma_shift & 31;
  const int32_t centre = numbers.centre;
  const int32_t low = numbers.ycc_low, luma_high = numbers.luma_high, chroma_high = numbers.chroma_high;
  // A single loop for all components would need more registers than the processor has.
  Word luma[kBlock];
  each_pixel([&](int i) {
    const Word sum = red * block.codes[0][i] + green * block.codes[1][i] + blue * block.codes[2][i];
    luma[i] = scale_down<Word>(sum, luma_shift);
  });
  const auto chroma = [&](const Factor<Word>& factor, Word difference) {
    return bound<Word>(scale_down<Word>(factor * difference, chroma_shift) + centre, low, chroma_high);
  };
  each_pixel([&](int i) { block.codes[1][i] = chroma(to_cr, block.codes[0][i] - luma[i]); });
  each_pixel([&](int i) { block.codes[2][i] = chroma(to_cb, block.codes[2][i] - luma[i]); });
  each_pixel([&](int i) { block.codes[0][i] = bound<Word>(luma[i], low, luma_high); });
}

template <typename Word>
void ycc_to_rgb(Block& block, const ConversionNumbers& numbers) {
  const YccToRgbNumbers& to_rgb = numbers.to_rgb;
  const Factor<Word> red_cr(to_rgb.fixed_red_cr), green_cb(to_rgb.fixed_green_cb);
  const Factor<Word> green_cr(to_rgb.fixed_green_cr), blue_cb(to_rgb.fixed_blue_cb);
  const int32_t red_shift = to_rgb.red_shift & 31;
  const int32_t green_shift = to_rgb.green_shift & 31;
  const int32_t blue_shift = to_rgb.blue_shift & 31;
  const int32_t centre = numbers.centre, low = numbers.rgb_low, high = numbers.rgb_high;
  each_pixel([&](int i) {
    const Word y = block.codes[0][i], cr = block.codes[1][i] - centre, cb = block.codes[2][i] - centre;
    const Word r = y + scale_down<Word>(red_cr * cr, red_shift);
    const Word g = y + scale_down<Word>(green_cb * cb + green_cr * cr, green_shift);
    const Word b = y + scale_down<Word>(blue_cb * cb, blue_shift);
    block.codes[0][i] = bound<Word>(r, low, high);
    block.codes[1][i] = bound<Word>(g, low, high);
    block.codes[2][i] = bound<Word>(b, low, high);
  });
}

// Changes the colour standard. Chroma is taken from its centre, which is 0 for RGB.
template <typename Word>
void change_standard(Block& block, const ConversionNumbers& numbers) {
  const int32_t centre = numbers.centre;
  Word mixed[3][kBlock];
  for (int row = 0; row < 3; row++) {
    const Factor<Word> f0(numbers.fixed_mix[row][0]), f1(numbers.fixed_mix[row][1]),
        f2(numbers.fixed_mix[row][2]);
    const int32_t shift0 = numbers.mix_shift[row][0] & 31;
    const int32_t shift1 = numbers.mix_shift[row][1] & 31;
    const int32_t shift2 = numbers.mix_shift[row][2] & 31;
    each_pixel([&](int i) {
      mixed[row][i] = scale_down<Word>(f0 * block.codes[0][i], shift0) +
                      scale_down<Word>(f1 * (block.codes[1][i] - centre), shift1) +
                      scale_down<Word>(f2 * (block.codes[2][i] - centre), shift2);
    });
  }
  const int32_t low = numbers.ycc_low, luma_high = numbers.luma_high, chroma_high = numbers.chroma_high;
  each_pixel([&](int i) {
    block.codes[0][i] = bound<Word>(mixed[0][i], low, luma_high);
    block.codes[1][i] = bound<Word>(mixed[1][i] + centre, low, chroma_high);
    block.codes[2][i] = bound<Word>(mixed[2][i] + centre, low, chroma_high);
  });
}

void rgb_to_xyz(Block& block, const ConversionNumbers& numbers) {
  each_pixel([&](int i) {
    uint32_t linear[3];
    for (int c = 0; c < 3; c++) linear[c] = numbers.fixed_linear[block.codes[c][i]];
    for (int row = 0; row < 3; row++) {
      uint32_t sum = 0;
      for (int c = 0; c < 3; c++) {
        sum += linear[c] * static_cast<uint32_t>(numbers.fixed_mix[row][c].factor) >> 16;
      }
      const int32_t code = numbers.fixed_encoded[sum << numbers.mix_shift[row][0]];
      block.codes[row][i] = static_cast<uint16_t>(code < numbers.rgb_high ? code : numbers.rgb_high);
    }
  });
}

// ---- Codes to reals

void to_reals(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) { block.reals[c][i] = block.codes[c][i]; });
}

void to_centred_reals(Block& block, const ConversionNumbers& numbers) {
  const int32_t centre = numbers.centre;
  each_pixel([&](int i) {
    block.reals[0][i] = block.codes[0][i];
    block.reals[1][i] = static_cast<float>(block.codes[1][i] - centre);
    block.reals[2][i] = static_cast<float>(block.codes[2][i] - centre);
  });
}

void decode(Block& block, const ConversionNumbers& numbers) {
  each_sample([&](int c, int i) { block.reals[c][i] = numbers.decoded[block.codes[c][i]]; });
}

void to_levels(Block& block, const ConversionNumbers& numbers) {
  const float black = numbers.luma_black, luma_span = numbers.luma_span;
  const float centre = numbers.chroma_centre, chroma_span = numbers.chroma_span;
  each_pixel([&](int i) {
    block.reals[0][i] = bound((block.codes[0][i] - black) / luma_span, 0.0f, 1.0f);
    block.reals[1][i] = bound((block.codes[1][i] - centre) / chroma_span, -0.5f, 0.5f);
    block.reals[2][i] = bound((block.codes[2][i] - centre) / chroma_span, -0.5f, 0.5f);
  });
}

template <bool kTail>
void to_ycc_fraction(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) {
    const float code = block.codes[c][i];
    const float fraction = kTail ? code / 255.0f : code * (1.0f / 255.0f);
    block.reals[c][i] = c == 0 ? bound(fraction, 0.0f, 1.0f) : bound(fraction - 0.5f, -0.5f, 0.5f);
  });
}

// ---- Reals to reals. The order of additions decides the last bit.

template <bool kTail>
void scale(Block& block, const ConversionNumbers& numbers) {
  const float factor = kTail ? numbers.tail_scale : numbers.scale;
  each_sample([&](int c, int i) { block.reals[c][i] *= factor; });
}

void divide_by_255(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) { block.reals[c][i] /= 255.0f; });
}

void bound_rgb(Block& block, const ConversionNumbers& numbers) {
  const float low = static_cast<float>(numbers.rgb_low), high = static_cast<float>(numbers.rgb_high);
  each_sample([&](int c, int i) { block.reals[c][i] = bound(block.reals[c][i], low, high); });
}

void mix(Block& block, const ConversionNumbers& numbers) {
  float m[3][3];
  for (int row = 0; row < 3; row++) {
    for (int c = 0; c < 3; c++) m[row][c] = numbers.mix[row][c];
  }
  each_pixel([&](int i) {
    const float a = block.reals[0][i], b = block.reals[1][i], c = block.reals[2][i];
    block.reals[0][i] = (a * m[0][0] + b * m[0][1]) + c * m[0][2];
    block.reals[1][i] = (a * m[1][0] + b * m[1][1]) + c * m[1][2];
    block.reals[2][i] = (a * m[2][0] + b * m[2][1]) + c * m[2][2];
  });
}

void rgb_to_ycc_reals(Block& block, const ConversionNumbers& numbers) {
  const RgbToYccNumbers to_ycc = numbers.to_ycc;
  each_pixel([&](int i) {
    const float r = block.reals[0][i], g = block.reals[1][i], b = block.reals[2][i];
    const float y = (r * to_ycc.red + g * to_ycc.green) + b * to_ycc.blue;
    block.reals[0][i] = y;
    block.reals[1][i] = (r - y) * to_ycc.cr;
    block.reals[2][i] = (b - y) * to_ycc.cb;
  });
}

template <bool kTail>
void ycc_to_rgb_reals(Block& block, const ConversionNumbers& numbers) {
  const YccToRgbNumbers to_rgb = numbers.to_rgb;
  each_pixel([&](int i) {
    const float y = block.reals[0][i], cr = block.reals[1][i], cb = block.reals[2][i];
    const float from_cr = cr * to_rgb.green_cr, from_cb = cb * to_rgb.green_cb;
    block.reals[0][i] = cr * to_rgb.red_cr + y;
    block.reals[1][i] = kTail ? (from_cb + y) + from_cr : (y + from_cr) + from_cb;
    block.reals[2][i] = cb * to_rgb.blue_cb + y;
  });
}

template <bool kTail>
void bound_ycc_fraction(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) {
    const float fraction = kTail && c != 0 ? block.reals[c][i] + 0.0f : block.reals[c][i];  // no -0 in a tail
    block.reals[c][i] = c == 0 ? bound(fraction, 0.0f, 1.0f) : bound(fraction, -0.5f, 0.5f);
  });
}

// ---- Reals to indices, and on through a table

template <bool kTail, int32_t kHigh>
void to_indices(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) {
    block.indices[c][i] = static_cast<uint32_t>(to_code<kTail>(block.reals[c][i], 0, kHigh));
  });
}

void linearise(Block& block, const ConversionNumbers& numbers) {
  each_sample([&](int c, int i) { block.reals[c][i] = numbers.linear[block.indices[c][i]]; });
}

void encode(Block& block, const ConversionNumbers& numbers) {
  each_sample([&](int c, int i) { block.reals[c][i] = numbers.encoded[block.indices[c][i]]; });
}

// ---- Reals to codes

template <bool kTail>
void to_codes(Block& block, const ConversionNumbers& numbers) {
  const int32_t low = numbers.rgb_low, high = numbers.rgb_high;
  each_sample([&](int c, int i) { block.codes[c][i] = to_code<kTail>(block.reals[c][i], low, high); });
}

void cut_to_codes(Block& block, const ConversionNumbers&) {
  each_sample([&](int c, int i) {
    block.codes[c][i] = static_cast<uint16_t>(bound(block.reals[c][i], 0.0f, 255.0f));
  });
}

template <bool kTail>
inline int32_t to_chroma_code(float value, const ConversionNumbers& numbers) {
  const int32_t centre = numbers.centre, low = numbers.ycc_low, high = numbers.chroma_high;
  if constexpr (!kTail) return to_code<false>(value, low - centre, high - centre) + centre;
  // Deep chroma is centred in single precision, 8-bit chroma in double precision.
  const double raised =
      centre > 128 ? double{value + static_cast<float>(centre)} + 0.5 : value + (centre + 0.5);
  return static_cast<int32_t>(bound<double>(raised, low, high));
}

template <bool kTail>
void to_ycc_codes(Block& block, const ConversionNumbers& numbers) {
  const int32_t low = numbers.ycc_low, high = numbers.luma_high;
  each_pixel([&](int i) {
    block.codes[0][i] = to_code<kTail>(block.reals[0][i], low, high);
    block.codes[1][i] = to_chroma_code<kTail>(block.reals[1][i], numbers);
    block.codes[2][i] = to_chroma_code<kTail>(block.reals[2][i], numbers);
  });
}

template <bool kTail>
void fraction_to_ycc_codes(Block& block, const ConversionNumbers& numbers) {
  const float largest = numbers.scale;
  const int32_t low = numbers.ycc_low, luma_high = numbers.luma_high, chroma_high = numbers.chroma_high;
  each_pixel([&](int i) {
    block.codes[0][i] = to_code<kTail>(block.reals[0][i] * largest, low, luma_high);
    block.codes[1][i] = to_code<kTail>((block.reals[1][i] + 0.5f) * largest, low, chroma_high);
    block.codes[2][i] = to_code<kTail>((block.reals[2][i] + 0.5f) * largest, low, chroma_high);
  });
}

template <bool kTail>
void float_to_ycc_codes(Block& block, const ConversionNumbers&) {
  each_pixel([&](int i) {
    block.codes[0][i] = to_code<kTail>(block.reals[0][i] * 255.0f, 0, 255);
    for (int c = 1; c < 3; c++) {
      const float scaled = block.reals[c][i] * 255.0f;
      block.codes[c][i] = kTail ? static_cast<uint16_t>(bound(scaled + 128.0f, 0.0f, 255.0f))
                                : to_code<false>(scaled + 127.5f, 0, 255);
    }
  });
}

void levels_to_codes(Block& block, const ConversionNumbers& numbers) {
  const float black = numbers.luma_black + 0.5f, luma_span = numbers.luma_span;
  const float centre = numbers.chroma_centre + 0.5f, chroma_span = numbers.chroma_span;
  each_pixel([&](int i) {
    block.codes[0][i] = static_cast<uint16_t>(bound(block.reals[0][i] * luma_span + black, 0.0f, 255.0f));
    block.codes[1][i] = static_cast<uint16_t>(bound(block.reals[1][i] * chroma_span + centre, 0.0f, 255.0f));
    block.codes[2][i] = static_cast<uint16_t>(bound(block.reals[2][i] * chroma_span + centre, 0.0f, 255.0f));
  });
}

// Steps in the order of ConversionStep, for the main part of a row and for its tail.
template <bool kTail>
constexpr Step* kSteps[kConversionStepCount] = {
    nullptr,
    rgb_to_ycc<int16_t>,
    rgb_to_ycc<int32_t>,
    ycc_to_rgb<int16_t>,
    ycc_to_rgb<int32_t>,
    change_standard<int16_t>,
    change_standard<int32_t>,
    rgb_to_xyz,
    to_reals,
    to_centred_reals,
    decode,
    to_levels,
    to_ycc_fraction<kTail>,
    scale<kTail>,
    divide_by_255,
    bound_rgb,
    mix,
    rgb_to_ycc_reals,
    ycc_to_rgb_reals<kTail>,
    bound_ycc_fraction<kTail>,
    to_indices<kTail, 65535>,
    to_indices<kTail, kLinearEntries - 1>,
    linearise,
    encode,
    to_codes<kTail>,
    cut_to_codes,
    to_ycc_codes<kTail>,
    fraction_to_ycc_codes<kTail>,
    float_to_ycc_codes<kTail>,
    levels_to_codes,
};

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

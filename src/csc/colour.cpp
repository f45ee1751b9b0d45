#include "csc/colour.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <span>

namespace h264out {
namespace {

struct LumaWeights {
  float kr, kb;
};

LumaWeights luma_weights(const CscColour& colour) {
  switch (colour.matrix) {
    case kCscMatrixBt601:
      return {0.2991f, 0.1145f};
    case kCscMatrixSmpte240M:
      return {0.2124f, 0.0866f};
    case kCscMatrixOwn:
      return {colour.kr, colour.kb};
    case kCscMatrixBt2020:
      return {0.2627f, 0.0593f};
    case kCscMatrixFcc:
      return {0.30f, 0.11f};
    default:
      return {0.2126f, 0.0722f};
  }
}

std::array<float, 8> chromaticities(const CscColour& colour) {
  switch (colour.primaries) {
    case kCscPrimariesBt470M:
      return {0.67f, 0.33f, 0.21f, 0.71f, 0.14f, 0.08f, 0.3101f, 0.3161f};
    case kCscPrimariesBt470BG:
      return {0.64f, 0.33f, 0.29f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
    case kCscPrimariesSmpte170M:
      return {0.63f, 0.34f, 0.31f, 0.595f, 0.155f, 0.07f, 0.3127f, 0.329f};
    case kCscPrimariesOwn:
      return colour.primary_xy;
    case kCscPrimariesBt2020:
      return {0.708f, 0.292f, 0.17f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.329f};
    default:
      return {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
  }
}

// ---- Matrices, with a row for each component of the result. They are in double precision, so that a
// standard and its inverse cancel out.

struct Matrix {
  double m[3][3];
};

Matrix operator*(const Matrix& a, const Matrix& b) {
  Matrix product{};
  for (int row = 0; row < 3; row++) {
    for (int column = 0; column < 3; column++) {
      for (int i = 0; i < 3; i++) product.m[row][column] += a.m[row][i] * b.m[i][column];
    }
  }
  return product;
}

Matrix inverse(const Matrix& a) {
  const auto cofactor = [&](int row, int column) {
    const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
    return a.m[r1][c1] * a.m[r2][c2] - a.m[r1][c2] * a.m[r2][c1];
  };
  double determinant = 0;
  for (int column = 0; column < 3; column++) determinant += a.m[0][column] * cofactor(0, column);
  Matrix result;
  for (int row = 0; row < 3; row++) {
    for (int column = 0; column < 3; column++) result.m[row][column] = cofactor(column, row) / determinant;
  }
  return result;
}

// The matrix that turns linear RGB with these primaries into CIE XYZ.
Matrix primaries_to_xyz(const CscColour& colour) {
  const auto& xy = colour.primary_xy;
  Matrix primaries;
  for (int i = 0; i < 3; i++) {
    const double x = xy[2 * i], y = xy[2 * i + 1];
    primaries.m[0][i] = x;
    primaries.m[1][i] = y;
    primaries.m[2][i] = 1 - x - y;
  }
  const double white_x = xy[6], white_y = xy[7];
  const double white[3] = {white_x / white_y, 1, (1 - white_x - white_y) / white_y};
  const Matrix inverted = inverse(primaries);
  for (int i = 0; i < 3; i++) {
    const double strength =
        inverted.m[i][0] * white[0] + inverted.m[i][1] * white[1] + inverted.m[i][2] * white[2];
    for (auto& row : primaries.m) row[i] *= strength;
  }
  return primaries;
}

Matrix change_primaries(const CscColour& source, const CscColour& destination) {
  return inverse(primaries_to_xyz(destination)) * primaries_to_xyz(source);
}

double difference_scale(double weight) {
  return 0.5 / std::max(std::abs(1 - weight), std::abs(weight));
}

// The matrix that turns RGB into Y, Cr and Cb, in this order, which is that of the planes.
Matrix rgb_to_ycc(const CscColour& colour) {
  const double kr = colour.kr, kb = colour.kb, kg = 1 - kr - kb;
  const double cr = difference_scale(kr), cb = difference_scale(kb);
  return {{{kr, kg, kb}, {(1 - kr) * cr, -kg * cr, -kb * cr}, {-kr * cb, -kg * cb, (1 - kb) * cb}}};
}

// ---- Fixed point

// Limits the factors that follow from impossible luma weights or primaries of a caller.
float sound(double factor) {
  return std::isfinite(factor) ? static_cast<float>(std::clamp(factor, -15.0, 15.0)) : 0.0f;
}

// The largest power of two by which the factor fits in a word.
int32_t word_shift(float factor, int32_t word) {
  const double limit = std::ldexp(1.0, word - 1);
  int32_t shift = 0;
  while (shift < 2 * word) {
    const double next = std::trunc(std::ldexp(factor, shift + 1) + 0.5);
    if (next > limit - 1 || next < -limit) break;
    shift++;
  }
  return shift;
}

// Factors whose products have one scale: shifted right by `shift`, they are the numbers that they stand for.
struct FixedFactors {
  std::array<FixedFactor, 3> factors;
  int32_t shift = 0;
};

// Each factor is as exact as its word allows; lifts make up for the difference. The larger `spare`, the fewer
// bits the products keep below the point: 0 for a sum of three codes, 2 for differences of codes.
FixedFactors fix(std::initializer_list<float> factors, int32_t word, int32_t spare) {
  std::array<int32_t, 3> shifts{};
  std::ranges::transform(factors, shifts.begin(), [&](float factor) { return word_shift(factor, word); });
  const int32_t least = *std::min_element(shifts.begin(), shifts.begin() + factors.size());
  const int32_t excess = std::max(0, word + 2 - 2 * spare - least);
  const int32_t scale = 3 * word / 2 - spare - excess;
  FixedFactors fixed;
  fixed.shift = word / 2 - spare - excess;
  int32_t i = 0;
  for (const float factor : factors) {
    const int32_t shift = std::min(shifts[i], scale);
    fixed.factors[i++] = {static_cast<int32_t>(std::ldexp(factor, shift)), scale - shift};
  }
  return fixed;
}

constexpr int32_t word_bits(bool deep) {
  return deep ? 32 : 16;
}

}  // namespace

RgbToYccNumbers rgb_to_ycc_numbers(const CscColour& source, const CscColour& destination, bool deep) {
  const Matrix matrix = rgb_to_ycc(destination) * change_primaries(source, destination);
  RgbToYccNumbers numbers;
  numbers.red = sound(matrix.m[0][0]);
  numbers.green = sound(matrix.m[0][1]);
  numbers.blue = sound(matrix.m[0][2]);
  numbers.cr = sound(difference_scale(numbers.red));
  numbers.cb = sound(difference_scale(numbers.blue));
  const FixedFactors luma = fix({numbers.red, numbers.green, numbers.blue}, word_bits(deep), 0);
  numbers.fixed_red = luma.factors[0];
  numbers.fixed_green = luma.factors[1];
  numbers.fixed_blue = luma.factors[2];
  numbers.luma_shift = luma.shift;
  const FixedFactors chroma = fix({numbers.cr, numbers.cb}, word_bits(deep), 2);
  numbers.fixed_cr = chroma.factors[0];
  numbers.fixed_cb = chroma.factors[1];
  numbers.chroma_shift = chroma.shift;
  return numbers;
}

YccToRgbNumbers ycc_to_rgb_numbers(const CscColour& source, const CscColour& destination, bool deep) {
  const Matrix matrix = change_primaries(source, destination) * inverse(rgb_to_ycc(source));
  YccToRgbNumbers numbers;
  numbers.red_cr = sound(matrix.m[0][1]);
  numbers.green_cr = sound(matrix.m[1][1]);
  numbers.green_cb = sound(matrix.m[1][2]);
  numbers.blue_cb = sound(matrix.m[2][2]);
  const FixedFactors red = fix({numbers.red_cr}, word_bits(deep), 1);
  numbers.fixed_red_cr = red.factors[0];
  numbers.red_shift = red.shift;
  const FixedFactors green = fix({numbers.green_cb, numbers.green_cr}, word_bits(deep), 1);
  numbers.fixed_green_cb = green.factors[0];
  numbers.fixed_green_cr = green.factors[1];
  numbers.green_shift = green.shift;
  const FixedFactors blue = fix({numbers.blue_cb}, word_bits(deep), 1);
  numbers.fixed_blue_cb = blue.factors[0];
  numbers.blue_shift = blue.shift;
  return numbers;
}

void set_standard_change(ConversionNumbers& numbers, const CscColour& source, const CscColour& destination,
                         CscModel model, bool deep) {
  Matrix matrix = change_primaries(source, destination);
  if (model == CscModel::kYcc) {
    matrix = rgb_to_ycc(destination) * matrix * inverse(rgb_to_ycc(source));
  } else {
    for (auto& row : matrix.m) {  // rows that add up to 1 keep white as it is
      const double sum = row[0] + row[1] + row[2];
      for (double& factor : row) factor /= sum;
    }
  }
  const int32_t word = word_bits(deep);
  const int32_t half = word / 2;
  for (int row = 0; row < 3; row++) {
    for (int column = 0; column < 3; column++) {
      const float factor = sound(matrix.m[row][column]);
      numbers.mix[row][column] = factor;
      const int32_t shift = std::min(word_shift(factor, word), word + half - 1);
      const int32_t lift = shift < word ? half - 1 : word + half - 1 - shift;
      numbers.fixed_mix[row][column] = {static_cast<int32_t>(std::ldexp(factor, shift)), lift};
      numbers.mix_shift[row][column] = shift + lift - word;
    }
  }
}

void set_xyz_to_rgb(ConversionNumbers& numbers) {
  constexpr float kMatrix[3][3] = {{3.2404542f, -1.5371385f, -0.4985314f},
                                   {-0.969266f, 1.8760108f, 0.041556f},
                                   {0.0556434f, -0.2040259f, 1.0572252f}};
  std::ranges::copy(std::span(&kMatrix[0][0], 9), &numbers.mix[0][0]);
}

void set_rgb_to_xyz(ConversionNumbers& numbers) {
  constexpr float kMatrix[3][3] = {{0.4124564f, 0.3575761f, 0.1804375f},
                                   {0.2126729f, 0.7151522f, 0.0721750f},
                                   {0.0193339f, 0.1191920f, 0.9503041f}};
  // This is the same matrix for linear light of 16 bits. Each row is scaled as high as 15 bits of the sum
  // allow, and the shifts bring the results back to one scale.
  constexpr int32_t kFixed[3][3] = {{13515, 11717, 5913}, {3484, 11717, 1183}, {317, 1953, 15570}};
  constexpr int32_t kShifts[3] = {0, 1, 1};
  std::ranges::copy(std::span(&kMatrix[0][0], 9), &numbers.mix[0][0]);
  for (int row = 0; row < 3; row++) {
    for (int column = 0; column < 3; column++) numbers.fixed_mix[row][column].factor = kFixed[row][column];
    numbers.mix_shift[row][0] = kShifts[row];
  }
}

CscColour complete_colour(CscColour colour) {
  const LumaWeights weights = luma_weights(colour);
  colour.kr = weights.kr;
  colour.kb = weights.kb;
  colour.primary_xy = chromaticities(colour);
  if (colour.transfer > kCscTransferBt2020) colour.transfer = kCscTransferBt709;
  return colour;
}

}  // namespace h264out

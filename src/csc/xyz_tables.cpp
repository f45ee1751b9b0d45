/*
 * Computes tables that turn CIE XYZ codes and RGB into linear light and back. Each public function
 * hands fill() a key of the values that its curve depends on, and fill() evaluates the curve again
 * only when the key differs from the stored one. Entries of uint16_t are rounded or bounded to fit
 * their type.
 */
#include "csc/xyz_tables.h"

#include <algorithm>
#include <cmath>

#include "csc/kernels/kernels.h"

namespace h264out {
namespace {

// The luminance for which the codes of digital cinema are defined, and their gamma.
constexpr float kCinemaWhite = 52.37f;
constexpr float kCinemaGamma = 2.6f;
// Has to stay 1 / kCinemaGamma, or a code would not survive the way to light and back.
constexpr float kCinemaInverse = 0.3846154f;

float decode_rgb(float value, bool gamma22) {
  if (gamma22) return std::pow(value, 2.2f);
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

float encode_rgb(float light, bool gamma22) {
  if (gamma22) return std::pow(light, 0.45454544f);
  return light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 0.41666666f) - 0.055f;
}

float largest_code(uint32_t depth) {
  return static_cast<float>((1u << depth) - 1);
}

// Dividing by steps - 1 puts the last step at exactly 1, so there must be at least two.
float fraction(size_t step, size_t steps) {
  return static_cast<float>(step) / static_cast<float>(steps - 1);
}

float encode_xyz(float light, uint32_t depth, float white) {
  return std::pow(light * white / kCinemaWhite, kCinemaInverse) * largest_code(depth);
}

}  // namespace

XyzTables::XyzTables(std::pmr::memory_resource* memory)
    : xyz_to_linear_(memory),
      linear_to_xyz_(memory),
      linear_to_xyz_fixed_(memory),
      rgb_to_linear_(memory),
      rgb_to_linear_fixed_(memory),
      linear_to_rgb_(memory) {}

template <typename Entry>
template <typename Curve>
const Entry* XyzTables::Table<Entry>::fill(size_t count, const std::array<float, 4>& wanted, Curve curve) {
  // The count is not compared, so whatever changes it must be in `wanted`, as depth and steps are.
  if (entries.empty() || values != wanted) {
    entries.resize(count);
    for (size_t i = 0; i < count; i++) entries[i] = static_cast<Entry>(curve(i));
    // Stored last, so that a resize() that throws leaves the old key.
    values = wanted;
  }
  return entries.data();
}

const float* XyzTables::xyz_to_linear(uint32_t depth, float white) {
  const size_t codes = size_t{1} << depth;
  return xyz_to_linear_.fill(codes, {static_cast<float>(depth), white}, [&](size_t code) {
    // Codes can mean more light than `white`: if that is 48, the top code gives about 71501.
    return std::pow(fraction(code, codes), kCinemaGamma) * kCinemaWhite / white * 65535.0f;
  });
}

const float* XyzTables::linear_to_xyz(uint32_t depth, float white) {
  return linear_to_xyz_.fill(kLinearEntries, {static_cast<float>(depth), white},
                             [&](size_t light) { return encode_xyz(fraction(light, 65536), depth, white); });
}

const uint16_t* XyzTables::linear_to_xyz_fixed(uint32_t depth, float white) {
  return linear_to_xyz_fixed_.fill(kLinearEntries / 2, {static_cast<float>(depth), white}, [&](size_t light) {
    // The cast in fill() cuts off fractions, hence the half. With 12 bits and a white of 48, entry
    // 32767 becomes 3960.
    return std::min(encode_xyz(fraction(light, 32768), depth, white) + 0.5f, 65535.0f);
  });
}

const float* XyzTables::rgb_to_linear(uint32_t steps, bool gamma22) {
  return rgb_to_linear_.fill(
      steps, {static_cast<float>(steps), static_cast<float>(gamma22)},
      [&](size_t step) { return decode_rgb(fraction(step, steps), gamma22) * 65535.0f; });
}

const uint16_t* XyzTables::rgb_to_linear_fixed(uint32_t steps, bool gamma22) {
  return rgb_to_linear_fixed_.fill(steps, {static_cast<float>(steps), static_cast<float>(gamma22)},
                                   [&](size_t step) {
                                     const float light = decode_rgb(fraction(step, steps), gamma22);
                                     // White becomes 65535.5 and is cut to 65535, as 65536 would
                                     // not fit. The lower bound keeps black from being -0.5.
                                     return std::max(light * 65536.0f - 0.5f, 0.0f);
                                   });
}

const float* XyzTables::linear_to_rgb(float scale, float low, float high, bool gamma22) {
  return linear_to_rgb_.fill(65536, {scale, low, high, static_cast<float>(gamma22)}, [&](size_t light) {
    return std::clamp(encode_rgb(fraction(light, 65536), gamma22) * scale, low, high);
  });
}

}  // namespace h264out

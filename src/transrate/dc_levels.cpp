/*
 * Turns the DC levels of luma and chroma into coefficients and back, and measures levels by the
 * size of their transform. One direction places levels in a matrix, transforms it and then scales;
 * the other transforms coefficients and then rounds them to levels. Both directions share the same
 * Hadamard transforms, which undo themselves except for a constant factor. Nothing is kept between
 * calls.
 */
#include "transrate/dc_levels.h"

#include <algorithm>
#include <cstdlib>

#include "h264/chroma_format.h"
#include "h264/mb_info.h"
#include "h264/scans.h"

namespace h264out {
namespace {

// Where the DC levels of 4:2:2 belong in a matrix with two columns (8.5.11.1).
constexpr uint8_t kPlaces422[8] = {0, 2, 1, 4, 6, 3, 5, 7};

// Applied twice, this returns four times the input, so a 4x4 matrix comes back 16 times as large.
void hadamard(int32_t& a, int32_t& b, int32_t& c, int32_t& d) {
  const int32_t s01 = a + b, d01 = a - b, s23 = c + d, d23 = c - d;
  a = s01 + s23;
  b = s01 - s23;
  c = d01 - d23;
  d = d01 + d23;
}

void hadamard4x4(int32_t* m) {
  for (int x = 0; x < 4; ++x) hadamard(m[x], m[4 + x], m[8 + x], m[12 + x]);
  for (int y = 0; y < 16; y += 4) hadamard(m[y], m[y + 1], m[y + 2], m[y + 3]);
}

// The transform of chroma DC levels, for a matrix with two columns and two or four rows.
void hadamard_chroma(int32_t* m, int chroma_format_idc) {
  // The format number is 1 for 4:2:0 and 2 for 4:2:2, which gives two or four rows; the matrix has
  // no room for more.
  const int rows = 2 * chroma_format_idc;
  for (int i = 0; i < 2 * rows; i += 2) {
    const int32_t sum = m[i] + m[i + 1], difference = m[i] - m[i + 1];
    m[i] = sum;
    m[i + 1] = difference;
  }
  for (int x = 0; x < 2; ++x) {
    if (rows == 4) {
      hadamard(m[x], m[2 + x], m[4 + x], m[6 + x]);
    } else {
      const int32_t sum = m[x] + m[2 + x], difference = m[x] - m[2 + x];
      m[x] = sum;
      m[2 + x] = difference;
    }
  }
}

// Rounds 128 * `value` * `parts` / `scale` to the nearest level, and halves towards 0. `parts` makes up for
// what the forward transform doesn't divide by.
int16_t nearest_level(int32_t value, int32_t scale, int parts, int limit) {
  // With value 10, parts 4 and scale 1024, size is 5120, which stands for 2.5 levels. (5120 + 1024
  // - 4) / 2048 gives 2; without subtracting `parts` it would give 3. The limit is applied in 64
  // bits, before the result is narrowed.
  const int64_t size = int64_t{128} * parts * std::abs(value);
  const auto level =
      static_cast<int32_t>(std::min<int64_t>((size + scale - parts) / (2 * int64_t{scale}), limit));
  return static_cast<int16_t>(value < 0 ? -level : level);
}

uint32_t sum_of_sizes(const int32_t* values, int count) {
  uint32_t sum = 0;
  for (int i = 0; i < count; ++i) sum += static_cast<uint32_t>(std::abs(values[i]));
  return sum;
}

// Levels of a damaged stream can be so large that the product overflows. It wraps then, which does no harm.
int32_t multiply(int32_t value, int32_t scale) {
  return static_cast<int32_t>(static_cast<uint32_t>(value) * static_cast<uint32_t>(scale));
}

}  // namespace

void scale_luma_dc(int32_t coefficients[16], const int16_t levels[16], bool field, int32_t scale,
                   bool wide_samples) {
  int32_t m[16];
  for (int i = 0; i < 16; ++i) m[h264::kScan4x4[field][i]] = levels[i];
  hadamard4x4(m);
  // coefficients[i] belongs to block i in decoding order, so decoded_block() finds its place in
  // the matrix. The 32 is added without a sign, since a wrapped product can be close enough to the
  // maximum to overflow.
  for (int i = 0; i < 16; ++i) {
    const auto c =
        static_cast<int32_t>(static_cast<uint32_t>(multiply(m[decoded_block(i)], scale)) + 32) >> 6;
    coefficients[i] = wide_samples ? c : std::clamp<int32_t>(c, INT16_MIN, INT16_MAX);
  }
}

void scale_chroma_dc(int32_t coefficients[8], const int16_t levels[8], int chroma_format_idc, int32_t scale) {
  int32_t m[8];
  for (int i = 0; i < 4 * chroma_format_idc; ++i)
    m[chroma_format_idc == kChroma422 ? kPlaces422[i] : i] = levels[i];
  hadamard_chroma(m, chroma_format_idc);
  for (int i = 0; i < 4 * chroma_format_idc; ++i) {
    // Only 4:2:2 is rounded: a product of 100 gives 132 >> 6 = 2 there, but 100 >> 5 = 3 in 4:2:0.
    const int32_t product = multiply(m[i], scale);
    coefficients[i] = chroma_format_idc == kChroma422
                          ? static_cast<int32_t>(static_cast<uint32_t>(product) + 32) >> 6
                          : product >> 5;
  }
}

// Coefficients come in by block number and levels go out in scan order, the reverse of
// scale_luma_dc().
void find_luma_dc(int16_t levels[16], const int32_t coefficients[16], bool field, int32_t scale, int limit) {
  int32_t m[16];
  for (int i = 0; i < 16; ++i) m[decoded_block(i)] = coefficients[i];
  hadamard4x4(m);
  for (int i = 0; i < 16; ++i) levels[i] = nearest_level(m[h264::kScan4x4[field][i]] >> 4, scale, 4, limit);
}

void find_chroma_dc(int16_t levels[8], const int32_t coefficients[8], int chroma_format_idc, int32_t scale,
                    int limit) {
  const int count = 4 * chroma_format_idc;
  int32_t m[8];
  std::copy_n(coefficients, count, m);
  hadamard_chroma(m, chroma_format_idc);
  for (int i = 0; i < count; ++i) {
    levels[i] = chroma_format_idc == kChroma422 ? nearest_level(m[kPlaces422[i]] >> 3, scale, 4, limit)
                                                : nearest_level(m[i] >> 2, scale, 2, limit);
  }
}

uint32_t luma_dc_size(const int16_t levels[16], bool field) {
  int32_t m[16];
  for (int i = 0; i < 16; ++i) m[h264::kScan4x4[field][i]] = levels[i];
  hadamard4x4(m);
  // A sum does not depend on order, so the matrix is not mapped back to block numbers.
  return sum_of_sizes(m, 16);
}

uint32_t chroma_dc_size(const int16_t levels[8], int chroma_format_idc) {
  int32_t m[8];
  for (int i = 0; i < 4 * chroma_format_idc; ++i)
    m[chroma_format_idc == kChroma422 ? kPlaces422[i] : i] = levels[i];
  hadamard_chroma(m, chroma_format_idc);
  return sum_of_sizes(m, 4);
}

}  // namespace h264out

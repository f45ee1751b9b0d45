#pragma once

#include "csc/kernels/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

// Rows are converted in blocks of so many pixels: a multiple of every group of packed pixels, and few enough
// that all steps find them in the nearest cache.
constexpr int kBlock = 96;

// Components in the order of planar layouts: R, G, B; X, Y, Z; Y, Cr, Cb; and alpha.
struct Block {
  alignas(64) uint16_t codes[4][kBlock];
  alignas(64) float reals[3][kBlock];
  alignas(64) uint32_t indices[3][kBlock];
};

// A number in a row, which may begin at any address.
template <typename T>
struct [[gnu::packed, gnu::may_alias]] Stored {
  operator T() const {
    return value;
  }
  void operator=(T number) {
    value = number;
  }

  T value;
};

// Limits a value. The order of the comparisons turns what is not a number into `high`.
template <typename T>
inline T bound(T value, T low, T high) {
  const T lowered = value < high ? value : high;
  return lowered > low ? lowered : low;
}

// The nearest integer, halves to the even one, for values within 2^22: adding 1.5 * 2^23 leaves a float no
// bits for a fraction, and the integer in its lowest ones.
inline int32_t nearest(float value) {
  return __builtin_bit_cast(int32_t, value + 12582912.0f) - 0x4B400000;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

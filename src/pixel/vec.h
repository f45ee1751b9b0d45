#pragma once

// Sixteen lanes of numbers, on which kernels are written once for all processor levels. Only for files named
// *_level.cpp and what they include: everything here belongs to the namespace of the level, so that the
// linker never puts code of a higher level into a lower one. For the same reason such files call no inline
// function from outside such a namespace, not even std::min.
//
// The lanes lie in as many registers as the level needs; on the plain level a "register" is a single number,
// and no vector instruction is used. Arithmetic wraps unless a name says otherwise; right shifts keep the
// sign. Which register holds which lane of an I32 differs between levels; every function here keeps track of
// it.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#ifndef H264OUT_LEVEL_plain
#include <immintrin.h>
#endif

namespace h264out::H264OUT_LEVEL {

// For the larger steps of kernels. Where the compiler decides not to inline one, its lanes go through memory.
// On the plain level, and with sanitizers, inlining everything gains little and takes minutes.
#if defined(H264OUT_LEVEL_plain) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define H264OUT_INLINE inline
#else
#define H264OUT_INLINE [[gnu::always_inline]] inline
#endif

#ifdef H264OUT_LEVEL_plain
template <typename T>
struct Register {
  using Type = T;
  using Wrapping = uint32_t;
};
#else
// H264OUT_MM(f) is intrinsic f for the widest registers of the level.
#ifdef __AVX2__
using Raw = __m256i;
#define H264OUT_MM(f) _mm256_##f
#else
using Raw = __m128i;
#define H264OUT_MM(f) _mm_##f
#endif
template <typename T>
struct Register {
  typedef T Type __attribute__((vector_size(sizeof(Raw))));
  typedef std::make_unsigned_t<T> Wrapping __attribute__((vector_size(sizeof(Raw))));
};
#endif

template <typename T>
struct Lanes {
  using Reg = typename Register<T>::Type;
  using Wrapping = typename Register<T>::Wrapping;  // the same bits, for results that may not fit
  static constexpr int kRegs = 16 * sizeof(T) / sizeof(Reg);
  Reg r[kRegs];
};

template <typename T>
using Reg = typename Lanes<T>::Reg;
template <typename T>
using Wrapping = typename Lanes<T>::Wrapping;

using I16 = Lanes<int16_t>;
using I32 = Lanes<int32_t>;

// Sixteen 8-bit samples as they lie in memory.
struct U8 {
#ifdef H264OUT_LEVEL_plain
  uint8_t r[16];
#else
  __m128i r;
#endif
};

// Samples as they lie in memory, and with room for arithmetic.
template <typename Pixel>
struct SampleLanes;
template <>
struct SampleLanes<uint8_t> {
  using Narrow = U8;
  using Wide = I16;
};
template <>
struct SampleLanes<uint16_t> {
  using Narrow = I16;
  using Wide = I32;
};
template <typename Pixel>
using Narrow = typename SampleLanes<Pixel>::Narrow;
template <typename Pixel>
using Wide = typename SampleLanes<Pixel>::Wide;

// ---- Lane by lane

template <typename T, typename F>
inline Lanes<T> each(const Lanes<T>& a, F f) {
  Lanes<T> result;
#pragma GCC unroll 16
  for (int i = 0; i < Lanes<T>::kRegs; ++i) result.r[i] = f(a.r[i]);
  return result;
}

template <typename T, typename F>
inline Lanes<T> each(const Lanes<T>& a, const Lanes<T>& b, F f) {
  Lanes<T> result;
#pragma GCC unroll 16
  for (int i = 0; i < Lanes<T>::kRegs; ++i) result.r[i] = f(a.r[i], b.r[i]);
  return result;
}

template <typename T>
inline Lanes<T> splat(T value) {
  return each(Lanes<T>{}, [value](auto zero) { return zero + value; });
}

template <typename T>
inline Lanes<T> operator+(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) + Wrapping<T>(y)); });
}

template <typename T>
inline Lanes<T> operator-(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) - Wrapping<T>(y)); });
}

template <typename T>
inline Lanes<T> operator*(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) * Wrapping<T>(y)); });
}

template <typename T>
inline Lanes<T> operator+(const Lanes<T>& a, int b) {
  return a + splat(static_cast<T>(b));
}

template <typename T>
inline Lanes<T> operator*(const Lanes<T>& a, int b) {
  return a * splat(static_cast<T>(b));
}

template <typename T>
inline Lanes<T> operator|(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return x | y; });
}

template <typename T>
inline Lanes<T> operator^(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return x ^ y; });
}

template <typename T>
inline Lanes<T> operator<<(const Lanes<T>& a, int n) {
  return each(a, [n](auto x) { return x << n; });
}

template <typename T>
inline Lanes<T> operator>>(const Lanes<T>& a, int n) {
  return each(a, [n](auto x) { return x >> n; });
}

template <typename T>
inline Lanes<T> shift_right_unsigned(const Lanes<T>& a, int n) {
  using Bits = std::conditional_t<sizeof(Reg<T>) == sizeof(T), std::make_unsigned_t<T>, Wrapping<T>>;
  return each(a, [n](auto x) { return Reg<T>(Bits(x) >> n); });
}

// All bits of the lanes in which a is less than b.
inline I16 is_less(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) {
    const decltype(x) zero = {};
    return decltype(x)(x < y ? zero - 1 : zero);
  });
}

inline I16 masked(const I16& a, const I16& mask) {
  return each(a, mask, [](auto x, auto y) { return decltype(x)(x & y); });
}

template <typename T>
inline Lanes<T> min(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return x < y ? x : y; });
}

template <typename T>
inline Lanes<T> max(const Lanes<T>& a, const Lanes<T>& b) {
  return each(a, b, [](auto x, auto y) { return x > y ? x : y; });
}

template <typename T>
inline Lanes<T> abs(const Lanes<T>& a) {
#if defined(__SSSE3__)
  return each(a, [](auto x) {
    return Reg<T>(sizeof(T) == 2 ? H264OUT_MM(abs_epi16)(Raw(x)) : H264OUT_MM(abs_epi32)(Raw(x)));
  });
#else
  return max(a, Lanes<T>{} - a);
#endif
}

// ---- What needs the instructions of the level
//
// Memory, for all levels: load<W>(p, stride) takes sixteen samples as 16 / W runs of W samples, `stride`
// apart, and store<W>(p, stride, samples) puts them back so. With <W, n>, they move only the first n runs,
// and load fills the other lanes with 0. load_repeated<N>(p) takes the same N numbers again and again.
// load(p) and store(p, lanes) move sixteen numbers in their order.
//
// splat_halves(a, b)   a in lanes 0 to 7, b in the others
// spread<T>(a, b, c, d) these in lanes 0, 4, 8 and 12, and 0 in the others
// widen(x)             the same numbers with twice the bits (I16 as signed)
// narrow(x)            with half the bits, saturated: I32 to I16, I16 to U8
// truncate(x)          I32 to I16, the upper bits dropped
// average(a, b)        (a + b + 1) >> 1 of samples
// add_saturated(a, b), subtract_saturated(a, b)
// multiply_wide(a, b)  unsigned 16-bit factors, 32-bit products
// nonzero_lanes(x)     bit i is set where lane i isn't 0
// lanes_in_use(mask)   the number of lanes up to the last that has all bits; the others have none
// transpose4(rows)     four rows of the four 4x4 blocks that lie side by side in the lanes
// transpose8(rows)     eight rows of two 8x8 blocks
// LaneSum              32-bit sums over many calls: of lanes 0 to 7, of lanes 8 to 15, and of all
// ByteDifferenceSum    the same for absolute differences of 8-bit samples

}  // namespace h264out::H264OUT_LEVEL

#ifdef H264OUT_LEVEL_plain
#include "pixel/vec_plain.h"
#else
#include "pixel/vec_x86.h"
#endif

namespace h264out::H264OUT_LEVEL {

// Sums absolute differences of samples.
template <typename Pixel>
using DifferenceSum = std::conditional_t<sizeof(Pixel) == 1, ByteDifferenceSum, LaneSum>;

// Samples of either depth in 16-bit lanes, and back.
inline I16 to_i16(const U8& samples) {
  return widen(samples);
}
inline I16 to_i16(const I16& samples) {
  return samples;
}
template <typename Pixel>
inline Narrow<Pixel> from_i16(const I16& values) {
  if constexpr (sizeof(Pixel) == 1) {
    return narrow(values);
  } else {
    return values;
  }
}

// Each number in four lanes.
template <typename T>
H264OUT_INLINE Lanes<T> fourfold(int32_t a, int32_t b, int32_t c, int32_t d) {
  const Lanes<T> first = spread<T>(a, b, c, d);
  Lanes<T> rows[4] = {first, first, first, first};
  transpose4(rows);
  return rows[0];
}

// Eight columns of two 8x8 blocks, the second of which begins `second` samples behind the first: a lane is a
// row. 8-bit samples are clipped when they are stored. Vector levels have a faster form for these.
template <typename Pixel>
H264OUT_INLINE void load_columns(I16* columns, const Pixel* p, ptrdiff_t second, ptrdiff_t stride) {
  I16 rows[8];
  for (int y = 0; y < 8; ++y) rows[y] = to_i16(load<8>(p + y * stride, second));
  transpose8(rows);
  for (int x = 0; x < 8; ++x) columns[x] = rows[x];
}

template <typename Pixel>
H264OUT_INLINE void store_columns(Pixel* p, ptrdiff_t second, ptrdiff_t stride, const I16* columns) {
  I16 rows[8];
  for (int x = 0; x < 8; ++x) rows[x] = columns[x];
  transpose8(rows);
  for (int y = 0; y < 8; ++y) store<8>(p + y * stride, second, from_i16<Pixel>(rows[y]));
}

// Results with room for arithmetic, clipped to samples.
inline U8 to_samples(const I16& values, int /*max*/) {
  return narrow(values);
}
inline I16 to_samples(const I32& values, int max_value) {
  return min(max(narrow(values), I16{}), splat(static_cast<int16_t>(max_value)));
}

}  // namespace h264out::H264OUT_LEVEL

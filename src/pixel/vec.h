#pragma once

// Kernels are written once for all processor levels, on sixteen lanes of numbers (seldom eight). This header
// is only for files named *_level.cpp and what they include: everything here belongs to the namespace of the
// level, so that the linker never puts code of a higher level into a lower one. For the same reason such
// files call no inline function from outside such a namespace, not even std::min.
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

// This marks the larger steps of kernels. If the compiler decided not to inline one, its lanes would go
// through memory. On the plain level, and with sanitizers, inlining everything gains little and takes
// minutes.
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

// How many numbers a kernel works on at once.
inline constexpr int kLanes = 16;

template <typename T, int kCount = kLanes>
struct Lanes {
  using Reg = typename Register<T>::Type;
  using Wrapping = typename Register<T>::Wrapping;  // the same bits, for results that may not fit
  static constexpr int kRegs = kCount * sizeof(T) / sizeof(Reg);
  Reg r[kRegs];
};

template <typename T>
using Reg = typename Lanes<T>::Reg;
template <typename T>
using Wrapping = typename Lanes<T>::Wrapping;

using I16 = Lanes<int16_t>;
using I32 = Lanes<int32_t>;
using I32x8 = Lanes<int32_t, 8>;  // for single blocks, which would leave half of an I32 empty

// Sixteen 8-bit samples as they lie in memory.
struct U8 {
#ifdef H264OUT_LEVEL_plain
  uint8_t r[16];
#else
  __m128i r;
#endif
};

// The types for sixteen samples: as they lie in memory (Narrow), and with room for arithmetic (Wide).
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

template <typename T, int N, typename F>
inline Lanes<T, N> each(const Lanes<T, N>& a, F f) {
  Lanes<T, N> result;
#pragma GCC unroll 16
  for (int i = 0; i < Lanes<T, N>::kRegs; ++i) result.r[i] = f(a.r[i]);
  return result;
}

template <typename T, int N, typename F>
inline Lanes<T, N> each(const Lanes<T, N>& a, const Lanes<T, N>& b, F f) {
  Lanes<T, N> result;
#pragma GCC unroll 16
  for (int i = 0; i < Lanes<T, N>::kRegs; ++i) result.r[i] = f(a.r[i], b.r[i]);
  return result;
}

template <typename T, int N = kLanes>
inline Lanes<T, N> splat(T value) {
  return each(Lanes<T, N>{}, [value](auto zero) { return zero + value; });
}

template <typename T, int N>
inline Lanes<T, N> operator+(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) + Wrapping<T>(y)); });
}

template <typename T, int N>
inline Lanes<T, N> operator-(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) - Wrapping<T>(y)); });
}

template <typename T, int N>
inline Lanes<T, N> operator*(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return Reg<T>(Wrapping<T>(x) * Wrapping<T>(y)); });
}

template <typename T, int N>
inline Lanes<T, N> operator+(const Lanes<T, N>& a, int b) {
  return a + splat<T, N>(static_cast<T>(b));
}

template <typename T, int N>
inline Lanes<T, N> operator*(const Lanes<T, N>& a, int b) {
  return a * splat<T, N>(static_cast<T>(b));
}

template <typename T, int N>
inline Lanes<T, N> operator|(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return x | y; });
}

template <typename T, int N>
inline Lanes<T, N> operator^(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return x ^ y; });
}

template <typename T, int N>
inline Lanes<T, N> operator<<(const Lanes<T, N>& a, int n) {
  return each(a, [n](auto x) { return x << n; });
}

template <typename T, int N>
inline Lanes<T, N> operator>>(const Lanes<T, N>& a, int n) {
  return each(a, [n](auto x) { return x >> n; });
}

template <typename T, int N>
inline Lanes<T, N> shift_right_unsigned(const Lanes<T, N>& a, int n) {
  using Bits = std::conditional_t<sizeof(Reg<T>) == sizeof(T), std::make_unsigned_t<T>, Wrapping<T>>;
  return each(a, [n](auto x) { return Reg<T>(Bits(x) >> n); });
}

// Sets all bits of the lanes in which a is less than b, and clears the others.
inline I16 is_less(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) {
    const decltype(x) zero = {};
    return decltype(x)(x < y ? zero - 1 : zero);
  });
}

inline I16 masked(const I16& a, const I16& mask) {
  return each(a, mask, [](auto x, auto y) { return decltype(x)(x & y); });
}

template <typename T, int N>
inline Lanes<T, N> min(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return x < y ? x : y; });
}

template <typename T, int N>
inline Lanes<T, N> max(const Lanes<T, N>& a, const Lanes<T, N>& b) {
  return each(a, b, [](auto x, auto y) { return x > y ? x : y; });
}

template <typename T, int N>
inline Lanes<T, N> abs(const Lanes<T, N>& a) {
#if defined(__SSSE3__)
  return each(a, [](auto x) {
    return Reg<T>(sizeof(T) == 2 ? H264OUT_MM(abs_epi16)(Raw(x)) : H264OUT_MM(abs_epi32)(Raw(x)));
  });
#else
  return max(a, Lanes<T, N>{} - a);
#endif
}

// Gives `size` the sign of c. It has to be 0 where c is 0.
template <typename T, int N>
inline Lanes<T, N> with_sign_of(const Lanes<T, N>& size, const Lanes<T, N>& c) {
#if defined(__SSSE3__)
  return each(size, c, [](auto x, auto y) {
    return Reg<T>(sizeof(T) == 2 ? H264OUT_MM(sign_epi16)(Raw(x), Raw(y))
                                 : H264OUT_MM(sign_epi32)(Raw(x), Raw(y)));
  });
#else
  const Lanes<T, N> sign = c >> (8 * sizeof(T) - 1);
  return (size ^ sign) - sign;
#endif
}

// ---- What needs the instructions of the level
//
// Memory, for all levels: load<W>(p, stride) takes sixteen samples as kLanes / W runs of W samples, `stride`
// apart, and store<W>(p, stride, samples) puts them back so. With <W, n>, they move only the first n runs,
// and load fills the other lanes with 0. load_repeated<N>(p) takes the same N numbers again and again.
// load(p) and store(p, lanes) move sixteen numbers in their order. load_wide<N>(p) takes N numbers without a
// sign as an I32x8.
//
// load_pair<W>(p, q)   W samples at p, then W at q, then 0
// splat_halves(a, b)   a in lanes 0 to 7, b in the others
// first_of_halves(x)   lane 0 in lanes 0 to 7, lane 8 in the others
// spread<T>(a, b, c, d) these in lanes 0, 4, 8 and 12, and 0 in the others
// widen(x)             the same numbers with twice the bits (I16 as signed)
// widen_lower(x)       lanes 0 to 7 of an I16 as an I32x8
// narrow(x)            with half the bits, saturated: I32 to I16, I16 to U8; an I32x8 fills lanes 0 to 7
// truncate(x)          I32 to I16, the upper bits dropped
// average(a, b)        (a + b + 1) >> 1 of samples
// add_saturated(a, b), subtract_saturated(a, b)
// multiply_wide(a, b)  unsigned 16-bit factors, 32-bit products
// multiply_high(a, b)  the upper halves of these products
// multiply_wide_signed(a, b), multiply_high_signed(a, b)  the same for signed factors
// nonzero_lanes(x)     bit i is set where lane i isn't 0
// any_lane(x)          whether any lane isn't 0
// lanes_in_use(mask)   the number of lanes up to the last that has all bits; the others have none
// transpose4(rows)     four rows of the four 4x4 blocks that lie side by side in the lanes
// transpose8(rows)     eight rows of two 8x8 blocks, or of one in an I32x8
// join_rows<N>(block, rows)   makes one run of N rows of N lanes: sixteen numbers fill all lanes
// split_rows<N>(rows, block)  and back; the other lanes of the rows are undefined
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

// These put samples of either depth into 16-bit lanes, and back.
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

// Gives the lanes of an I16 another type. An I32x8 takes the first eight.
template <typename Result>
inline Result widen_to(const I16& a) {
  if constexpr (std::is_same_v<Result, I16>) {
    return a;
  } else if constexpr (std::is_same_v<Result, I32>) {
    return widen(a);
  } else {
    return widen_lower(a);
  }
}

// Returns magnitudes of numbers that fit into 16 bits without their sign.
inline I16 magnitude(const I16& a) {
  return abs(a);
}
inline I16 magnitude(const I32& a) {
  return truncate(abs(a));
}

// Puts each number into four lanes, one after another.
template <typename T>
H264OUT_INLINE Lanes<T> fourfold(int32_t a, int32_t b, int32_t c, int32_t d) {
  const Lanes<T> first = spread<T>(a, b, c, d);
  Lanes<T> rows[4] = {first, first, first, first};
  transpose4(rows);
  return rows[0];
}

// These load and store eight columns of two 8x8 blocks, so that a lane is a row. The second block begins
// `second` samples behind the first. 8-bit samples are clipped when they are stored; vector levels have a
// faster form for them.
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

// These clip results of arithmetic to the range of samples.
inline U8 to_samples(const I16& values, int /*max*/) {
  return narrow(values);
}
template <int N>
inline I16 to_samples(const Lanes<int32_t, N>& values, int max_value) {
  return min(max(narrow(values), I16{}), splat(static_cast<int16_t>(max_value)));
}

}  // namespace h264out::H264OUT_LEVEL

#pragma once

// Puts samples or levels into an order that is known at compile time, as scans and directional prediction
// need it. Like vec.h, this header is only for the files of a processor level.

#include "pixel/vec.h"

namespace h264out::H264OUT_LEVEL {

// The place from which each of N numbers comes.
template <int N>
struct Order {
  static constexpr int kCount = N;
  uint8_t from[N];
};

template <int N, typename From>
constexpr Order<N> make_order(From from) {
  Order<N> order = {};
  for (int i = 0; i < N; ++i) order.from[i] = static_cast<uint8_t>(from(i));
  return order;
}

#ifdef __SSSE3__
// A register of the result is put together from pieces of sixteen bytes of the source, with a byte shuffle
// for each piece that it needs.
template <int kBytes>
struct Shuffles {
  int count;
  int piece[16];
  alignas(kBytes) int8_t pattern[16][kBytes];
};

template <auto kOrder, int kSize, int kFirstByte, int kBytes>
inline constexpr Shuffles<kBytes> kShuffles = [] {
  Shuffles<kBytes> shuffles = {};
  for (int i = 0; i < kBytes; ++i) {
    const int byte = kOrder.from[(kFirstByte + i) / kSize] * kSize + i % kSize;
    int k = 0;
    while (k < shuffles.count && shuffles.piece[k] != byte / 16) ++k;
    if (k == shuffles.count) {
      shuffles.piece[shuffles.count++] = byte / 16;
      for (int8_t& from : shuffles.pattern[k]) from = -1;
    }
    shuffles.pattern[k][i] = static_cast<int8_t>(byte % 16);
  }
  return shuffles;
}();

inline __m128i shuffle(const __m128i* piece, const int8_t (&pattern)[16]) {
  return _mm_shuffle_epi8(_mm_loadu_si128(piece), _mm_load_si128(reinterpret_cast<const __m128i*>(pattern)));
}
#ifdef __AVX2__
inline __m256i shuffle(const __m128i* piece, const int8_t (&pattern)[32]) {
  return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(_mm_loadu_si128(piece)),
                             _mm256_load_si256(reinterpret_cast<const __m256i*>(pattern)));
}
#endif
#endif

// Sets dst[i] to src[kOrder.from[i]]. The size of the result is a multiple of sixteen bytes, and the source
// is read in pieces of that size.
template <auto kOrder, typename T, int kFirstByte = 0>
H264OUT_INLINE void rearrange(T* __restrict dst, const T* __restrict src) {
#ifdef __SSSE3__
  constexpr int kRest = kOrder.kCount * sizeof(T) - kFirstByte;
  constexpr int kBytes = kRest < int{sizeof(Raw)} ? kRest : sizeof(Raw);
  constexpr const auto& kPlan = kShuffles<kOrder, sizeof(T), kFirstByte, kBytes>;
  const auto* pieces = reinterpret_cast<const __m128i*>(src);
  auto result = shuffle(pieces + kPlan.piece[0], kPlan.pattern[0]);
#pragma GCC unroll 16
  for (int k = 1; k < kPlan.count; ++k) result |= shuffle(pieces + kPlan.piece[k], kPlan.pattern[k]);
  std::memcpy(dst + kFirstByte / sizeof(T), &result, kBytes);
  if constexpr (kRest > kBytes) rearrange<kOrder, T, kFirstByte + kBytes>(dst, src);
#else
  // Eight bytes are put together in a number, from runs of the source. A vector that is loaded from the
  // result would wait long for many small stores.
  constexpr int kInWord = 8 / sizeof(T);
#pragma GCC unroll 16
  for (int first = 0; first < kOrder.kCount; first += 2 * kInWord) {
    uint64_t words[2] = {};
#pragma GCC unroll 16
    for (int i = 0; i < 2 * kInWord; ++i) {
      const auto value = static_cast<std::make_unsigned_t<T> >(src[kOrder.from[first + i]]);
      words[i / kInWord] |= uint64_t{value} << i % kInWord * 8 * sizeof(T);
    }
#ifdef H264OUT_LEVEL_plain
    std::memcpy(dst + first, words, sizeof(words));
#else
    _mm_storeu_si128(reinterpret_cast<__m128i*>(dst + first), _mm_set_epi64x(words[1], words[0]));
#endif
  }
#endif
}

}  // namespace h264out::H264OUT_LEVEL

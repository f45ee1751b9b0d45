/*
 * Implements the lane functions on ordinary arrays, so that kernels run without vector
 * instructions. Many go through fill(), which computes one lane at a time from its index; changes
 * of width then come from assigning to the lane's type. Loads and stores copy bytes,
 * transpositions swap in place, and LaneSum keeps running sums between calls.
 */
#pragma once

// The plain level's half of vec.h, which does everything one number after another.

namespace h264out::plain {

template <int W, int kRuns = kLanes / W, typename Pixel>
inline Narrow<Pixel> load(const Pixel* p, ptrdiff_t stride) {
  // Zeroing first matters when the runs don't fill all lanes: with <4, 2>, lanes 8 to 15 stay 0.
  Narrow<Pixel> result = {};
  for (int i = 0; i < kRuns; ++i) std::memcpy(result.r + i * W, p + i * stride, W * sizeof(Pixel));
  return result;
}

template <int W, typename Pixel>
inline Narrow<Pixel> load_pair(const Pixel* p, const Pixel* q) {
  Narrow<Pixel> result = {};
  std::memcpy(result.r, p, W * sizeof(Pixel));
  std::memcpy(result.r + W, q, W * sizeof(Pixel));
  return result;
}

template <int N>
inline I16 load_repeated(const uint16_t* p) {
  // A stride of 0 makes every run read the same N numbers.
  return load<N>(p, 0);
}

template <int W, int kRuns = kLanes / W, typename Pixel>
inline void store(Pixel* p, ptrdiff_t stride, const Narrow<Pixel>& samples) {
  for (int i = 0; i < kRuns; ++i) std::memcpy(p + i * stride, samples.r + i * W, W * sizeof(Pixel));
}

template <typename T>
inline Lanes<T> load(const T* p) {
  Lanes<T> result;
  std::memcpy(result.r, p, sizeof(result.r));
  return result;
}

template <typename T>
inline void store(T* p, const Lanes<T>& lanes) {
  std::memcpy(p, lanes.r, sizeof(lanes.r));
}

// Gives every lane i the value f(i).
template <typename Result, int kCount = 16, typename F>
inline Result fill(F f) {
  // Lanes from kCount on stay 0, as narrow() of an I32x8 needs for its upper half.
  Result result = {};
#pragma GCC unroll 16
  for (int i = 0; i < kCount; ++i) result.r[i] = f(i);
  return result;
}

inline I16 splat_halves(int16_t a, int16_t b) {
  return fill<I16>([&](int i) { return i < 8 ? a : b; });
}

inline I16 first_of_halves(const I16& a) {
  // i & 8 is 0 for lanes 0 to 7 and 8 for the others.
  return fill<I16>([&](int i) { return a.r[i & 8]; });
}

template <typename T>
inline Lanes<T> spread(int32_t a, int32_t b, int32_t c, int32_t d) {
  return {{T(a), 0, 0, 0, T(b), 0, 0, 0, T(c), 0, 0, 0, T(d), 0, 0, 0}};
}

inline int clamp(int value, int low, int high) {
  return value < low ? low : value > high ? high : value;
}

inline I16 widen(const U8& a) {
  return fill<I16>([&](int i) { return a.r[i]; });
}

inline I32 widen(const I16& a) {
  return fill<I32>([&](int i) { return a.r[i]; });
}

inline I32x8 widen_lower(const I16& a) {
  return fill<I32x8, 8>([&](int i) { return a.r[i]; });
}

template <int N>
inline I32x8 load_wide(const uint16_t* p) {
  return fill<I32x8, N>([&](int i) { return p[i]; });
}

inline U8 narrow(const I16& a) {
  return fill<U8>([&](int i) { return clamp(a.r[i], 0, 255); });
}

inline I16 narrow(const I32& a) {
  return fill<I16>([&](int i) { return clamp(a.r[i], INT16_MIN, INT16_MAX); });
}

inline I16 narrow(const I32x8& a) {
  return fill<I16, 8>([&](int i) { return clamp(a.r[i], INT16_MIN, INT16_MAX); });
}

inline I16 truncate(const I32& a) {
  // Assigning to int16_t keeps the lower 16 bits: 70000 becomes 4464.
  return fill<I16>([&](int i) { return a.r[i]; });
}

template <typename Samples>
inline Samples average(const Samples& a, const Samples& b) {
  return fill<Samples>([&](int i) { return (a.r[i] + b.r[i] + 1) >> 1; });
}

inline I16 add_saturated(const I16& a, const I16& b) {
  // The sum is exact in 32 bits before narrow() clamps it: 30000 + 10000 gives 32767.
  return narrow(widen(a) + widen(b));
}

inline I16 subtract_saturated(const I16& a, const I16& b) {
  return narrow(widen(a) - widen(b));
}

inline I32 multiply_wide(const I16& a, const I16& b) {
  // The first factor is made uint32_t because two uint16_t would be promoted to int, which 65535 *
  // 65535 overflows. Products from 2^31 on appear negative in the lanes, but their bits are right.
  return fill<I32>([&](int i) { return uint32_t{uint16_t(a.r[i])} * uint16_t(b.r[i]); });
}

inline I16 multiply_high(const I16& a, const I16& b) {
  // The shift may bring in copies of the sign bit, but truncate() drops them, so the upper half of
  // the unsigned product remains.
  return truncate(multiply_wide(a, b) >> 16);
}

inline I32 multiply_wide_signed(const I16& a, const I16& b) {
  return widen(a) * widen(b);
}

inline I16 multiply_high_signed(const I16& a, const I16& b) {
  return truncate(multiply_wide_signed(a, b) >> 16);
}

inline uint32_t nonzero_lanes(const I16& a) {
  uint32_t mask = 0;
  for (int i = 0; i < 16; ++i) mask |= uint32_t{a.r[i] != 0} << i;
  return mask;
}

inline bool any_lane(const I16& a) {
  return nonzero_lanes(a) != 0;
}

inline uint32_t lanes_in_use(const I16& mask) {
  // The added 1 keeps the argument of __builtin_clz from being 0, for which it is undefined. With
  // no lane set, the result is 31 ^ 31 = 0; with lanes 0 to 7 set, the argument is 0x1FF and the
  // result 31 ^ 23 = 8.
  return 31 ^ __builtin_clz(2 * nonzero_lanes(mask) + 1);
}

template <int N, typename T, int kCount>
inline void transpose(Lanes<T, kCount> (&rows)[N]) {
  // Each N x N block is transposed separately. Stopping at x < y swaps each pair across the
  // diagonal just once; going over the whole square would swap it back.
  for (int block = 0; block < kCount; block += N) {
    for (int y = 0; y < N; ++y) {
      for (int x = 0; x < y; ++x) {
        const T above = rows[x].r[block + y];
        rows[x].r[block + y] = rows[y].r[block + x];
        rows[y].r[block + x] = above;
      }
    }
  }
}

template <typename T, int kCount>
inline void transpose4(Lanes<T, kCount> (&rows)[4]) {
  transpose(rows);
}

template <typename T, int kCount>
inline void transpose8(Lanes<T, kCount> (&rows)[8]) {
  transpose(rows);
}

template <int N>
inline void join_rows(I16 (&block)[N * N / 16], const I16 (&rows)[N]) {
  // With N = 8, number 19 comes from lane 3 of row 2 and goes to lane 3 of block[1].
  for (int i = 0; i < N * N; ++i) block[i / 16].r[i % 16] = rows[i / N].r[i % N];
}

template <int N>
inline void split_rows(I16 (&rows)[N], const I16 (&block)[N * N / 16]) {
  for (I16& row : rows) row = {};
  for (int i = 0; i < N * N; ++i) rows[i / N].r[i % N] = block[i / 16].r[i % 16];
}

// Keeps one sum for each four neighbouring lanes, from which halves and the total are added up on
// demand. Sums wrap modulo 2^32, so negative terms still give the right signed result if that fits
// into 32 bits.
class LaneSum {
 public:
  template <typename T>
  void add(const Lanes<T>& a) {
    add_each([&](int i) { return a.r[i]; });
  }

  void add_products(const I16& a, const I16& b) {
    add_each([&](int i) { return a.r[i] * b.r[i]; });
  }

  void add_unsigned(const I16& a) {
    // Without the cast, lanes above 32767 would count as negative.
    add_each([&](int i) { return static_cast<uint16_t>(a.r[i]); });
  }

  void add_squares(const I16& a) { add_products(a, a); }

  template <typename Samples>
  void add_differences(const Samples& a, const Samples& b) {
    add_each([&](int i) { return a.r[i] < b.r[i] ? b.r[i] - a.r[i] : a.r[i] - b.r[i]; });
  }

  uint32_t left() const { return quarters_[0] + quarters_[1]; }
  uint32_t right() const { return quarters_[2] + quarters_[3]; }
  uint32_t total() const { return left() + right(); }
  static void store_totals(uint32_t* totals, const LaneSum (&four)[4]) {
    for (int i = 0; i < 4; ++i) totals[i] = four[i].total();
  }
  void store_quarters(uint32_t* sums) const { std::memcpy(sums, quarters_, sizeof(quarters_)); }

 private:
  template <typename F>
  void add_each(F f) {
    for (int i = 0; i < 16; ++i) quarters_[i / 4] += f(i);
  }

  uint32_t quarters_[4] = {};
};

using ByteDifferenceSum = LaneSum;

}  // namespace h264out::plain

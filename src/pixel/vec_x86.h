/*
 * Gives the sixteen-lane types their operations on SSE or AVX2 registers: runs of samples are
 * loaded, widened to 16 or 32 bits, combined, transposed or summed, then narrowed and stored.
 * Unpacking and packing instructions work within each 128-bit half of a register, and most of the
 * code here is arranged around that. Sixteen-bit lanes keep the order of memory, while 32-bit
 * lanes on AVX2 don't, so they reach memory through reorder(). Apart from the two classes that
 * accumulate sums, nothing here keeps state.
 */
#pragma once

// The vector levels' half of vec.h. On the AVX2 level an I16 is one register, and a pair of registers of an
// I32 holds lanes 0-3 and 8-11, then 4-7 and 12-15: what widening leaves, and narrowing takes back.

namespace h264out::H264OUT_LEVEL {

// The AVX2 instruction takes its upper half first, hence the swapped arguments.
inline I16 join(__m128i lanes0to7, __m128i lanes8to15) {
#ifdef __AVX2__
  return {{Reg<int16_t>(_mm256_set_m128i(lanes8to15, lanes0to7))}};
#else
  return {{Reg<int16_t>(lanes0to7), Reg<int16_t>(lanes8to15)}};
#endif
}

// These return lanes 0 to 7 and 8 to 15 of an I16, or of sums with its layout.
template <typename R, int N>
inline __m128i lower_half(const R (&registers)[N]) {
#ifdef __AVX2__
  return _mm256_castsi256_si128(Raw(registers[0]));
#else
  return Raw(registers[0]);
#endif
}

// Without AVX2 this reads a second register, so the array must have at least two.
template <typename R, int N>
inline __m128i upper_half(const R (&registers)[N]) {
#ifdef __AVX2__
  return _mm256_extracti128_si256(Raw(registers[0]), 1);
#else
  return Raw(registers[1]);
#endif
}

inline I16 splat_halves(int16_t a, int16_t b) {
#ifdef __AVX2__
  // The mask works on 32-bit lanes: its bits 4 to 7 take those from the second operand, which are
  // the 16-bit lanes 8 to 15.
  return {{Reg<int16_t>(_mm256_blend_epi32(_mm256_set1_epi16(a), _mm256_set1_epi16(b), 0xf0))}};
#else
  return join(_mm_set1_epi16(a), _mm_set1_epi16(b));
#endif
}

// Puts lane 0 into lanes 0 to 7, and lane 8 into the others.
inline I16 first_of_halves(const I16& a) {
  return each(a, [](auto x) {
    // The shuffle copies lane 0 of each 128-bit part into its lanes 0 to 3, and the unpacking
    // doubles these four. Both steps stay inside their part, so lane 8 is the source for the upper
    // one.
    const Raw four = H264OUT_MM(shufflelo_epi16)(Raw(x), 0);
    return decltype(x)(H264OUT_MM(unpacklo_epi64)(four, four));
  });
}

// Places a, b, c and d in lanes 0, 4, 8 and 12, the first of each quarter, and zeros the rest.
template <typename T>
inline Lanes<T> spread(int32_t a, int32_t b, int32_t c, int32_t d) {
  if constexpr (sizeof(T) == 2) {
    // The casts to uint16_t keep the sign of a negative number out of the three lanes behind it:
    // -1 must fill lane 0 alone, not lanes 0 to 3.
    return join(_mm_set_epi64x(uint16_t(b), uint16_t(a)), _mm_set_epi64x(uint16_t(d), uint16_t(c)));
  } else {
#ifdef __AVX2__
    // c stands beside a because the first register holds lanes 0-3 and 8-11, while b and d belong
    // to the second.
    return {{Reg<T>{a, 0, 0, 0, c, 0, 0, 0}, Reg<T>{b, 0, 0, 0, d, 0, 0, 0}}};
#else
    return {{Reg<T>{a}, Reg<T>{b}, Reg<T>{c}, Reg<T>{d}}};
#endif
  }
}

// ---- Memory

// These move whole registers, in the order of memory.
template <typename T>
inline Lanes<T> load_registers(const void* p) {
  // For 32-bit lanes on AVX2 the result isn't yet in the order the other functions expect; load()
  // for int32_t passes it through reorder().
  Lanes<T> result;
  for (int i = 0; i < Lanes<T>::kRegs; ++i) {
#ifdef __AVX2__
    result.r[i] = Reg<T>(_mm256_loadu_si256(static_cast<const Raw*>(p) + i));
#else
    result.r[i] = Reg<T>(_mm_loadu_si128(static_cast<const Raw*>(p) + i));
#endif
  }
  return result;
}

template <typename T>
inline void store_registers(void* p, const Lanes<T>& lanes) {
  for (int i = 0; i < Lanes<T>::kRegs; ++i) {
#ifdef __AVX2__
    _mm256_storeu_si256(static_cast<Raw*>(p) + i, Raw(lanes.r[i]));
#else
    _mm_storeu_si128(static_cast<Raw*>(p) + i, Raw(lanes.r[i]));
#endif
  }
}

// Loads kCount runs of `Bytes` bytes, which lie `stride` bytes apart. The rest of the sixteen bytes is 0.
template <int Bytes, int kCount = 16 / Bytes>
inline __m128i load_runs(const void* p, ptrdiff_t stride) {
  const char* bytes = static_cast<const char*>(p);
  if constexpr (Bytes == 16) {
    // A run of sixteen bytes fills the register, so `stride` plays no part and callers may pass 0.
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
  } else if constexpr (Bytes == 8) {
    const __m128i first = _mm_loadu_si64(bytes);
    // With a single run the second address isn't read, so there need not be a row behind the
    // first.
    if constexpr (kCount == 1) return first;
    return _mm_unpacklo_epi64(first, _mm_loadu_si64(bytes + stride));
  } else {
    int32_t runs[4] = {};
    // The copy has a fixed size of 4, so this branch is for runs of four bytes, at most four of
    // them. memcpy allows addresses of any alignment, and runs that aren't loaded stay 0.
    for (int i = 0; i < kCount; ++i) std::memcpy(&runs[i], bytes + i * stride, 4);
    return _mm_setr_epi32(runs[0], runs[1], runs[2], runs[3]);
  }
}

template <int Bytes, int kCount = 16 / Bytes>
inline void store_runs(void* p, ptrdiff_t stride, __m128i value) {
  char* bytes = static_cast<char*>(p);
  // Run i comes from byte i * Bytes of the value. With a smaller kCount the bytes behind the last
  // run are not written anywhere.
  for (int i = 0; i < kCount; ++i) {
    std::memcpy(bytes + i * stride, reinterpret_cast<const char*>(&value) + i * Bytes, Bytes);
  }
}

template <int W, int kRuns = kLanes / W>
inline U8 load(const uint8_t* p, ptrdiff_t stride) {
  return {load_runs<W, kRuns>(p, stride)};
}

template <int W, int kRuns = kLanes / W>
inline I16 load(const uint16_t* p, ptrdiff_t stride) {
  // `stride` counts samples and load_runs() counts bytes, so both width and stride are doubled
  // below. One row of 16 samples needs no stride.
  if constexpr (W == 16) {
    return load_registers<int16_t>(p);
  } else if constexpr (kRuns * W <= 8) {
    // Up to eight samples fit in the lower half. Lanes 8 to 15 become 0, and rows beyond kRuns are
    // not read.
    return join(load_runs<2 * W, kRuns>(p, 2 * stride), __m128i{});
  } else {
    // The first half takes 8 / W rows, so the second starts that many rows further down: for W = 4
    // rows 0 and 1 go into lanes 0 to 7, and rows 2 and 3 into lanes 8 to 15.
    return join(load_runs<2 * W>(p, 2 * stride), load_runs<2 * W>(p + 8 / W * stride, 2 * stride));
  }
}

template <int W>
inline U8 load_pair(const uint8_t* p, const uint8_t* q) {
  const __m128i first = load_runs<W, 1>(p, 0), second = load_runs<W, 1>(q, 0);
  // For W = 4 the first run lands in lanes 0 to 3 and the second in lanes 4 to 7, with zeros
  // behind them. The 16-bit overload puts its samples into the same lanes.
  return {W == 8 ? _mm_unpacklo_epi64(first, second) : _mm_unpacklo_epi32(first, second)};
}

template <int W>
inline I16 load_pair(const uint16_t* p, const uint16_t* q) {
  const __m128i first = load_runs<2 * W, 1>(p, 0), second = load_runs<2 * W, 1>(q, 0);
  return W == 8 ? join(first, second) : join(_mm_unpacklo_epi64(first, second), __m128i{});
}

// Fills all sixteen lanes with the N samples at p, over and over: four times for N = 4, twice for
// N = 8.
template <int N>
inline I16 load_repeated(const uint16_t* p) {
#ifdef __AVX2__
  if constexpr (N == 16) return load<16>(p, 0);
  if constexpr (N == 8) return {{Reg<int16_t>(_mm256_broadcastsi128_si256(load_runs<16>(p, 0)))}};
  return {{Reg<int16_t>(_mm256_broadcastq_epi64(_mm_loadu_si64(p)))}};
#else
  // A stride of 0 makes every run read the same row, which gives the repetition.
  return load<N>(p, 0);
#endif
}

template <int W, int kRuns = kLanes / W>
inline void store(uint8_t* p, ptrdiff_t stride, const U8& samples) {
  store_runs<W, kRuns>(p, stride, samples.r);
}

template <int W, int kRuns = kLanes / W>
inline void store(uint16_t* p, ptrdiff_t stride, const I16& samples) {
  if constexpr (W == 16) {
    store_registers(p, samples);
  } else if constexpr (kRuns * W <= 8) {
    // When no more than eight samples are wanted they lie in the lower half, as the matching
    // load() leaves them, and the other rows in memory stay untouched.
    store_runs<2 * W, kRuns>(p, 2 * stride, lower_half(samples.r));
  } else {
    store_runs<2 * W>(p, 2 * stride, lower_half(samples.r));
    store_runs<2 * W>(p + 8 / W * stride, 2 * stride, upper_half(samples.r));
  }
}

inline I16 load(const int16_t* p) {
  return load_registers<int16_t>(p);
}

inline void store(int16_t* p, const I16& lanes) {
  store_registers(p, lanes);
}

// Turns the order that lanes have in memory into the one that they have in registers, and back.
inline I32 reorder(const I32& a) {
#ifdef __AVX2__
  // 0x20 joins the lower halves of both registers and 0x31 the upper ones. Lanes 0-7 and 8-15
  // become 0-3 with 8-11 and 4-7 with 12-15. Doing it twice restores the start, so one function
  // serves loading and storing.
  return {{Reg<int32_t>(_mm256_permute2x128_si256(Raw(a.r[0]), Raw(a.r[1]), 0x20)),
           Reg<int32_t>(_mm256_permute2x128_si256(Raw(a.r[0]), Raw(a.r[1]), 0x31))}};
#else
  return a;
#endif
}

inline I32 load(const int32_t* p) {
  return reorder(load_registers<int32_t>(p));
}

inline void store(int32_t* p, const I32& lanes) {
  store_registers(p, reorder(lanes));
}

// ---- Widths

inline I16 widen(const U8& a) {
#ifdef __AVX2__
  return {{Reg<int16_t>(_mm256_cvtepu8_epi16(a.r))}};
#else
  // Interleaving with zero bytes puts a 0 above each sample, so 200 stays 200 and doesn't turn
  // negative.
  return join(_mm_unpacklo_epi8(a.r, Raw{}), _mm_unpackhi_epi8(a.r, Raw{}));
#endif
}

// Interleaves the 16-bit lanes of two registers into the 32-bit lanes of a pair.
inline void interleave(Raw low, Raw high, Reg<int32_t>* pair) {
  // The lanes of `low` become the lower 16 bits of each number. On AVX2 the first register
  // receives lanes 0-3 and 8-11, which is where the order of an I32 comes from.
  pair[0] = Reg<int32_t>(H264OUT_MM(unpacklo_epi16)(low, high));
  pair[1] = Reg<int32_t>(H264OUT_MM(unpackhi_epi16)(low, high));
}

// Joins the halves of 32-bit numbers.
inline I32 with_upper_halves(const I16& low, const I16& high) {
  I32 result;
  for (int i = 0; i < I16::kRegs; ++i) interleave(Raw(low.r[i]), Raw(high.r[i]), result.r + 2 * i);
  return result;
}

inline I32 widen(const I16& a) {
  // The shift yields 0 or -1, which is the upper half of the widened number: -3 is 0xfffd, and
  // with 0xffff above it 0xfffffffd, again -3.
  return with_upper_halves(a, a >> 15);
}

inline I32x8 widen_lower(const I16& a) {
#ifdef __AVX2__
  return {{Reg<int32_t>(_mm256_cvtepi16_epi32(lower_half(a.r)))}};
#else
  I32x8 result;
  interleave(Raw(a.r[0]), Raw(a.r[0] >> 15), result.r);
  return result;
#endif
}

template <int N>
inline I32x8 load_wide(const uint16_t* p) {
  // Reads exactly N samples. They are widened without a sign, so 40000 stays positive, and lanes
  // from N on are 0.
  const __m128i numbers = load_runs<2 * N, 1>(p, 0);
#ifdef __AVX2__
  return {{Reg<int32_t>(_mm256_cvtepu16_epi32(numbers))}};
#else
  I32x8 result;
  interleave(numbers, Raw{}, result.r);
  return result;
#endif
}

inline I16 multiply_high(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) { return Reg<int16_t>(H264OUT_MM(mulhi_epu16)(Raw(x), Raw(y))); });
}

inline I16 multiply_high_signed(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) { return Reg<int16_t>(H264OUT_MM(mulhi_epi16)(Raw(x), Raw(y))); });
}

// The lower 16 bits of a product are the same with and without a sign, so both wide products use a
// * b and differ in the upper half. 40000 * 2 = 80000 gives 1 and 14464; read as -25536 * 2 =
// -51072 it gives -1 and 14464.
inline I32 multiply_wide(const I16& a, const I16& b) {
  return with_upper_halves(a * b, multiply_high(a, b));
}

inline I32 multiply_wide_signed(const I16& a, const I16& b) {
  return with_upper_halves(a * b, multiply_high_signed(a, b));
}

// Saturates to 0 to 255, so -5 becomes 0 and 300 becomes 255. Results of filters need no clipping
// beforehand, provided they fit in 16 bits with a sign.
inline U8 narrow(const I16& a) {
  return {_mm_packus_epi16(lower_half(a.r), upper_half(a.r))};
}

inline I16 narrow(const I32& a) {
  I16 result;
  for (int i = 0; i < I16::kRegs; ++i) {
    // Numbers outside -32768 to 32767 saturate, so 70000 becomes 32767. Packing takes lanes 0-3
    // from the first register of the pair and 4-7 from the second, within each half, which
    // restores the order of an I16.
    result.r[i] = Reg<int16_t>(H264OUT_MM(packs_epi32)(Raw(a.r[2 * i]), Raw(a.r[2 * i + 1])));
  }
  return result;
}

inline I16 narrow(const I32x8& a) {
#ifdef __AVX2__
  return join(_mm_packs_epi32(lower_half(a.r), upper_half(a.r)), __m128i{});
#else
  return join(_mm_packs_epi32(Raw(a.r[0]), Raw(a.r[1])), __m128i{});
#endif
}

// Keeps the lower 16 bits of each lane, where narrow() would saturate: 70000 becomes 4464.
inline I16 truncate(const I32& a) {
#ifdef __SSE4_1__
  I16 result;
  for (int i = 0; i < I16::kRegs; ++i) {
    // The mask leaves 0 to 65535, a range that the unsigned packing passes unchanged.
    const auto low = [&](int half) { return Raw(a.r[2 * i + half] & 0xffff); };
    result.r[i] = Reg<int16_t>(H264OUT_MM(packus_epi32)(low(0), low(1)));
  }
  return result;
#else
  // Shifting up and back extends the sign of the lower half, so the signed packing finds each
  // number in range: 40000 becomes -25536, which has the same 16 bits.
  return narrow(a << 16 >> 16);
#endif
}

// ---- Arithmetic

inline U8 average(const U8& a, const U8& b) {
  return {_mm_avg_epu8(a.r, b.r)};
}

inline I16 average(const I16& a, const I16& b) {
  // Rounds up, so 1 and 2 give 2, and reads lanes without a sign. Negative lanes would count as
  // large numbers.
  return each(a, b, [](auto x, auto y) { return decltype(x)(H264OUT_MM(avg_epu16)(Raw(x), Raw(y))); });
}

inline I16 add_saturated(const I16& a, const I16& b) {
  // 32000 + 1000 stays at 32767, where a plain addition would wrap to -32536.
  return each(a, b, [](auto x, auto y) { return decltype(x)(H264OUT_MM(adds_epi16)(Raw(x), Raw(y))); });
}

inline I16 subtract_saturated(const I16& a, const I16& b) {
  return each(a, b, [](auto x, auto y) { return decltype(x)(H264OUT_MM(subs_epi16)(Raw(x), Raw(y))); });
}

inline uint32_t nonzero_lanes(const I16& a) {
  const I16 zero = each(a, [](auto x) { return x == 0; });
  // Equal lanes are -1, and packing keeps them -1 as bytes, so the mask has one bit per lane.
  // Inverted, bit i says that lane i is not 0: lanes 0 and 3 give 9.
  return 0xffff & ~_mm_movemask_epi8(_mm_packs_epi16(lower_half(zero.r), upper_half(zero.r)));
}

inline bool any_lane(const I16& a) {
#ifdef __AVX2__
  return !_mm256_testz_si256(Raw(a.r[0]), Raw(a.r[0]));
#else
  return nonzero_lanes(a) != 0;
#endif
}

// Returns the number of lanes up to and including the last one that is set in the mask, or 0 if
// none is.
inline uint32_t lanes_in_use(const I16& mask) {
  uint64_t bytes = 0;
  for (int i = 0; i < I16::kRegs; ++i) bytes |= uint32_t(H264OUT_MM(movemask_epi8)(Raw(mask.r[i]))) << 16 * i;
  // Each lane has two bits in `bytes`. If lane 2 is the last one set, bit 5 is the highest,
  // doubling moves it to bit 6, and 6 / 2 = 3. The added 1 keeps the argument from being 0, for
  // which the builtin is undefined. With lane 15 set the top bit is number 32, hence the 64-bit
  // type.
  return (63 ^ __builtin_clzll(2 * bytes + 1)) / 2;
}

#ifdef __SSSE3__
// Returns table[lane] for each lane. Lanes are 0 to 15, and the table begins with 0.
inline I16 look_up(const uint8_t (&table)[16], const I16& a) {
  // The shuffle looks up single bytes. The upper byte of a lane is 0 and fetches table[0], which
  // is why that entry must be 0. The table is repeated because each 128-bit half can reach only
  // its own bytes.
  const __m128i entries = load_runs<16>(table, 0);
  return each(a, join(entries, entries),
              [](auto x, auto t) { return decltype(x)(H264OUT_MM(shuffle_epi8)(Raw(t), Raw(x))); });
}
#endif

// ---- Transposition

// Interleaves the elements of the upper rows with those of the lower rows: the highest bit of an element's
// row number becomes the lowest of its column number, and the highest of the column number that of the row.
template <typename T, int N>
H264OUT_INLINE void interleave_rows(Raw (&rows)[N]) {
  // Rows i and i + N / 2 are read after lower rows have been produced, so results can't go
  // straight into `rows`.
  Raw mixed[N];
  for (int i = 0; i < N / 2; ++i) {
    if constexpr (sizeof(T) == 1) {
      mixed[2 * i] = H264OUT_MM(unpacklo_epi8)(rows[i], rows[i + N / 2]);
      mixed[2 * i + 1] = H264OUT_MM(unpackhi_epi8)(rows[i], rows[i + N / 2]);
    } else if constexpr (sizeof(T) == 2) {
      mixed[2 * i] = H264OUT_MM(unpacklo_epi16)(rows[i], rows[i + N / 2]);
      mixed[2 * i + 1] = H264OUT_MM(unpackhi_epi16)(rows[i], rows[i + N / 2]);
    } else {
      mixed[2 * i] = H264OUT_MM(unpacklo_epi32)(rows[i], rows[i + N / 2]);
      mixed[2 * i + 1] = H264OUT_MM(unpackhi_epi32)(rows[i], rows[i + N / 2]);
    }
  }
  for (int i = 0; i < N; ++i) rows[i] = mixed[i];
}

// Transposes each group of four lanes as a 4x4 block of its own, so four blocks side by side are
// done at once and stay in their places.
H264OUT_INLINE void transpose4(I16 (&rows)[4]) {
  for (int i = 0; i < I16::kRegs; ++i) {
    const Raw r[4] = {Raw(rows[0].r[i]), Raw(rows[1].r[i]), Raw(rows[2].r[i]), Raw(rows[3].r[i])};
    const Raw left01 = H264OUT_MM(unpacklo_epi16)(r[0], r[1]);
    const Raw left23 = H264OUT_MM(unpacklo_epi16)(r[2], r[3]);
    const Raw right01 = H264OUT_MM(unpackhi_epi16)(r[0], r[1]);
    const Raw right23 = H264OUT_MM(unpackhi_epi16)(r[2], r[3]);
    // left[0] now holds columns 0 and 1 of the left block and left[1] columns 2 and 3; `right` has
    // the same for the block in lanes 4 to 7. Joining their 64-bit halves puts equal columns of
    // both blocks into one row.
    const Raw left[2] = {H264OUT_MM(unpacklo_epi32)(left01, left23),
                         H264OUT_MM(unpackhi_epi32)(left01, left23)};
    const Raw right[2] = {H264OUT_MM(unpacklo_epi32)(right01, right23),
                          H264OUT_MM(unpackhi_epi32)(right01, right23)};
    for (int k = 0; k < 2; ++k) {
      rows[2 * k].r[i] = Reg<int16_t>(H264OUT_MM(unpacklo_epi64)(left[k], right[k]));
      rows[2 * k + 1].r[i] = Reg<int16_t>(H264OUT_MM(unpackhi_epi64)(left[k], right[k]));
    }
  }
}

H264OUT_INLINE void transpose8(I16 (&rows)[8]) {
  for (int i = 0; i < I16::kRegs; ++i) {
    Raw r[8];
    for (int y = 0; y < 8; ++y) r[y] = Raw(rows[y].r[i]);
    // An element's row and column number have three bits each, and a round moves one bit of each
    // across, so three rounds exchange them. Lanes 0 to 7 and 8 to 15 are separate 8x8 blocks.
    interleave_rows<int16_t>(r);
    interleave_rows<int16_t>(r);
    interleave_rows<int16_t>(r);
    for (int y = 0; y < 8; ++y) rows[y].r[i] = Reg<int16_t>(r[y]);
  }
}

// 8-bit samples are transposed before they are widened.
H264OUT_INLINE void load_columns(I16* columns, const uint8_t* p, ptrdiff_t second, ptrdiff_t stride) {
  // Column x of the 8x8 block at p goes into lanes 0 to 7 of columns[x], and that of the block at
  // p + second into lanes 8 to 15. Without AVX2 each pass handles one block; with it, one pass
  // handles both.
  for (int i = 0; i < I16::kRegs; ++i, p += second) {
    const auto row = [&](int y) {
#ifdef __AVX2__
      const auto everywhere = [](const uint8_t* at) { return _mm256_broadcastq_epi64(_mm_loadu_si64(at)); };
      return _mm256_blend_epi32(everywhere(p + y * stride), everywhere(p + second + y * stride), 0xf0);
#else
      return _mm_loadu_si64(p + y * stride);
#endif
    };
    Raw r[4];
    // This is the first of three rounds of interleaving. Rows of eight bytes fill half a register,
    // so rows y and y + 4 can share one, and four registers hold the block.
    for (int y = 0; y < 4; ++y) r[y] = H264OUT_MM(unpacklo_epi8)(row(y), row(y + 4));
    interleave_rows<uint8_t>(r);
    interleave_rows<uint8_t>(r);
    for (int x = 0; x < 4; ++x) {
      // r[x] holds columns 2x and 2x + 1, one after the other; interleaving with zeros separates
      // and widens them.
      columns[2 * x].r[i] = Reg<int16_t>(H264OUT_MM(unpacklo_epi8)(r[x], Raw{}));
      columns[2 * x + 1].r[i] = Reg<int16_t>(H264OUT_MM(unpackhi_epi8)(r[x], Raw{}));
    }
  }
}

H264OUT_INLINE void store_columns(uint8_t* p, ptrdiff_t second, ptrdiff_t stride, const I16* columns) {
  Raw r[4][I16::kRegs];
  for (int i = 0; i < I16::kRegs; ++i) {
    Raw pairs[4];
    for (int x = 0; x < 4; ++x)
      pairs[x] = H264OUT_MM(packus_epi16)(Raw(columns[2 * x].r[i]), Raw(columns[2 * x + 1].r[i]));
    // Number the 64 samples of a block 8 * x + y. A round rotates the six bits of that number to
    // the left by one, so three rounds give 8 * y + x: sample x = 1, y = 2 moves from place 10 to
    // 17. Each register then holds two complete rows.
    for (int round = 0; round < 3; ++round) interleave_rows<uint8_t>(pairs);
    // With the register as last index, r[y] has the layout that lower_half() and upper_half()
    // expect: the first block's rows are in the lower half, the second block's in the upper.
    for (int y = 0; y < 4; ++y) r[y][i] = pairs[y];
  }
  for (int y = 0; y < 4; ++y) {
    store_runs<8>(p + 2 * y * stride, stride, lower_half(r[y]));
    store_runs<8>(p + second + 2 * y * stride, stride, upper_half(r[y]));
  }
}

// Transposes the 4x4 blocks in registers `from` of four rows into registers `to` of four other rows.
template <int kCount>
H264OUT_INLINE void transpose_registers(const Lanes<int32_t, kCount>* rows, int from,
                                        Lanes<int32_t, kCount>* transposed, int to) {
  // All four rows are copied before anything is written, so source and target may be the same
  // registers, as in transpose4().
  Raw r[4];
  for (int y = 0; y < 4; ++y) r[y] = Raw(rows[y].r[from]);
  interleave_rows<int32_t>(r);
  interleave_rows<int32_t>(r);
  for (int y = 0; y < 4; ++y) transposed[y].r[to] = Reg<int32_t>(r[y]);
}

template <int kCount>
H264OUT_INLINE void transpose4(Lanes<int32_t, kCount> (&rows)[4]) {
  for (int i = 0; i < Lanes<int32_t, kCount>::kRegs; ++i) transpose_registers(rows, i, rows, i);
}

H264OUT_INLINE void transpose8(I32 (&rows)[8]) {
  // A quadrant may land on rows that have not been read yet, so the result needs an array of its
  // own.
  I32 transposed[8];
  // Even registers hold the left columns of their block, odd ones the right.
  for (int i = 0; i < I32::kRegs; ++i) {
    // Right columns become lower rows. For i = 1 the upper right quadrant goes to rows 4 to 7 of
    // register 0, and the lower right one to the same rows of register 1.
    const int row = i % 2 * 4;
    transpose_registers(rows, i, transposed + row, i - i % 2);
    transpose_registers(rows + 4, i, transposed + row, i - i % 2 + 1);
  }
#pragma GCC unroll 8
  for (int y = 0; y < 8; ++y) rows[y] = transposed[y];
}

// On the AVX2 level, the halves of a register are transposed as 4x4 blocks, and then change places.
H264OUT_INLINE void transpose8(I32x8 (&rows)[8]) {
#ifdef __AVX2__
  Raw upper[4], lower[4];
  for (int y = 0; y < 4; ++y) upper[y] = Raw(rows[y].r[0]), lower[y] = Raw(rows[4 + y].r[0]);
  interleave_rows<int32_t>(upper);
  interleave_rows<int32_t>(upper);
  interleave_rows<int32_t>(lower);
  interleave_rows<int32_t>(lower);
  for (int x = 0; x < 4; ++x) {
    // Row x takes the lower halves, which hold column x of the upper and the lower rows; row 4 + x
    // takes column 4 + x from the upper halves.
    rows[x].r[0] = Reg<int32_t>(_mm256_permute2x128_si256(upper[x], lower[x], 0x20));
    rows[4 + x].r[0] = Reg<int32_t>(_mm256_permute2x128_si256(upper[x], lower[x], 0x31));
  }
#else
  Raw quadrants[2][2][4];
  for (int y = 0; y < 8; ++y)
    for (int right = 0; right < 2; ++right) quadrants[y / 4][right][y % 4] = Raw(rows[y].r[right]);
  for (auto& half : quadrants) {
    for (auto& quadrant : half) {
      interleave_rows<int32_t>(quadrant);
      interleave_rows<int32_t>(quadrant);
    }
  }
  // Swapping the first two indices exchanges the upper right and the lower left quadrant, which
  // completes the transposition.
  for (int y = 0; y < 8; ++y)
    for (int right = 0; right < 2; ++right) rows[y].r[right] = Reg<int32_t>(quadrants[right][y / 4][y % 4]);
#endif
}

// ---- Single blocks

// Moves lanes 4 to 7 into the place of lanes 0 to 3.
inline __m128i upper_quarter(__m128i a) {
  return _mm_unpackhi_epi64(a, a);
}

template <int N>
H264OUT_INLINE void join_rows(I16 (&block)[N * N / 16], const I16 (&rows)[N]) {
  // Just lanes 0 to 7 of each row are used, or 0 to 3 when N is 4; the rest is dropped.
  const auto row = [&](int y) { return lower_half(rows[y].r); };
  if constexpr (N == 4) {
    block[0] = join(_mm_unpacklo_epi64(row(0), row(1)), _mm_unpacklo_epi64(row(2), row(3)));
  } else {
    for (int i = 0; i < N / 2; ++i) block[i] = join(row(2 * i), row(2 * i + 1));
  }
}

template <int N>
H264OUT_INLINE void split_rows(I16 (&rows)[N], const I16 (&block)[N * N / 16]) {
  // Each row gets its lanes in both halves. When N is 4, lanes 4 to 7 of a row may hold samples of
  // the next one, so lanes 0 to 3 are the ones that count.
  const auto set = [&](int y, __m128i lanes) { rows[y] = join(lanes, lanes); };
  for (int i = 0; i < N * N / 16; ++i) {
    const __m128i lower = lower_half(block[i].r), upper = upper_half(block[i].r);
    if constexpr (N == 4) {
      set(0, lower);
      set(1, upper_quarter(lower));
      set(2, upper);
      set(3, upper_quarter(upper));
    } else {
      set(2 * i, lower);
      set(2 * i + 1, upper);
    }
  }
}

// ---- Sums

// Adds up the four lanes of a register.
inline uint32_t sum_of_lanes(__m128i a) {
  // For 1, 2, 3, 4 the first two lanes of `pairs` are 4 and 6; the shuffle brings the 6 to lane 0,
  // and the result is 10.
  const __m128i pairs = _mm_add_epi32(a, _mm_unpackhi_epi64(a, a));
  return _mm_cvtsi128_si32(_mm_add_epi32(pairs, _mm_shuffle_epi32(pairs, 1)));
}

// Accumulates absolute differences of bytes. Each call adds two partial sums, of bytes 0 to 7 and
// 8 to 15, which are at most 8 * 255 = 2040 and sit in 32-bit lanes 0 and 2.
class ByteDifferenceSum {
 public:
  void add_differences(const U8& a, const U8& b) { sums_ = _mm_add_epi32(sums_, _mm_sad_epu8(a.r, b.r)); }

  uint32_t left() const { return _mm_cvtsi128_si32(sums_); }
  uint32_t right() const { return _mm_cvtsi128_si32(_mm_unpackhi_epi64(sums_, sums_)); }
  uint32_t total() const { return _mm_cvtsi128_si32(_mm_add_epi32(sums_, _mm_unpackhi_epi64(sums_, sums_))); }

  // The sums of the left and the right lanes, each with 32 bits of zero behind it.
  __m128i halves() const { return sums_; }

 private:
  __m128i sums_ = {};
};

// Accumulates 16-bit lanes in 32 bits, one sum for each pair of neighbours: lanes 0 and 1, 2 and
// 3, and so on. Nothing is folded further until a result is asked for, so left, right and quarter
// sums can come from the same object.
class LaneSum {
 public:
  void add(const I16& a) { add_products(a, splat<int16_t>(1)); }

  void add(const I32& a) {
    // Both registers of a pair go into one sum, so lanes 0-3 and 4-7 meet in the same places.
    // left(), right() and total() remain correct after this, but store_quarters() would mix the
    // quarters.
    for (int i = 0; i < I32::kRegs; ++i) sums_[i / 2] += Sum(a.r[i]);
  }

  void add_products(const I16& a, const I16& b) {
    for (int i = 0; i < I16::kRegs; ++i) sums_[i] += Sum(H264OUT_MM(madd_epi16)(Raw(a.r[i]), Raw(b.r[i])));
  }

  // Adds lanes that hold numbers without a sign.
  void add_unsigned(const I16& a) {
    for (int i = 0; i < I16::kRegs; ++i) {
      // add() would read 40000 as -25536, so here the two lanes of a pair are separated within 32
      // bits and then added.
      const Sum pairs = Sum(a.r[i]);
      sums_[i] += (pairs & 0xffff) + (pairs >> 16);
    }
  }

  void add_squares(const I16& a) { add_products(a, a); }

  // The difference must fit in 16 bits with a sign, as it does for samples of up to 15 bits.
  void add_differences(const I16& a, const I16& b) { add(abs(a - b)); }

  uint32_t left() const { return sum_of_lanes(lower_half(sums_)); }
  uint32_t right() const { return sum_of_lanes(upper_half(sums_)); }
  uint32_t total() const { return sum_of_lanes(_mm_add_epi32(lower_half(sums_), upper_half(sums_))); }

  // Stores the totals of four sums.
  static void store_totals(uint32_t* totals, const LaneSum (&four)[4]) {
    __m128i s[4];
    // Folds each sum to four lanes. The steps below transpose and add, so that lane i of the
    // stored register is the total of four[i].
    for (int i = 0; i < 4; ++i) s[i] = _mm_add_epi32(lower_half(four[i].sums_), upper_half(four[i].sums_));
    const __m128i first = _mm_add_epi32(_mm_unpacklo_epi32(s[0], s[1]), _mm_unpackhi_epi32(s[0], s[1]));
    const __m128i second = _mm_add_epi32(_mm_unpacklo_epi32(s[2], s[3]), _mm_unpackhi_epi32(s[2], s[3]));
    store_runs<16>(totals, 0,
                   _mm_add_epi32(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second)));
  }

  // Stores the sums of lanes 0 to 3, 4 to 7, 8 to 11 and 12 to 15.
  void store_quarters(uint32_t* sums) const {
    const __m128i lower = lower_half(sums_), upper = upper_half(sums_);
    // With l and u for the halves, `first` is l0 u0 l1 u1 and `second` l2 u2 l3 u3. Interleaved
    // again and added, they give l0+l1, l2+l3, u0+u1 and u2+u3, the quarters in order.
    const __m128i first = _mm_unpacklo_epi32(lower, upper), second = _mm_unpackhi_epi32(lower, upper);
    store_runs<16>(sums, 0,
                   _mm_add_epi32(_mm_unpacklo_epi32(first, second), _mm_unpackhi_epi32(first, second)));
  }

 private:
  using Sum = Wrapping<int32_t>;

  Sum sums_[I16::kRegs] = {};
};

}  // namespace h264out::H264OUT_LEVEL

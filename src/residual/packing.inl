// This kernel packs levels for the entropy coder.

#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

#ifdef __SSSE3__
// The byte shuffle that moves the levels of a set to the front, for every set of eight.
struct Fronts {
  alignas(16) int8_t pattern[256][16];
};
constexpr Fronts kFronts = [] {
  Fronts fronts = {};
  for (int set = 0; set < 256; ++set) {
    int next = 0;
    for (int8_t& from : fronts.pattern[set]) from = -1;
    for (int i = 0; i < 8; ++i) {
      if ((set >> i & 1) == 0) continue;
      fronts.pattern[set][next++] = static_cast<int8_t>(2 * i);
      fronts.pattern[set][next++] = static_cast<int8_t>(2 * i + 1);
    }
  }
  return fronts;
}();
#endif

// Writes those levels of a group that are in `set`, and returns how many these are.
H264OUT_INLINE int write_set(int16_t* out, const int16_t* levels, uint32_t set) {
#ifdef __SSSE3__
  const auto move = [=](int first, uint32_t eight) {
    return _mm_shuffle_epi8(load_runs<16>(levels + first, 0), load_runs<16>(kFronts.pattern[eight], 0));
  };
  const uint32_t lower = set & 0xff;
  store_runs<16>(out, 0, move(0, lower));
  store_runs<16>(out + __builtin_popcount(lower), 0, move(8, set >> 8));
#else
  for (uint32_t rest = set; rest != 0; rest &= rest - 1) *out++ = levels[__builtin_ctz(rest)];
#endif
  return __builtin_popcount(set);
}

inline uint8_t pack_4x4(int16_t*& stream, const int16_t* levels, int first) {
  const uint32_t set = nonzero_lanes(load(levels)) >> first << first;
  *stream = static_cast<int16_t>(set >> first);
  const int count = write_set(stream + 1, levels, set);
  stream += count + (count != 0);
  return static_cast<uint8_t>(count);
}

inline uint8_t pack_8x8(int16_t*& stream, const int16_t* levels) {
  int count = 0;
  for (int i = 0; i < 4; ++i) {
    const uint32_t set = nonzero_lanes(load(levels + 16 * i));
    stream[i] = static_cast<int16_t>(set);
    count += write_set(stream + 4 + count, levels + 16 * i, set);
  }
  stream += 4 + count;
  return static_cast<uint8_t>(count);
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

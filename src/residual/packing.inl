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

// Appends those levels of a group that are in `set`, and returns their end. Writes up to 16 levels.
H264OUT_INLINE int16_t* append_set(int16_t* out, const int16_t* levels, uint32_t set) {
#ifdef __SSSE3__
  for (int half = 0; half < 2; ++half, set >>= 8) {
    const uint32_t eight = set & 0xff;
    const __m128i pattern = load_runs<16>(kFronts.pattern[eight], 0);
    store_runs<16>(out, 0, _mm_shuffle_epi8(load_runs<16>(levels + 8 * half, 0), pattern));
    out += __builtin_popcount(eight);
  }
#else
  for (; set != 0; set &= set - 1) *out++ = levels[__builtin_ctz(set)];
#endif
  return out;
}

inline uint8_t pack(int16_t*& stream, const int16_t* levels, int groups, int first) {
  int16_t* const begin = stream + groups;
  int16_t* end = begin;
  for (int i = 0; i < groups; ++i, levels += 16) {
    const uint32_t set = nonzero_lanes(load(levels)) >> first << first;
    stream[i] = static_cast<int16_t>(set >> first);
    end = append_set(end, levels, set);
  }
  const auto count = static_cast<uint8_t>(end - begin);
  stream = count != 0 ? end : stream;
  return count;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

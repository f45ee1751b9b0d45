// What a coded candidate costs: its squared error, and a model of the bits that its levels take.

#include "pixel/vec.h"
#include "residual/kernels.h"

namespace h264out::H264OUT_LEVEL {
namespace {

inline I16 difference(const uint8_t* a, const uint8_t* b) {
  return widen(load<16>(a, 0)) - widen(load<16>(b, 0));
}
inline I16 difference(const uint16_t* a, const uint16_t* b) {
  return load<16>(a, 0) - load<16>(b, 0);
}

template <typename Pixel>
void quadrant_errors(uint32_t errors[4], const Pixel* a, const Pixel* b) {
  for (int half = 0; half < 2; ++half) {
    LaneSum sum;
    for (int i = 128 * half; i < 128 * (half + 1); i += 16) sum.add_squares(difference(a + i, b + i));
    errors[2 * half] = sum.left();
    errors[2 * half + 1] = sum.right();
  }
}

// Weights in 1 / 8 of a bit, fitted to what CABAC and CAVLC spend on natural pictures.
struct LevelWeights {
  uint32_t block, last, level, magnitude;
};
constexpr LevelWeights kWeights4x4 = {12, 5, 20, 13};
constexpr LevelWeights kWeights8x8 = {18, 3, 25, 11};

inline uint32_t level_bits(const int16_t* levels, int groups, const LevelWeights& weights) {
  uint32_t bits = 0, last = 0;
  for (int group = 0; group < groups; ++group) {
    const I16 values = load(levels + 16 * group);
    const uint32_t nonzero = nonzero_lanes(values);
    if (nonzero == 0) continue;
    last = 16 * group + 32 - __builtin_clz(nonzero);
    bits += weights.level * __builtin_popcount(nonzero);
    I16 rest = max(abs(values) + -1, I16{});
    while (const uint32_t lanes = nonzero_lanes(rest)) {
      bits += weights.magnitude * __builtin_popcount(lanes);
      rest = rest >> 1;
    }
  }
  return bits + weights.block + weights.last * last;
}

inline uint32_t group_bits(const int16_t* levels, bool coded) {
  constexpr uint32_t kEmpty = 16;
  return coded ? level_bits(levels, 1, kWeights4x4) : kEmpty;
}

template <typename Pixel>
void luma_bits(uint32_t bits[4], const BlkCodeJob<Pixel>& job, bool whole8x8, bool split8x8) {
  for (int q = 0; q < 4; ++q) {
    bits[q] = 0;
    if ((job.cbp >> q & 1) == 0) continue;
    if (whole8x8) {
      bits[q] = level_bits(job.ac_levels + 64 * q, 4, kWeights8x8);
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      const int block = 2 * (q & 1) + 4 * (q & 2) + (i & 1) + 2 * (i & 2);
      const int16_t* group = job.ac_levels + (split8x8 ? 64 * q + 16 * i : 16 * block);
      bits[q] += group_bits(group, job.nz_mask >> (15 - block) & 1);
    }
  }
}

template <typename Pixel>
uint32_t dc_bits(const BlkCodeJob<Pixel>& job) {
  return level_bits(job.dc_levels, 1, kWeights4x4);
}

template <typename Pixel>
uint32_t chroma_bits(const ChromaCodeJob<Pixel>& job, int blocks) {
  uint32_t bits = 0;
  for (int c = 0; c < 2 && job.chroma_cbp != 0; ++c) {
    const auto& plane = job.plane[c];
    if (plane.dc_nonzero) {
      alignas(32) int16_t dc[16] = {};
      std::memcpy(dc, plane.dc_levels, blocks * sizeof(int16_t));
      bits += level_bits(dc, 1, kWeights4x4);
    }
    for (int k = 0; k < blocks && job.chroma_cbp == 32; ++k) {
      if (plane.ac_mask >> (blocks - 1 - k) & 1) bits += level_bits(plane.ac_levels + 16 * k, 1, kWeights4x4);
    }
  }
  return bits;
}

}  // namespace
}  // namespace h264out::H264OUT_LEVEL

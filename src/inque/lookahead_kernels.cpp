/*
 * Picks the table of look-ahead kernels for a CPU level and sample type. The tables are defined
 * elsewhere, one per level in a namespace of its own, and are only declared and indexed here.
 */
#include "inque/lookahead_kernels.h"

namespace h264out {

// The tables of lookahead_kernels_level.cpp, which is compiled once per level.
#define H264OUT_DECLARE(level)                            \
  namespace level {                                       \
  template <class Pixel>                                  \
  extern const LookaheadKernels<Pixel> kLookaheadKernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

template <class Pixel>
const LookaheadKernels<Pixel>& lookahead_kernels(CpuLevel level) {
  // Indexed by the value of CpuLevel, so the order must match that enumeration.
  static constexpr const LookaheadKernels<Pixel>* kLevels[kCpuLevelCount] = {
      &plain::kLookaheadKernels<Pixel>, &sse2::kLookaheadKernels<Pixel>, &ssse3::kLookaheadKernels<Pixel>,
      &sse41::kLookaheadKernels<Pixel>, &avx::kLookaheadKernels<Pixel>,  &avx2::kLookaheadKernels<Pixel>};
  return *kLevels[static_cast<int>(level)];
}

// The template's body is visible only here, so other sources can link only to these two sample
// types.
template const LookaheadKernels<uint8_t>& lookahead_kernels(CpuLevel level);
template const LookaheadKernels<uint16_t>& lookahead_kernels(CpuLevel level);

}  // namespace h264out

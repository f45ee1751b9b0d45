#include "deblock/kernels.h"

namespace h264out {

// The tables of kernels_level.cpp, which is compiled once per level.
#define H264OUT_DECLARE(level)                        \
  namespace level {                                   \
  template <class Pixel>                              \
  extern const DeblockKernels<Pixel> kDeblockKernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

template <class Pixel>
const DeblockKernels<Pixel>& deblock_kernels(CpuLevel level) {
  static constexpr const DeblockKernels<Pixel>* kLevels[kCpuLevelCount] = {
      &plain::kDeblockKernels<Pixel>, &sse2::kDeblockKernels<Pixel>, &ssse3::kDeblockKernels<Pixel>,
      &sse41::kDeblockKernels<Pixel>, &avx::kDeblockKernels<Pixel>,  &avx2::kDeblockKernels<Pixel>};
  return *kLevels[static_cast<int>(level)];
}

template const DeblockKernels<uint8_t>& deblock_kernels(CpuLevel level);
template const DeblockKernels<uint16_t>& deblock_kernels(CpuLevel level);

}  // namespace h264out

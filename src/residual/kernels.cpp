#include "residual/kernels.h"

namespace h264out {

// The tables of kernels_level.cpp, which is compiled once per level.
#define H264OUT_DECLARE(level)                          \
  namespace level {                                     \
  template <typename Pixel>                             \
  extern const ResidualKernels<Pixel> kResidualKernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

template <typename Pixel>
const ResidualKernels<Pixel>& residual_kernels(CpuLevel level) {
  static constexpr const ResidualKernels<Pixel>* kLevels[kCpuLevelCount] = {
      &plain::kResidualKernels<Pixel>, &sse2::kResidualKernels<Pixel>, &ssse3::kResidualKernels<Pixel>,
      &sse41::kResidualKernels<Pixel>, &avx::kResidualKernels<Pixel>,  &avx2::kResidualKernels<Pixel>};
  return *kLevels[static_cast<int>(level)];
}

template const ResidualKernels<uint8_t>& residual_kernels(CpuLevel level);
template const ResidualKernels<uint16_t>& residual_kernels(CpuLevel level);

}  // namespace h264out

#include "pixel/kernels.h"

namespace h264out {

// The tables of kernels_level.cpp, which is compiled once per level.
#define H264OUT_DECLARE(level)                    \
  namespace level {                               \
  template <typename Pixel>                       \
  extern const PixelKernels<Pixel> kPixelKernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

template <typename Pixel>
const PixelKernels<Pixel>& pixel_kernels(CpuLevel level) {
  static constexpr const PixelKernels<Pixel>* kLevels[kCpuLevelCount] = {
      &plain::kPixelKernels<Pixel>, &sse2::kPixelKernels<Pixel>, &ssse3::kPixelKernels<Pixel>,
      &sse41::kPixelKernels<Pixel>, &avx::kPixelKernels<Pixel>,  &avx2::kPixelKernels<Pixel>};
  return *kLevels[static_cast<int>(level)];
}

template const PixelKernels<uint8_t>& pixel_kernels(CpuLevel level);
template const PixelKernels<uint16_t>& pixel_kernels(CpuLevel level);

}  // namespace h264out

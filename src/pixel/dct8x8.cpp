#include "pixel/dct8x8.h"

namespace h264out {

// The tables of dct8x8_level.cpp, which is compiled once per level.
#define H264OUT_DECLARE(level)                      \
  namespace level {                                 \
  template <class Pixel>                            \
  extern const Dct8x8Kernels<Pixel> kDct8x8Kernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

template <class Pixel>
const Dct8x8Kernels<Pixel>& dct8x8_kernels(CpuLevel level) {
  static constexpr const Dct8x8Kernels<Pixel>* kLevels[kCpuLevelCount] = {
      &plain::kDct8x8Kernels<Pixel>, &sse2::kDct8x8Kernels<Pixel>, &ssse3::kDct8x8Kernels<Pixel>,
      &sse41::kDct8x8Kernels<Pixel>, &avx::kDct8x8Kernels<Pixel>,  &avx2::kDct8x8Kernels<Pixel>};
  return *kLevels[static_cast<int>(level)];
}

template const Dct8x8Kernels<uint8_t>& dct8x8_kernels(CpuLevel level);
template const Dct8x8Kernels<uint16_t>& dct8x8_kernels(CpuLevel level);

}  // namespace h264out

/*
 * Picks the table of row kernels for a processor level out of several that are built from the same
 * source, each in a namespace of its own.
 */
#include "csc/kernels/kernels.h"

namespace h264out {

// The tables of kernels_level.cpp, which is compiled once for each processor level.
#define H264OUT_DECLARE(level)         \
  namespace level {                    \
  extern const CscKernels kCscKernels; \
  }
H264OUT_DECLARE(plain)
H264OUT_DECLARE(sse2)
H264OUT_DECLARE(ssse3)
H264OUT_DECLARE(sse41)
H264OUT_DECLARE(avx)
H264OUT_DECLARE(avx2)
#undef H264OUT_DECLARE

const CscKernels& csc_kernels(CpuLevel level) {
  // The level is the index, so the order must be that of CpuLevel. A missing entry would compile
  // and leave a null pointer at the end.
  static constexpr const CscKernels* kLevels[kCpuLevelCount] = {&plain::kCscKernels, &sse2::kCscKernels,
                                                                &ssse3::kCscKernels, &sse41::kCscKernels,
                                                                &avx::kCscKernels,   &avx2::kCscKernels};
  return *kLevels[static_cast<int>(level)];
}

}  // namespace h264out

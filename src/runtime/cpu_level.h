#pragma once

#include <cstdint>

namespace h264out {

// Processor levels for which every kernel is compiled. An encoder picks one when it starts and takes the
// kernel tables of that level from each module; results never depend on it.
enum class CpuLevel : uint8_t { plain, sse2, ssse3, sse41, avx, avx2 };
inline constexpr int kCpuLevelCount = 6;

}  // namespace h264out

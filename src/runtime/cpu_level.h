#pragma once

#include <cstdint>

namespace h264out {

// The processor levels for which every kernel is compiled. An encoder chooses one when it starts, and takes
// that level's kernel tables from each module. Results never depend on the level.
enum class CpuLevel : uint8_t { plain, sse2, ssse3, sse41, avx, avx2 };
inline constexpr int kCpuLevelCount = 6;

}  // namespace h264out

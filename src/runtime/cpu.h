#pragma once

#include <cfenv>
#include <cstdint>
#include <string_view>

#include "runtime/cpu_level.h"

namespace h264out {

// Processors that this process may use, counted once.
int processor_count();

// The level that an encoder takes its kernels from. `cpu_opt` is the setting CpuOpt: 0 the best level of this
// processor, 1 plain, 2 to 8 no more than MMX, its extensions, SSE, SSE2, SSSE3, SSE4.1 and AVX. There are no
// kernels below SSE2, so 2 to 4 are plain too.
CpuLevel cpu_level(int32_t cpu_opt);

// The same as a text for the host, such as "SSE4.1" or "Plain-C".
std::string_view cpu_level_name(int32_t cpu_opt);

// Gives this thread the default floating-point mode and puts the host's back: rounding to nearest, denormal
// numbers kept, no traps. Results must not depend on what the host has set for its own work.
class FloatModeGuard {
 public:
  FloatModeGuard() {
    std::fegetenv(&host_mode_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~FloatModeGuard() { std::fesetenv(&host_mode_); }
  FloatModeGuard(const FloatModeGuard&) = delete;
  FloatModeGuard& operator=(const FloatModeGuard&) = delete;

 private:
  std::fenv_t host_mode_;
};

}  // namespace h264out

#pragma once

#include <sched.h>

#include <cfenv>
#include <cstdint>
#include <string_view>

#include "runtime/cpu_level.h"

namespace h264out {

// Returns the processors of the process's first thread and of the calling one together. A host that pins one
// of them means that thread alone; what confines the whole process, such as a container, confines both.
cpu_set_t usable_processors();

// Lets the calling thread, which has inherited the processors of its maker, run on these.
void run_on(const cpu_set_t& processors);

// Returns how many processors an encoder of the calling thread may use. Threads can be pinned and released at
// any time, so whoever divides work by this number asks for it once.
int processor_count();

// Returns the processor level whose kernels an encoder uses. `cpu_opt` is the setting CpuOpt: 0 allows the
// best level of this processor, 1 only plain code, and 2 to 8 no more than MMX, its extensions, SSE, SSE2,
// SSSE3, SSE4.1 and AVX. There are no kernels for MMX and SSE, so 2 to 4 mean plain code, too.
CpuLevel cpu_level(int32_t cpu_opt);

// Returns the name of that level for the host's eyes, such as "SSE4.1" or "Plain-C".
std::string_view cpu_level_name(int32_t cpu_opt);

// Gives this thread the default floating-point mode (rounding to nearest, denormal numbers kept, no traps)
// and restores the host's at the end: results must not depend on what the host has set for its own work.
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

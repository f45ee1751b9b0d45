#include "runtime/cpu.h"

#include <unistd.h>

#include <algorithm>
#include <thread>

namespace h264out {
namespace {

// Adds the processors of a thread of this process; 0 is the calling one.
void add_processors_of(pid_t thread, cpu_set_t& processors) {
  cpu_set_t its;
  if (sched_getaffinity(thread, sizeof its, &its) == 0) CPU_OR(&processors, &processors, &its);
}

CpuLevel best_level() {
  if (__builtin_cpu_supports("avx2")) return CpuLevel::avx2;
  if (__builtin_cpu_supports("avx")) return CpuLevel::avx;
  // This level is used from SSE4.2 on. The few processors that stop at SSE4.1 take the kernels for SSSE3.
  if (__builtin_cpu_supports("sse4.2")) return CpuLevel::sse41;
  if (__builtin_cpu_supports("ssse3")) return CpuLevel::ssse3;
  return CpuLevel::sse2;
}

// The highest level that each value of the setting CpuOpt allows; cpu_level() explains the values.
constexpr CpuLevel kLimits[] = {CpuLevel::avx2,  CpuLevel::plain, CpuLevel::plain,
                                CpuLevel::plain, CpuLevel::plain, CpuLevel::sse2,
                                CpuLevel::ssse3, CpuLevel::sse41, CpuLevel::avx};

}  // namespace

cpu_set_t usable_processors() {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  add_processors_of(getpid(), processors);  // the first thread has the number of the process
  add_processors_of(0, processors);
  return processors;
}

void run_on(const cpu_set_t& processors) {
  cpu_set_t inherited;
  if (sched_getaffinity(0, sizeof inherited, &inherited) != 0 || CPU_EQUAL(&inherited, &processors)) return;
  sched_setaffinity(0, sizeof processors, &processors);
}

int processor_count() {
  const cpu_set_t processors = usable_processors();
  const int count = CPU_COUNT(&processors);
  return count > 0 ? count : std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
}

CpuLevel cpu_level(int32_t cpu_opt) {
  static const CpuLevel best = best_level();
  return std::min(best, kLimits[cpu_opt]);
}

std::string_view cpu_level_name(int32_t cpu_opt) {
  constexpr std::string_view kNames[kCpuLevelCount] = {"Plain-C", "SSE2", "SSSE3", "SSE4.1", "AVX", "AVX"};
  if (cpu_opt == 2 || cpu_opt == 3) return "MMX";
  if (cpu_opt == 4) return "SSE";
  return kNames[static_cast<int>(cpu_level(cpu_opt))];
}

}  // namespace h264out

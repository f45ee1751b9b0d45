/*
 * Checks that the CPU setting caps the level but never raises it above the machine's, and that
 * FloatModeGuard sets the default floating-point mode and later puts back the one it found.
 */
#include "runtime/cpu.h"

#include <gtest/gtest.h>

#include <cfenv>

namespace h264out {
namespace {

TEST(Cpu, TakesNoMoreThanTheSettingAllows) {
  // Indexed by the setting, from 0 to 8.
  const struct {
    CpuLevel limit;
    const char* name;
  } kSettings[] = {
      {CpuLevel::avx2, "AVX"},    {CpuLevel::plain, "Plain-C"}, {CpuLevel::plain, "MMX"},
      {CpuLevel::plain, "MMX"},   {CpuLevel::plain, "SSE"},     {CpuLevel::sse2, "SSE2"},
      {CpuLevel::ssse3, "SSSE3"}, {CpuLevel::sse41, "SSE4.1"},  {CpuLevel::avx, "AVX"},
  };
  const CpuLevel best = cpu_level(0);
  EXPECT_GE(best, CpuLevel::sse2);
  for (int32_t cpu_opt = 0; cpu_opt < 9; ++cpu_opt) {
    EXPECT_EQ(cpu_level(cpu_opt), std::min(best, kSettings[cpu_opt].limit)) << cpu_opt;
    // Where the machine stays below the limit, the level in use is another one, so this name is
    // not expected.
    if (kSettings[cpu_opt].limit > best) continue;
    EXPECT_EQ(cpu_level_name(cpu_opt), kSettings[cpu_opt].name) << cpu_opt;
  }
}

TEST(FloatMode, IsTheDefaultInsideAndTheHostsOutside) {
  constexpr unsigned kFlushToZero = 0x8000;
  // Both modes must differ from the default here, or the guard would have nothing to change or
  // restore.
  std::fesetround(FE_DOWNWARD);
  __builtin_ia32_ldmxcsr(__builtin_ia32_stmxcsr() | kFlushToZero);
  {
    const FloatModeGuard guard;
    EXPECT_EQ(std::fegetround(), FE_TONEAREST);
    EXPECT_EQ(__builtin_ia32_stmxcsr() & kFlushToZero, 0u);
  }
  EXPECT_EQ(std::fegetround(), FE_DOWNWARD);
  EXPECT_EQ(__builtin_ia32_stmxcsr() & kFlushToZero, kFlushToZero);
  // Later tests in this process need the default mode again.
  std::fesetenv(FE_DFL_ENV);
}

}  // namespace
}  // namespace h264out

/*
 * Builds HostCallbacks from lookups that know some, one or none of the names, and tells by
 * address, by the counter `printed` or by captured output which function each member got.
 */
#include "runtime/host_callbacks.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <string_view>

#include "runtime/grudging_host.h"

namespace h264out {
namespace {

int printed;
void count_printed(const char*, ...) {
  ++printed;
}

TEST(HostCallbacks, TakesWhatTheHostHas) {
  const HostCallbacks host([](const char* name) -> HostFunction {
    if (name == std::string_view("malloc")) return reinterpret_cast<HostFunction>(GrudgingHost::malloc);
    if (name == std::string_view("free")) return reinterpret_cast<HostFunction>(GrudgingHost::free);
    if (name == std::string_view("wrn_printf")) return reinterpret_cast<HostFunction>(count_printed);
    return nullptr;
  });
  EXPECT_EQ(host.malloc, GrudgingHost::malloc);
  EXPECT_EQ(host.free, GrudgingHost::free);
  printed = 0;
  host.wrn_printf("%d", 1);
  EXPECT_EQ(printed, 1);
}

TEST(HostCallbacks, NeverMixesTwoAllocators) {
  const HostCallbacks host([](const char* name) -> HostFunction {
    return name == std::string_view("malloc") ? reinterpret_cast<HostFunction>(GrudgingHost::malloc)
                                              : nullptr;
  });
  // The lookup knows malloc but not free, so both members must fall back to the standard library:
  // a block must go back to the allocator it came from.
  EXPECT_EQ(host.malloc, std::malloc);
  EXPECT_EQ(host.free, std::free);
}

TEST(HostCallbacks, PrintsForAHostWithoutPrinters) {
  const HostCallbacks host(nullptr);
  const HostCallbacks silent(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
  testing::internal::CaptureStdout();
  host.err_printf("%s of %d", "100%d", 7);
  host.inf_printf("%s", std::string(600, 'x').c_str());
  host.prg_printf("progress");
  host.dbg_printf(nullptr, 1, "debug");
  silent.err_printf("error");
  // The "%d" inside the argument "100%d" stays as it is, and the 600 characters are cut to 511
  // before the newline. Progress, debug and silent printers add nothing.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "100%d of 7\n" + std::string(511, 'x') + "\n");
}

}  // namespace
}  // namespace h264out

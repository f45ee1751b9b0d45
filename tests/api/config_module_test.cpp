/*
 * Loads the module, has it turn settings into bytes and unloads it again.
 */
#include "api/config_module.h"

#include <gtest/gtest.h>

#include "runtime/memory.h"

namespace h264out {
namespace {

TEST(ConfigModule, TurnsSettingsIntoAParameterSet) {
  const HostCallbacks host(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
  HostMemory memory;
  ConfigModule module;
  ASSERT_TRUE(module.load(host));
  EncoderSettings settings{};
  // The two low bytes of each value differ, so that a wrong byte order or a swapped field shows.
  settings.width = 0x0102;
  settings.height = 0x0304;
  settings.bit_rate = 0x0506;
  EXPECT_EQ(module.param_set(settings, &memory),
            (std::pmr::vector<uint8_t>{2, 1, 0, 0, 4, 3, 0, 0, 6, 5, 0, 0}));
  module.unload();
  EXPECT_FALSE(module.loaded());
}

}  // namespace
}  // namespace h264out

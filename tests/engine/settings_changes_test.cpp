#include "engine/settings_changes.h"

#include <gtest/gtest.h>

#include "engine/engine.h"
#include "input/queue_fixture.h"

namespace h264out {
namespace {

// New tools are used from the next picture on. So nothing is left to change when the IDR picture comes that
// the settings were meant for, and it must not bring back the older one of two changes.
TEST(SettingsChanges, OfToolsAloneLeaveNothingToIdrPictures) {
  std::pmr::memory_resource* const memory = std::pmr::get_default_resource();
  const InternalSettings settings = quick_settings();
  SettingsChanges changes(settings, memory);
  InternalSettings first = settings, second = settings;
  first.AlphaC0Offset = 2;
  second.AlphaC0Offset = 4;
  changes.queue(first, 10);
  changes.queue(second, 20);

  CodingParamsPtr params = changes.apply_tools(coding_params(settings), memory);
  EXPECT_EQ(params->settings.AlphaC0Offset, 4);
  SourceFrame frame(memory);
  frame.idr = true;
  frame.input_number = 15;
  EXPECT_FALSE(changes.full_change_due(frame));

  // An IDR picture that has more to change keeps the newest tools.
  first.AvgBitrate /= 2;
  changes.queue(first, 30);
  second.AvgBitrate = first.AvgBitrate;
  changes.queue(second, 40);
  frame.input_number = 35;
  ASSERT_TRUE(changes.full_change_due(frame));
  params = changes.apply_all(*params, memory);
  EXPECT_EQ(params->settings.AvgBitrate, first.AvgBitrate);
  EXPECT_EQ(params->settings.AlphaC0Offset, 4);
}

TEST(SettingsChanges, KeepVectorsAsLongAsAnnounced) {
  std::pmr::memory_resource* const memory = std::pmr::get_default_resource();
  InternalSettings settings = quick_settings();
  settings.SearchRange = 7;
  SettingsChanges changes(settings, memory);
  const CodingParamsPtr params = coding_params(settings);
  settings.SearchRange = 63;
  settings.AlphaC0Offset = 2;
  changes.queue(settings, 10);
  EXPECT_EQ(changes.apply_tools(params, memory)->settings.SearchRange, 7);
}

TEST(EngineSettings, KeepNoFilmGrainWithoutVectorInstructions) {
  const HostCallbacks host(nullptr, HostCallbacks::MissingPrinters::kAreSilent);
  HostMemory memory;
  EncoderEngine engine(host, &memory);
  InternalSettings settings = quick_settings();
  settings.FGOStrength = 50;
  for (const auto& [cpu_opt, strength] : {std::pair{1, 0}, {4, 0}, {5, 50}, {0, 50}}) {
    settings.CpuOpt = cpu_opt;
    ASSERT_TRUE(engine.set_settings(settings, {64, 64}));
    EXPECT_EQ(engine.settings().FGOStrength, strength) << cpu_opt;
    ASSERT_TRUE(engine.update_settings(settings));
    EXPECT_EQ(engine.settings().FGOStrength, strength) << cpu_opt;
  }
}

}  // namespace
}  // namespace h264out

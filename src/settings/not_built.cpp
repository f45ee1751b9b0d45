/*
 * Goes through a table of tools that the encoder lacks; where a row's test finds its tool in the
 * settings, the row's function clears it and the host hears the row's warning.
 */
#include "settings/not_built.h"

#include <initializer_list>

namespace h264out {
namespace {

struct MissingTool {
  const char* warning;
  bool (*wanted)(const InternalSettings&);
  void (*switch_off)(InternalSettings&);
};

// Remove a row when its tool works.
constexpr std::initializer_list<MissingTool> kMissingTools = {
    {"Weighted prediction is not available yet and was switched off.",
     [](const InternalSettings& s) { return s.WeightedPred != 0 || s.WeightedBiPred != 0; },
     [](InternalSettings& s) { s.WeightedPred = s.WeightedBiPred = 0; }},
};

}  // namespace

void switch_off_missing_tools(InternalSettings& settings, const SettingsWarning& warn) {
  for (const MissingTool& tool : kMissingTools) {
    // Asked first, since the settings show no wish once cleared.
    if (!tool.wanted(settings)) continue;
    tool.switch_off(settings);
    if (warn) warn(tool.warning);
  }
}

}  // namespace h264out

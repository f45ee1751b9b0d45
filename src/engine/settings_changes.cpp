#include "engine/settings_changes.h"

namespace h264out {

void SettingsChanges::queue(const InternalSettings& settings, int32_t first_frame) {
  std::lock_guard lock(mutex_);
  pending_ = settings;
  first_frame_ = first_frame;
}

void SettingsChanges::input_restarts() {
  std::lock_guard lock(mutex_);
  first_frame_ = 0;
}

CodingParamsPtr SettingsChanges::apply_tools(const CodingParamsPtr& params,
                                             std::pmr::memory_resource* memory) {
  std::lock_guard lock(mutex_);
  if (!pending_ || !tools_differ(*pending_, in_force_)) return params;
  copy_tools(*pending_, in_force_);
  return with_tools(*params, *pending_, memory);
}

bool SettingsChanges::full_change_due(const SourceFrame& frame) const {
  std::lock_guard lock(mutex_);
  return frame.idr && pending_ && frame.input_number >= first_frame_ && !(*pending_ == in_force_);
}

CodingParamsPtr SettingsChanges::apply_all(const CodingParams& params, std::pmr::memory_resource* memory) {
  std::lock_guard lock(mutex_);
  in_force_ = *pending_;
  pending_.reset();
  return derive_coding_params(in_force_, params.frame, params.config_param_set, memory);
}

}  // namespace h264out

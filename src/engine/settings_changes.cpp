#include "engine/settings_changes.h"

#include <algorithm>

namespace h264out {
namespace {

// Keeps motion vectors within the limits that the stream's sequence parameter set has announced. What is held
// back here still differs from the settings in force, so the next IDR picture brings it with new parameter
// sets.
InternalSettings with_announced_vectors(InternalSettings settings, const CodingParams& params) {
  const VuiParams& vui = params.seq.vui;
  settings.SearchRange = std::min(settings.SearchRange, params.level_row->MaxVmvR);
  if (!vui.bitstream_restriction_flag) return settings;
  settings.SearchRange = std::min(settings.SearchRange, ((1 << vui.log2_max_mv_length_vertical) - 1) / 4);
  if (settings.SearchRange == 0) {
    settings.SubPelMode = kWholeSamples;
    settings.SubBlockMode = kNoPartitions;
  }
  if (!vui.motion_vectors_over_pic_boundaries_flag) settings.OutOfPicMVs = 0;
  return settings;
}

}  // namespace

void SettingsChanges::queue(const InternalSettings& settings, int32_t first_frame) {
  std::lock_guard lock(mutex_);
  if (!waiting_.empty() && waiting_.back().first_frame == first_frame)
    waiting_.back().settings = settings;
  else
    waiting_.push_back({settings, first_frame});
}

void SettingsChanges::set_config_param_set(std::span<const uint8_t> bytes) {
  std::lock_guard lock(mutex_);
  config_param_set_.assign(bytes.begin(), bytes.end());
}

// All frames so far are coded, so only the newest change still counts.
void SettingsChanges::input_restarts() {
  std::lock_guard lock(mutex_);
  if (waiting_.empty()) return;
  waiting_.erase(waiting_.begin(), waiting_.end() - 1);
  waiting_.front().first_frame = 0;
}

// Takes the newest coding tools at once, whichever frames they were meant for: no parameter set has to
// announce them.
CodingParamsPtr SettingsChanges::apply_tools(const CodingParamsPtr& params,
                                             std::pmr::memory_resource* memory) {
  std::lock_guard lock(mutex_);
  if (waiting_.empty()) return params;
  const InternalSettings tools = with_announced_vectors(waiting_.back().settings, *params);
  if (!tools_differ(tools, in_force_)) return params;
  copy_tools(tools, in_force_);
  return with_tools(*params, tools, memory);
}

bool SettingsChanges::full_change_due(const SourceFrame& frame) {
  std::lock_guard lock(mutex_);
  const auto later = std::ranges::find_if(
      waiting_, [&](const Change& change) { return change.first_frame > frame.input_number; });
  if (later == waiting_.begin()) return false;
  waiting_.erase(waiting_.begin(), later - 1);
  copy_tools(waiting_.back().settings, waiting_.front().settings);  // the newest tools are in force already
  return frame.idr && differs();
}

bool SettingsChanges::change_waits() {
  std::lock_guard lock(mutex_);
  return !waiting_.empty() && differs();
}

// Whether the first change that waits would change anything.
bool SettingsChanges::differs() const {
  return !config_param_set_.empty() || !(waiting_.front().settings == in_force_);
}

CodingParamsPtr SettingsChanges::apply_all(const CodingParams& params, std::pmr::memory_resource* memory) {
  std::lock_guard lock(mutex_);
  in_force_ = waiting_.front().settings;
  waiting_.erase(waiting_.begin());
  const bool replaced = !config_param_set_.empty();
  CodingParamsPtr next = derive_coding_params(in_force_, params.frame,
                                              replaced ? config_param_set_ : params.config_param_set, memory);
  config_param_set_.clear();
  return next;
}

}  // namespace h264out

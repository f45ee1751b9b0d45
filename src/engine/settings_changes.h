#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <optional>

#include "records/source_frame.h"
#include "settings/coding_params.h"

namespace h264out {

using CodingParamsPtr = std::shared_ptr<const CodingParams>;

// A change of the settings on its way from the host's thread to the loop's. A newer one replaces one that has
// not been applied yet.
class SettingsChanges {
 public:
  explicit SettingsChanges(const InternalSettings& in_force) : in_force_(in_force) {}

  // Host's thread. `first_frame`: number of the next frame put, which the change is meant for.
  void queue(const InternalSettings& settings, int32_t first_frame);
  void input_restarts();  // frames are numbered from 0 again

  // Loop's thread, before a picture of `frame` is taken.
  CodingParamsPtr apply_tools(const CodingParamsPtr& params, std::pmr::memory_resource* memory);
  bool full_change_due(const SourceFrame& frame) const;
  CodingParamsPtr apply_all(const CodingParams& params, std::pmr::memory_resource* memory);

 private:
  mutable std::mutex mutex_;
  InternalSettings in_force_;
  std::optional<InternalSettings> pending_;
  int32_t first_frame_ = 0;
};

}  // namespace h264out

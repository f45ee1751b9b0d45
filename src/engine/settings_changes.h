#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <vector>

#include "records/source_frame.h"
#include "settings/coding_params.h"

namespace h264out {

using CodingParamsPtr = std::shared_ptr<const CodingParams>;

// Changes of the settings on their way from the host's thread to the loop's. Each is meant for the frames
// from a certain one on, and the loop may be many frames behind the host: a newer change must not put an
// older one off. An IDR picture takes the newest that is meant for it, and with it all that came before.
class SettingsChanges {
 public:
  SettingsChanges(const InternalSettings& in_force, std::pmr::memory_resource* memory)
      : in_force_(in_force), waiting_(memory) {}

  // Host's thread. `first_frame`: number of the next frame put, which the change is meant for.
  void queue(const InternalSettings& settings, int32_t first_frame);
  void input_restarts();  // frames are numbered from 0 again

  // Loop's thread, in this order, before a picture of `frame` is taken.
  CodingParamsPtr apply_tools(const CodingParamsPtr& params, std::pmr::memory_resource* memory);
  bool full_change_due(const SourceFrame& frame);
  CodingParamsPtr apply_all(const CodingParams& params, std::pmr::memory_resource* memory);

 private:
  struct Change {
    InternalSettings settings;
    int32_t first_frame;
  };

  std::mutex mutex_;
  InternalSettings in_force_;
  // By their first frames, of which no two are the same. Only the first change can be meant for a frame that
  // the loop has seen, so there are no more of them than frames on their way.
  std::pmr::vector<Change> waiting_;
};

}  // namespace h264out

#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <span>
#include <vector>

#include "records/source_frame.h"
#include "settings/coding_params.h"

namespace h264out {

using CodingParamsPtr = std::shared_ptr<const CodingParams>;

// Carries changes of the settings from the host's thread to the loop's. Each is meant for the frames from a
// certain one on, and the loop may be many frames behind the host. So a newer change must not replace an
// older one that is still waiting for its frames. An IDR picture takes the newest change that is meant for
// it, and with it all earlier ones.
class SettingsChanges {
 public:
  SettingsChanges(const InternalSettings& in_force, std::pmr::memory_resource* memory)
      : in_force_(in_force), waiting_(memory), config_param_set_(memory) {}

  // Called on the host's thread. `first_frame` is the number of the next frame put, the first one that the
  // change is meant for.
  void queue(const InternalSettings& settings, int32_t first_frame);
  // Takes a parameter set of the configuration module, which comes into force with the next change.
  void set_config_param_set(std::span<const uint8_t> bytes);
  void input_restarts();  // frames are numbered from 0 again

  // Called on the loop's thread, in this order, before a picture of `frame` is taken. The third one is only
  // called if the second one returns true.
  CodingParamsPtr apply_tools(const CodingParamsPtr& params, std::pmr::memory_resource* memory);
  bool full_change_due(const SourceFrame& frame);
  CodingParamsPtr apply_all(const CodingParams& params, std::pmr::memory_resource* memory);

  // Returns whether a change waits that apply_all() has to bring. Called on the host's thread before a coded
  // stream begins, while the loop is idle.
  bool change_waits();

 private:
  struct Change {
    InternalSettings settings;
    int32_t first_frame;
  };

  bool differs() const;

  std::mutex mutex_;
  InternalSettings in_force_;
  // Sorted by `first_frame`, of which no two are the same. Only the first change can be meant for a frame
  // that the loop has seen already, so the frames on their way limit how many there are.
  std::pmr::vector<Change> waiting_;
  std::pmr::vector<uint8_t> config_param_set_;  // empty: it stays as it is
};

}  // namespace h264out

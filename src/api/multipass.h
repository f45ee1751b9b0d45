#pragma once

#include <h264out/byte_stream.h>

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "api/option_records.h"
#include "runtime/host_callbacks.h"
#include "settings/internal_settings.h"

namespace h264out {

// Two-pass coding as the host sees it: which pass a session is, and where its statistics are kept: in a file,
// which rate control reads and writes itself, or by the host.
class Multipass {
 public:
  explicit Multipass(std::pmr::memory_resource* memory) : stored_(memory) {}

  // Takes the records of its options for a new session, and sets the pass.
  void begin(OptionRecords& options, const HostCallbacks& host, InternalSettings& settings);
  // When the session has ended.
  void end(const InternalSettings& settings);

  // What the host has stored in the first pass, for the second.
  std::span<const uint8_t> stored() const { return stored_; }

 private:
  void begin_first_pass(const HostCallbacks& host, InternalSettings& settings);
  void begin_second_pass(const HostCallbacks& host, InternalSettings& settings);
  void begin_pass_by_file(const HostCallbacks& host, InternalSettings& settings);
  int32_t command(uint32_t id, void* data = nullptr, uint32_t size = 0);

  ByteStream* stream_ = nullptr;
  std::pmr::vector<uint8_t> stored_;
};

}  // namespace h264out

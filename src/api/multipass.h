#pragma once

#include <h264out/byte_stream.h>

#include <cstdint>
#include <fstream>
#include <memory_resource>
#include <optional>
#include <span>

#include "api/option_records.h"
#include "picture/stats_store.h"
#include "runtime/host_callbacks.h"
#include "settings/internal_settings.h"

namespace h264out {

// The statistics of one session, which are kept by the host or in a file.
class SessionStatistics final : public StatsStore {
 public:
  SessionStatistics(ByteStream& host, std::pmr::memory_resource* memory)
      : StatsStore(memory), memory_(memory), host_(&host) {}
  SessionStatistics(const char* file, std::pmr::memory_resource* memory)
      : StatsStore(memory), memory_(memory), name_(file) {}

  bool read();  // reads what the first pass has stored; false if it can't be used
  bool damaged() const { return damaged_; }  // the first pass has stored something, but it can't be used
  void start_writing();
  bool end();  // false if some could not be written

 private:
  void write(std::span<const uint8_t> bytes) override;

  std::pmr::memory_resource* const memory_;
  ByteStream* host_ = nullptr;        // until the session has ended
  const char* const name_ = nullptr;  // of the file
  std::ofstream file_;
  bool damaged_ = false;
};

// Two-pass coding as the host sees it: which pass a session is, and where its statistics are kept.
class Multipass {
 public:
  explicit Multipass(std::pmr::memory_resource* memory) : memory_(memory) {}

  // Takes the records of its options for a new session, and sets the pass. Returns false if the host's
  // statistics stream can't be used.
  bool begin(OptionRecords& options, const HostCallbacks& host, InternalSettings& settings);
  // Called when the session has ended. Returns false if its statistics are lost.
  bool end(const HostCallbacks& host, const InternalSettings& settings);

  // Returns null if there is only one pass.
  StatsStore* statistics() { return in_use_ ? &*statistics_ : nullptr; }

 private:
  bool start_pass(uint32_t pass, const HostCallbacks& host, InternalSettings& settings);

  std::pmr::memory_resource* const memory_;
  // After a second pass they are kept, in case that the host wants to code a part of its frames again.
  std::optional<SessionStatistics> statistics_;
  bool in_use_ = false;  // by the session
};

}  // namespace h264out

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "picture/stats_store.h"

namespace h264out {

// Statistics of a first pass, as the bytes that their file would hold.
class KeptInMemory final : public StatsStore {
 public:
  KeptInMemory() : StatsStore(std::pmr::get_default_resource()) {}
  std::vector<uint8_t> bytes;

 private:
  void write(std::span<const uint8_t> more) override { bytes.insert(bytes.end(), more.begin(), more.end()); }
};

}  // namespace h264out

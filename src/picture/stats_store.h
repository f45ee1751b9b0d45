#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "records/picture.h"

namespace h264out {

// What the first of two passes stores for each picture. The members are laid out as in the stored statistics
// (little endian).
struct StatsRecord {
  int32_t type = kPictureI;
  int32_t request = kRequestNone;
  uint32_t pic_struct = 0;
  uint32_t flags = 0;  // PictureFlag
  int32_t qp = 0;      // average of the macroblocks
  int32_t number = 0;  // in display order, of frames or of fields
  uint32_t tick_position = 0;
  uint32_t duration = 0;
  uint32_t ticks_since_bp = 0;
  uint32_t ticks_since_bp_end = 0;
  uint32_t residual_bits = 0;  // of the macroblocks, after mb_qp_delta
  uint32_t header_bits = 0;    // of the macroblocks, before it
  uint32_t other_bits = 0;     // everything else in the access unit
  uint32_t intra_mbs = 0;
  uint32_t coded_mbs = 0;  // inter macroblocks with residual
  uint32_t empty_mbs = 0;  // inter macroblocks without
  uint32_t reserved[2] = {};
};
static_assert(sizeof(StatsRecord) == 72);

// The statistics of two-pass coding. A derived class says where the bytes are kept.
class StatsStore {
 public:
  explicit StatsStore(std::pmr::memory_resource* memory) : records_(memory) {}
  virtual ~StatsStore() = default;

  // Takes over what a first pass has stored. Returns false, and keeps nothing, if it is damaged.
  bool load(std::span<const uint8_t> stored);
  // Returns the records of the first pass in coding order. There are none if this is the first pass.
  std::span<const StatsRecord> records() const { return records_; }

  void add(const StatsRecord& record);

 protected:
  // Stores these bytes behind those of earlier calls.
  virtual void write(std::span<const uint8_t> bytes) = 0;

 private:
  std::pmr::vector<StatsRecord> records_;
  bool begun_ = false;
};

}  // namespace h264out

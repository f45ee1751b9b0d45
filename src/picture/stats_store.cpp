/*
 * Loads the records of a first pass and writes new ones one at a time through write(). The stored
 * form is an 8-byte header followed by the records as they lie in memory; a single implausible one
 * makes load() drop them all.
 */
#include "picture/stats_store.h"

#include <algorithm>
#include <cstring>

namespace h264out {
namespace {

// "AVCS", version 7, size of a record.
constexpr uint8_t kHeader[8] = {'A', 'V', 'C', 'S', 7, 0, sizeof(StatsRecord), 0};

// Returns false for a record that would make a plan fail: it divides by durations, and uses types as indexes.
bool is_plausible(const StatsRecord& record) {
  constexpr uint32_t kMostBits = 1 << 30, kMostMbs = 1 << 20;
  return record.type >= kPictureI && record.type <= kPictureBRef && record.qp >= 0 && record.qp <= kMaxQp &&
         record.duration > 0 && record.duration <= 6 &&
         std::max({record.residual_bits, record.header_bits, record.other_bits}) <= kMostBits &&
         std::max({record.intra_mbs, record.coded_mbs, record.empty_mbs}) <= kMostMbs;
}

}  // namespace

bool StatsStore::load(std::span<const uint8_t> stored) {
  records_.clear();
  // At least 80 bytes are needed, for the header and one record; 100 bytes fail because 92 is not
  // a multiple of 72.
  if (stored.size() < sizeof kHeader + sizeof(StatsRecord) ||
      (stored.size() - sizeof kHeader) % sizeof(StatsRecord) != 0 ||
      !std::equal(std::begin(kHeader), std::end(kHeader), stored.begin()))
    return false;
  stored = stored.subspan(sizeof kHeader);
  records_.resize(stored.size() / sizeof(StatsRecord));
  std::memcpy(records_.data(), stored.data(), stored.size());
  if (std::ranges::all_of(records_, is_plausible)) return true;
  records_.clear();
  return false;
}

void StatsStore::add(const StatsRecord& record) {
  uint8_t bytes[sizeof kHeader + sizeof record];
  std::memcpy(bytes, kHeader, sizeof kHeader);
  std::memcpy(bytes + sizeof kHeader, &record, sizeof record);
  // The header goes out once per object, together with the first record; later calls write only
  // the 72 bytes of theirs.
  write(std::span(bytes).subspan(begun_ ? sizeof kHeader : 0));
  begun_ = true;
}

}  // namespace h264out

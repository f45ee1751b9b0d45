#include "reader/sei_reader.h"

namespace h264out {
namespace {

// Reads payloadType or payloadSize: each byte of 0xFF adds 255, and the first other byte is the last one.
bool read_number(std::span<const uint8_t>& bytes, uint32_t& number) {
  number = 0;
  while (!bytes.empty()) {
    const uint8_t byte = bytes.front();
    bytes = bytes.subspan(1);
    number += byte;
    if (byte != 0xFF) return true;
  }
  return false;
}

}  // namespace

bool next_sei_message(std::span<const uint8_t>& rbsp, SeiPayload& message) {
  constexpr uint8_t kTrailingBits = 0x80;
  if (rbsp.size() <= 1 && (rbsp.empty() || rbsp.front() == kTrailingBits)) return false;
  uint32_t size = 0;
  if (!read_number(rbsp, message.type) || !read_number(rbsp, size) || size > rbsp.size()) return false;
  message.payload = rbsp.first(size);
  rbsp = rbsp.subspan(size);
  return true;
}

}  // namespace h264out

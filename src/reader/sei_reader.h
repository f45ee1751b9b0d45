#pragma once

#include <cstdint>
#include <span>

namespace h264out {

struct SeiPayload {
  uint32_t type = 0;  // payloadType
  std::span<const uint8_t> payload;
};

// Takes the next message from the payload of an SEI NAL unit. Returns false if there is none, or if it is cut
// off.
bool next_sei_message(std::span<const uint8_t>& rbsp, SeiPayload& message);

}  // namespace h264out

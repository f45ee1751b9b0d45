/*
 * Formats each message as a line of decimal words, with its id in hexadecimal, under a running
 * access unit number.
 */
#include "message_log.h"

#include <h264out/messages.h>

#include <algorithm>
#include <cstring>

void MessageLog::add(uint32_t id, const void* data, uint32_t size) {
  char head[64];
  std::snprintf(head, sizeof head, "%d 0x%X %u", access_unit_, id, size);
  std::string line = head;
  for (uint32_t at = 0; at < size; at += 4) {
    uint32_t word = 0;
    // A last piece of fewer than 4 bytes is filled up with zero bytes.
    std::memcpy(&word, static_cast<const uint8_t*>(data) + at, std::min(size - at, 4u));
    line += ' ' + std::to_string(word);
  }
  line += '\n';
  file_.write(line.data(), line.size());
  // The timing message itself still has the old number; the messages after it get the next.
  if (id == H264OUT_MESSAGE_TIMING) ++access_unit_;
}

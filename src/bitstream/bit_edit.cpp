/*
 * Reads and overwrites bit fields at any position of a byte span. Reading past the data does not
 * fail but sets a lasting flag, so callers can parse on and check ended() afterwards.
 */
#include "bitstream/bit_edit.h"

#include <algorithm>

namespace h264out {

uint32_t BitReader::peek(int n) {
  if (position_ + n >= 8 * bytes_.size()) {
    ended_ = true;
    return 1;
  }
  // Up to 7 bits before the position and 32 wanted ones make 39, so five bytes suffice.
  uint64_t window = 0;
  for (size_t i = position_ / 8; i < position_ / 8 + 5; ++i)
    window = window << 8 | (i < bytes_.size() ? bytes_[i] : 0);
  return static_cast<uint32_t>(window >> (40 - position_ % 8 - n) & ((uint64_t{1} << n) - 1));
}

void BitReader::skip(int n) {
  ended_ = ended_ || position_ + n > 8 * bytes_.size();
  position_ = std::min(position_ + n, 8 * bytes_.size());
}

uint32_t BitReader::read(int n) {
  const uint32_t value = peek(n);
  skip(n);
  return value;
}

uint32_t BitReader::read_ue() {
  int zeros = 0;
  while (read(1) == 0) ++zeros;
  if (zeros == 0) return 0;
  // For the bits 00101, two zeros are counted and 01 is read: 1 + 4 - 1 = 4.
  return zeros < 32 ? read(zeros) + (1u << zeros) - 1 : UINT32_MAX;
}

void overwrite_bits(std::span<uint8_t> bytes, size_t position, uint64_t value, int n) {
  for (; n > 0 && position < 8 * bytes.size(); ++position) {
    const uint8_t mask = 0x80 >> position % 8;
    const bool bit = value >> --n & 1;
    bytes[position / 8] = bit ? bytes[position / 8] | mask : bytes[position / 8] & ~mask;
  }
}

}  // namespace h264out

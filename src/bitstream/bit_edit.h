#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// These tools read single fields of a coded stream, and change them in place. They take the bytes as they are
// and know nothing of emulation prevention.
namespace h264out {

class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // Returns the next n bits, 1 <= n <= 32, without taking them. The last bit of a unit is never data. So who
  // asks for it, or for anything behind it, has misread the unit. The result is then 1, which also ends every
  // search for a set bit.
  uint32_t peek(int n);
  void skip(int n);
  uint32_t read(int n);
  uint32_t read_ue();

  size_t position() const { return position_; }
  // Whether anything was read beyond the end.
  bool ended() const { return ended_; }

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
  bool ended_ = false;
};

// Replaces n bits (up to 64) that begin at a bit position. Bits beyond the end are dropped.
void overwrite_bits(std::span<uint8_t> bytes, size_t position, uint64_t value, int n);

}  // namespace h264out

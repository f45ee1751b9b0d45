#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Looking into a coded stream and changing single fields of it. Both tools see the bytes as they are, with
// emulation prevention.
namespace h264out {

class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // The next n bits, 1 <= n <= 32. Data never includes the last bit of a unit. So the unit was misread if
  // that or anything behind it is asked for: the result is then 1, which also ends every search for a set
  // bit.
  uint32_t peek(int n);
  void skip(int n);
  uint32_t read(int n);
  uint32_t read_ue();

  size_t position() const { return position_; }
  bool ended() const { return ended_; }  // something was read beyond the end

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
  bool ended_ = false;
};

// Replaces n bits (up to 64) that begin at a bit position. Bits beyond the end are dropped.
void bits_overwrite(std::span<uint8_t> bytes, size_t position, uint64_t value, int n);

}  // namespace h264out

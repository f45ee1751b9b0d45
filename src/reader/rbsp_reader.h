#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace h264out {

// Reads the payload of a NAL unit (RBSP: without emulation prevention bytes). Beyond the end it reads zeros,
// and failed() tells that it did. So parsers need to ask only once, at their end.
class RbspReader {
 public:
  RbspReader() = default;
  explicit RbspReader(std::span<const uint8_t> rbsp) : data_(rbsp.data()), size_(rbsp.size()) {}

  // The next 32 bits.
  uint32_t peek32() const {
    const size_t byte = position_ >> 3;
    uint64_t bits = 0;
    if (byte + 8 <= size_) {
      std::memcpy(&bits, data_ + byte, 8);
      bits = __builtin_bswap64(bits);
    } else {
      for (size_t i = 0; i < 8; ++i) bits = bits << 8 | (byte + i < size_ ? data_[byte + i] : 0);
    }
    return static_cast<uint32_t>(bits << (position_ & 7) >> 32);
  }
  uint32_t peek(int n) const { return n == 0 ? 0 : peek32() >> (32 - n); }
  void skip(size_t n) { position_ += n; }

  uint32_t u(int n) {  // 0 to 32 bits
    const uint32_t value = peek(n);
    position_ += static_cast<size_t>(n);
    return value;
  }
  bool flag() { return u(1) != 0; }

  // Exp-Golomb codes (clause 9.1). The largest has 31 leading zeros. With more of them, the reader fails.
  uint32_t ue() {
    const uint32_t bits = peek32();
    const int zeros = std::countl_zero(bits);
    if (zeros < 16) [[likely]] {
      position_ += static_cast<size_t>(2 * zeros + 1);
      return (bits >> (31 - 2 * zeros)) - 1;
    }
    if (zeros == 32) {
      fail();
      return 0;
    }
    position_ += static_cast<size_t>(zeros + 1);
    return (1u << zeros) - 1 + u(zeros);
  }
  int32_t se() {
    const uint32_t code = ue();
    const auto half = static_cast<int32_t>(code >> 1);
    return (code & 1) != 0 ? half + 1 : -half;
  }

  size_t position() const { return position_; }  // in bits
  std::span<const uint8_t> bytes() const { return {data_, size_}; }
  bool failed() const { return position_ > 8 * size_; }
  void fail() { position_ = 8 * size_ + 1; }

  // more_rbsp_data() (clause 7.2): whether there is more than the trailing bits.
  bool more_data() const { return position_ < stop_bit(); }

  // The position of rbsp_stop_one_bit, which takes a search from the end; 0 if there is none.
  size_t stop_bit() const {
    size_t last = size_;
    while (last > 0 && data_[last - 1] == 0) --last;
    return last == 0 ? 0 : 8 * last - 1 - static_cast<size_t>(std::countr_zero(data_[last - 1]));
  }

 private:
  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t position_ = 0;
};

}  // namespace h264out

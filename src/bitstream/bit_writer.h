#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory_resource>
#include <span>

#include "runtime/memory.h"

// Writes bits, the most significant first. Every byte of the output passes through a BitWriter.
namespace h264out {

// A buffer that grows as needed. It belongs to one thread at a time.
class BitWriter {
 public:
  static constexpr int kBitsAtOnce = 56;  // what put() takes

  explicit BitWriter(std::pmr::memory_resource* memory, size_t capacity = 1024)
      : buffer_(capacity < kWord ? kWord : capacity, memory) {}

  size_t bits_written() const { return 8 * size_ + used_; }
  size_t bytes_written() const { return bits_written() / 8; }

  // Returns what was written up to the last put_trailing_bits(), flush_bits() or put_bytes(). The bytes may
  // move when more is written.
  std::span<const uint8_t> bytes() const { return {buffer_.data(), size_}; }

  // Appends the n low bits of value, 0 <= n <= 63.
  friend void put_bits(BitWriter& writer, uint64_t value, int n) {
    value &= (uint64_t{1} << n) - 1;
    if (n > kBitsAtOnce) [[unlikely]] {
      writer.put(value >> 32, n - 32);
      value &= 0xffffffff;
      n = 32;
    }
    writer.put(value, n);
  }

  // Appends a value that has no more than n bits, n <= kBitsAtOnce. No branch depends on whether it ends a
  // word: that could not be predicted.
  void put(uint64_t value, int n) {
    const uint64_t end = used_ + static_cast<unsigned>(n);
    const uint64_t word = pending_ | value << (-end & (kWordBits - 1));
    store(word);
    size_ += end / 8;
    used_ = end % 8;
    pending_ = word << end / 8 * 8;
  }

  // Empties the writer.
  friend void clear_bits(BitWriter& writer) {
    writer.size_ = 0;
    writer.pending_ = 0;
    writer.used_ = 0;
  }

  // Fills the last byte with zeros.
  friend void flush_bits(BitWriter& writer);

  // Appends whole bytes and leaves the writer on a byte boundary, as it must have been.
  friend void put_bytes(BitWriter& writer, std::span<const uint8_t> bytes);
  friend void fill_bytes(BitWriter& writer, uint8_t value, size_t count);

 private:
  static constexpr int kWord = sizeof(uint64_t);
  static constexpr int kWordBits = 64;

  // Stores the pending bits and what follows them. The next word is stored over what is not full.
  void store(uint64_t word) {
    if (size_ + kWord > buffer_.size()) reserve(kWord);
    const uint64_t big_endian = __builtin_bswap64(word);
    std::memcpy(buffer_.data() + size_, &big_endian, kWord);
  }
  void reserve(size_t bytes);
  uint8_t* append(size_t bytes);

  UnsetVector<uint8_t> buffer_;
  size_t size_ = 0;       // whole bytes
  uint64_t pending_ = 0;  // the bits behind them, left-aligned
  uint64_t used_ = 0;     // how many these are, 0 to 7
};

// Counts bits instead of writing them. It takes the place of a BitWriter where only their number matters.
class BitCounter {
 public:
  size_t bits_written() const { return bits_; }

  friend void put_bits(BitCounter& counter, uint64_t, int n) { counter.bits_ += n; }
  friend void flush_bits(BitCounter&) {}

 private:
  size_t bits_ = 0;
};

// A string of up to 64 bits in a register. Short codes that follow one another are written faster together.
struct BitString {
  uint64_t bits = 0;
  int length = 0;

  void append(uint64_t more, int n) {
    bits = bits << n | more;
    length += n;
  }
  void append(const BitString& more) { append(more.bits, more.length); }
};

// These put up to BitWriter::kBitsAtOnce bits.
inline void put_bits(BitWriter& writer, const BitString& string) {
  writer.put(string.bits, string.length);
}
inline void put_bits(BitCounter& counter, const BitString& string) {
  put_bits(counter, string.bits, string.length);
}

// These put the Exp-Golomb codes ue(v), se(v) and te(v) of clause 9.1. A `Sink` is a BitWriter or a
// BitCounter.
template <class Sink>
void put_ue(Sink& sink, uint32_t value) {
  const uint64_t code = uint64_t{value} + 1;
  put_bits(sink, code, 2 * std::bit_width(code) - 1);
}

template <class Sink>
void put_se(Sink& sink, int32_t value) {
  put_ue(sink, value > 0 ? 2 * static_cast<uint32_t>(value) - 1 : -2 * static_cast<uint32_t>(value));
}

template <class Sink>
void put_te(Sink& sink, uint32_t value, uint32_t max) {
  if (max > 1)
    put_ue(sink, value);
  else
    put_bits(sink, value == 0, 1);
}

// Puts rbsp_trailing_bits(), which ends every unit: a 1, and zeros up to the next byte.
inline void put_trailing_bits(BitWriter& writer) {
  put_bits(writer, 1, 1);
  flush_bits(writer);
}

}  // namespace h264out

#include "bitstream/bit_writer.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace h264out {

void BitWriter::reserve(size_t bytes) {
  buffer_.resize(std::max(2 * buffer_.size(), size_ + bytes));
}

uint8_t* BitWriter::append(size_t bytes) {
  assert(free_ % 8 == 0);
  bits_flush(*this);
  if (size_ + bytes > buffer_.size()) reserve(bytes);
  size_ += bytes;
  return buffer_.data() + size_ - bytes;
}

void bits_flush(BitWriter& writer) {
  const int used = BitWriter::kWordBits - writer.free_;
  if (used == 0) return;
  writer.store(writer.pending_ << writer.free_);
  writer.size_ += (used + 7) / 8;
  writer.pending_ = 0;
  writer.free_ = BitWriter::kWordBits;
}

void bits_put_bytes(BitWriter& writer, std::span<const uint8_t> bytes) {
  if (!bytes.empty()) std::memcpy(writer.append(bytes.size()), bytes.data(), bytes.size());
}

void bits_fill_bytes(BitWriter& writer, uint8_t value, size_t count) {
  if (count > 0) std::memset(writer.append(count), value, count);
}

}  // namespace h264out

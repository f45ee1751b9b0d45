/*
 * Holds the parts of the writer that grow the buffer, align it and append whole bytes.
 */
#include "bitstream/bit_writer.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace h264out {

void BitWriter::reserve(size_t bytes) {
  // Doubling keeps the copying cheap over many small appends.
  buffer_.resize(std::max(2 * buffer_.size(), size_ + bytes));
}

uint8_t* BitWriter::append(size_t bytes) {
  assert(used_ == 0);
  if (size_ + bytes > buffer_.size()) reserve(bytes);
  size_ += bytes;
  return buffer_.data() + size_ - bytes;
}

void flush_bits(BitWriter& writer) {
  // put() left zeros behind the pending bits, so counting their byte is enough to pad it.
  writer.size_ += writer.used_ != 0;  // this byte is stored already
  writer.pending_ = 0;
  writer.used_ = 0;
}

void put_bytes(BitWriter& writer, std::span<const uint8_t> bytes) {
  if (!bytes.empty()) std::memcpy(writer.append(bytes.size()), bytes.data(), bytes.size());
}

void fill_bytes(BitWriter& writer, uint8_t value, size_t count) {
  if (count > 0) std::memset(writer.append(count), value, count);
}

}  // namespace h264out

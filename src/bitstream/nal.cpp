/*
 * Wraps payloads into NAL units and appends stuffing, through a BitWriter that it only adds to.
 * write_nal_unit() copies the payload in stretches that end where next_emulation() finds a place
 * for an emulation prevention byte. count_emulation_bytes() walks the same places without writing,
 * so the two agree. The other functions add filler units, cabac_zero_words or plain zeros, or
 * compute how many bytes the slices need.
 */
#include "bitstream/nal.h"

#include <algorithm>
#include <cstring>

namespace h264out {
namespace {

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr uint8_t kCabacZeroWord[] = {0, 0, 3};  // includes its emulation prevention byte

// Returns the index of the next byte that needs an emulation prevention byte in front of it, or the size if
// there is none.
size_t next_emulation(std::span<const uint8_t> bytes, size_t from) {
  while (from + 2 < bytes.size()) {
    const void* zero = std::memchr(bytes.data() + from, 0, bytes.size() - 2 - from);
    if (!zero) break;
    from = static_cast<const uint8_t*>(zero) - bytes.data();
    // Two zeros and a byte up to 3 would look like a start code or like prevention itself. Callers
    // resume at the returned byte, since the inserted 3 ends the run of zeros: 0 0 0 0 1 becomes 0
    // 0 3 0 0 3 1.
    if (bytes[from + 1] == 0 && bytes[from + 2] <= 3) return from + 2;
    ++from;
  }
  return bytes.size();
}

void put_header(BitWriter& destination, const NalUnitHeader& header) {
  if (header.start_code) put_bytes(destination, kStartCode);
  const uint8_t first = (header.ref_idc & 3) << 5 | (header.type & 31);
  put_bytes(destination, {&first, 1});
}

}  // namespace

void write_nal_unit(std::span<const uint8_t> rbsp, BitWriter& destination, const NalUnitHeader& header) {
  constexpr uint8_t kEmulationPrevention = 3;
  put_header(destination, header);
  for (size_t begin = 0; begin < rbsp.size();) {
    const size_t end = next_emulation(rbsp, begin);
    put_bytes(destination, rbsp.subspan(begin, end - begin));
    if (end < rbsp.size()) put_bytes(destination, {&kEmulationPrevention, 1});
    begin = end;
  }
}

size_t count_emulation_bytes(std::span<const uint8_t> rbsp) {
  size_t count = 0;
  for (size_t at = next_emulation(rbsp, 0); at < rbsp.size(); at = next_emulation(rbsp, at)) ++count;
  return count;
}

size_t write_filler_unit(BitWriter& destination, size_t size, bool start_code) {
  // The 6 are the start code, the header and the final 0x80. A size of 10 leaves four bytes of
  // 0xFF and returns 5, as the 0x80 counts as payload.
  const size_t overhead = start_code ? 6 : 1;
  if (size < overhead) return 0;
  put_header(destination, {.ref_idc = 0, .type = kNalFiller, .start_code = start_code});
  fill_bytes(destination, 0xFF, size - overhead);
  fill_bytes(destination, 0x80, 1);
  return size - overhead + 1;
}

void append_cabac_zero_words(BitWriter& destination, size_t target, size_t alignment) {
  while (destination.bytes_written() < target || destination.bytes_written() % alignment != 0)
    put_bytes(destination, kCabacZeroWord);
}

void append_zero_bytes(BitWriter& destination, size_t count, bool cabac) {
  if (!cabac) return fill_bytes(destination, 0, count);
  for (size_t size; count > 0; count -= size) {
    size = std::min(count, sizeof kCabacZeroWord);
    put_bytes(destination, {kCabacZeroWord, size});
  }
}

void pad_to_size(BitWriter& destination, size_t begin, size_t size) {
  const size_t written = destination.bytes_written();
  if (written < begin + size) fill_bytes(destination, 0, begin + size - written);
}

size_t min_slice_bytes(uint64_t bins, uint32_t macroblocks, uint32_t raw_mb_bits) {
  // The limit, bins <= 32/3 x bytes + raw bits / 32, is scaled by 96 to stay in integers, and
  // signed because few bins make it negative. 1000 bins in one macroblock of 3072 raw bits give
  // 86784, thus 85 bytes.
  const int64_t excess =
      96 * static_cast<int64_t>(bins) - 3 * static_cast<int64_t>(raw_mb_bits) * macroblocks;
  return excess <= 0 ? 0 : (excess + 1023) / 1024;
}

}  // namespace h264out

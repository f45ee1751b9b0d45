#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "bitstream/bit_writer.h"

// These functions write NAL units, and the stuffing that can stand between them in the byte stream.
namespace h264out {

enum NalUnitType : uint8_t {
  kNalSlice = 1,
  kNalPartitionA = 2,
  kNalPartitionB = 3,
  kNalPartitionC = 4,
  kNalIdrSlice = 5,
  kNalSei = 6,
  kNalSps = 7,
  kNalPps = 8,
  kNalAccessUnitDelimiter = 9,
  kNalEndOfSequence = 10,
  kNalEndOfStream = 11,
  kNalFiller = 12,
  kNalSpsExtension = 13,
  kNalAuxiliarySlice = 19,
};

struct NalUnitHeader {
  uint8_t ref_idc = 0;
  NalUnitType type = kNalSlice;
  bool start_code = true;
};

// Appends a NAL unit with this RBSP, which ends with its trailing bits, and adds emulation prevention.
void write_nal_unit(std::span<const uint8_t> rbsp, BitWriter& destination, const NalUnitHeader& header);

// Returns how many emulation prevention bytes write_nal_unit() adds to these bytes, provided that the byte in
// front of them is not 0.
size_t count_emulation_bytes(std::span<const uint8_t> rbsp);

// Appends a filler data unit that takes `size` bytes with a start code, one more without. Returns its payload
// size, or 0 if `size` is too small for a unit.
size_t write_filler_unit(BitWriter& destination, size_t size, bool start_code);

// Appends cabac_zero_words until the destination holds `target` bytes and a multiple of `alignment` bytes.
void append_cabac_zero_words(BitWriter& destination, size_t target, size_t alignment);

// Appends `count` bytes of stuffing, which may follow any access unit: cabac_zero_words after CABAC slices.
void append_zero_bytes(BitWriter& destination, size_t count, bool cabac);

// Appends zero bytes until the destination holds `size` bytes behind `begin`.
void pad_to_size(BitWriter& destination, size_t begin, size_t size);

// Returns how many bytes the slices of a picture must have for their number of CABAC bins (clause 7.4.2.10).
size_t min_slice_bytes(uint64_t bins, uint32_t macroblocks, uint32_t raw_mb_bits);

}  // namespace h264out

#pragma once

#include <bit>
#include <cstdint>

// Lengths of Exp-Golomb codes (9.1), for estimates of rates.
namespace h264out {

constexpr uint32_t ue_bits(uint32_t value) {
  return 2 * static_cast<uint32_t>(std::bit_width(value + 1)) - 1;
}
// The bit that is set spares the compiler a branch for 0, which could not be predicted.
constexpr uint32_t se_bits(int value) {
  const auto size = static_cast<uint32_t>(value < 0 ? -value : value);
  return 2 * static_cast<uint32_t>(std::bit_width(2 * size | 1)) - 1;
}
// The length of a reference index. Index 0 counts as free.
constexpr uint32_t ref_bits(int ref) {
  return ref <= 0 ? 0 : ue_bits(static_cast<uint32_t>(ref) - 1);
}

}  // namespace h264out

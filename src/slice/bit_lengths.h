#pragma once

#include <bit>
#include <cstdint>
#include <cstdlib>

// Lengths of Exp-Golomb codes, for estimates.
namespace h264out {

constexpr int ue_bits(uint32_t value) {
  return 2 * std::bit_width(value + 1) - 1;
}
constexpr int se_bits(int value) {
  return 2 * std::bit_width(static_cast<uint32_t>(value < 0 ? -value : value)) + 1;
}
// A reference index; the first one is taken to cost nothing.
constexpr int ref_bits(int ref) {
  return ref <= 0 ? 0 : ue_bits(static_cast<uint32_t>(ref) - 1);
}

}  // namespace h264out

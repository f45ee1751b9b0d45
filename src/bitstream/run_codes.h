#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "h264/vlc_tables.h"

// run_before (clause 9.2.3) for a whole CAVLC block. Bit i of `positions`: there is a level at scan position
// i.
namespace h264out {

struct RunCodes {
  uint64_t bits = 0;
  int length = 0;

  // Adds the run in front of the last level, which has `zeros` before it, and takes both away.
  void add_last(uint32_t& positions, int& zeros) {
    const int end = std::bit_width(positions);
    positions ^= 1u << (end - 1);
    if (positions == 0 || zeros == 0) return;
    const int run = end - 1 - std::bit_width(positions);
    const h264::VlcCode code = h264::kRunBefore[std::min(zeros, 7) - 1][run];
    bits = bits << code.length | code.bits;
    length += code.length;
    zeros -= run;
  }
};

// 32 x bits + length, by the first ten positions. Later ones don't change their codes.
extern const std::array<uint32_t, 1024> kEarlyRuns;

inline RunCodes run_codes(uint32_t positions, int total_zeros) {
  RunCodes late;
  while (positions >= kEarlyRuns.size()) late.add_last(positions, total_zeros);
  const uint32_t early = kEarlyRuns[positions];
  return {late.bits << early % 32 | early / 32, late.length + static_cast<int>(early % 32)};
}

}  // namespace h264out

#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "bitstream/bit_writer.h"
#include "h264/vlc_tables.h"

// run_before (clause 9.2.3) for a whole CAVLC block. Bit i of `positions` says that there is a level at scan
// position i.
namespace h264out {

// Appends the code of the run in front of the last level. `zeros` stand before that level in all. Takes the
// level and its run away.
inline void append_last_run(BitString& codes, uint32_t& positions, int& zeros) {
  const int end = std::bit_width(positions);
  positions ^= 1u << (end - 1);
  if (positions == 0 || zeros == 0) return;
  const int run = end - 1 - std::bit_width(positions);
  const h264::VlcCode code = h264::kRunBefore[std::min(zeros, 7) - 1][run];
  codes.append(code.bits, code.length);
  zeros -= run;
}

// The codes of all runs among the first ten positions, as 32 x bits + length. Later levels don't change them.
extern const std::array<uint32_t, 1024> kEarlyRuns;

inline void append_runs(BitString& codes, uint32_t positions, int total_zeros) {
  while (positions >= kEarlyRuns.size()) append_last_run(codes, positions, total_zeros);
  const uint32_t early = kEarlyRuns[positions];
  codes.append(early / 32, static_cast<int>(early % 32));
}

}  // namespace h264out

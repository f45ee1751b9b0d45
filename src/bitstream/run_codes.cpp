/*
 * Builds the table with which append_runs() finishes a block, by running append_last_run() on each
 * pattern of the first ten positions.
 */
#include "bitstream/run_codes.h"

namespace h264out {

const std::array<uint32_t, 1024> kEarlyRuns = [] {
  std::array<uint32_t, 1024> table;
  for (uint32_t all = 0; all < table.size(); ++all) {
    BitString codes;
    // Positions 0b1001 span four places with two levels, which leaves two zeros.
    int zeros = std::bit_width(all) - std::popcount(all);
    for (uint32_t positions = all; positions != 0;) append_last_run(codes, positions, zeros);
    table[all] = static_cast<uint32_t>(32 * codes.bits + codes.length);
  }
  return table;
}();

}  // namespace h264out

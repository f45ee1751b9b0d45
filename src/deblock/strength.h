#pragma once

#include <cstdint>

#include "deblock/deblock.h"

namespace h264out {

// QPs averaged across an edge, of luma, Cb and Cr.
struct EdgeQp {
  int8_t qp[3] = {};
};

// Boundary strengths of the edges that a macroblock owns (8.7.2.1): its left and top edge and those inside.
struct EdgeStrengths {
  bool any = false;  // otherwise there is nothing to filter
  // Left edge, line by line. Beside a pair of the other kind (MBAFF) the lines have two left macroblocks.
  uint8_t left[16] = {};
  bool left_mixed = false;
  uint8_t left_second[16] = {};  // 1: the line belongs to the second
  EdgeQp left_qp[2];
  // Top edge by column of 4x4 blocks. Above a frame macroblock, the two fields of a field pair are filtered
  // apart.
  uint8_t top[2][4] = {};
  bool top_fields = false;
  EdgeQp top_qp[2];
  uint8_t inner_vertical[3][4] = {};    // edges at x = 4, 8, 12; by row of 4x4 blocks
  uint8_t inner_horizontal[3][4] = {};  // edges at y = 4, 8, 12; by column
};

EdgeStrengths boundary_strengths(const DeblockJob& job, int32_t address);

}  // namespace h264out

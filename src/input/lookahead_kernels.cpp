/*
 * Defines lookahead_kernels, which returns the kernel table for a CPU level.
 */
#include "input/lookahead_kernels.h"

#include "runtime/level_tables.h"

namespace h264out {

H264OUT_TABLES_BY_LEVEL(LookaheadKernels, kLookaheadKernels, lookahead_kernels)

}  // namespace h264out

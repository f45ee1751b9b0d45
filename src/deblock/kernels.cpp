/*
 * Defines deblock_kernels(), which gives the filter table for a processor level.
 */
#include "deblock/kernels.h"

#include "runtime/level_tables.h"

namespace h264out {

H264OUT_TABLES_BY_LEVEL(DeblockKernels, kDeblockKernels, deblock_kernels)

}  // namespace h264out

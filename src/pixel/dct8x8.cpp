/*
 * Defines the lookup of the 8x8 transform tables by CPU level.
 */
#include "pixel/dct8x8.h"

#include "runtime/level_tables.h"

namespace h264out {

H264OUT_TABLES_BY_LEVEL(Dct8x8Kernels, kDct8x8Kernels, dct8x8_kernels)

}  // namespace h264out

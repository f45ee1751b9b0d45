/*
 * Provides, through a macro, the lookup from processor level to kernel table.
 */
#include "residual/kernels.h"

#include "runtime/level_tables.h"

namespace h264out {

H264OUT_TABLES_BY_LEVEL(ResidualKernels, kResidualKernels, residual_kernels)

}  // namespace h264out

/*
 * Ties the kernel tables of the processor levels to pixel_kernels().
 */
#include "pixel/kernels.h"

#include "runtime/level_tables.h"

namespace h264out {

H264OUT_TABLES_BY_LEVEL(PixelKernels, kPixelKernels, pixel_kernels)

}  // namespace h264out

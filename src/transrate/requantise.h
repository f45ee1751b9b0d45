#pragma once

#include "reader/stream_picture.h"
#include "transrate/scale_tables.h"

namespace h264out {

// Moves the levels of a macroblock to a QP between its own and `new_qp`: the highest one at which the loss
// stays below the drift allowance (see PictureTargets). It needs no samples. Sets mb.qp.
void requantise(MbInfo& mb, MbLevels& levels, const ScaleTables& scales, int chroma_format_idc, int new_qp,
                int drift_allowance);

// Limits levels to what the output can code.
void limit_levels(MbLevels& levels, int16_t limit);

}  // namespace h264out

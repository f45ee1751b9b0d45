#pragma once

#include "settings/coding_params.h"

namespace h264out {

// `level` is the level in force, never kAutoLevel.
SeqParams derive_sequence_params(const InternalSettings& settings, const FrameInfo& frame,
                                 const FrameGeometry& geometry, int32_t level);

}  // namespace h264out

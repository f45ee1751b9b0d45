#pragma once

#include "inque/frame_analysis.h"

namespace h264out {

// For intra-only rate control: the bits of each macroblock after a simple intra prediction, and how they
// compare with the rest of the frame. References are not looked at.
Owned<frame_analysis_i> make_intra_analysis(const CodingParams& params, SharedThreadPool& pool,
                                            CpuLevel level, std::pmr::memory_resource* memory);

}  // namespace h264out

#pragma once

#include "input/frame_analysis.h"

namespace h264out {

// Makes the analysis for intra-only rate control. It estimates the bits that each macroblock takes after a
// simple intra prediction, and how they compare with the mean of the frame. References are not looked at.
Owned<FrameAnalysis> make_intra_analysis(const CodingParams& params, SharedThreadPool& pool, CpuLevel level,
                                         std::pmr::memory_resource* memory);

}  // namespace h264out

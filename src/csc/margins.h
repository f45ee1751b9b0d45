#pragma once

#include "csc/csc.h"
#include "csc/xyz_tables.h"

namespace h264out {

// Blackens the margins that the options ask for, and returns the picture between them. Throws std::bad_alloc.
// No exported function asks for margins (see CscOptions).
CscFrame apply_margins(const CscFrame& frame, const CscOptions& options, XyzTables& tables,
                       std::pmr::memory_resource* memory);

}  // namespace h264out

#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// The frames that a decoder has to hold at once: so many references, and the pictures that wait for the
// output time which dpb_output_delay gives them (clause C.2). Without output times it can show pictures
// early, and needs no more than the references.
int32_t needed_frame_buffers(const InternalSettings& settings, int32_t references);

}  // namespace h264out

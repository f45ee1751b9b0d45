#pragma once

#include <cstdint>

#include "settings/internal_settings.h"

namespace h264out {

// How a frame is displayed (pic_struct of Table D-1), by pull-down mode. `wish` is the host's, for the mode
// that leaves it to the host.
uint8_t pic_struct_of_frame(const InternalSettings& settings, int32_t input_number, uint8_t wish);

// Field periods that a frame is shown (DeltaTfiDivisor, Table E-6).
uint32_t field_count_of(uint8_t pic_struct);

// Field periods from the removal of a frame in input order to its output. With as many, no frame has to be
// shown before it is decoded.
int32_t initial_output_delay(const InternalSettings& settings);

}  // namespace h264out
